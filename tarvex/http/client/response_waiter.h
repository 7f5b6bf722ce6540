#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include "tarvex/core/reader_writer.h"
#include "tarvex/core/stream.h"
#include "tarvex/http/client/connection_pool.h"
#include "tarvex/http/client/response_head_reader.h"
#include "tarvex/platform/deadline.h"

// What a connection is made with before it carries requests. The operation in progress keeps each
// object alive.
namespace Tarvex::Http {

// Writes what a reader gives, piece by piece. The callback gets the stream in any case.
template <int32_t kSize>
class AsyncSender : public ObjectImpl {
public:
   AsyncSender(Reader* source, const ConnectionCallback& callback)
         : _source(source), _callback(callback) {}

   // To start, call it without an error.
   void Continue(System::Stream* stream, Exception* error) {
      std::unique_ptr<Exception> failure(error ? error->Clone() : nullptr);
      if (!failure) {
         try {
            if (WriteNext(stream)) {
               return;
            }
         } catch (const Exception& exception) {
            failure.reset(exception.Clone());
         }
      }
      _callback(stream, failure.get());
   }

private:
   // False at the end of the source.
   bool WriteNext(System::Stream* stream) {
      int32_t count = 0;
      while (count == 0) {
         count = _source->Read(_buffer, kSize);
      }
      if (count > 0) {
         stream->AsyncWrite(
               _buffer, count,
               [self = Ref<AsyncSender>(this)](System::Stream* written, Exception* error) {
                  self->Continue(written, error);
               });
      }
      return count > 0;
   }

   const Ref<Reader> _source;
   const ConnectionCallback _callback;
   char _buffer[kSize];
};

// Waits for a response that has to have the expected status. The callback gets the stream, or null
// and the reason when the stream has been closed.
class AsyncHttpResponseWaiter : public ObjectImpl {
public:
   AsyncHttpResponseWaiter(int32_t expectedCode, const ConnectionCallback& callback)
         : _expectedCode(expectedCode), _callback(callback) {}

   // Sets the stream's read time-out.
   void Start(System::Stream* stream);

private:
   void OnRead(System::Stream* stream, Exception* error, int32_t count);
   // True when the head is complete and has the expected status. Throws when it can't be.
   bool Receive(int32_t count);

   const int32_t _expectedCode;
   const ConnectionCallback _callback;
   // One for the whole head, which may come byte by byte.
   const Platform::Deadline _deadline{std::chrono::seconds(120)};
   ResponseHeadReader _head;
};

}  // namespace Tarvex::Http
