// A host program: starts from its configuration file and runs until SIGINT or SIGTERM.
// Usage: demo [CONFIGURATION]

#include <csignal>
#include <cstdio>
#include <filesystem>
#include <optional>

#include "soap_service.h"
#include "tarvex/tarvex.h"
#include "web_service.h"

using namespace Tarvex;
using Service::Logger;

namespace {

Service::StaticLogger demoLog("Demo");

void Count(int from, int to) {
   int64_t sum = 0;
   for (int i = from; i <= to; ++i) {
      sum += i;
   }
   LogTo(demoLog, Logger::kInfo, "The numbers from %1 to %2 are %3 together", from, to, sum);
}

}  // namespace

int main(int argc, char** argv) {
   // Before any thread starts: all inherit it, so that only sigwait below takes these signals.
   sigset_t endSignals;
   sigemptyset(&endSignals);
   sigaddset(&endSignals, SIGINT);
   sigaddset(&endSignals, SIGTERM);
   pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);

   Service::SetAppInfo({"Demo", "1.0", 1, 0});
   System::SetCoreDumpMaxFiles(5);  // each may be as large as the process was
   const std::filesystem::path configuration = argc > 1 ? argv[1] : "demo.xml";
   std::optional<WebService> web;
   Ref<Soap::SoapSvc> soap;
   try {
      Service::InitApp(configuration);
      web.emplace(configuration.parent_path());
      soap = StartSoapService(configuration.parent_path());
   } catch (const std::exception& error) {
      // Nothing else may show it: the log may not be set up yet.
      fprintf(stderr, "Cannot start: %s\n", error.what());
      System::QuickExit(1);
   }

   Service::App* const app = Service::GetApp();
   for (int part = 0; part < 4; ++part) {
      app->GetThreadPool()->PostLongTask([part] { Count(part * 1000 + 1, part * 1000 + 1000); });
   }

   int signal = 0;
   sigwait(&endSignals, &signal);
   LogTo(demoLog, Logger::kInfo, "Ending on signal %1", signal);
   web->Stop();
   soap->Stop();
   app->Shutdown();
}
