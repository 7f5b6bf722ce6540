#pragma once

#include <cstdint>
#include <deque>
#include <exception>
#include <string>
#include <string_view>

#include "tarvex/core/file_roller.h"

namespace Tarvex::System {

// Writes a log into a series of files, each up to a size. A text that fits into a file is never
// parted between two. When the next file cannot be made, writing goes on in the old one, and the
// roll is tried again soon. When somebody has removed the current file or moved it away, the next
// one is begun within a second. What a full disk does not take, or a missing folder, waits in
// memory, up to 4 MB, for the next write. In a panicking process all goes into the current file,
// what waits first. One thread at a time.
class RolloverLogWriterImpl : public ObjectImpl, public virtual Writer {
public:
   // Begins a new file at once, also on a full disk. Throws when it cannot be made.
   RolloverLogWriterImpl(int64_t maxFileSize, FileRoller* roller);

   // Throws what made a roll or a write fail. The text is not lost by that.
   void Write(const char* data, int32_t length) override;
   void Close() override;

protected:
   void RollToNextFile();

private:
   bool TryRoll(std::exception_ptr& failure);
   // False when there is no file that anybody could find.
   bool EnsureFileIsThere(std::exception_ptr& failure);
   // Cuts off the text what has been written of it.
   void Put(std::string_view& text, std::exception_ptr& failure);
   void PutWaiting(std::exception_ptr& failure);
   void KeepWaiting(std::string_view text);
   void WriteInPanic(const char* data, int32_t length);

   int64_t _remaining;  // of the current file; the header and the end mark do not count
   const int64_t _maxFileSize;
   Ref<Writer> _writer;  // null once closed
   Ref<Writer> _next;    // made by a roll that then failed; the next try goes on with it
   const Ref<FileRoller> _roller;
   int64_t _nextTry = 0;  // after a failed roll
   int64_t _nextCheck = 0;
   bool _isGone = false;  // the current file
   std::deque<std::string> _waiting;
   bool _waitingChanges = false;  // a thread is at it, or has stopped there in a panic
   size_t _toldInPanic = 0;       // of those that wait
   size_t _waitingSize = 0;
   bool _waitingIsFull = false;  // what has come since is lost
};

}  // namespace Tarvex::System
