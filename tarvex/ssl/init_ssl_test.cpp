#include <gtest/gtest.h>

#include "tarvex/app/init_app.h"
#include "tarvex/config/config_factory.h"
#include "tarvex/crash/exit.h"
#include "tarvex/lib/ssl/initialisation.h"
#include "tarvex/ssl/handshake_timeout.h"
#include "tarvex/ssl/ssl_context_impl.h"
#include "tarvex/testing/child_process.h"

namespace Tarvex::Ssl {
namespace {

using InitSslTest = ChildProcessTest;

TEST_F(InitSslTest, FollowsTheSettingsOfTheApplication) {
   EXPECT_EQ(Run([] {
                Ref<Service::Config> config;
                Ref<Service::Config::View> view;
                Service::CreateScratchConfig(config);
                config->GetRootView(view);
                view->Set("tarvex/ssl/handshakeTimeoutMs", 5000);
                view->Set("tarvex/ssl/cipherList", "ECDHE-RSA-AES256-GCM-SHA384");
                Service::InitApp(config.Get());
                InitSSL("");
                InitSSL("/elsewhere");
                EXPECT_EQ(GetHandshakeTimeout(), std::chrono::seconds(5));
                SetVerifySSLCertificates(VerifyType::kWarn);
                EXPECT_NE(SSL_GetVerifySSLCertificates(), 0);

                Ref<Crypto::KeyStore> store;
                Crypto::CreateKeyStore(nullptr, nullptr, {}, store);
                Ref<SSLContext> context;
                CreateSSLContext(store.Get(), false, context);
                const STACK_OF(SSL_CIPHER)* ciphers =
                      SSL_CTX_get_ciphers(Asio::GetAsioSslContext(context.Get())->native_handle());
                // Those of TLS 1.3, which is off, are always there.
                std::string names;
                for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
                   const std::string name = SSL_CIPHER_get_name(sk_SSL_CIPHER_value(ciphers, i));
                   names += name.starts_with("TLS_") ? "" : name;
                }
                EXPECT_EQ(names, "ECDHE-RSA-AES256-GCM-SHA384");
                System::QuickExit(testing::Test::HasFailure() ? 1 : 0);
             }),
             0)
         << Output();
}

}  // namespace
}  // namespace Tarvex::Ssl
