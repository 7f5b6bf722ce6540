#pragma once

#include <algorithm>
#include <string_view>

#include "tarvex/stream/stream_control.h"

// Reading and writing as far as that goes without waiting, which spares most operations their way
// through the thread pool.
namespace Tarvex::Http {

inline constexpr int32_t kEndOfStream = -1;

// The number of bytes read, 0 when there are none yet, or kEndOfStream. `hasInput` tells that a
// wait for input has just ended; without it, the end may only show behind the next one. Throws what
// ended the connection.
inline int32_t ReadNow(System::Stream* stream, char* buffer, int32_t length, bool hasInput) {
   int32_t read = System::TryRead(stream, buffer, length);
   if (read < 0 && hasInput) {
      // Does not wait either: something is there.
      read = stream->Read(buffer, length);
      return read == 0 ? kEndOfStream : read;
   }
   return std::max(read, 0);
}

// True when all has been written. Else `makeCallback` makes what is called when the rest has, and
// the data have to stay until then.
template <typename MakeCallback>
bool WriteNow(System::Stream* stream, std::string_view data, const MakeCallback& makeCallback) {
   if (!data.empty()) {
      data.remove_prefix(
            std::max(System::TryWrite(stream, data.data(), static_cast<int32_t>(data.size())), 0));
   }
   if (data.empty()) {
      return true;
   }
   stream->AsyncWrite(data.data(), static_cast<int32_t>(data.size()), makeCallback());
   return false;
}

}  // namespace Tarvex::Http
