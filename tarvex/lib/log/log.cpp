#include "tarvex/lib/log/log.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <utility>

#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/lib/log/early_buffer.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/platform/thread.h"

struct LogOutput {
   Util_Owned<> name;
   LogCallback callback;
   int32_t level;
};

namespace {

constexpr size_t kMessageSize = 320;
constexpr size_t kLongMessageSize = 32768;
constexpr size_t kRoomForNewline = 1;

// All constant-initialised: messages come before main and after the last destructor.
constinit std::atomic<MXUserRecLock*> lockStorage{nullptr};
constinit std::array<std::atomic<LogOutput*>, 10> outputs{};  // never removed
constinit std::atomic<size_t> outputCount{0};
constinit std::atomic<int32_t> threshold{kLogInfo};
constinit LogEarlyBuffer earlyBuffer;

// Whether lines go to the early buffer: until the first output has got all that waits there, so
// that what a thread logs meanwhile does not overtake its earlier lines.
constinit std::atomic<bool> parking{true};
constinit std::atomic<uint32_t> replayingThread{0};

constinit std::array<std::atomic<char*>, 4> identity{};

// Guards the registration of outputs and the early buffer; never held while a callback runs.
class LogGuard {
public:
   LogGuard()
         : _lock(MXUser_CreateSingletonRecLockInt(&lockStorage, "logLock", 0xFF000002)),
           _nested(MXUser_IsCurThreadHoldingRecLock(_lock)),
           _hold(_lock) {}

   // False when the early buffer may be half changed: in a signal handler that interrupted this
   // very thread, or in a panicking process that could not have the lock.
   bool IsSound() const { return !_nested && MXUser_IsCurThreadHoldingRecLock(_lock); }

private:
   MXUserRecLock* const _lock;
   const bool _nested;
   const MXUserRecGuard _hold;
};

class ErrorKeeper {
public:
   ~ErrorKeeper() {
      Tarvex::Platform::SetLastError(_lastError);
      errno = _errno;
   }

private:
   const int32_t _lastError = Tarvex::Platform::GetLastError();
   const int _errno = errno;
};

// Room for a long message: a static block, or one from the heap while another thread has that. Null
// when there is no memory either.
class Scratch {
public:
   Scratch()
         : _isStatic(!_taken.exchange(true, std::memory_order_acquire)),
           _bytes(_isStatic ? _block
                            : static_cast<char*>(malloc(kLongMessageSize + kRoomForNewline))) {}
   ~Scratch() {
      if (_isStatic) {
         _taken.store(false, std::memory_order_release);
      } else {
         free(_bytes);
      }
   }
   Scratch(const Scratch&) = delete;
   Scratch& operator=(const Scratch&) = delete;

   char* Bytes() { return _bytes; }

private:
   static constinit inline std::atomic<bool> _taken{false};
   static constinit inline char _block[kLongMessageSize + kRoomForNewline] = {};

   const bool _isStatic;
   char* const _bytes;
};

bool IsLevel(int32_t level) {
   return (level >= kLogAudit && level < kLogDebug && level % 5 == 0) ||
          (level >= kLogDebug && level <= kLogDebug + 10);
}

// Ends a text that was cut with a newline in place of its last character. Returns its length.
size_t LogEnsureNewline(char* text) {
   size_t end = strlen(text);
   while (end > 0 && (text[--end] & 0xC0) == 0x80) {
   }
   strcpy(text + end, "\n");
   return end + 1;
}

void LogDeliverToOutputs(int32_t level, char* line, size_t length) {
   const char next = std::exchange(line[length], '\0');
   const size_t count = outputCount.load(std::memory_order_acquire);
   for (size_t i = 0; i < count; ++i) {
      const LogOutput* const output = outputs[i].load(std::memory_order_relaxed);
      if (output->level < level) {
         continue;
      }
      // A callback may change its line, so all but the last get one of their own.
      const Util_Owned<> copy(i + 1 < count ? strdup(line) : nullptr);
      output->callback(level, copy != nullptr ? copy.get() : line);
   }
   line[length] = next;
}

// False when the line is to be delivered at once. There is room for a newline behind it.
bool Park(const LogLineHeader& header, char* line, size_t length) {
   const LogGuard guard;
   const bool hasOutput = outputCount.load(std::memory_order_relaxed) > 0;
   if (!parking.load(std::memory_order_relaxed) || !guard.IsSound() ||
       (hasOutput && !earlyBuffer.HasRoom(length + 1))) {
      return false;
   }
   const char next = line[length];
   if (line[length - 1] != '\n') {
      line[length++] = '\n';
   }
   earlyBuffer.Append(header, std::string_view(line, length));
   line[length] = next;
   return true;
}

bool ShouldPark() {
   if (!parking.load(std::memory_order_acquire)) [[likely]] {
      return false;
   }
   const bool hasOutput = outputCount.load(std::memory_order_acquire) > 0;
   return !hasOutput || (!Tarvex::Platform::IsPanicking() &&
                         replayingThread.load() != Tarvex::Platform::ThreadId());
}

void LogEmitLines(int32_t level, char* text, size_t length) {
   const bool park = ShouldPark();
   LogLineHeader header;
   if (park) {
      header = MakeLogLineHeader(level);
   }
   for (char* const end = text + length; text != end;) {
      const void* const newline = memchr(text, '\n', end - text);
      const size_t piece =
            newline != nullptr ? static_cast<const char*>(newline) + 1 - text : end - text;
      if (!park || !Park(header, text, piece)) {
         LogDeliverToOutputs(level, text, piece);
      }
      header.continuation = 'T';
      text += piece;
   }
}

// Hands out what waits, and what other threads log meanwhile. Those who log faster than the
// callback takes lines must not keep this thread for ever: after two buffers full they deliver for
// themselves.
void LogReplayBuffer() {
   replayingThread.store(Tarvex::Platform::ThreadId());
   Scratch scratch;
   char* const line = scratch.Bytes();
   for (size_t delivered = 0;;) {
      LogLineHeader header;
      size_t length;
      {
         const LogGuard guard;
         if (line == nullptr || earlyBuffer.IsEmpty() || !guard.IsSound()) {
            parking.store(false, std::memory_order_release);
            break;
         }
         length = earlyBuffer.Take(header, line);
         delivered += sizeof header + length;
         if (delivered > 2 * LogEarlyBuffer::kSize) {
            parking.store(false, std::memory_order_release);
         }
      }
      LogDeliverToOutputs(header.level, line, length);
   }
   replayingThread.store(0);
}

}  // namespace

