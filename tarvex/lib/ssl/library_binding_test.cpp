#include "tarvex/lib/ssl/library_binding.h"

#include <gtest/gtest.h>

#include "tarvex/ostrel.h"
#include "tarvex/testing/child_process.h"

#pragma GCC diagnostic ignored "-Wdeprecated-declarations"  // calls a function that is gone

using LibraryBindingTest = ChildProcessTest;

TEST_F(LibraryBindingTest, CallsArriveWithAllTheirArgumentsTheFirstOneToo) {
   const int result = Run([] {
      const auto* text = reinterpret_cast<const unsigned char*>("data");
      unsigned char out[64] = "";
      // SHA-256 gives 32 bytes, so 0 and 31 are the first and the last. Exit status 1 stands for
      // this call, 2 for the HMAC below.
      if (ostrel_SHA256(text, 4, out) != out || out[0] != 0x3a || out[31] != 0xb7) {
         _Exit(1);
      }
      unsigned length = 0;
      ostrel_HMAC(ostrel_EVP_sha256(), "key", 3, text, 4, out, &length);
      _Exit(length == 32 && out[0] == 0x50 && out[31] == 0xd0 ? 0 : 2);
   });
   EXPECT_EQ(result, 0) << Output();
}

TEST_F(LibraryBindingTest, AFunctionThatIsGoneEndsTheProcessByName) {
   EXPECT_EQ(Run([] { ostrel_SSL_state(nullptr); }), 255);
   EXPECT_NE(Output().find("SSL wrapper: invoked uninitialized function SSL_state!"),
             std::string::npos)
         << Output();
}

TEST_F(LibraryBindingTest, PassesOverPairsThatAreOldIncompleteOrOpenToOthers) {
   const auto make = [this](const std::string& name, const char* version) {
      const std::string path = _folder + "/" + name;
      std::ofstream(path + ".c") << "unsigned long OpenSSL_version_num(void) { return " << version
                                 << "; }";
      return system(("cc -shared -fPIC -o " + path + " " + path + ".c").c_str()) == 0;
   };
   SSLLibraries libraries;
   const auto open = [&] { return SSLOpenLibrariesDerived(_folder + "/program", libraries); };
   EXPECT_FALSE(open());
   ASSERT_TRUE(make("libcrypto.so.3", "0x1010117fL"));
   EXPECT_FALSE(open()) << "without the TLS file";
   // This file reports version 0 to the end, yet the last open succeeds, so only the crypto file's
   // number counts.
   ASSERT_TRUE(make("libssl.so.3", "0"));
   EXPECT_FALSE(open()) << "too old";
   EXPECT_EQ(libraries.crypto, nullptr);
   ASSERT_TRUE(make("libcrypto.so.3", "0x30000000L"));
   std::filesystem::permissions(_folder, std::filesystem::perms::all);
   EXPECT_FALSE(open()) << "others may write";
   std::filesystem::permissions(_folder, std::filesystem::perms::owner_all);
   EXPECT_TRUE(open());
}
