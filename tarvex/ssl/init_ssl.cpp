#include <atomic>
#include <mutex>

#include "tarvex/config/read_setting.h"
#include "tarvex/core/app_settings.h"
#include "tarvex/core/logger.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/ssl/initialisation.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/ssl/handshake_timeout.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Ssl {

using Service::LogDefault;
using Service::Logger;

namespace {

constinit std::atomic<std::chrono::microseconds> theHandshakeTimeout{std::chrono::seconds(20)};

std::string ChooseLibraryPath(const std::string& libraryDirectory, Service::Config::View* view) {
   if (!libraryDirectory.empty()) {
      LogDefault(Logger::kInfo, "Not empty libdir = %1", libraryDirectory);
      return libraryDirectory;
   }
   const std::string path = Service::ReadSetting(view, "libraryPath", "");
   if (!path.empty()) {
      LogDefault(Logger::kInfo, "Configured libraryPath = %1", path);
   }
   return path;
}

void Initialise(const std::string& libraryDirectory) {
   const Ref<Service::Config::View> view = Service::GetAppSettings("tarvex/ssl");
   if (const auto timeout = Service::FindSetting<int32_t>(view.Get(), "handshakeTimeoutMs")) {
      theHandshakeTimeout = std::chrono::milliseconds(*timeout);
   }
   const std::string path = ChooseLibraryPath(libraryDirectory, view.Get());
   const bool fips = Service::ReadSetting(view.Get(), "fips", false);
   if (fips) {
      SSL_RequestFIPSMode();
   }
   SSL_Init(nullptr, path.empty() ? nullptr : path.c_str(), nullptr);
   LogDefault(Logger::kInfo, "Tarvex::InitSSL: handshakeTimeoutUs = %1",
              GetHandshakeTimeout().count());
   if (fips || SSL_IsFIPSModeOn()) {
      LogDefault(Logger::kInfo, "Tarvex::InitSSL: FIPS mode = %1", SSL_IsFIPSModeOn());
   }
}

}  // namespace

std::chrono::microseconds GetHandshakeTimeout() {
   return theHandshakeTimeout;
}

void InitSSL(const std::string& libraryDirectory) {
   static std::once_flag once;
   std::call_once(once, Initialise, libraryDirectory);
}

void SetVerifySSLCertificates(VerifyType type) {
   VERIFY(type == VerifyType::kEnforce || type == VerifyType::kWarn);
   SSL_SetVerifySSLCertificates(static_cast<int32_t>(type));
}

}  // namespace Tarvex::Ssl
