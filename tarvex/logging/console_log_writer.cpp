#include "tarvex/logging/console_log_writer.h"

#include <string_view>

#include "tarvex/core/exception.h"
#include "tarvex/logging/line_format.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/standard_streams.h"

namespace Tarvex::Service {

namespace {

constexpr std::chrono::seconds kPatience{3};
constexpr std::string_view kGap = "\r\nLines are missing here: nobody read them\r\n";

// A pipe takes that much without anything of other programs in between.
constexpr size_t kPieceSize = 4096;

bool WriteInPieces(std::string_view text) {
   while (!text.empty()) {
      const size_t piece = text.size() > kPieceSize ? FindCut(text, kPieceSize) : text.size();
      if (!Platform::WriteOutputInTime(text.data(), piece, kPatience)) {
         return false;
      }
      text.remove_prefix(piece);
   }
   return true;
}

}  // namespace

void ConsoleLogWriter::Write(const char* data, int32_t length) {
   if ((!_isStuck || Platform::WriteOutputInTime(kGap.data(), kGap.size(), {})) &&
       WriteInPieces({data, static_cast<size_t>(length)})) {
      _isStuck = false;
      return;
   }
   if (Platform::GetLastError() != Platform::kErrorTimeout) {
      throw SystemException();
   }
   _isStuck = true;
}

}  // namespace Tarvex::Service
