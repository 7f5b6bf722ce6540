/*
 * Keeps log lines in a ring as records of a fixed-size header followed by the text. No length is
 * stored: the newline that ends the text is the only mark between two records. Append drops whole
 * records from the front until the new one fits, and Take copies the front one out.
 */
#include "tarvex/lib/log/early_buffer.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "tarvex/lib/lock/thread_util.h"

LogLineHeader MakeLogLineHeader(int32_t level) {
   LogLineHeader header = {};
   const auto now = std::chrono::system_clock::now();
   const time_t seconds = std::chrono::system_clock::to_time_t(now);
   const auto milliseconds =
         std::chrono::duration_cast<std::chrono::milliseconds>(now.time_since_epoch()).count() %
         1000;
   tm local = {};
   localtime_r(&seconds, &local);
   strftime(header.time, sizeof header.time, "%Y-%m-%dT%H:%M:%S", &local);
   snprintf(header.milliseconds, sizeof header.milliseconds, ".%03d",
            static_cast<int>(milliseconds));
   // An offset of -12600 seconds gives -210 minutes and so "-03:30".
   const long minutes = local.tm_gmtoff / 60;
   if (minutes == 0) {
      header.offset[0] = 'Z';
   } else {
      snprintf(header.offset, sizeof header.offset, "%c%02d:%02d", minutes > 0 ? '+' : '-',
               static_cast<int>(labs(minutes) / 60 % 100), static_cast<int>(labs(minutes) % 60));
   }
   snprintf(header.thread, sizeof header.thread, "%s", Util_GetThreadName());
   header.level = static_cast<uint8_t>(level);
   return header;
}

void LogEarlyBuffer::Write(const void* bytes, size_t length) {
   // The first free byte. With _start 65000 and _used 500 it is 65500, so of 100 bytes 36 go there
   // and 64 to the front of the ring.
   const size_t end = (_start + _used) % kSize;
   const size_t first = std::min(length, kSize - end);
   memcpy(_bytes + end, bytes, first);
   memcpy(_bytes, static_cast<const char*>(bytes) + first, length - first);
   _used += length;
}

void LogEarlyBuffer::Drop(size_t length) {
   _start = (_start + length) % kSize;
   _used -= length;
}

void LogEarlyBuffer::Read(void* bytes, size_t length) {
   const size_t first = std::min(length, kSize - _start);
   memcpy(bytes, _bytes + _start, first);
   memcpy(static_cast<char*>(bytes) + first, _bytes, length - first);
   Drop(length);
}

size_t LogEarlyBuffer::RecordLength() const {
   // Bounded by _used, so that stale bytes behind the last record are not searched. The ring must
   // hold a record, or neither search finds a newline.
   const size_t first = std::min(_used, kSize - _start);
   if (const void* newline = memchr(_bytes + _start, '\n', first)) {
      return static_cast<const char*>(newline) - (_bytes + _start) + 1;
   }
   const void* newline = memchr(_bytes, '\n', _used - first);
   return first + (static_cast<const char*>(newline) - _bytes) + 1;
}

void LogEarlyBuffer::Append(const LogLineHeader& header, std::string_view line) {
   // Ends before the ring is empty, since an empty one has room for a line of the permitted
   // length.
   while (!HasRoom(line.size())) {
      Drop(RecordLength());
   }
   Write(&header, sizeof header);
   Write(line.data(), line.size());
}

size_t LogEarlyBuffer::Take(LogLineHeader& header, char* line) {
   // Measured before the first Read, which moves _start past the header.
   const size_t length = RecordLength() - sizeof header;
   Read(&header, sizeof header);
   Read(line, length);
   return length;
}
