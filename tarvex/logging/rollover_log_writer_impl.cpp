#include "tarvex/logging/rollover_log_writer_impl.h"

#include <exception>
#include <string>
#include <string_view>

#include "tarvex/core/exception.h"
#include "tarvex/core/type_name.h"
#include "tarvex/logging/log_header.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/system/clock.h"

namespace Tarvex::System {

namespace {

constexpr int64_t kRetryInterval = 100'000;
constexpr std::string_view kRotated = "Writer rotated...";

std::string Describe(const std::exception_ptr& failure) {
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

// In one piece, so that a full disk leaves nothing of it.
void WriteHeader(Writer* writer) {
   const Ref<StringWriter> header = CreateStringWriter();
   Service::WriteLogHeader(header.Get());
   writer->Write(header->GetString().data(), header->GetLength());
}

}  // namespace

RolloverLogWriterImpl::RolloverLogWriterImpl(int64_t maxFileSize, FileRoller* roller)
      : _remaining(maxFileSize), _maxFileSize(maxFileSize), _roller(roller) {
   _roller->RollWriter(_writer);
   WriteHeader(_writer.Get());
}

void RolloverLogWriterImpl::RollToNextFile() {
   if (!_next) {
      _roller->RollWriter(_next);
   }
   WriteHeader(_next.Get());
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
   if (_nextTry > 0 && GetMonotonicTime() < _nextTry) {
      return false;
   }
   const Platform::ProcessIdentityScope asProcess;  // the files are the process's own
   try {
      RollToNextFile();
      _nextTry = 0;
      return true;
   } catch (...) {
      failure = std::current_exception();
   }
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

void RolloverLogWriterImpl::Put(const char* data, int32_t length) {
   _writer->Write(data, length);
   _remaining -= length;
}

void RolloverLogWriterImpl::Write(const char* data, int32_t length) {
   if (length <= 0 || !_writer) {
      return;
   }
   std::exception_ptr failure;
   bool canRoll = _remaining >= length || TryRoll(failure);
   while (canRoll && _remaining < length) {
      // Longer than a file: parted behind the last line that fits, or where the file ends.
      const std::string_view fitting(data, _remaining);
      const size_t lineEnd = fitting.rfind('\n');
      const auto piece =
            static_cast<int32_t>(lineEnd == std::string_view::npos ? fitting.size() : lineEnd + 1);
      Put(data, piece);
      data += piece;
      length -= piece;
      canRoll = _remaining >= length || TryRoll(failure);
   }
   Put(data, length);
   if (failure) {
      std::rethrow_exception(failure);
   }
}

void RolloverLogWriterImpl::Close() {
   if (const Ref<Writer> writer = std::move(_writer)) {
      writer->Close();
   }
}

}  // namespace Tarvex::System
