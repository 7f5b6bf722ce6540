#include "tarvex/lib/unicode/wide.h"

#include <cstdlib>
#include <cstring>
#include <set>
#include <string>

#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/lib/unicode/unicode.h"
#include "tarvex/lib/unicode/utf_codec.h"
#include "tarvex/platform/charset.h"
#include "tarvex/platform/module.h"
#include "tarvex/platform/mutex.h"

using namespace Tarvex;

char16_t* Win32U_MultiByteToWideAlloc(const char* text, uint32_t codePage) {
   constexpr uint32_t kUtf8 = 65001;
   std::u16string units;
   const bool valid = codePage == kUtf8
                            ? DecodeUtf8(text, units)
                            : Platform::DecodeCharset("CP" + std::to_string(codePage), text, units);
   if (!valid) {
      return nullptr;
   }
   const std::string_view bytes(reinterpret_cast<const char*>(units.data()), units.size() * 2);
   return reinterpret_cast<char16_t*>(NewText(bytes, sizeof(char16_t)));
}

char16_t* Win32U_Utf8ToWide(const char* text) {
   return Win32U_MultiByteToWideAlloc(text, 65001);
}

const char* Win32U_Getenv(const char* name) {
   const char* value = getenv(name);
   if (value == nullptr) {
      return nullptr;
   }
   char* text = Unicode_AllocWithLength(value, -1, kEncodingDefault);
   // Values are few and change seldom, so each is kept once and never freed.
   static constinit Platform::Mutex lock;
   static std::set<std::string>& kept = *new std::set<std::string>;
   const Platform::MutexLock guard(lock);
   const char* result = kept.insert(text).first->c_str();
   free(text);
   return result;
}

const void* Win32U_GetModuleHandleOfAddress(const void* address) {
   Platform::Module module;
   return Platform::FindModule(address, module) ? reinterpret_cast<const void*>(module.base)
                                                : nullptr;
}

char* Win32U_GetModulePathOfAddress(const void* address) {
   Platform::Module module;
   return Platform::FindModule(address, module)
                ? Unicode_AllocWithLength(module.path.data(), module.path.size(), kEncodingDefault)
                : nullptr;
}
