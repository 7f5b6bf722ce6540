#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"

// What the authorization subsystem throws. The fields name what was at fault.
//
// Most of them have the same text. Show the class, as the log does for `&exception`, and the
// fields.
namespace Tarvex::Authorize {

TARVEX_EXCEPTION(AuthException, Exception, "Authorize Exception");

// Privileges, roles and permissions that exist already; the message says which.
TARVEX_EXCEPTION(AuthAlreadyExistsException, AuthException, "Authorize Exception");

// Members of the family without fields.
#define TARVEX_AUTH_EXCEPTION(Name)               \
   class TARVEX_API Name : public AuthException { \
   public:                                        \
      Name() : AuthException() {}                 \
      Name(const Name&) = default;                \
      TARVEX_EXCEPTION_COPIES(Name)               \
   }

TARVEX_AUTH_EXCEPTION(AuthInvalidRoleNameException);
// The change could leave nobody who may do everything.
TARVEX_AUTH_EXCEPTION(AuthMinimumAdminPermissionException);
TARVEX_AUTH_EXCEPTION(AuthPrivilegeMaxNumberReachedException);
TARVEX_AUTH_EXCEPTION(AuthPrivilegeRoleExistsException);
TARVEX_AUTH_EXCEPTION(AuthRolePermissionsExistException);
TARVEX_AUTH_EXCEPTION(AuthSameRoleException);
// The host's storage refused a change; nothing has changed.
TARVEX_AUTH_EXCEPTION(AuthStorageException);
TARVEX_AUTH_EXCEPTION(AuthSystemPrivilegeException);
TARVEX_AUTH_EXCEPTION(AuthSystemRoleException);

#undef TARVEX_AUTH_EXCEPTION

// The directory could not answer a question about this user.
class TARVEX_API AuthUserException : public AuthException {
public:
   explicit AuthUserException(const std::string& user)
         : AuthException("User " + user), user(user) {}
   AuthUserException(const AuthUserException&) = default;
   TARVEX_EXCEPTION_COPIES(AuthUserException)

   std::string user;
};

// There is no such account.
class TARVEX_API AuthUserNotFoundException : public AuthException {
public:
   AuthUserNotFoundException(const std::string& name, bool isGroup)
         : AuthException((isGroup ? "Group " : "User ") + name), name(name), isGroup(isGroup) {}
   AuthUserNotFoundException(const AuthUserNotFoundException&) = default;
   TARVEX_EXCEPTION_COPIES(AuthUserNotFoundException)

   std::string name;
   bool isGroup;
};

// Nobody could say whether there is such an account.
class TARVEX_API AuthUserUnresolvedException : public AuthException {
public:
   AuthUserUnresolvedException(const std::string& name, bool isGroup)
         : AuthException((isGroup ? "Group " : "User ") + name), name(name), isGroup(isGroup) {}
   AuthUserUnresolvedException(const AuthUserUnresolvedException&) = default;
   TARVEX_EXCEPTION_COPIES(AuthUserUnresolvedException)

   std::string name;
   bool isGroup;
};

class TARVEX_API AuthEntityNotFoundException : public AuthException {
public:
   explicit AuthEntityNotFoundException(const std::string& entityId) : entityId(entityId) {}
   AuthEntityNotFoundException(const AuthEntityNotFoundException&) = default;
   TARVEX_EXCEPTION_COPIES(AuthEntityNotFoundException)

   std::string entityId;
};

class TARVEX_API AuthPermissionNotFoundException : public AuthException {
public:
   AuthPermissionNotFoundException(const std::string& entityId, const std::string& principal,
                                   bool isGroup)
         : entityId(entityId), principal(principal), isGroup(isGroup) {}
   AuthPermissionNotFoundException(const AuthPermissionNotFoundException&) = default;
   TARVEX_EXCEPTION_COPIES(AuthPermissionNotFoundException)

   std::string entityId;
   std::string principal;
   bool isGroup;
};

class TARVEX_API AuthPrivilegeNotFoundException : public AuthException {
public:
   explicit AuthPrivilegeNotFoundException(const std::string& privilegeId)
         : privilegeId(privilegeId) {}
   AuthPrivilegeNotFoundException(const AuthPrivilegeNotFoundException&) = default;
   TARVEX_EXCEPTION_COPIES(AuthPrivilegeNotFoundException)

   std::string privilegeId;
};

class TARVEX_API AuthRoleNotFoundException : public AuthException {
public:
   explicit AuthRoleNotFoundException(int32_t roleId) : roleId(roleId) {}
   AuthRoleNotFoundException(const AuthRoleNotFoundException&) = default;
   TARVEX_EXCEPTION_COPIES(AuthRoleNotFoundException)

   int32_t roleId;
};

// The current session may not change what it does not hold itself: the entity, and the first
// privilege that it lacks there.
class TARVEX_API NoPermissionException : public AuthException {
public:
   NoPermissionException(const std::string& entityId, const std::string& privilegeId)
         : entityId(entityId), privilegeId(privilegeId) {}
   NoPermissionException(const NoPermissionException&) = default;
   TARVEX_EXCEPTION_COPIES(NoPermissionException)

   std::string entityId;
   std::string privilegeId;
};

}  // namespace Tarvex::Authorize
