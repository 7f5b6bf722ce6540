#include "tarvex/proxy/proxy_settings.h"

#include "tarvex/core/logger.h"
#include "tarvex/core/read_setting.h"

namespace Tarvex::Http {

using Service::LogDefault;
using Service::Logger;
using Service::ReadSetting;

ProxySettings ReadProxySettings(Service::Config::View* view) {
   const ProxySettings defaults;
   const ProxySettings settings{
         ReadSetting(view, "bufferInitSize", defaults.bufferInitSize),
         ReadSetting(view, "bufferMaxSize", defaults.bufferMaxSize),
         ReadSetting(view, "bufferGrowRatio", defaults.bufferGrowRatio),
         ReadSetting(view, "extendedClientBuffering", defaults.extendedClientBuffering),
         ReadSetting(view, "auditLogging", defaults.auditLogging),
         ReadSetting(view, "uriMaxDistensionSize", defaults.uriMaxDistensionSize),
   };
   // Written so that a ratio that is no number fails too.
   if (settings.bufferInitSize < 1 || settings.bufferInitSize > settings.bufferMaxSize ||
       !(settings.bufferInitSize * settings.bufferGrowRatio >= settings.bufferInitSize + 1.0)) {
      throw InvalidArgumentException("Invalid buffer size/ratio params");
   }
   if (settings.uriMaxDistensionSize < 0 ||
       settings.uriMaxDistensionSize > settings.bufferMaxSize) {
      throw InvalidArgumentException("Invalid URI max distension size");
   }
   LogDefault(Logger::kInfo, "Buffer initial size: %1 bytes", settings.bufferInitSize);
   LogDefault(Logger::kInfo, "Buffer maximum size: %1 bytes", settings.bufferMaxSize);
   LogDefault(Logger::kInfo, "Buffer grow ratio: %1",
              PrintFormatter(settings.bufferGrowRatio, "%.2lf"));
   LogDefault(Logger::kInfo, "Extended client buffering: %1",
              settings.extendedClientBuffering ? "enabled" : "disabled");
   LogDefault(Logger::kInfo, "Maximum URI distension size: %1 bytes",
              settings.uriMaxDistensionSize);
   return settings;
}

}  // namespace Tarvex::Http
