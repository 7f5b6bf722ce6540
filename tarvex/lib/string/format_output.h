#pragma once

#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdlib>
#include <cstring>

// Where formatted text goes: a buffer of fixed size, which keeps what fits while the rest is only
// counted, or a buffer that grows. A failure stays until Finish reports it.
class BsdFmt_Output {
public:
   BsdFmt_Output(char* buffer, size_t size)
         : _start(buffer), _next(buffer), _end(size == 0 ? buffer : buffer + size - 1) {
      _terminated = size > 0;
   }

   // Grows from `capacity` bytes on.
   explicit BsdFmt_Output(size_t capacity)
         : BsdFmt_Output(static_cast<char*>(malloc(capacity)), capacity) {
      _grows = true;
      if (_start == nullptr) {
         _end = nullptr;
         _failed = true;
      }
   }

   BsdFmt_Output(const BsdFmt_Output&) = delete;
   BsdFmt_Output& operator=(const BsdFmt_Output&) = delete;

   size_t Total() const { return _next - _start + _dropped; }

   void Write(const char* text, size_t length) {
      if (length == 0) {
         return;
      }
      size_t stored = Room(length);
      memcpy(_next, text, stored);
      _next += stored;
   }

   void Fill(char c, size_t count) {
      if (count == 0) {
         return;
      }
      size_t stored = Room(count);
      memset(_next, c, stored);
      _next += stored;
   }

   void Fail() { _failed = true; }

   // For writing in place: null when less than `length` bytes are free.
   char* Direct(size_t length) {
      return static_cast<size_t>(_end - _next) >= length ? _next : nullptr;
   }
   void Advance(char* next) { _next = next; }

   // Terminates the text. A buffer that grew belongs to the caller on success and is freed on
   // failure. Returns the length of the full text, or -1.
   int Finish(bool ok, char** output) {
      ok = ok && !_failed && Total() <= INT_MAX;
      if (_terminated && _next != nullptr) {
         *_next = '\0';
      }
      if (_grows) {
         if (!ok) {
            free(_start);
         } else {
            *output = _start;
         }
      }
      return ok ? static_cast<int>(Total()) : -1;
   }

private:
   // Makes room if the buffer grows. Returns how much of `length` can be stored, and counts the
   // rest.
   size_t Room(size_t length) {
      size_t free = _end - _next;
      if (length <= free) [[likely]] {
         return length;
      }
      if (_grows && Grow(length)) {
         return length;
      }
      _dropped += length - free;
      return free;
   }

   bool Grow(size_t length) {
      size_t needed = Total() + length + 1;
      if (_failed || needed > INT_MAX + size_t{1}) {
         _failed = true;
         return false;
      }
      size_t capacity = _end - _start + 1;
      capacity *= (needed + capacity - 1) / capacity;
      auto* bigger = static_cast<char*>(realloc(_start, capacity));
      if (bigger == nullptr) {
         _failed = true;
         return false;
      }
      _next = bigger + (_next - _start);
      _start = bigger;
      _end = bigger + capacity - 1;
      return true;
   }

   char* _start;
   char* _next;
   char* _end;  // where the NUL goes at the latest
   size_t _dropped = 0;
   bool _terminated = false;
   bool _grows = false;
   bool _failed = false;
};
