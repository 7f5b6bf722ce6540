#include "tarvex/logging/console_log_writer.h"

#include <string_view>

#include "tarvex/core/exception.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/standard_streams.h"

namespace Tarvex::Service {

namespace {

constexpr int64_t kPatience = 3'000'000;
constexpr std::string_view kGap = "\r\nLines are missing here: nobody read them\r\n";

}  // namespace

void ConsoleLogWriter::Write(const char* data, int32_t length) {
   if ((!_isStuck || Platform::WriteOutputInTime(kGap.data(), kGap.size(), 0)) &&
       Platform::WriteOutputInTime(data, length, kPatience)) {
      _isStuck = false;
      return;
   }
   if (Platform::GetLastError() != Platform::kErrorTimeout) {
      throw SystemException();
   }
   _isStuck = true;
}

}  // namespace Tarvex::Service
