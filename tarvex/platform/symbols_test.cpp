#include "tarvex/platform/symbols.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

using namespace Tarvex::Platform;

TEST(Symbols, FunctionsOfLibrariesThatComeLaterHaveNamesToo) {
   ASSERT_TRUE(LoadSymbols());
   void* const library = dlopen("libcrypto.so.3", RTLD_NOW);
   if (!library) {
      GTEST_SKIP() << "no library that is not here already";
   }
   const char* const function = static_cast<const char*>(dlsym(library, "OpenSSL_version_num"));
   Symbol symbol;
   EXPECT_TRUE(FindSymbol(function + 1, symbol));
   EXPECT_EQ(symbol.function, "OpenSSL_version_num");
}

TEST(Symbols, NamesAreReadableWithoutTheHeap) {
   const struct {
      const char* linkerName;
      const char* readable;
   } cases[] = {
         {"main", "main"},
         {"_Z3Runv", "Run"},
         {"_ZN1P5StartEv", "P::Start"},
         {"_ZTv0_n96_N1P5StartEv", "P::Start"},
         {"_ZThn16_N1P5StartEv", "P::Start"},
         {"_ZTchn16_v0_n24_NK1P4CopyEv", "P::Copy"},
         {"_ZN12_GLOBAL__N_14PushIiEEvT_", "_ZN12_GLOBAL__N_14PushIiEEvT_"},
         {"_ZTv", "_ZTv"},
         {"_ZTv0_n", "_ZTv0_n"},
   };
   for (const auto& c : cases) {
      char text[64];
      WriteReadableName(c.linkerName, text, sizeof text);
      EXPECT_STREQ(text, c.readable);
   }
}
