#include "inventory.h"

#include <algorithm>

using namespace Tarvex::Authorize;

namespace {

// Built-in roles are never stored, so permissions refer to entities only.
constexpr char kSchema[] = R"(
   CREATE TABLE entity (id TEXT PRIMARY KEY, parent TEXT REFERENCES entity (id),
      secondParent TEXT REFERENCES entity (id));
   CREATE TABLE privilege (id TEXT PRIMARY KEY, "group" TEXT NOT NULL,
      checkParent INTEGER NOT NULL);
   CREATE TABLE role (id INTEGER PRIMARY KEY, name TEXT NOT NULL);
   CREATE TABLE role_privilege (roleId INTEGER NOT NULL REFERENCES role (id) ON DELETE CASCADE,
      privilegeId TEXT NOT NULL REFERENCES privilege (id), PRIMARY KEY (roleId, privilegeId));
   CREATE TABLE permission (id INTEGER PRIMARY KEY,
      entityId TEXT NOT NULL REFERENCES entity (id), principal TEXT NOT NULL,
      isGroup INTEGER NOT NULL, roleId INTEGER NOT NULL, propagate INTEGER NOT NULL,
      secondary INTEGER NOT NULL);
   INSERT INTO entity VALUES ('inventory', NULL, NULL), ('services', 'inventory', NULL),
      ('machines', 'inventory', NULL), ('rack1', 'machines', NULL), ('web', 'services', 'rack1'),
      ('mail', 'services', NULL);
   INSERT INTO privilege VALUES ('Service.Restart', 'Service', 0),
      ('Service.Remove', 'Service', 1), ('Crypto.ReadKeys', 'Crypto', 0);
   INSERT INTO role VALUES (1, 'Operator');
   INSERT INTO role_privilege VALUES (1, 'Service.Restart');
)";

class Entity : public ObjectImpl, public virtual AuthEntity {
public:
   Entity(Ref<Inventory> inventory, const std::string& id, bool isRoot)
         : _inventory(std::move(inventory)), _id(id), _isRoot(isRoot) {}

   std::string GetId() override { return _id; }
   bool Exists() override { return _inventory->HasEntity(_id); }
   bool IsRoot() override { return _isRoot; }

private:
   const Ref<Inventory> _inventory;
   const std::string _id;
   const bool _isRoot;
};

}  // namespace

Inventory::Inventory(const std::string& path) : _file(path), _treeFile(path) {
   CheckFile();
   if (!_file.Query("SELECT 1 FROM sqlite_schema").Next()) {
      _file.Run("BEGIN IMMEDIATE");
      _file.Run(kSchema);
      _file.Run("COMMIT");
   }
   LoadTree();
}

// A part of the permissions would let in whom the others keep out.
void Inventory::CheckFile() {
   auto result = _file.Query("PRAGMA quick_check");
   if (!result.Next() || result.Text(0) != "ok") {
      throw Tarvex::FileFormatException("the file is damaged: " + result.Text(0));
   }
}

// --- The tree ---

void Inventory::LoadTree() {
   auto rows = _file.Query("SELECT id, parent, secondParent FROM entity");
   while (rows.Next()) {
      _tree[rows.Text(0)] = {rows.Text(1), rows.Text(2)};
   }
   for (const auto& [id, place] : _tree) {
      if (place.parent.empty()) {
         _root = id;
      }
      // Somebody may have edited the file: every way up must end.
      if (GetWayUp(id).size() > _tree.size()) {
         throw Tarvex::FileFormatException("entity " + id + " hangs below itself");
      }
   }
}

std::vector<std::string> Inventory::GetWayUp(std::string id) const {
   std::vector<std::string> way;
   while (!id.empty() && way.size() <= _tree.size()) {
      way.push_back(id);
      const auto place = _tree.find(id);
      id = place == _tree.end() ? "" : place->second.parent;
   }
   return way;
}

bool Inventory::CanMove(const std::string& entity, const std::string& parent) const {
   const std::lock_guard lock(_mutex);
   const std::vector<std::string> way = GetWayUp(parent);
   return entity != _root && _tree.contains(entity) && _tree.contains(parent) &&
          std::find(way.begin(), way.end(), entity) == way.end();
}

bool Inventory::Move(const std::string& entity, const std::string& parent) {
   {
      const std::lock_guard moving(_moving);
      if (!CanMove(entity, parent) ||
          !_treeFile.Change("UPDATE entity SET parent = ? WHERE id = ?", {parent, entity})) {
         return false;
      }
      const std::lock_guard lock(_mutex);
      _tree[entity].parent = parent;
   }
   Ref<AuthorizeManager> manager;
   AuthorizeManager::GetInstance(manager);
   manager->NotifyEntityMove({entity});
   return true;
}

bool Inventory::HasEntity(const std::string& id) const {
   const std::lock_guard lock(_mutex);
   return _tree.contains(id);
}

bool Inventory::GetEntity(const std::string& id, Ref<AuthEntity>& entity) {
   entity = HasEntity(id) ? new Entity(Ref<Inventory>(this), id, id == _root) : nullptr;
   return entity != nullptr;
}

