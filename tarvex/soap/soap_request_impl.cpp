/*
 * Gives a dispatcher the body and fields of a request whose body has already been collected. Read
 * takes bytes from the spooled body, and ends the parse turn as soon as the body is used up, so
 * that the next large document need not wait for the reply. AsyncRead goes through the connection
 * first and then calls Read, so both keep the same checks.
 */
#include "tarvex/soap/soap_request_impl.h"

#include <algorithm>

#include "tarvex/http/server/request_impl.h"

namespace Tarvex::Soap {

// Leaves out untouched when the field is missing, so a default of the caller survives.
bool SoapRequestImpl::Get(const std::optional<std::string>& text, std::string& out) {
   if (text) {
      out = *text;
   }
   return text.has_value();
}

int32_t SoapRequestImpl::Read(char* buffer, int32_t length) {
   // Asked at each read, since the login may happen between two of them.
   const auto* const own = dynamic_cast<const Http::RequestImpl*>(_request.Get());
   if (own && own->HasLostSession()) {
      throw InvalidRequestException("Another user has logged in to the session of the request");
   }
   // Comes before the guard: a second reader that is turned away must not clear the flag of the
   // first.
   if (_isReading.exchange(true)) {
      throw InProgressException();
   }
   const ScopeGuard end([this] { _isReading = false; });
   const int32_t count = _body->Read(buffer, length);
   if (_body->IsRead()) {
      EndTurn();
   }
   return count;
}

void SoapRequestImpl::AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) {
   // Arrives as what the connection gives does: at the end of a read, here of nothing.
   _request->AsyncRead(buffer, 0,
                       [self = Ref<SoapRequestImpl>(this), buffer, length, callback](
                             Http::Request*, Exception* exception, uint64_t) {
                          int32_t count = 0;
                          std::unique_ptr<Exception> fault;
                          try {
                             if (exception) {
                                exception->Throw();
                             }
                             // Read reports the end with a negative count; callbacks get 0
                             // instead.
                             count = std::max(self->Read(buffer, length), 0);
                          } catch (const Exception& error) {
                             // The copy outlives the catch block, but only until the callback
                             // returns.
                             fault.reset(error.Clone());
                          }
                          // Outside the try block, so that what the callback throws does not call
                          // it a second time.
                          if (callback) {
                             callback(self.Get(), fault.get(), count);
                          }
                       });
}

}  // namespace Tarvex::Soap
