#pragma once

#include <tarvex/tarvex.h>

// The accounts of this machine as a user directory. The user 0 may do everything at first.
class AccountDirectory : public Tarvex::ObjectImpl,
                         public virtual Tarvex::Authorize::UserDirectory {
public:
   template <typename T>
   using Ref = Tarvex::Ref<T>;
   using AuthTokenHelper = Tarvex::System::AuthTokenHelper;
   using UserInfo = Tarvex::Authorize::UserInfo;
   using UserResult = Tarvex::Authorize::UserResult;
   using OptionalText = std::optional<std::string>;

   Tarvex::System::AuthResult Authenticate(std::string& userName, const std::string& password,
                                           Ref<AuthTokenHelper>& token) override;
   void GetDefaultPrincipal(std::string& principal, bool& isGroup) override;
   std::string NormalizeUserName(const std::string& name, bool isGroup) override;
   bool NormalizePrincipalName(const std::string&, std::string&) override { return false; }
   std::string GetSsoDomainName(const std::string& domain) override { return domain; }
   std::string GetUserFullName(AuthTokenHelper*) override { return {}; }
   std::string GetUserFullName(const std::string&, bool) override { return {}; }
   void GetUserInfo(const std::string& name, bool isGroup, Ref<UserInfo>& info) override;
   void GetUserResult(UserInfo* info, Ref<UserResult>& result) override;
   bool IsUserEqual(const std::string& a, const std::string& b) override { return a == b; }
   bool IsGroupMember(UserInfo* group, const std::string& userName,
                      AuthTokenHelper* token) override;
   std::string GetLocalDomain() override { return {}; }
   void ListDomains(std::list<std::string>&) override {}
   void FindAllParentGroups(const std::string&, const std::string&,
                            std::vector<std::pair<std::string, std::string>>&) override {}
   // Finds whom the text names exactly.
   void SearchUsers(const OptionalText& domain, const std::string& text,
                    const OptionalText& parentGroup, const OptionalText& memberUser,
                    bool exactMatch, bool findUsers, bool findGroups, uint32_t maxCount,
                    uint32_t timeLimit, std::list<Ref<UserResult>>* results) override;
};
