/*
 * Turns error codes of Boost and the system into the numbers of one service model, and those into
 * the exceptions that callers get. The Translate functions choose by the category of a code and
 * pass on what they do not know, so a code that is already translated goes through unchanged.
 * MakeException then chooses the type of the exception, and the functions that throw build on
 * these two steps.
 */
#include "tarvex/stream/error_codes.h"

#include <boost/asio/error.hpp>

#include "tarvex/platform/error.h"
#include "tarvex/stream/io_object.h"

namespace Tarvex::System {

namespace {

using boost::system::error_code;

class ServiceCategory : public boost::system::error_category {
public:
   const char* name() const noexcept override { return "tarvex.service"; }
   std::string message(int number) const override { return Platform::ErrorText(number); }
};

class TlsCategory : public boost::system::error_category {
public:
   const char* name() const noexcept override { return "tarvex.tls"; }
   std::string message(int number) const override {
      // The temporary exception lives until the returned string has been made from what().
      return std::unique_ptr<Exception>(MakeSslException(number))->what();
   }
};

// What matches none of the three, such as an unknown service, becomes kErrorHostNoRecovery.
int32_t TranslateResolverError(const error_code& error) {
   if (error == boost::asio::error::host_not_found) {
      return Platform::kErrorHostNotFound;
   }
   if (error == boost::asio::error::host_not_found_try_again) {
      return Platform::kErrorHostTryAgain;
   }
   return error == boost::asio::error::no_data ? Platform::kErrorHostNoData
                                               : Platform::kErrorHostNoRecovery;
}

// The numbers of the model that mean an invalid argument.
bool IsInvalidArgument(const error_code& error) {
   // A number has a meaning only within its category, so the list below counts for the service
   // category and for no other.
   if (error.category() == boost::system::generic_category()) {
      return error.value() == boost::system::errc::invalid_argument;
   }
   if (error.category() != GetServiceCategory()) {
      return false;
   }
   switch (error.value()) {
      case Platform::kErrorInvalidHandle:
      case 123:
      case 131:
      case 267:
      case Platform::kErrorSocketInvalidArgument:
         return true;
      default:
         return false;
   }
}

// The caller owns the result. The special cases come first; what is left keeps its number and text
// in a SystemException.
Exception* MakeException(const error_code& error) {
   if (error.value() == Platform::kErrorOperationAborted) {
      return new CanceledException;
   }
   if (error.category() == GetTlsCategory()) {
      return MakeSslException(error.value());
   }
   if (IsInvalidArgument(error)) {
      return new InvalidArgumentException;
   }
   // The number is -1, which says nothing by itself, so the category is compared with it.
   if (error == MakeServiceError(kLoopbackBlocked)) {
      return new InternalErrorException(
            "Internal error caused (probably) by a firewall blocking access to the loopback "
            "interface: unsupported scenario.");
   }
   return new SystemException(error.value(), error.message());
}

}  // namespace

const boost::system::error_category& GetServiceCategory() {
   // Codes are compared by the identity of their category, so there is one object. It is not
   // destroyed, since codes may still be in use while the process exits.
   static const auto& category = *new ServiceCategory;
   return category;
}

const boost::system::error_category& GetTlsCategory() {
   static const auto& category = *new TlsCategory;
   return category;
}

error_code MakeServiceError(int32_t number) {
   return {number, GetServiceCategory()};
}

error_code TranslateSocketError(const error_code& error) {
   if (!error) {
      return {};
   }
   if (error.category() == boost::system::system_category()) {
      return MakeServiceError(Platform::ErrorFromSocketErrno({error.value()}));
   }
   // Resolver failures have categories of their own, whose numbers are not errno values.
   if (error.category() == boost::asio::error::get_netdb_category() ||
       error.category() == boost::asio::error::get_addrinfo_category()) {
      return MakeServiceError(TranslateResolverError(error));
   }
   return error;
}

error_code TranslateFileError(const error_code& error) {
   return error && error.category() == boost::system::system_category()
                ? MakeServiceError(Platform::ErrorFromErrno({error.value()}))
                : error;
}

error_code TranslatePipeError(const error_code& error) {
   // These two come before the errno table, which would otherwise translate them: writing to a
   // pipe without a reader gives kErrorPipeClosing, and a reset gives kErrorBrokenPipe.
   return error == boost::asio::error::broken_pipe ? MakeServiceError(Platform::kErrorPipeClosing)
          : error == boost::asio::error::connection_reset
                ? MakeServiceError(Platform::kErrorBrokenPipe)
                : TranslateFileError(error);
}

void ThrowSocketError(const error_code& error, const char* operation) {
   if (error) {
      throw boost::system::system_error(TranslateSocketError(error), operation);
   }
}

void MakeExceptionFromErrorCode(const error_code& error, std::unique_ptr<Exception>& out) {
   if (error) {
      out.reset(MakeException(error));
   }
}

void MakeExceptionFromSystemError(const boost::system::system_error& error,
                                  std::unique_ptr<Exception>& out) {
   MakeExceptionFromErrorCode(error.code(), out);
}

void ThrowIfError(const error_code& error) {
   std::unique_ptr<Exception> exception;
   MakeExceptionFromErrorCode(error, exception);
   if (exception) {
      exception->Throw();
   }
}

void ThrowFromSystemError(const boost::system::system_error& error) {
   ThrowIfError(error.code());
}

}  // namespace Tarvex::System
