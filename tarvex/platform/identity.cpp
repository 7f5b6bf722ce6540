#include "tarvex/platform/identity.h"

#include <grp.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

namespace {

constexpr size_t kLongestRecord = 16 << 20;

// Calls a look-up of the user or group database, which asks for more room by failing with ERANGE.
template <typename Record, typename Lookup>
bool FindRecord(Record& record, std::vector<char>& buffer, Lookup lookup) {
   buffer.resize(4096);
   Record* found = nullptr;
   int error = lookup(&record, buffer.data(), buffer.size(), &found);
   while (error == ERANGE && buffer.size() < kLongestRecord) {
      buffer.resize(buffer.size() * 4);
      error = lookup(&record, buffer.data(), buffer.size(), &found);
   }
   // Sources of other machines answer with errors while these are down, ENOENT among them.
   return found || Fail(error == 0 ? int32_t{kErrorNoneMapped} : ErrorFromErrno({error}));
}

bool FindRecord(const std::string& name, passwd& record, std::vector<char>& buffer) {
   // The system would take only what stands before a NUL.
   return name.find('\0') == name.npos
                ? FindRecord(record, buffer,
                             [&](auto... room) { return getpwnam_r(name.c_str(), room...); })
                : Fail(kErrorNoneMapped);
}

Account ReadAccount(const passwd& record) {
   // Room, telephone numbers and the like follow the name.
   const std::string details = record.pw_gecos ? record.pw_gecos : "";
   return {record.pw_name, details.substr(0, details.find(',')), record.pw_uid};
}

Account ReadAccount(const group& record) {
   return {record.gr_name, "", record.gr_gid};
}

template <typename Record, typename Read>
bool ListRecords(const char* path, Read read, const std::function<bool(const Account&)>& take) {
   const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(path, "re"), fclose);
   if (!file) {
      return FailFromErrno();
   }
   Record record;
   std::vector<char> buffer(4096);
   while (true) {
      Record* found = nullptr;
      const long start = ftell(file.get());
      const int error = read(file.get(), &record, buffer.data(), buffer.size(), &found);
      if (error == ERANGE && buffer.size() < kLongestRecord) {
         buffer.resize(buffer.size() * 4);
         fseek(file.get(), start, SEEK_SET);
      } else if (error == ENOENT) {
         return true;  // that was all
      } else if (error != 0) {
         return Fail(ErrorFromErrno({error}));
      } else if (!take(ReadAccount(record))) {
         return true;
      }
   }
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

bool FindUser(const std::string& name, Account& user) {
   std::vector<char> buffer;
   struct passwd record;
   if (!FindRecord(name, record, buffer)) {
      return false;
   }
   user = ReadAccount(record);
   return true;
}

bool FindUser(uint32_t id, Account& user) {
   std::vector<char> buffer;
   struct passwd record;
   if (!FindRecord(record, buffer, [&](auto... room) { return getpwuid_r(id, room...); })) {
      return false;
   }
   user = ReadAccount(record);
   return true;
}

bool FindGroup(const std::string& name, Account& group) {
   std::vector<char> buffer;
   struct group record;
   if (name.find('\0') != name.npos) {
      return Fail(kErrorNoneMapped);
   }
   if (!FindRecord(record, buffer,
                   [&](auto... room) { return getgrnam_r(name.c_str(), room...); })) {
      return false;
   }
   group = ReadAccount(record);
   return true;
}

bool GetUserName(uint32_t user, std::string& name) {
   Account account;
   if (!FindUser(user, account)) {
      return false;
   }
   name = std::move(account.name);
   return true;
}

bool GetUserHome(uint32_t user, std::string& path) {
   std::vector<char> buffer;
   struct passwd record;
   if (!FindRecord(record, buffer, [&](auto... room) { return getpwuid_r(user, room...); })) {
      return false;
   }
   path = record.pw_dir;
   return true;
}

bool FindAccount(const std::string& name, Identity& identity) {
   std::vector<char> buffer;
   struct passwd record;
   if (!FindRecord(name, record, buffer)) {
      return false;
   }
   std::vector<gid_t> groups(32);
   int count = static_cast<int>(groups.size());
   while (getgrouplist(record.pw_name, record.pw_gid, groups.data(), &count) < 0) {
      groups.resize(std::max<size_t>(count, groups.size() * 2));
      count = static_cast<int>(groups.size());
   }
   groups.resize(count);
   identity = {record.pw_uid, record.pw_gid, std::move(groups), false, record.pw_name};
   return true;
}

bool ListLocalUsers(const std::function<bool(const Account& user)>& take) {
   return ListRecords<passwd>("/etc/passwd", fgetpwent_r, take);
}

bool ListLocalGroups(const std::function<bool(const Account& group)>& take) {
   return ListRecords<group>("/etc/group", fgetgrent_r, take);
}

}  // namespace Tarvex::Platform
