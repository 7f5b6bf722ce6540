#pragma once

#include <optional>
#include <string>
#include <utility>

#include "tarvex/core/config.h"
#include "tarvex/core/exception.h"

namespace Tarvex::Service {

// Warns that the value of a setting is ignored.
void WarnOfBadSetting(Config::View* view, const std::string& key);

// The value of a setting; none when it is missing or has the wrong form, which is logged, or when
// the view is null.
template <typename T>
std::optional<T> FindSetting(Config::View* view, const std::string& key) {
   T value{};
   try {
      if (view && view->Get(key, value)) {
         return value;
      }
   } catch (const NumberFormatException&) {
      WarnOfBadSetting(view, key);
   }
   return std::nullopt;
}

// The same with a default. For every setting, unless a bad value has to end what reads it.
template <typename T>
T ReadSetting(Config::View* view, const std::string& key, T defaultValue) {
   return FindSetting<T>(view, key).value_or(std::move(defaultValue));
}

inline std::string ReadSetting(Config::View* view, const std::string& key,
                               const char* defaultValue) {
   return ReadSetting<std::string>(view, key, defaultValue);
}

}  // namespace Tarvex::Service
