/*
 * Checks how the settings under tarvex/ssl take effect in a whole process. Loading and setting up
 * the crypto library happens once for a process, so each scenario runs in a child of its own
 * through Run. The child builds a configuration with InitAppWith, uses the library and answers
 * with its exit code and its output, which the parent compares.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <sstream>

#include "tarvex/app/init_app.h"
#include "tarvex/config/config_factory.h"
#include "tarvex/crash/exit.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/lib/ssl/initialisation.h"
#include "tarvex/platform/module.h"
#include "tarvex/ssl/init_ssl.h"
#include "tarvex/ssl/ssl_context_impl.h"
#include "tarvex/testing/child_process.h"

namespace Tarvex::Ssl {
namespace {

using InitSslTest = ChildProcessTest;

void InitAppWith(const std::map<std::string, std::string>& settings) {
   Ref<Service::Config> config;
   Ref<Service::Config::View> view;
   Service::CreateScratchConfig(config);
   config->GetRootView(view);
   view->Set("log/outputToFiles", false);
   for (const auto& [key, value] : settings) {
      // The keys are relative: "fips" sets tarvex/ssl/fips.
      view->Set("tarvex/ssl/" + key, value);
   }
   Service::InitApp(config.Get());
}

Ref<SSLContext> MakeContext() {
   Ref<Crypto::KeyStore> store;
   // A store without key or certificate is enough here: making the context is what brings the
   // libraries in.
   Crypto::CreateKeyStore(nullptr, nullptr, {}, store);
   Ref<SSLContext> context;
   CreateSSLContext(store.Get(), false, context);
   return context;
}

std::string GetLibraryInUse() {
   Platform::Module module;
   // Goes from the address of a function to the module that holds it, so the answer is the file in
   // use and not the folder that was configured.
   Platform::FindModule(
         Platform::FindSymbol(Platform::FindLoadedModule("libcrypto.so.3"), "OpenSSL_version_num"),
         module);
   return std::string(module.path);
}

TEST_F(InitSslTest, WhoeverNeedsTheCryptoLibraryFirstGetsTheConfiguredOne) {
   Run([] {
      // Needs the crypto library and so loads it. No settings have been read in this child, so the
      // path printed next is that of the system's library.
      Crypto::TakeErrorText();
      puts(GetLibraryInUse().c_str());
      fflush(stdout);
   });
   std::istringstream output(Output());
   std::filesystem::path systems;
   output >> systems;
   std::filesystem::create_directory(_folder + "/own");
   // The copies differ from the system's libraries in their path alone, which is what
   // GetLibraryInUse looks at.
   for (const char* name : {"libcrypto.so.3", "libssl.so.3"}) {
      std::filesystem::copy_file(systems.parent_path() / name, _folder + "/own/" + name);
   }
   const auto use = [this](const std::string& folder) {
      return Run([&] {
         InitAppWith({{"libraryPath", folder}, {"handshakeTimeoutMs", "3000"}});
         MakeContext();
         const bool isOwn = GetLibraryInUse().starts_with(_folder + "/own/");
         // 1 means that the time-out was not taken over, 2 that the copy is in use, and 3 that
         // another library is.
         System::QuickExit(GetHandshakeTimeout() != std::chrono::seconds(3) ? 1 : isOwn ? 2 : 3);
      });
   };
   EXPECT_EQ(use(_folder + "/own"), 2) << Output();
   EXPECT_EQ(Output().find(", not one from "), std::string::npos) << Output();
   // A folder without the libraries does not end the process: it goes on with the system's
   // library, and the log names both places.
   EXPECT_EQ(use(_folder + "/mistyped"), 3) << Output();
   EXPECT_NE(Output().find(systems.string() + ", not one from " + _folder + "/mistyped"),
             std::string::npos)
         << Output();
}

// Its own clean-up, registered by whoever used it before, would free what threads still use. Where
// nobody did, all that the host has registered since the start runs, and what it writes is kept.
TEST_F(InitSslTest, TheProcessEndsBeforeTheCryptoLibraryIsCleanedUp) {
   for (const bool isHostFirst : {true, false}) {
      EXPECT_EQ(Run([isHostFirst] {
                   InitAppWith({});
                   // Exit handlers run in the reverse order of their registration. 98 says that
                   // this one was reached; 0 says that the process ended before it, so that
                   // neither 98 nor the 7 below became the exit code.
                   atexit([] { _Exit(98); });
                   if (isHostFirst) {
                      std::string failure;
                      Platform::LoadModule("libcrypto.so.3", failure);
                   }
                   MakeContext();
                   exit(7);
                }),
                isHostFirst ? 0 : 98)
            << Output();
      EXPECT_EQ(CountOf(Output(), "not using QuickExit()"), 1) << Output();  // of the first
   }
}

TEST_F(InitSslTest, NobodyUsesTheCryptoLibraryWithoutTheFipsModeAskedFor) {
   EXPECT_EQ(Run([this] {
                // OpenSSL looks for its FIPS provider in this folder.
                setenv("OPENSSL_MODULES", _folder.c_str(), 1);  // none there
                InitAppWith({{"fips", "true"}});
                Crypto::TakeErrorText();
                // Getting here would give 0 and mean that the library could be used without FIPS
                // mode; the 255 shows that the process ended earlier.
                System::QuickExit(0);
             }),
             255);
   EXPECT_NE(Output().find("FIPS APIs are not available"), std::string::npos) << Output();
}

TEST_F(InitSslTest, FollowsTheSettingsOfTheApplication) {
   EXPECT_EQ(Run([] {
                InitAppWith({{"handshakeTimeoutMs", "5000"},
                             {"protocols", "wrong"},
                             {"cipherList", "ECDHE-RSA-AES256-GCM-SHA384"},
                             {"curvesList", "wrong"}});
                InitSSL("");
                // Not the first call, so it takes the other branch of InitSSL; the settings read
                // before must survive it.
                InitSSL("/elsewhere");
                EXPECT_EQ(GetHandshakeTimeout(), std::chrono::seconds(5));
                SetVerifySSLCertificates(VerifyType::kWarn);
                EXPECT_NE(SSL_GetVerifySSLCertificates(), 0);

                const Ref<SSLContext> context = MakeContext();
                const STACK_OF(SSL_CIPHER)* ciphers =
                      SSL_CTX_get_ciphers(Asio::GetAsioSslContext(context.Get())->native_handle());
                // Those of TLS 1.3, which is off, are always there.
                std::string names;
                for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
                   const std::string name = SSL_CIPHER_get_name(sk_SSL_CIPHER_value(ciphers, i));
                   // The names are joined without a separator, so one cipher too many or too few
                   // changes the text.
                   names += name.starts_with("TLS_") ? "" : name;
                }
                EXPECT_EQ(names, "ECDHE-RSA-AES256-GCM-SHA384");
                // Carries the failed expectations of the child to the parent, which sees the exit
                // code.
                System::QuickExit(testing::Test::HasFailure() ? 1 : 0);
             }),
             0)
         << Output();
   // The context was made in spite of these two values, and each is reported a single time.
   for (const char* setting : {"protocols", "curvesList"}) {
      EXPECT_EQ(CountOf(Output(), std::string("the value 'wrong' of tarvex/ssl/") + setting), 1)
            << Output();
   }
}

}  // namespace
}  // namespace Tarvex::Ssl
