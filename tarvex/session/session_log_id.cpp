#include "tarvex/session/session_log_id.h"

#include "tarvex/core/reader_writer.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/digest/sha1.h"

namespace Tarvex {

namespace {

constexpr size_t kShownBytes = 6;

void WriteDigest(Writer* writer, const PrintFormatter::FormatValue& value, const char*) {
   const auto& id = *static_cast<const std::string*>(value.pointer);
   SHA1Context context;
   uint8_t digest[kSha1Size];
   SHA1Init(&context);
   SHA1Update(&context, id.data(), id.size());
   SHA1Final(digest, &context);
   const std::string text = StringUtil::HexEncode({digest, digest + kShownBytes});
   writer->Write(text.data(), static_cast<int32_t>(text.size()));
}

}  // namespace

SessionLogId::SessionLogId(const std::string& id)
      : PrintFormatter(&WriteDigest, FormatValue{.pointer = &id}) {}

}  // namespace Tarvex
