#include "tarvex/platform/identity.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

namespace {

// Calls a look-up of the user or group database, which asks for more room by failing with ERANGE.
template <typename Record, typename Lookup>
bool FindRecord(Record& record, std::vector<char>& buffer, Lookup lookup) {
   buffer.resize(4096);
   Record* found = nullptr;
   int error = lookup(&record, buffer.data(), buffer.size(), &found);
   while (error == ERANGE && buffer.size() < 16 << 20) {
      buffer.resize(buffer.size() * 4);
      error = lookup(&record, buffer.data(), buffer.size(), &found);
   }
   return found || Fail(kErrorNoneMapped);
}

bool GetUserText(uint32_t user, char* passwd::*field, std::string& text) {
   std::vector<char> buffer;
   struct passwd record;
   if (!FindRecord(record, buffer, [&](auto... room) { return getpwuid_r(user, room...); })) {
      return false;
   }
   text = record.*field;
   return true;
}

}  // namespace

bool Identity::IsMember(uint32_t wanted) const {
   return group == wanted || std::find(groups.begin(), groups.end(), wanted) != groups.end();
}

Identity GetThreadIdentity() {
   Identity identity{geteuid(), getegid(), {}};
   int count = getgroups(0, nullptr);
   identity.groups.resize(std::max(count, 0));
   count = getgroups(identity.groups.size(), identity.groups.data());
   identity.groups.resize(std::max(count, 0));
   return identity;
}

bool GetUserName(uint32_t user, std::string& name) {
   return GetUserText(user, &passwd::pw_name, name);
}

bool GetUserHome(uint32_t user, std::string& path) {
   return GetUserText(user, &passwd::pw_dir, path);
}

bool FindAccount(const std::string& name, Identity& identity) {
   std::vector<char> buffer;
   struct passwd record;
   if (!FindRecord(record, buffer,
                   [&](auto... room) { return getpwnam_r(name.c_str(), room...); })) {
      return false;
   }
   std::vector<gid_t> groups(32);
   int count = static_cast<int>(groups.size());
   while (getgrouplist(record.pw_name, record.pw_gid, groups.data(), &count) < 0) {
      groups.resize(std::max<size_t>(count, groups.size() * 2));
      count = static_cast<int>(groups.size());
   }
   groups.resize(count);
   identity = {record.pw_uid, record.pw_gid, std::move(groups)};
   return true;
}

bool FindGroup(const std::string& name, uint32_t& group) {
   std::vector<char> buffer;
   struct group record;
   if (!FindRecord(record, buffer,
                   [&](auto... room) { return getgrnam_r(name.c_str(), room...); })) {
      return false;
   }
   group = record.gr_gid;
   return true;
}

}  // namespace Tarvex::Platform
