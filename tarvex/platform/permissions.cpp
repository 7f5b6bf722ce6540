#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/file_internal.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Platform {

namespace {

constexpr char kAccessList[] = "system.posix_acl_access";
constexpr size_t kLongestList = 65536;
constexpr uint32_t kOwnerOnly = ~077u;

// What a file without a list says, and a file system that has none.
bool IsWithoutList(ssize_t length) {
   return length == 0 || (length < 0 && (errno == ENODATA || errno == ENOTSUP));
}

bool IsSame(const struct stat& a, const struct stat& b) {
   return a.st_mode == b.st_mode && a.st_uid == b.st_uid && a.st_gid == b.st_gid;
}

}  // namespace

bool GetPermissions(const std::string& path, Permissions& permissions) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   // Beside a list, the group's bits are the list's mask: one without the other would open the file
   // to the group. Somebody may change or replace the file meanwhile.
   struct stat status;
   bool isWhole = false;
   for (int tries = 0; tries < 10 && !isWhole; ++tries) {
      struct stat after;
      if (stat(native.c_str(), &status) != 0) {
         return FailForPath(native);
      }
      permissions.accessList.clear();
      ssize_t length = getxattr(native.c_str(), kAccessList, nullptr, 0);
      if (length > 0) {
         permissions.accessList.resize(kLongestList);
         length = getxattr(native.c_str(), kAccessList, permissions.accessList.data(),
                           permissions.accessList.size());
         permissions.accessList.resize(length > 0 ? length : 0);
      }
      isWhole = (length > 0 || IsWithoutList(length)) && stat(native.c_str(), &after) == 0 &&
                IsSame(status, after);
   }
   permissions.owner = status.st_uid;
   permissions.group = status.st_gid;
   permissions.mode = status.st_mode & 07777;
   if (!isWhole) {
      permissions.accessList.clear();
      permissions.mode &= kOwnerOnly;
   }
   return true;
}

bool SetPermissions(int descriptor, const Permissions& permissions) {
   struct stat now;
   if (fstat(descriptor, &now) != 0) {
      return FailFromErrno();
   }
   // Never lend an identity to new contents. In a directory these bits say who may remove what.
   const uint32_t special = S_ISDIR(now.st_mode) ? 03000 : 0;
   uint32_t mode = permissions.mode & (0777 | special);
   const bool hasGroup = (now.st_uid == permissions.owner && now.st_gid == permissions.group) ||
                         fchown(descriptor, permissions.owner, permissions.group) == 0 ||
                         fchown(descriptor, static_cast<uid_t>(-1), permissions.group) == 0;
   if (!permissions.accessList.empty()) {
      // The list brings the other bits along.
      const uint32_t first = (now.st_mode & 0777) | (mode & special);
      if (hasGroup && ((now.st_mode & 07777) == first || fchmod(descriptor, first) == 0) &&
          fsetxattr(descriptor, kAccessList, permissions.accessList.data(),
                    permissions.accessList.size(), 0) == 0) {
         return true;
      }
      mode &= kOwnerOnly;
   } else if (!hasGroup) {
      mode &= ~070u | (mode << 3);
   }
   // A new file inherits a list from its folder, and the group's bits would be its mask.
   if (!IsWithoutList(fgetxattr(descriptor, kAccessList, nullptr, 0)) &&
       fremovexattr(descriptor, kAccessList) != 0) {
      mode &= kOwnerOnly;
   }
   // What is right already need not be written to the disk.
   return (now.st_mode & 07777) == mode || fchmod(descriptor, mode) == 0 || FailFromErrno();
}

bool CopyPermissions(const std::string& from, int descriptor) {
   Permissions permissions;
   return GetPermissions(from, permissions) && SetPermissions(descriptor, permissions);
}

}  // namespace Tarvex::Platform
