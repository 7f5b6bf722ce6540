#pragma once

#include <boost/system/system_error.hpp>
#include <cstdint>
#include <memory>

#include "tarvex/core/exception.h"

// The errors of the I/O service. An I/O object translates each once, where it hands it out, into
// the numbers of the service model (platform/error.h); from there on all compare those.
namespace Tarvex::System {

const boost::system::error_category& GetServiceCategory();
// For errors of the TLS engine, as its queue numbers them.
const boost::system::error_category& GetTlsCategory();

// What a client socket reports when the caller's hook refuses the native socket.
inline constexpr int32_t kLoopbackBlocked = -1;

boost::system::error_code MakeServiceError(int32_t number);
// For sockets and the resolver. The service's end of file, and what is translated, stay as they
// are.
boost::system::error_code TranslateSocketError(const boost::system::error_code& error);
// The same for pipes, terminals and files.
boost::system::error_code TranslateFileError(const boost::system::error_code& error);
// For named pipes.
boost::system::error_code TranslatePipeError(const boost::system::error_code& error);
// Throws system_error with the translated code unless it means success.
void ThrowSocketError(const boost::system::error_code& error, const char* operation);

// The exception that callers get for an error. Leaves `out` alone on success.
void MakeExceptionFromErrorCode(const boost::system::error_code& error,
                                std::unique_ptr<Exception>& out);
void MakeExceptionFromSystemError(const boost::system::system_error& error,
                                  std::unique_ptr<Exception>& out);
// Throw it as what it is.
void ThrowIfError(const boost::system::error_code& error);
void ThrowFromSystemError(const boost::system::system_error& error);

}  // namespace Tarvex::System
