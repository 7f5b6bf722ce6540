#include "commands.h"

#include <iterator>
#include <set>
#include <sstream>

using namespace Tarvex;
using namespace Tarvex::Authorize;

namespace {

struct Helper : public ObjectImpl, public StartupHelper {
   void PermissionRemoved(const std::string&, const std::string&, bool, int32_t, int32_t) override {
   }
};

// Writes permissions as "alice Operator, staff (group) ReadOnly+"; the plus marks those that reach
// what lies below.
struct PermissionText : public ACEResult {
   explicit PermissionText(AuthorizeManager& manager) : manager(manager) {}
   void Add(int32_t, AuthEntity*, const std::string& principal, bool isGroup, int32_t roleId,
            bool propagate) override {
      std::string role;
      bool system;
      std::list<std::string> privileges;
      try {
         manager.GetRole(roleId, role, system, privileges);
      } catch (const AuthRoleNotFoundException&) {
         return;  // somebody has just removed it, with the permission
      }
      lines.insert(principal + (isGroup ? " (group) " : " ") + role + (propagate ? "+" : ""));
   }
   std::string GetText() const {
      std::string text;
      for (const std::string& line : lines) {
         text += (text.empty() ? "" : ", ") + line;
      }
      return text;
   }
   AuthorizeManager& manager;
   std::set<std::string> lines;  // the manager has them in no order
};

std::string OrNone(const std::string& text) {
   return text.empty() ? "none" : text;
}

}  // namespace

Commands::Commands(Ref<Inventory> inventory, Ref<UserDirectory> directory)
      : _inventory(std::move(inventory)), _directory(std::move(directory)) {
   const auto helper = MakeRef<Helper>();
   if (!AuthorizeManager::Init(_directory.Get(), _inventory.Get(), _inventory.Get(),
                               Service::GetDefaultLoggerSafe(), *helper)) {
      AuthorizeManager::Shutdown();
      throw InvalidStateException("the authorization does not start");
   }
   AuthorizeManager::GetInstance(_manager);
}

std::string Commands::Run(const std::string& line) {
   struct Command {
      std::string (Commands::*function)(const Words& words);
      size_t words;  // at least, the command's own included
   };
   static const std::map<std::string, Command> commands{
         {"login", {&Commands::Login, 4}},       {"connect", {&Commands::Connect, 3}},
         {"check", {&Commands::Check, 4}},       {"roles", {&Commands::Roles, 2}},
         {"grant", {&Commands::Grant, 4}},       {"revoke", {&Commands::Revoke, 3}},
         {"move", {&Commands::Move, 3}},         {"disconnect", {&Commands::Disconnect, 2}},
         {"validate", {&Commands::Validate, 1}}, {"search", {&Commands::Search, 2}}};
   std::istringstream text(line);
   const Words words{std::istream_iterator<std::string>(text), {}};
   const auto command = words.empty() ? commands.end() : commands.find(words[0]);
   if (command == commands.end() || words.size() < command->second.words) {
      return "unknown command";
   }
   try {
      return (this->*command->second.function)(words);
   } catch (const AuthStorageException&) {
      return "refused: the file cannot be changed";
   } catch (const AuthMinimumAdminPermissionException&) {
      return "refused: nobody else may do everything";
   } catch (const AuthPermissionNotFoundException&) {
      return "refused: there is no such permission";
   } catch (const std::exception& exception) {
      return std::string("refused: ") + exception.what();
   }
}

// --- Sessions ---

void Commands::Open(const std::string& name, const std::string& user,
                    Ref<System::AuthTokenHelper> token) {
   Ref<Session> session;
   CreateSession(-1, session);
   _manager->AddConnection(session.Get(), user, std::move(token), false);
   Ref<Session>& known = _sessions[name];
   if (known) {
      known->CloseSession();
   }
   known = session;
}

