#include "tarvex/core/app_settings.h"

#include "tarvex/core/app.h"

namespace Tarvex::Service {

Ref<Config::View> GetAppSettings(const std::string& path) {
   Ref<Config::View> view;
   if (IsAppInitialized()) {
      // False also where only the defaults have something, which the view shows.
      GetApp()->GetConfig()->GetView(path, view);
   }
   return view;
}

}  // namespace Tarvex::Service
