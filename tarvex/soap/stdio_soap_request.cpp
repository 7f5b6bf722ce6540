#include "tarvex/soap/stdio_soap_request.h"

#include <algorithm>
#include <memory>

#include "tarvex/core/process_pool.h"

namespace Tarvex::Soap {

using Service::Logger;

bool StdioSoapRequest::GetSoapAction(std::string& action) {
   if (_soapAction) {
      action = *_soapAction;
   }
   return _soapAction.has_value();
}

void StdioSoapRequest::AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) {
   const Ref<StdioSoapRequest> self(this);
   System::GetProcessPool()->PostCompletion(
         nullptr, 0, [self, buffer, length, callback](Exception*, int32_t) {
            int32_t count = 0;
            std::unique_ptr<Exception> fault;
            try {
               while ((count = self->_input->Read(buffer, length)) == 0 && length > 0) {
                  LogTo(self->_logger.Get(), Logger::kVerbose,
                        "Zero-length read on stdin, retrying");
               }
            } catch (const Exception& exception) {
               fault.reset(exception.Clone());
            }
            callback(self.Get(), fault.get(), std::max(count, 0));
         });
}

int32_t LimitedReader::Read(char* buffer, int32_t length) {
   if (_left == 0) {
      return -1;
   }
   const int32_t count =
         _input->Read(buffer, static_cast<int32_t>(std::min<uint64_t>(std::max(length, 0), _left)));
   if (count < 0) {
      throw IOException(ASPrint("The request ended %1 bytes early", _left));
   }
   _left -= static_cast<uint64_t>(count);
   return count;
}

}  // namespace Tarvex::Soap
