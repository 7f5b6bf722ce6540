#include "tarvex/lib/dict/context_block.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "tarvex/lib/host/product_state.h"
#include "tarvex/lib/string/base64.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/module.h"
#include "tarvex/platform/path.h"

using namespace Tarvex;

namespace {

constexpr int32_t kSmallestBuffer = 1024;
constexpr size_t kRecordSize = 640;
constexpr int32_t kMostFrames = 64;
constexpr size_t kLongestText = 624;
constexpr uint32_t kLargestShortOffset = 0xFFFFFF;
constexpr char kLongOffset = static_cast<char>(0x80);

void AppendNumber(std::string& record, uint64_t value, int bytes) {
   for (int i = 0; i < bytes; i++) {
      record += static_cast<char>(value >> (8 * i));
   }
}

std::string MakeHeader() {
   std::string header;
   AppendNumber(header, 0x01BBAACC, 4);
   header += 'S';
   header += '\x04';
   AppendNumber(header, ProductState_GetProduct(), 4);
   AppendNumber(header, ProductState_GetBuildNumber(), 4);
   return header;
}

void AppendFrames(std::string& record, void* const* frames, int32_t count) {
   std::vector<uintptr_t> bases;
   for (int32_t i = 0; i < count; i++) {
      Platform::Module module;
      Platform::FindModule(frames[i], module);
      const size_t index = std::find(bases.begin(), bases.end(), module.base) - bases.begin();
      const auto offset =
            static_cast<uint32_t>(reinterpret_cast<uintptr_t>(frames[i]) - module.base);
      const bool isLong = offset > kLargestShortOffset;
      std::string entry(1, static_cast<char>(index | (isLong ? kLongOffset : 0)));
      AppendNumber(entry, offset, isLong ? 4 : 3);
      if (record.size() + entry.size() > kRecordSize) {
         return;
      }
      record += entry;
      if (index == bases.size()) {
         const std::string_view name = Platform::PathName(module.path);
         if (record.size() + name.size() + 1 > kRecordSize) {
            return;
         }
         record.append(name).push_back('\0');
         bases.push_back(module.base);
      }
   }
}

}  // namespace

int32_t Util_BacktraceContextBlock(int32_t count, void* const* frames, char* buffer, int32_t size,
                                   const char* text) {
   if (size < kSmallestBuffer) {
      return 0;
   }
   // Kept from the first trace on: later ones may come while the product state is locked.
   static const std::string& header = *new std::string(MakeHeader());
   count = std::clamp(count, 0, kMostFrames);
   std::string record = header;
   record += static_cast<char>(count);
   const size_t length = strlen(text);
   record.append(text, length <= kLongestText ? length : Str_CharacterCut(text, kLongestText));
   record += '\0';
   AppendFrames(record, frames, count);

   constexpr std::string_view kOpen = "[context]";
   constexpr std::string_view kClose = "[/context]";
   size_t written = 0;
   char* next = std::copy(kOpen.begin(), kOpen.end(), buffer);
   Base64_Encode(reinterpret_cast<const uint8_t*>(record.data()), record.size(), next, size - 20,
                 &written);
   next = std::copy(kClose.begin(), kClose.end(), next + written);
   *next = '\0';
   return 1;
}
