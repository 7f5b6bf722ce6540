/*
 * Logs a setting whose value did not convert. It reads the value again as a string, because the
 * failed conversion left no text to show. The view must not be null.
 */
#include "tarvex/core/read_setting.h"

#include "tarvex/core/logger.h"

namespace Tarvex::Service {

void WarnOfBadSetting(Config::View* view, const std::string& key) {
   std::string text;
   view->Get(key, text);
   LogDefault(Logger::kWarning, "Ignoring the value '%1' of the setting %2: the default stands",
              text, key);
}

}  // namespace Tarvex::Service
