#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "tarvex/lib/dict/dictionary.h"
#include "tarvex/lib/lock/guard.h"

// Where the preferences stand. An empty path is skipped.
struct PreferencePaths {
   std::string _productSettings;
   std::string _productConfig;
   std::string _userPreferences;
   std::string _userConfig;
};

// The files as they were when it was made.
class PreferenceSet {
public:
   explicit PreferenceSet(const PreferencePaths& paths);
   ~PreferenceSet();
   PreferenceSet(const PreferenceSet&) = delete;
   PreferenceSet& operator=(const PreferenceSet&) = delete;

   // Calls `use` with a pointer to the value, as Dictionary_Get gives it, under the lock.
   template <class Use>
   auto Get(const void* defaultValue, int32_t type, const char* name, Use use) {
      const MXUserRecGuard hold(_lock);
      return use(Find(defaultValue, type, name));
   }

private:
   struct Freer {
      void operator()(Dictionary* dictionary) const { Dictionary_Free(dictionary); }
   };
   using OwnedDictionary = std::unique_ptr<Dictionary, Freer>;

   const void* Find(const void* defaultValue, int32_t type, const char* name)
         TARVEX_REQUIRES(_lock);

   MXUserRecLock* _lock;
   OwnedDictionary _productSettings TARVEX_GUARDED_BY(_lock);
   OwnedDictionary _userPreferences TARVEX_GUARDED_BY(_lock);
   OwnedDictionary _userConfig TARVEX_GUARDED_BY(_lock);
   OwnedDictionary _productConfig TARVEX_GUARDED_BY(_lock);
};

// Makes the set that Preference_Get... asks, unless there is one.
void PublishPreferences(const PreferencePaths& paths);
