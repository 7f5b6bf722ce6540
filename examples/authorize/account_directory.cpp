#include "account_directory.h"

using namespace Tarvex;
using namespace Tarvex::Authorize;

namespace {

struct Account : public ObjectImpl, public virtual UserInfo {
   Account(const std::string& name, bool isGroup, uint32_t id)
         : name(name), isGroup(isGroup), id(id) {}
   std::string GetName() override { return name; }

   const std::string name;
   const bool isGroup;
   const uint32_t id;
};

}  // namespace

System::AuthResult AccountDirectory::Authenticate(std::string& userName,
                                                  const std::string& password,
                                                  Ref<AuthTokenHelper>& token) {
   return System::AuthenticateUser(userName, password, token);
}

void AccountDirectory::GetDefaultPrincipal(std::string& principal, bool& isGroup) {
   Platform::GetUserName(0, principal);
   isGroup = false;
}

void AccountDirectory::GetUserInfo(const std::string& name, bool isGroup, Ref<UserInfo>& info) {
   Platform::Identity identity{};
   if (isGroup ? !Platform::FindGroup(name, identity.group)
               : !Platform::FindAccount(name, identity)) {
      constexpr int32_t kNoSuchAccount = 1332;
      if (SystemErrorCode().Value() != kNoSuchAccount) {
         throw AuthUserUnresolvedException(name, isGroup);
      }
      throw AuthUserNotFoundException(name, isGroup);
   }
   info = new Account(name, isGroup, isGroup ? identity.group : identity.user);
}

std::string AccountDirectory::NormalizeUserName(const std::string& name, bool isGroup) {
   Ref<UserInfo> info;
   GetUserInfo(name, isGroup, info);
   return info->GetName();
}

void AccountDirectory::GetUserResult(UserInfo* info, Ref<UserResult>& result) {
   result = new UserResult(info->GetName(), "", dynamic_cast<Account&>(*info).isGroup);
}

bool AccountDirectory::IsGroupMember(UserInfo* group, const std::string& userName,
                                     AuthTokenHelper* token) {
   if (!token || !token->GetToken()) {
      throw AuthUserException(userName);
   }
   return static_cast<Platform::Identity*>(token->GetToken())
         ->IsMember(dynamic_cast<Account&>(*group).id);
}

void AccountDirectory::SearchUsers(const OptionalText&, const std::string& text,
                                   const OptionalText&, const OptionalText&, bool, bool findUsers,
                                   bool findGroups, uint32_t, uint32_t,
                                   std::list<Ref<UserResult>>* results) {
   for (const bool isGroup : {false, true}) {
      try {
         if (isGroup ? findGroups : findUsers) {
            results->push_back(MakeRef<UserResult>(NormalizeUserName(text, isGroup), "", isGroup));
         }
      } catch (const AuthUserNotFoundException&) {
      }
   }
}
