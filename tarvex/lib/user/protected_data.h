#pragma once

#include <string>

// Protects data of this machine's programs before it is stored: encrypted and sealed with a random
// key that is made at the first use and that only its owner, the calling user, can read. Both fail
// with the last error set. The description is stored in the clear, and sealed with the rest.
bool ProtectData(const std::string& data, const std::string& description, std::string& out);

// Data that was changed, or protected by another user or machine, is error 13. Wipe `data` after
// use; it is given all its room at once.
bool UnprotectData(const std::string& stored, std::string& data, std::string& description);
