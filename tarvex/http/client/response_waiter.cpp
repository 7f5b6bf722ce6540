/*
 * Reads the head of a response in small asynchronous steps and passes the stream on when the
 * status is the expected one. Start reads into the free space of the head buffer, OnRead gives the
 * count to Receive, and Receive returns false to have Start called again, or throws when the head
 * can't be used. Either outcome ends in the callback.
 */
#include "tarvex/http/client/response_waiter.h"

#include <algorithm>

#include "tarvex/core/logger.h"
#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/message/http_exception.h"

namespace Tarvex::Http {

void AsyncHttpResponseWaiter::Start(System::Stream* stream) {
   // Few bytes at a time: what is read beyond the head is lost to the next layer.
   constexpr int32_t kPiece = 256;
   // Each read gets what is left of the one deadline, so a server that sends byte by byte can't
   // renew it.
   stream->SetReadTimeout(_deadline.GetLeft().count(), Service::Logger::kTrivia,
                          "Timed out waiting for HTTP response.");
   stream->AsyncRead(_head.GetSpace(), std::min(kPiece, _head.GetSpaceLeft()),
                     [self = Ref<AsyncHttpResponseWaiter>(this)](System::Stream* source,
                                                                 Exception* error, int32_t count) {
                        self->OnRead(source, error, count);
                     });
}

void AsyncHttpResponseWaiter::OnRead(System::Stream* stream, Exception* error, int32_t count) {
   std::unique_ptr<Exception> failure(error ? error->Clone() : nullptr);
   if (!failure) {
      try {
         if (!Receive(count)) {
            Start(stream);
            return;
         }
      } catch (const Exception& exception) {
         failure.reset(exception.Clone());
      }
   }
   if (failure) {
      stream->Close();
   }
   _callback(failure ? nullptr : stream, failure.get());
}

bool AsyncHttpResponseWaiter::Receive(int32_t count) {
   // The stream has ended. A complete head would have stopped the reading earlier, so this one is
   // cut off.
   if (count < 1) {
      throw MalformedHeaderException("end of header not found");
   }
   switch (_head.Received(count)) {
      case ResponseHeadReader::Result::kIncomplete:
         return false;
      case ResponseHeadReader::Result::kTooLong:
         throw MalformedHeaderException("header is too large");
      case ResponseHeadReader::Result::kZeroByte:
         throw MalformedHeaderException("Invalid value 0");
      case ResponseHeadReader::Result::kComplete:
         break;
   }
   const ResponseCode::Info& status = _head.GetHeader().GetStatus();
   if (status.code != _expectedCode) {
      throw HttpException(status);
   }
   return true;
}

}  // namespace Tarvex::Http