std::string Commands::Login(const Words& words) {
   std::string user = words[2];
   Ref<System::AuthTokenHelper> token;
   switch (_directory->Authenticate(user, words[3], token)) {
      case System::AuthSuccess:
         Open(words[1], user, token);
         return "welcome " + user;
      case System::AuthPasswordExpired:
         return "refused: the password has expired";
      default:
         return "refused";
   }
}

std::string Commands::Connect(const Words& words) {
   const std::string user = _directory->NormalizeUserName(words[2], false);
   auto identity = std::make_unique<Platform::Identity>();
   Ref<System::AuthTokenHelper> token;
   if (Platform::FindAccount(user, *identity)) {
      System::GetAuthTokenForUser(user, identity.release(), token);
   }
   Open(words[1], user, token);
   return "welcome " + user;
}

std::string Commands::Disconnect(const Words& words) {
   FindSession(words[1])->CloseSession();
   _sessions.erase(words[1]);
   return "goodbye";
}

Session* Commands::FindSession(const std::string& name) const {
   const auto session = _sessions.find(name);
   if (session == _sessions.end()) {
      throw NotFoundException("no session " + name);
   }
   return session->second.Get();
}

Ref<AuthEntity> Commands::FindEntity(const std::string& id) const {
   Ref<AuthEntity> entity;
   if (!_inventory->GetEntity(id, entity)) {
      throw NotFoundException("no entity " + id);
   }
   return entity;
}

int32_t Commands::FindRole(const std::string& name) const {
   struct Search : public RoleResult {
      void AddRole(int32_t id, const std::string& role, bool,
                   const std::list<std::string>&) override {
         if (role == name) {
            found = id;
         }
      }
      std::string name;
      std::optional<int32_t> found;
   } search;
   search.name = name;
   _manager->GetRoles(search);
   if (!search.found) {
      throw NotFoundException("no role " + name);
   }
   return *search.found;
}

// --- Rights ---

std::string Commands::Check(const Words& words) {
   return _manager->HasEntityPrivilege(FindSession(words[1]), FindEntity(words[2]).Get(), words[3])
                ? "yes"
                : "no";
}

std::string Commands::Roles(const Words& words) {
   PermissionText permissions(*_manager);
   _manager->GetACEs(FindEntity(words[1]).Get(), true, permissions);
   return OrNone(permissions.GetText());
}

// A name means the user; a group only where there is no such user.
std::string Commands::Grant(const Words& words) {
   const Ref<AuthEntity> entity = FindEntity(words[1]);
   const int32_t role = FindRole(words[3]);
   const bool propagate = words.size() > 4 && words[4] == "propagate";
   try {
      _manager->CreateACE(entity.Get(), words[2], false, role, propagate);
   } catch (const AuthUserNotFoundException&) {
      _manager->CreateACE(entity.Get(), words[2], true, role, propagate);
   }
   return "granted";
}

std::string Commands::Revoke(const Words& words) {
   const Ref<AuthEntity> entity = FindEntity(words[1]);
   try {
      _manager->RemoveACE(entity.Get(), words[2], false);
   } catch (const AuthPermissionNotFoundException&) {
      _manager->RemoveACE(entity.Get(), words[2], true);
   }
   return "revoked";
}

std::string Commands::Move(const Words& words) {
   return _inventory->Move(words[1], words[2]) ? "moved" : "refused";
}

std::string Commands::Validate(const Words&) {
   PermissionText removed(*_manager);
   _manager->ValidateACEs(removed);
   return "removed: " + OrNone(removed.GetText());
}

std::string Commands::Search(const Words& words) {
   std::list<Ref<UserResult>> results;
   // This machine's accounts, and those of the domain that it belongs to.
   std::set<std::string> domains{"", _directory->GetLocalDomain()};
   for (const std::string& domain : domains) {
      _directory->SearchUsers(domain, words[1], {}, {}, false, true, true, 100, 30, &results);
   }
   std::string text;
   for (const Ref<UserResult>& result : results) {
      text += (text.empty() ? "" : ", ") + result->principal + (result->isGroup ? " (group)" : "");
   }
   return OrNone(text);
}