void Inventory::GetRootEntity(Ref<AuthEntity>& root) {
   GetEntity(_root, root);
}

void Inventory::GetEntityPaths(bool, std::vector<EntityPath>& paths) {
   const std::lock_guard lock(_mutex);
   for (EntityPath& path : paths) {
      const auto place = _tree.find(path.entityId);
      if (place != _tree.end()) {
         path.primaryPath = GetWayUp(place->second.parent);
         path.secondaryPath = GetWayUp(place->second.secondParent);
      }
   }
}

// --- Privileges and roles ---

void Inventory::GetPrivilegeDefs(std::list<PrivilegeDef>& privileges) {
   auto rows = _file.Query("SELECT id, \"group\", checkParent FROM privilege ORDER BY rowid");
   while (rows.Next()) {
      privileges.push_back({rows.Text(0), rows.Text(1), rows.Number(2) != 0});
   }
}

void Inventory::StorePrivileges(const std::list<PrivilegeDef>& privileges) {
   for (const PrivilegeDef& privilege : privileges) {
      _file.Query("INSERT INTO privilege VALUES (?, ?, ?)",
                  {privilege.id, privilege.group, int64_t{privilege.checkParent}})
            .Next();
   }
}

bool Inventory::BookId(const char* sql, int32_t& id) {
   auto rows = _file.Query(sql);
   id = rows.Next() ? rows.Number(0) : 0;
   return id > 0;
}

bool Inventory::BookRoleId(int32_t& id) {
   return BookId("SELECT coalesce(max(id), 0) + 1 FROM role", id);
}

bool Inventory::BookEphemeralRoleId(int32_t& id) {
   id = _nextEphemeralRole++;
   return true;
}

bool Inventory::BookACEId(int32_t& id) {
   return BookId("SELECT coalesce(max(id), 0) + 1 FROM permission", id);
}

void Inventory::LoadRoles(std::list<Ref<RoleData>>& roles) {
   auto rows = _file.Query("SELECT id, name FROM role");
   while (rows.Next()) {
      roles.push_back(Tarvex::MakeRef<RoleData>(rows.Number(0), rows.Text(1)));
   }
}

void Inventory::LoadRolePrivileges(int32_t id, Texts& privilegeIds) {
   auto rows =
         _file.Query("SELECT privilegeId FROM role_privilege WHERE roleId = ?", {int64_t{id}});
   while (rows.Next()) {
      privilegeIds.push_back(rows.Text(0));
   }
}

bool Inventory::StoreRolePrivileges(int32_t role, const Texts& privilegeIds) {
   return _file.Change("DELETE FROM role_privilege WHERE roleId = ?", {int64_t{role}}) &&
          std::all_of(privilegeIds.begin(), privilegeIds.end(), [&](const std::string& id) {
             return _file.Change("INSERT INTO role_privilege VALUES (?, ?)", {int64_t{role}, id});
          });
}

bool Inventory::StoreRole(RoleData* role, const Texts& privilegeIds) {
   return _file.Change("INSERT INTO role VALUES (?, ?)", {int64_t{role->id}, role->name}) &&
          StoreRolePrivileges(role->id, privilegeIds);
}

// The one change that comes without a transaction.
bool Inventory::ModifyRole(RoleData* role, const Texts& privilegeIds) {
   if (!BeginTransaction()) {
      return false;
   }
   if (_file.Change("UPDATE role SET name = ? WHERE id = ?", {role->name, int64_t{role->id}}) &&
       StoreRolePrivileges(role->id, privilegeIds) && CommitTransaction()) {
      return true;
   }
   AbortTransaction();
   return false;
}

bool Inventory::DeleteRole(int32_t id) {
   return _file.Change("DELETE FROM role WHERE id = ?", {int64_t{id}});
}

// --- Permissions ---

void Inventory::LoadACEs(std::list<Ref<ACEData>>& permissions) {
   auto rows = _file.Query(
         "SELECT id, entityId, principal, isGroup, roleId, propagate, secondary FROM permission "
         "ORDER BY id");
   while (rows.Next()) {
      permissions.push_back(Tarvex::MakeRef<ACEData>(rows.Number(0), rows.Text(1), rows.Text(2),
                                                     rows.Number(3) != 0, rows.Number(4),
                                                     rows.Number(5) != 0, rows.Number(6) != 0));
   }
}

bool Inventory::StoreACE(ACEData* permission) {
   return _file.Change("INSERT INTO permission VALUES (?, ?, ?, ?, ?, ?, ?)",
                       {int64_t{permission->id}, permission->entityId, permission->principal,
                        int64_t{permission->isGroup}, int64_t{permission->roleId},
                        int64_t{permission->propagate}, int64_t{permission->secondary}});
}

bool Inventory::ModifyACE(ACEData* permission) {
   return _file.Change(
         "UPDATE permission SET roleId = ?, propagate = ? WHERE id = ?",
         {int64_t{permission->roleId}, int64_t{permission->propagate}, int64_t{permission->id}});
}

bool Inventory::DeleteACE(int32_t id) {
   return _file.Change("DELETE FROM permission WHERE id = ?", {int64_t{id}});
}