void LogV(int32_t level, const char* format, va_list arguments) {
   const ErrorKeeper keeper;
   if (!IsLevel(level)) {
      level = kLogInfo;
   }
   if (level != kLogAudit && level > threshold.load(std::memory_order_relaxed)) {
      return;
   }
   va_list again;
   va_copy(again, arguments);
   char message[kMessageSize + kRoomForNewline];
   const int length = Str_Vsnprintf(message, kMessageSize, format, arguments);
   if (length >= 0) [[likely]] {
      LogEmitLines(level, message, length);
   } else {
      Scratch scratch;
      char* text = message;
      int whole = -1;
      if (scratch.Bytes() != nullptr) {
         text = scratch.Bytes();
         whole = Str_Vsnprintf(text, kLongMessageSize, format, again);
      }
      LogEmitLines(level, text, whole >= 0 ? whole : LogEnsureNewline(text));
   }
   va_end(again);
}

void Log_Level(int32_t level, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   LogV(level, format, arguments);
   va_end(arguments);
}

void Log(const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   LogV(kLogInfo, format, arguments);
   va_end(arguments);
}

void Warning(const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   LogV(kLogWarning, format, arguments);
   va_end(arguments);
}

LogOutput* Log_NewCustomOutput(const char* name, LogCallback callback, int32_t level) {
   const bool levelFits = level == -1 || (level >= kLogAudit && level <= kLogDebug + 10);
   if (name == nullptr || *name == '\0' || callback == nullptr || !levelFits) {
      return nullptr;
   }
   return new (std::nothrow) LogOutput{Util_Owned<>(Util_StrdupOrPanic(name)), callback, level};
}

bool Log_RegisterOutput(LogOutput* output) {
   {
      const LogGuard guard;
      const size_t count = outputCount.load(std::memory_order_relaxed);
      if (count == outputs.size()) {
         return false;
      }
      for (size_t i = 0; i < count; ++i) {
         if (strcmp(outputs[i].load()->name.get(), output->name.get()) == 0) {
            return false;
         }
      }
      if (count == 0 || output->level > threshold.load()) {
         threshold.store(output->level);
      }
      outputs[count].store(output, std::memory_order_relaxed);
      outputCount.store(count + 1, std::memory_order_release);
      if (count > 0) {
         return true;
      }
   }
   LogReplayBuffer();
   return true;
}

void Log_DisposeOutput(LogOutput* output) {
   const LogGuard guard;
   for (const std::atomic<LogOutput*>& registered : outputs) {
      if (registered.load(std::memory_order_relaxed) == output) {
         return;
      }
   }
   delete output;
}

LogOutput* Log_RegisterCustomOutput(int32_t, LogCallback callback, int32_t level) {
   LogOutput* const output = Log_NewCustomOutput("custom", callback, level);
   if (output != nullptr && !Log_RegisterOutput(output)) {
      Log_DisposeOutput(output);
      return nullptr;
   }
   return output;
}

void Log_SetIdentity(const char* productName, const char* version, const char* buildNumber,
                     const char* buildType) {
   const std::array<const char*, 4> values{productName, version, buildNumber, buildType};
   for (size_t i = 0; i < values.size(); ++i) {
      char* kept = nullptr;
      char* const copy = Util_StrdupOrPanic(values[i]);
      if (copy != nullptr && !identity[i].compare_exchange_strong(kept, copy)) {
         free(copy);
      }
   }
}
