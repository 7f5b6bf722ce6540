/*
 * Each write first makes sure that the current file can still be found, then puts out what waits
 * in memory, and only then the new text. Put rolls to the next file when the current one has too
 * little room, and cuts off the text what was written, so that the rest can wait. Failures are
 * collected in an exception_ptr on the way and thrown at the end, when the text has been dealt
 * with. A panic takes a path of its own that neither rolls nor changes the queue.
 */
#include "tarvex/logging/rollover_log_writer_impl.h"

#include <exception>
#include <string>
#include <string_view>

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/type_name.h"
#include "tarvex/logging/line_format.h"
#include "tarvex/logging/log_header.h"
#include "tarvex/logging/rolled_file_writer.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/system/clock.h"

namespace Tarvex::System {

namespace {

constexpr int64_t kRetryInterval = 100'000;
constexpr int64_t kCheckInterval = 500'000;
constexpr size_t kMaxWaitingSize = 4 * 1024 * 1024;
constexpr std::string_view kRotated = "Writer rotated...";
constexpr std::string_view kGap =
      "Lines are missing here: for too long they could not be written\r\n";

std::string Describe(const std::exception_ptr& failure) {
   // The clause for Exception has to stand before that for std::exception, which would catch it
   // too.
   try {
      std::rethrow_exception(failure);
   } catch (const Exception& exception) {
      return ASPrint("Failed to roll: %1", static_cast<const std::exception*>(&exception));
   } catch (const std::exception& exception) {
      return ASPrint("Failed to roll: %1(%2)", GetTypeName(typeid(exception)), exception.what());
   } catch (...) {
      return "Failed to roll: unknown exception";
   }
}

std::string MakeHeader() {
   const Ref<StringWriter> header = CreateStringWriter();
   Service::WriteLogHeader(header.Get());
   return header->GetString();
}

// In one piece, so that a full disk leaves nothing of it.
void WriteWhole(Writer* writer, const std::string& text) {
   writer->Write(text.data(), static_cast<int32_t>(text.size()));
}

}  // namespace

RolloverLogWriterImpl::RolloverLogWriterImpl(int64_t maxFileSize, FileRoller* roller)
      : _remaining(maxFileSize), _maxFileSize(maxFileSize), _roller(roller) {
   _roller->RollWriter(_writer);
   const std::string header = MakeHeader();
   try {
      WriteWhole(_writer.Get(), header);
   } catch (const SystemException& error) {
      // A disk that is full now will have room again, long before the process ends.
      Service::LogDefault(Service::Logger::kWarning, "The log files take nothing yet: %1", &error);
      // As the first in the queue, the header still comes before any line.
      KeepWaiting(header);
   }
}

void RolloverLogWriterImpl::RollToNextFile() {
   if (!_next) {
      _roller->RollWriter(_next);
   }
   // Until the header is written, _writer and _remaining stay as they were, so a failure here
   // leaves the old file in use. _next is kept, and the next try does not make another file.
   WriteWhole(_next.Get(), MakeHeader());
   const Ref<Writer> old = std::exchange(_writer, std::move(_next));
   _remaining = _maxFileSize;
   // The old file is finished; what goes wrong there is no reason to write into it again.
   try {
      old->Write(kRotated.data(), kRotated.size());
   } catch (const Exception&) {
   }
   old->Close();
}

bool RolloverLogWriterImpl::TryRoll(std::exception_ptr& failure) {
   // Zero means that no failed roll is pending. After a failure at time 1,000,000, calls before
   // 1,100,000 return false without a try and without setting the failure.
   if (_nextTry > 0 && GetMonotonicTime() < _nextTry) {
      return false;
   }
   try {
      RollToNextFile();
      _nextTry = 0;
      return true;
   } catch (...) {
      failure = std::current_exception();
   }
   // Read before _nextTry is overwritten: only the first failure in a row is noted in the log,
   // while each failed try is handed to the caller.
   const bool isFirst = _nextTry == 0;
   _nextTry = GetMonotonicTime() + kRetryInterval;
   if (!isFirst) {
      return false;
   }
   try {
      const std::string text = Describe(failure) + "\r\n";
      _writer->Write(text.data(), static_cast<int32_t>(text.size()));
   } catch (const Exception&) {
      // The disk may be full; the caller learns of the failure all the same.
   }
   return false;
}

bool RolloverLogWriterImpl::EnsureFileIsThere(std::exception_ptr& failure) {
   const int64_t now = GetMonotonicTime();
   // Once the file is known to be gone it is not checked again; _isGone stays set until a roll
   // succeeds, and Write keeps its texts in memory meanwhile.
   if (now >= _nextCheck && !_isGone) {
      _nextCheck = now + kCheckInterval;
      const auto* const file = dynamic_cast<RolledFileWriter*>(_writer.Get());
      if (file && file->IsGone()) {
         _isGone = true;
         Service::LogDefault(Service::Logger::kWarning,
                             "The log file %1 was removed or moved away: going on in a new one",
                             file->GetPath());
      }
   }
   if (_isGone && TryRoll(failure)) {
      _isGone = false;
   }
   return !_isGone;
}

void RolloverLogWriterImpl::KeepWaiting(std::string_view text) {
   if (_waitingIsFull) {
      return;
   }
   // With 4,194,000 bytes waiting, a text of 300 still fits below the limit of 4,194,304. One of
   // 400 does not: the gap line takes its place, and later texts are dropped until PutWaiting has
   // emptied the queue.
   _waitingIsFull = _waitingSize + text.size() > kMaxWaitingSize;
   _waitingChanges = true;
   _waiting.emplace_back(_waitingIsFull ? kGap : text);
   _waitingChanges = false;
   _waitingSize += _waiting.back().size();
}

void RolloverLogWriterImpl::Put(std::string_view& text, std::exception_ptr& failure) {
   try {
      while (!text.empty()) {
         const auto size = static_cast<int64_t>(text.size());
         size_t piece = text.size();
         // With 200 left of 1000, a text of 300 goes whole into the next file. If the roll fails,
         // it goes whole into the old one and _remaining becomes -100, so the next text tries to
         // roll again. Only a text that exceeds even a fresh file is cut, and the loop goes on
         // with the rest.
         if (_remaining < size && TryRoll(failure) && _remaining < size) {
            piece = Service::FindCut(text, _remaining);
         }
         _writer->Write(text.data(), static_cast<int32_t>(piece));
         _remaining -= static_cast<int64_t>(piece);
         text.remove_prefix(piece);
      }
   } catch (const SystemException& error) {
      failure = std::current_exception();
      // Nothing has been counted yet when _remaining is still at its maximum; another new file
      // would then take no more than this one.
      if (error.ErrorId() == Platform::kErrorFileTooLarge && _remaining < _maxFileSize) {
         _remaining = 0;  // the next file will take more
      }
   } catch (...) {
      failure = std::current_exception();
   }
}

void RolloverLogWriterImpl::PutWaiting(std::exception_ptr& failure) {
   while (!_waiting.empty()) {
      // Stays set during the write as well, since the front text may be partly in the file:
      // WriteInPanic then leaves the queue alone.
      _waitingChanges = true;
      std::string_view text = _waiting.front();
      Put(text, failure);
      // If 600 of 1000 bytes were written, the size drops by 600 and the last 400 stay at the
      // front.
      _waitingSize -= _waiting.front().size() - text.size();
      const bool isDone = text.empty();
      if (isDone) {
         _waiting.pop_front();
      } else {
         _waiting.front() = std::string(text);
      }
      _waitingChanges = false;
      if (!isDone) {
         return;
      }
   }
   _waitingIsFull = false;
}

// Another thread may have stopped anywhere in here. To change files could take for ever.
void RolloverLogWriterImpl::WriteInPanic(const char* data, int32_t length) {
   auto* const file = dynamic_cast<RolledFileWriter*>(_writer.Get());
   if (!file) {
      _writer->Write(data, length);
      return;
   }
   // Counts on instead of removing texts, which would touch the heap. A later call goes on behind
   // those already written, and a failure here does not keep the new text from being tried.
   while (!_waitingChanges && _toldInPanic < _waiting.size()) {
      const std::string& text = _waiting[_toldInPanic];
      if (!file->WriteInPanic(text.data(), static_cast<int32_t>(text.size()))) {
         break;
      }
      ++_toldInPanic;
   }
   file->WriteInPanic(data, length);
}

void RolloverLogWriterImpl::Write(const char* data, int32_t length) {
   if (length <= 0 || !_writer) {
      return;
   }
   if (Platform::IsPanicking()) [[unlikely]] {
      WriteInPanic(data, length);
      return;
   }
   std::exception_ptr failure;
   std::string_view text(data, length);
   if (EnsureFileIsThere(failure)) {
      PutWaiting(failure);
      // While older texts still wait, the new one must queue behind them to keep the order.
      if (_waiting.empty()) {
         Put(text, failure);
      }
   }
   if (!text.empty()) {
      KeepWaiting(text);
   }
   // Thrown only now, when the text is written or has gone to KeepWaiting, so a caller need not
   // write it again. A failed roll can be reported even though the text is in the old file.
   if (failure) {
      std::rethrow_exception(failure);
   }
}

void RolloverLogWriterImpl::Close() {
   if (!_writer) {
      return;
   }
   std::exception_ptr failure;
   PutWaiting(failure);
   // The member is null before the file is closed, so that a later Write or Close returns at once,
   // even if this Close throws.
   std::exchange(_writer, nullptr)->Close();
}

}  // namespace Tarvex::System
