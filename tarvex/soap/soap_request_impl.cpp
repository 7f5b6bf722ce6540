#include "tarvex/soap/soap_request_impl.h"

#include <algorithm>
#include <chrono>

#include "tarvex/http/server/request_impl.h"

namespace Tarvex::Soap {

bool SoapRequestImpl::Get(const std::optional<std::string>& text, std::string& out) {
   if (text) {
      out = *text;
   }
   return text.has_value();
}

int32_t SoapRequestImpl::Take(char* buffer, int32_t length) {
   const size_t count = _start.data.copy(buffer, static_cast<size_t>(std::max(length, 0)), _taken);
   _taken += count;
   if (_taken == _start.data.size() && _taken > 0) {
      _start.data = std::string();
      _taken = 0;
   }
   return static_cast<int32_t>(count);
}

int32_t SoapRequestImpl::Read(char* buffer, int32_t length) {
   if (const int32_t count = Take(buffer, length); count > 0) {
      return count;
   }
   return _start.turn ? ReadInTurn(buffer, length) : _request->Read(buffer, length);
}

int32_t SoapRequestImpl::ReadInTurn(char* buffer, int32_t length) {
   auto* const own = dynamic_cast<Http::RequestImpl*>(_request.Get());
   int32_t done = 0;
   while (done < length) {
      const auto begin = std::chrono::steady_clock::now();
      const int32_t count = own ? own->ReadSome(buffer + done, length - done)
                                : _request->Read(buffer + done, length - done);
      if (count < 0) {
         _start.turn.reset();
         break;
      }
      if (!_start.turn->Advance(count, std::chrono::steady_clock::now() - begin)) {
         Fail();
         throw TimeoutException("The client sends too slowly while others wait");
      }
      done += count;
   }
   return done > 0 ? done : -1;
}

System::Stream* SoapRequestImpl::GetStream() const {
   const auto* const own = dynamic_cast<const Http::RequestImpl*>(_request.Get());
   return own ? own->GetStream() : nullptr;
}

void SoapRequestImpl::Fail() {
   if (auto* const own = dynamic_cast<Http::RequestImpl*>(_request.Get())) {
      own->Fail();
   }
}

void SoapRequestImpl::AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) {
   const int32_t taken = Take(buffer, length);
   if (taken == 0) {
      // Holds no thread.
      _start.turn.reset();
   }
   // What is there already arrives as the rest does: at the end of a read, here of nothing.
   _request->AsyncRead(buffer + taken, taken > 0 ? 0 : static_cast<uint64_t>(std::max(length, 0)),
                       [self = Ref<SoapRequestImpl>(this), callback, taken](
                             Http::Request*, Exception* exception, uint64_t count) {
                          if (callback) {
                             callback(self.Get(), exception, taken + static_cast<int32_t>(count));
                          }
                       });
}

}  // namespace Tarvex::Soap
