/*
 * Answers questions about settings from four dictionaries that are read together into one
 * PreferenceSet. An atomic pointer publishes the finished set to all threads. Each question goes
 * through PreferenceGet, which hands the default straight to the callback while there is no set,
 * and otherwise lets the set search and call back under its lock. Callbacks must copy what they
 * need, since the pointer they get leads into a dictionary.
 */
#include "tarvex/lib/dict/preference.h"

#include <atomic>
#include <cstdarg>

#include "tarvex/lib/dict/preference_set.h"
#include "tarvex/lib/file/file.h"
#include "tarvex/lib/file/file_lock.h"
#include "tarvex/lib/file/path.h"
#include "tarvex/lib/file/preferred_folder.h"
#include "tarvex/lib/log/log.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/lib/unicode/new_text.h"

namespace {

constexpr uint32_t kLockRank = 0xF0007100;
constexpr uint32_t kLongestWait = 3500;  // milliseconds, for whoever is writing the file
constexpr size_t kNameSize = 1024;

// Null until a set is published. After that it is neither replaced nor deleted here, so a pointer
// once loaded stays valid without counting its users.
std::atomic<PreferenceSet*> thePreferences;

void Load(Dictionary* dictionary, const std::string& path) {
   if (path.empty()) {
      return;
   }
   if (!File_Exists(path.c_str())) {
      Log_Level(kLogVerbose,
                "PREF Optional preferences file not found at %s. Using default values.\n",
                path.c_str());
      return;
   }
   MsgList* messages = nullptr;
   // A faulty file is logged but not reported to the caller, and the entries it did yield remain
   // in use.
   if (!Dictionary_Load(dictionary, path.c_str(), &messages)) {
      MsgList_Log(messages);
   }
   MsgList_Free(messages);
}

template <class Use>
auto PreferenceGet(const void* defaultValue, int32_t type, const char* name, Use use) {
   PreferenceSet* preferences = thePreferences.load(std::memory_order_acquire);
   if (preferences == nullptr) {
      Log("PREF early PreferenceGet(%s), using default\n", name);
      return use(defaultValue);
   }
   return preferences->Get(defaultValue, type, name, use);
}

}  // namespace

PreferenceSet::PreferenceSet(const PreferencePaths& paths)
      : _lock(MXUser_CreateRecLock("preferenceLock", kLockRank)),
        _productSettings(Dictionary_Create()),
        _userPreferences(Dictionary_Create()),
        _userConfig(Dictionary_Create()),
        _productConfig(Dictionary_Create()) {
   // Read first although it is asked last, because it decides whether the user's files are read at
   // all.
   Load(_productConfig.get(), paths._productConfig);
   const bool no = false;
   const bool userDisabled = *static_cast<const bool*>(
         Dictionary_Get(_productConfig.get(), &no, kDictionaryBool, "disableUserPreferences"));
   if (userDisabled) {
      Log("PREF Disabling user preferences because disableUserPreferences is set.\n");
   }
   Load(_productSettings.get(), paths._productSettings);
   if (userDisabled) {
      // The user's dictionaries stay empty but exist, so Find can go through all four without
      // testing for null.
      return;
   }
   Load(_userConfig.get(), paths._userConfig);
   if (File_Exists(paths._userPreferences.c_str())) {
      // Whoever changes this file holds its lock. Without the lock, read it all the same.
      int error = 0;
      // Waits at most kLongestWait; a null token means the lock was not obtained, and then there
      // is nothing to unlock.
      FileLockToken* token =
            FileLock_Lock(paths._userPreferences.c_str(), true, kLongestWait, &error, nullptr);
      Load(_userPreferences.get(), paths._userPreferences);
      if (token != nullptr) {
         FileLock_Unlock(token, &error, nullptr);
      }
   }
}

PreferenceSet::~PreferenceSet() {
   MXUser_DestroyRecLock(_lock);
}

const void* PreferenceSet::Find(const void* defaultValue, int32_t type, const char* name) {
   // If no file defines the name, this dictionary takes the question and remembers a default that
   // is not empty, so later searches find it here. A lookup can therefore change a dictionary,
   // which is why reading needs the lock too.
   Dictionary* answering = _userPreferences.get();
   for (const OwnedDictionary* dictionary :
        {&_productSettings, &_userPreferences, &_userConfig, &_productConfig}) {
      if (Dictionary_IsDefined(dictionary->get(), name)) {
         answering = dictionary->get();
         break;
      }
   }
   MsgList* messages = nullptr;
   const void* value = Dictionary_Get(answering, defaultValue, type, name, &messages);
   MsgList_Log(messages);
   MsgList_Free(messages);
   return value;
}

void PublishPreferences(const PreferencePaths& paths) {
   auto preferences = std::make_unique<PreferenceSet>(paths);
   PreferenceSet* none = nullptr;
   // Succeeds only while the pointer is still null. The release half makes the finished set
   // visible to threads that load the pointer with acquire. If another thread was faster, the set
   // made here is destroyed on return.
   if (thePreferences.compare_exchange_strong(none, preferences.get(), std::memory_order_acq_rel)) {
      preferences.release();
   }
}

bool Preference_Init() {
   // Saves reading the files again. Two threads may both get past this and read them, but
   // PublishPreferences keeps just one result.
   if (thePreferences.load(std::memory_order_acquire) != nullptr) {
      return true;
   }
   // The order must follow the fields of PreferencePaths: all four are strings, so the compiler
   // would not notice a swap.
   const PreferencePaths paths{TakeText(Util_GetProductAppDataFilePath("settings.ini")),
                               TakeText(Util_GetProductAppDataFilePath("config.ini")),
                               TakeText(Util_GetAppDataFilePath("preferences.ini")),
                               TakeText(Util_GetAppDataFilePath("config.ini"))};
   PublishPreferences(paths);
   return true;
}

char* Preference_GetString(const char* defaultValue, const char* name) {
   return PreferenceGet(&defaultValue, kDictionaryString, name, [](const void* value) {
      // Copied inside the callback, while the lock still keeps the dictionary from changing the
      // text. The value is a pointer to a char pointer, hence the address of the default above.
      return Util_StrdupOrPanic(*static_cast<const char* const*>(value));
   });
}

bool Preference_GetBool(bool defaultValue, const char* name) {
   return PreferenceGet(&defaultValue, kDictionaryBool, name,
                        [](const void* value) { return *static_cast<const bool*>(value); });
}

bool Preference_GetBoolFormatted(bool defaultValue, const char* nameFormat, ...) {
   char name[kNameSize];
   va_list arguments;
   va_start(arguments, nameFormat);
   Str_Vsnprintf(name, sizeof name, nameFormat, arguments);
   va_end(arguments);
   return Preference_GetBool(defaultValue, name);
}

char* File_PreferredTmpDir() {
   // Null when the preference is not set; otherwise the caller frees the text.
   return Preference_GetString(nullptr, "tmpDirectory");
}
