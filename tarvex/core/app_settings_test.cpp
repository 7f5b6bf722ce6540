/*
 * Checks that services can be made before the application is initialised, and that its settings
 * are seen afterwards. The body runs in a child process, where it can create the one application
 * object and exit without ending the other tests. A connection limit serves as the probe, read
 * from a newly made object before and after Init.
 */
#include "tarvex/core/app_settings.h"

#include "tarvex/app/init_app.h"
#include "tarvex/config/config_factory.h"
#include "tarvex/crash/exit.h"
#include "tarvex/http/server/http_svc.h"
#include "tarvex/proxy/connections_per_endpoint.h"
#include "tarvex/proxy/proxy_svc.h"
#include "tarvex/testing/child_process.h"

using namespace Tarvex;

using AppSettingsTest = ChildProcessTest;

// A host may make its services between CreateApp and Init.
TEST_F(AppSettingsTest, AreThereOnceTheApplicationIsInitialised) {
   EXPECT_EQ(Run([] {
                Service::CreateApp();
                Ref<Http::HttpSvc> service;
                Http::CreateHttpSvc(nullptr, nullptr, {}, service);
                EXPECT_TRUE(service);
                EXPECT_TRUE(
                      Http::CreateReverseHttpProxy(nullptr, nullptr, nullptr, 443, false, nullptr));
                const auto getLimit = [] {
                   return Http::MakeConnectionsPerEndpoint()->GetDefaultMaxConnectionsPerEndpoint();
                };
                EXPECT_EQ(getLimit(), 0u);

                // Only the defaults have it.
                Ref<Service::Config> config;
                Service::CreateScratchConfig(config);
                Ref<Service::Config::View> defaults;
                config->GetDefaults(defaults);
                defaults->Set("proxy/defaultMaxConnectionsPerEndpoint", 7);
                Service::GetApp()->Init(config.Get());
                EXPECT_EQ(getLimit(), 7u);
                // Turns failed expectations into a nonzero exit code, which the parent compares
                // with 0.
                System::QuickExit(HasFailure());
             }),
             0)
         << Output();
}
