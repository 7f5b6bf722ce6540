#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The member files of a lock directory: what a request writes about itself, and what others make of
// it. A member is one line of text in a file of exactly 512 bytes.

constexpr size_t kFileLockMemberSize = 512;

struct FileLockValues {
   std::string machineId;
   std::string executionId;
   uint32_t lamportNumber = 0;
   bool exclusive = false;
   uint64_t processStart = 0;
   std::string locationChecksum;   // empty in members of older writers
   uint64_t processNamespace = 0;  // 0 in members of others
};

// Who this process is, for the members that it writes. Made once per process, also after a fork.
struct FileLockIdentity {
   std::string executionId;
   uint64_t processStart;
   uint64_t processNamespace;
};
const FileLockIdentity& FileLockGetIdentity();

const std::string& FileLockGetMachineID();
bool FileLockMachineIDMatch(const std::string& theirs);
std::string FileLockLocationChecksum(std::string_view lockDirectory);

std::string FormatFileLockMember(const FileLockValues& values);
bool ParseFileLockMember(std::string_view text, FileLockValues& values);
// The fields of a member's text, valid or not.
std::vector<std::string_view> SplitFileLockMember(std::string_view text);

// False when the process with this execution id is known to have ended.
bool FileLockValidExecutionID(const std::string& executionId);

// False when the writer of the member file is known to have ended. Only for members of this
// machine.
bool IsFileLockMemberAlive(const std::string& path, const FileLockValues& values);

// False when a member that was written in another place is left over: its directory has been moved
// or copied. It may also be in use there, through another mount.
bool IsFileLockMemberHeld(const std::string& path, const FileLockValues& values);
