#pragma once

#include <map>
#include <string>
#include <vector>

#include "inventory.h"

// Answers commands about an inventory with a line each.
class Commands {
public:
   // Starts the authorization; an exception when that fails.
   Commands(Ref<Inventory> inventory, Ref<Tarvex::Authorize::UserDirectory> directory);
   ~Commands() { Tarvex::Authorize::AuthorizeManager::Shutdown(); }
   Commands(const Commands&) = delete;

   std::string Run(const std::string& line);

private:
   using Words = std::vector<std::string>;

   std::string Login(const Words& words);
   std::string Connect(const Words& words);
   std::string Check(const Words& words);
   std::string Roles(const Words& words);
   std::string Grant(const Words& words);
   std::string Revoke(const Words& words);
   std::string Move(const Words& words);
   std::string Disconnect(const Words& words);
   std::string Validate(const Words& words);
   std::string Search(const Words& words);

   void Open(const std::string& name, const std::string& user,
             Ref<Tarvex::System::AuthTokenHelper> token);
   Tarvex::Session* FindSession(const std::string& name) const;
   Ref<Tarvex::Authorize::AuthEntity> FindEntity(const std::string& id) const;
   int32_t FindRole(const std::string& name) const;

   const Ref<Inventory> _inventory;
   const Ref<Tarvex::Authorize::UserDirectory> _directory;
   Ref<Tarvex::Authorize::AuthorizeManager> _manager;
   std::map<std::string, Ref<Tarvex::Session>> _sessions;
};
