/*
 * Gets from a Stream to the I/O object beneath it, to move data without waiting or to adjust the
 * socket. Each call that needs the object takes a Ref of its own, which holds it for the length of
 * the call. The transfers share Try, which folds a byte count and an error into one number, while
 * the socket functions work inside UseNativeHandle. A stream without such an object gets a plain
 * answer: false, -1 or no effect.
 */
#include "tarvex/stream/stream_control.h"

#include <boost/asio/error.hpp>

#include "tarvex/platform/socket.h"
#include "tarvex/stream/generic_stream.h"
#include "tarvex/stream/named_pipe_stream.h"

namespace Tarvex::System {

namespace {

// Null for a stream of another kind, and for one that was never opened.
Ref<StreamIoObject> GetIoObject(Stream* stream) {
   // The cast also gives null for a null stream, so callers need not check.
   const auto* const own = dynamic_cast<GenericStream*>(stream);
   return own ? own->GetIoObject() : nullptr;
}

// Calls `transfer` with the stream's object and an error to set.
template <typename Transfer>
int32_t Try(Stream* stream, const Transfer& transfer) {
   const Ref<StreamIoObject> object = GetIoObject(stream);
   boost::system::error_code error;
   // Without an object the error stays clear and nothing is moved, which comes out as -1 below.
   const size_t moved = object ? transfer(*object, error) : 0;
   // Bytes count first: 10 moved gives 10 even if an error was set too. With none moved,
   // would_block gives 0, and anything else, be it no error at all, gives -1.
   return moved > 0                                  ? static_cast<int32_t>(moved)
          : error == boost::asio::error::would_block ? 0
                                                     : -1;
}

}  // namespace

bool IsOwnStream(Stream* stream) {
   return dynamic_cast<GenericStream*>(stream) != nullptr;
}

bool HasInput(Stream* stream) {
   const Ref<StreamIoObject> object = GetIoObject(stream);
   // False for a foreign stream too, so false alone does not prove that a connection is idle.
   return object && object->HasInput();
}

int32_t TryRead(Stream* stream, char* buffer, int32_t length) {
   return Try(stream, [&](StreamIoObject& object, boost::system::error_code& error) {
      // The length must not be negative: as a size_t, -1 would be a huge buffer.
      return object.TryReadSome({buffer, static_cast<size_t>(length)}, error);
   });
}

int32_t TryWrite(Stream* stream, const char* data, int32_t length) {
   return Try(stream, [&](StreamIoObject& object, boost::system::error_code& error) {
      return object.TryWriteSome({data, static_cast<size_t>(length)}, error);
   });
}

int32_t TryWriteAhead(Stream* stream, const char* data, int32_t length) {
   return Try(stream, [&](StreamIoObject& object, boost::system::error_code& error) {
      return object.TryWriteAhead({data, static_cast<size_t>(length)}, error);
   });
}

int32_t TrySendFile(Stream* stream, int32_t file, int32_t length) {
   return Try(stream, [&](StreamIoObject& object, boost::system::error_code& error) {
      return object.TrySendFile(file, static_cast<size_t>(length), error);
   });
}

bool EndSending(Stream* stream) {
   const Ref<StreamIoObject> object = GetIoObject(stream);
   // Set beforehand, so that a stream without an object counts as failed. The object has to clear
   // it to report success.
   boost::system::error_code error = boost::asio::error::bad_descriptor;
   if (object) {
      object->EndSending(error);
   }
   return !error;
}

bool HasPeerEnded(Stream* stream) {
   // Stays false when there is no socket to ask.
   bool hasEnded = false;
   if (const Ref<StreamIoObject> object = GetIoObject(stream)) {
      object->UseNativeHandle([&](int32_t socket) { hasEnded = Platform::HasPeerEnded(socket); });
   }
   return hasEnded;
}

void ProbePeer(Stream* stream, int64_t interval) {
   if (const Ref<StreamIoObject> object = GetIoObject(stream)) {
      object->UseNativeHandle([&](int32_t socket) {
         const std::chrono::microseconds time(interval);
         // One interval serves as both times: with 30,000,000 the first probe follows 30 seconds
         // of silence, and the next ones come 30 seconds apart. The times are set before
         // keep-alive is switched on, so it doesn't start with the system's own.
         if (Platform::SetKeepAliveTimes(socket, time, time)) {  // not of a pipe
            Platform::SetKeepAlive(socket, true);
         }
      });
   }
}

void FreePortOnClose(Stream* stream) {
   if (const Ref<StreamIoObject> object = GetIoObject(stream)) {
      object->UseNativeHandle([](int32_t socket) { Platform::FreePortOnClose(socket); });
   }
}

void SetShownName(NamedPipeClientStream* pipe, const std::string& name) {
   if (auto* const own = dynamic_cast<NamedPipeClientStreamAsio*>(pipe)) {
      own->SetShownName(name);
   }
}

}  // namespace Tarvex::System
