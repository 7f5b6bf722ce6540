/*
 * Turns bytes into Base64 text and back, and makes UUID texts, either random or from the SHA-1 of
 * given data. The overloads share one encoder and one decoder, and both kinds of UUID pass through
 * JoinUuid, which checks and frees the text it is given. A UUID that cannot be made ends in Panic,
 * a malformed Base64 text in an exception.
 */
#include <cstdlib>
#include <memory>

#include "tarvex/core/string_util.h"
#include "tarvex/lib/digest/sha1.h"
#include "tarvex/lib/host/uuid.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/string/base64.h"

namespace Tarvex::StringUtil {

namespace {

// The joined form of a spaced UUID text, which it frees.
std::string JoinUuid(char* spaced) {
   const std::unique_ptr<char, decltype(&std::free)> text(spaced, &std::free);
   // Room for 36 characters and the closing zero.
   char joined[37];
   if (!text) {
      Panic("UUID generation failure");
   }
   if (!UUID_FormatRfc4122(text.get(), joined, sizeof joined)) {
      Panic("UUID pack text failure");
   }
   return joined;
}

}  // namespace

std::string Base64Encode(const void* data, uint64_t length) {
   // The data pointer of an empty vector may be null, so the library is not called for it.
   if (length == 0) {
      return {};
   }
   std::string text(Base64_EncodedLength(data, length), '\0');
   size_t written = 0;
   Base64_Encode(data, length, text.data(), text.size(), &written);
   text.resize(written);
   return text;
}

std::string Base64Encode(const std::string& data) {
   return Base64Encode(data.data(), data.size());
}

std::string Base64Encode(const std::vector<uint8_t>& data) {
   return Base64Encode(data.data(), data.size());
}

namespace {

template <typename Container>
void Decode(const std::string& text, Container& out) {
   out.resize(Base64_DecodedLength(text.c_str(), text.size()));
   size_t length = 0;
   if (!Base64_Decode(text.c_str(), out.data(), out.size(), &length)) {
      // Emptied first, so that a caller who catches the exception finds no half-decoded bytes.
      out.clear();
      throw Base64FormatException();
   }
   out.resize(length);
}

}  // namespace

std::string Base64Decode(const std::string& text) {
   std::string data;
   Decode(text, data);
   return data;
}

void Base64Decode(const std::string& text, std::vector<uint8_t>& out) {
   Decode(text, out);
}

std::string GenerateUuid() {
   return JoinUuid(UUID_CreateRandom());
}

std::string MakeSha1Uuid(const void* data, int32_t length) {
   SHA1Context context;
   uint8_t digest[kSha1Size];
   SHA1Init(&context);
   SHA1Update(&context, data, length);
   SHA1Final(digest, &context);
   return JoinUuid(UUID_FormatSpaced(digest));
}

}  // namespace Tarvex::StringUtil
