#pragma once

#include <tarvex/tarvex.h>

#include <map>
#include <mutex>
#include <string>

#include "database.h"

using Tarvex::ObjectImpl;
using Tarvex::Ref;

// An inventory of services in one SQLite file, and who may do what with them: the host's side of
// the authorization. The tree is kept in memory as well, so that questions are answered while
// somebody else has locked the file.
class Inventory : public ObjectImpl,
                  public virtual Tarvex::Authorize::StorageProvider,
                  public virtual Tarvex::Authorize::AppModelProvider {
public:
   using ACEData = Tarvex::Authorize::ACEData;
   using AuthEntity = Tarvex::Authorize::AuthEntity;
   using EntityPath = Tarvex::Authorize::EntityPath;
   using PrivilegeDef = Tarvex::Authorize::PrivilegeDef;
   using RoleData = Tarvex::Authorize::RoleData;
   using Texts = std::list<std::string>;

   // A new file gets a small sample.
   explicit Inventory(const std::string& path);

   // Hangs an entity below another one, and tells the manager. False when the file refuses, and for
   // an entity that would hang below itself.
   bool Move(const std::string& entity, const std::string& parent);
   bool HasEntity(const std::string& id) const;

   // StorageProvider
   bool BeginTransaction() override { return _file.Change("BEGIN IMMEDIATE"); }
   bool CommitTransaction() override { return _file.Change("COMMIT"); }
   bool AbortTransaction() override { return _file.Change("ROLLBACK"); }
   void StorePrivileges(const std::list<PrivilegeDef>& privileges) override;
   bool BookRoleId(int32_t& id) override;
   bool BookEphemeralRoleId(int32_t& id) override;
   bool BookACEId(int32_t& id) override;
   void LoadRoles(std::list<Ref<RoleData>>& roles) override;
   bool StoreRole(RoleData* role, const Texts& privilegeIds) override;
   bool ModifyRole(RoleData* role, const Texts& privilegeIds) override;
   bool DeleteRole(int32_t id) override;
   void LoadRolePrivileges(int32_t id, Texts& privilegeIds) override;
   void LoadACEs(std::list<Ref<ACEData>>& permissions) override;
   bool StoreACE(ACEData* permission) override;
   bool ModifyACE(ACEData* permission) override;
   bool DeleteACE(int32_t id) override;
   void Shutdown(const std::function<void()>& done) override { done(); }

   // AppModelProvider
   void GetPrivilegeDefs(std::list<PrivilegeDef>& privileges) override;
   bool GetEntity(const std::string& id, Ref<AuthEntity>& entity) override;
   void GetRootEntity(Ref<AuthEntity>& root) override;
   // Commands come from the operator of the process, who may do everything.
   Tarvex::Session* GetCurrentSession() override { return nullptr; }
   void GetEntityPaths(bool flag, std::vector<EntityPath>& paths) override;
   void OnEffectiveRoleChanges(const std::set<std::string>&, bool) override {}
   void OnRoleModified(int32_t, const std::string&, const std::string&, const Texts&, const Texts&,
                       const Texts&) override {}
   void OnRoleCreated(int32_t, const std::string&, const Texts&) override {}
   bool IsCryptoPrivilege(const std::string& group, const std::string&) override {
      return group == "Crypto";
   }
   void OnRoleRemoved(int32_t, const std::string&) override {}

private:
   struct Place {
      std::string parent;  // empty for the root
      std::string secondParent;
   };

   bool StoreRolePrivileges(int32_t role, const Texts& privilegeIds);
   bool BookId(const char* sql, int32_t& id);
   bool CanMove(const std::string& entity, const std::string& parent) const;
   // From an entity to the root. Both need the mutex.
   std::vector<std::string> GetWayUp(std::string id) const;
   void CheckFile();
   void LoadTree();

   Database _file;  // the manager's, which changes rights under its own lock
   std::mutex _moving;
   Database _treeFile;                  // guarded by _moving
   mutable std::mutex _mutex;           // never held while the file may make us wait
   std::map<std::string, Place> _tree;  // guarded by the mutex
   std::string _root;
   int32_t _nextEphemeralRole = 1'000'000;
};
