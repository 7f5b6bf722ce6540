#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Stands in front of every line in the early buffer, so that a core dump tells when and where a
// line was logged. No byte of it is a newline.
struct LogLineHeader {
   char time[32];         // local date and time
   char milliseconds[8];  // ".123"
   char offset[8];        // of local time from UTC: "+02:00", or "Z"
   char thread[32];
   char continuation;  // 'T' on the second and later lines of a message
   uint8_t level;
};
static_assert(sizeof(LogLineHeader) == 82);

LogLineHeader MakeLogLineHeader(int32_t level);

// Lines that wait for an output, in a ring of 64 KB: when it is full the oldest go. Not safe for
// threads.
class LogEarlyBuffer {
public:
   static constexpr size_t kSize = 65536;

   bool IsEmpty() const { return _used == 0; }
   bool HasRoom(size_t lineLength) const {
      return sizeof(LogLineHeader) + lineLength < kSize - _used;
   }

   // The line must end with its only newline and be shorter than half the ring.
   void Append(const LogLineHeader& header, std::string_view line);

   // Takes out the oldest line. Returns its length. The room must hold the longest line there is.
   size_t Take(LogLineHeader& header, char* line);

private:
   void Write(const void* bytes, size_t length);
   size_t RecordLength() const;
   void Read(void* bytes, size_t length);
   void Drop(size_t length);

   char _bytes[kSize] = {};
   size_t _start = 0;
   size_t _used = 0;
};
