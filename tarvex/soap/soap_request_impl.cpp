#include "tarvex/soap/soap_request_impl.h"

#include <algorithm>

#include "tarvex/core/thread_pool.h"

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
   return static_cast<int32_t>(count);
}

int32_t SoapRequestImpl::Read(char* buffer, int32_t length) {
   if (const int32_t count = Take(buffer, length); count > 0) {
      return count;
   }
   const int32_t count = _request->Read(buffer, length);
   if (count < 0) {
      _start.turn.reset();
   }
   return count;
}

void SoapRequestImpl::AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) {
   const Ref<SoapRequestImpl> self(this);
   if (const int32_t count = Take(buffer, length); count > 0) {
      System::GetThreadPoolOrApps()->PostCompletion(
            nullptr, count, [self, callback](Exception* exception, int32_t taken) {
               callback(self.Get(), exception, taken);
            });
      return;
   }
   // Holds no thread.
   _start.turn.reset();
   _request->AsyncRead(buffer, static_cast<uint64_t>(std::max(length, 0)),
                       [self, callback](Http::Request*, Exception* exception, uint64_t count) {
                          callback(self.Get(), exception, static_cast<int32_t>(count));
                       });
}

}  // namespace Tarvex::Soap
