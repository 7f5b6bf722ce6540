#include "tarvex/logging/console_log_writer.h"

#include <string_view>

#include "tarvex/platform/wait.h"

namespace Tarvex::Service {

namespace {

constexpr int64_t kPatience = 3'000'000;
// A pipe that is ready takes this much at once.
constexpr size_t kPieceSize = 4096;
constexpr std::string_view kGap = "\r\nLines are missing here: nobody read them\r\n";

bool IsConsoleReady(int64_t timeout) {
   Platform::Watched output{.descriptor = 1, .forWriting = true, .ready = false};
   return Platform::WaitForDescriptors(&output, 1, timeout) != 0;
}

}  // namespace

void ConsoleLogWriter::Write(const char* data, int32_t length) {
   if (_isStuck) {
      if (!IsConsoleReady(0)) {
         return;
      }
      _console->Write(kGap.data(), kGap.size());
      _isStuck = false;
   }
   for (std::string_view text(data, length); !text.empty();) {
      if (!IsConsoleReady(kPatience)) {
         _isStuck = true;
         return;
      }
      const std::string_view piece = text.substr(0, kPieceSize);
      _console->Write(piece.data(), static_cast<int32_t>(piece.size()));
      text.remove_prefix(piece.size());
   }
}

}  // namespace Tarvex::Service
