/*
 * Sets up TLS for the process. InitSSL runs Initialise once, which reads the settings, starts the
 * library and logs the outcome; a later call can at most ask for another library folder. The
 * handshake time-out is an atomic, so that threads can read it while the settings are being taken.
 */
#include <atomic>
#include <mutex>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/ssl/initialisation.h"
#include "tarvex/lib/ssl/library_binding.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/ssl/init_ssl.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Ssl {

using Service::LogDefault;
using Service::Logger;

namespace {

constinit std::atomic<std::chrono::microseconds> theHandshakeTimeout{std::chrono::seconds(20)};

void Initialise(const std::string& libraryDirectory) {
   // Has to come before SSL_Init, so that the configured folder and the wish for FIPS mode are
   // known when the library starts.
   ReadProcessSettings(Service::GetAppSettings("tarvex/ssl").Get());
   if (!libraryDirectory.empty()) {
      LogDefault(Logger::kInfo, "Not empty libdir = %1", libraryDirectory);
   }
   SSL_Init(nullptr, libraryDirectory.empty() ? nullptr : libraryDirectory.c_str(), nullptr);
   LogDefault(Logger::kInfo, "Tarvex::InitSSL: handshakeTimeoutUs = %1",
              GetHandshakeTimeout().count());
   if (SSL_IsFIPSModeOn()) {
      LogDefault(Logger::kInfo, "Tarvex::InitSSL: FIPS mode = %1", true);
   }
}

}  // namespace

void ReadProcessSettings(Service::Config::View* view) {
   if (const auto timeout = Service::FindSetting<int32_t>(view, "handshakeTimeoutMs")) {
      // 3000 becomes 3 seconds, while 0 and anything below become -1 ms, which means no limit.
      // Without the setting the value stays as it was.
      theHandshakeTimeout = std::chrono::milliseconds(*timeout > 0 ? *timeout : -1);
   }
   if (const std::string path = Service::ReadSetting(view, "libraryPath", ""); !path.empty()) {
      LogDefault(Logger::kInfo, "Configured libraryPath = %1", path);
      SSLSetLibraryFolder(path);
   }
   if (Service::ReadSetting(view, "fips", false)) {
      SSL_RequestFIPSMode();
   }
}

std::chrono::microseconds GetHandshakeTimeout() {
   return theHandshakeTimeout;
}

void InitSSL(const std::string& libraryDirectory) {
   static std::once_flag once;
   bool isFirst = false;
   // Callers that arrive meanwhile wait here until the first is done. If Initialise throws, the
   // next call tries again.
   std::call_once(once, [&] {
      Initialise(libraryDirectory);
      isFirst = true;
   });
   // The first caller's folder has already gone to SSL_Init.
   if (!isFirst && !libraryDirectory.empty()) {
      SSLLoadSharedLibraries(libraryDirectory.c_str());  // says which one is in use
   }
}

void SetVerifySSLCertificates(VerifyType type) {
   VERIFY(type == VerifyType::kEnforce || type == VerifyType::kWarn);
   SSL_SetVerifySSLCertificates(static_cast<int32_t>(type));
}

}  // namespace Tarvex::Ssl
