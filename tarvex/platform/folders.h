#pragma once

#include <string>

// Where the system wants files of a kind. Each fails with error 3 when neither the environment nor
// the account says where the user's home is; none of them creates anything.
namespace Tarvex::Platform {

enum class DataFolder {
   kCommon,   // for all users: /var/lib for root, else as kLocal, for others may not write there
   kLocal,    // the user's data on this machine: XDG_DATA_HOME
   kRoaming,  // the user's settings: XDG_CONFIG_HOME
};

bool GetDataFolder(DataFolder which, std::string& path);

// TMPDIR, or the usual one. That for what is too large for memory, where /tmp may lie, is /var/tmp.
std::string GetTemporaryFolder(const char* usual = "/tmp");

}  // namespace Tarvex::Platform
