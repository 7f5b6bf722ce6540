#pragma once

#include <string>

// The settings store: named values under keys such as "SOFTWARE\Maker\Product", kept as a small
// tree of files. Root's store is for the whole machine; every other user has one of their own and
// reads the machine's where theirs has no value. Names and keys are UTF-8 and may hold any
// character. A missing key or value is error 2. Any thread and process may call: values change in
// one step. Writers wait for each other, 10 s at most, and fail with 33 then.
namespace Tarvex::Platform {

bool ReadSetting(const std::string& key, const std::string& name, std::string& value);

// Creates the key when missing. Only the user who writes a secret value can read it.
bool WriteSetting(const std::string& key, const std::string& name, const std::string& value,
                  bool secret = false);

// The same, unless there is a value already: then that one is left in place and given back.
bool WriteSettingOnce(const std::string& key, const std::string& name, std::string& value,
                      bool secret = false);

bool DeleteSetting(const std::string& key, const std::string& name);
bool HasSettingsKey(const std::string& key);

// Moves the store to a directory, which then holds all settings there are. Empty moves it back.
void SetSettingsDirectory(const std::string& path);

}  // namespace Tarvex::Platform
