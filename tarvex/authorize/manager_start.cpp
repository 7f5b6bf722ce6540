#include <algorithm>

#include "tarvex/authorize/manager_parts.h"
#include "tarvex/core/app_settings.h"
#include "tarvex/core/read_setting.h"

// The life of the manager: what it loads, and who reaches it.
namespace Tarvex::Authorize {

namespace {

StaticAtomicRef<AuthorizeManager> sInstance;
StaticAtomicRef<UserDirectory> sUserDirectory;
StaticAtomicRef<StorageProvider> sStorageProvider;
StaticAtomicRef<AppModelProvider> sAppModelProvider;

uint64_t ReadMaxEntityCache() {
   return static_cast<uint64_t>(Service::ReadSetting<int64_t>(
         Service::GetAppSettings().Get(), "tarvex/authorize/maxEntityCache", 4096));
}

}  // namespace

AuthorizeManager::AuthorizeManager(Ref<UserDirectory> directory, Ref<StorageProvider> storage,
                                   Ref<AppModelProvider> model, Ref<Logger> logger,
                                   uint64_t maxEntityCache)
      : _directory(std::move(directory)),
        _storage(std::move(storage)),
        _model(std::move(model)),
        _logger(std::move(logger)),
        _roles(new Roles(_model)),
        _userCache(new UserCache(maxEntityCache)) {
   LoadRoles();
}

AuthorizeManager::~AuthorizeManager() = default;

bool AuthorizeManager::Init(UserDirectory* directory, StorageProvider* storage,
                            AppModelProvider* model, Logger* logger, StartupHelper& helper) {
   sUserDirectory.Write(directory);
   sStorageProvider.Write(storage);
   sAppModelProvider.Write(model);
   try {
      const Ref<AuthorizeManager> manager(
            new AuthorizeManager(directory, storage, model, logger, ReadMaxEntityCache()));
      sInstance.Write(manager);
      manager->LoadAndValidatePermissions(helper);
      return true;
   } catch (const Exception& exception) {
      LogTo(logger, Logger::kError, "[Auth] Failed to initialize: <%1>", &exception);
      return false;
   }
}

void AuthorizeManager::GetInstance(Ref<AuthorizeManager>& instance) {
   instance = sInstance.Read();
}

void AuthorizeManager::GetUserDirectory(Ref<UserDirectory>& directory) {
   directory = sUserDirectory.Read();
}

void AuthorizeManager::GetStorageProvider(Ref<StorageProvider>& storage) {
   storage = sStorageProvider.Read();
}

void AuthorizeManager::GetAppModelProvider(Ref<AppModelProvider>& model) {
   model = sAppModelProvider.Read();
}

void AuthorizeManager::Shutdown() {
   if (const Ref<StorageProvider> storage = sStorageProvider.Read()) {
      storage->Shutdown([] {
         sInstance.Write(nullptr);
         sUserDirectory.Write(nullptr);
         sStorageProvider.Write(nullptr);
         sAppModelProvider.Write(nullptr);
      });
   }
}

void AuthorizeManager::LoadRoles() {
   std::list<Ref<RoleData>> roles;
   _storage->LoadRoles(roles);
   for (const Ref<RoleData>& role : roles) {
      std::list<std::string> ids;
      _storage->LoadRolePrivileges(role->id, ids);
      PrivSet privileges;
      for (const std::string& id : ids) {
         Ref<Privilege> privilege;
         if (_roles->FindPrivilege(id, privilege)) {
            privileges.set(privilege->index);
         } else {
            LogTo(_logger.Get(), Logger::kError, "Role referred to invalid privilege %1, ignoring",
                  id);
         }
      }
      _roles->CreateRole(role->id, role->name, privileges, false);
   }
}

// A permission that the storage does not give up now is met again at the next start.
void AuthorizeManager::DropStoredACE(int32_t id) {
   try {
      StorageTransaction transaction(*_storage);
      ThrowUnlessStored(_storage->DeleteACE(id));
      transaction.Commit();
   } catch (const AuthStorageException&) {
      LogTo(_logger.Get(), Logger::kError, "Failed to delete ACE from storage. ACE ID: %1.", id);
   }
}

void AuthorizeManager::LoadACE(const ACEData& record, StartupHelper& helper) {
   const auto remove = [&](StartupHelper::Reason reason) {
      helper.PermissionRemoved(record.entityId, record.principal, record.isGroup, record.roleId,
                               reason);
      DropStoredACE(record.id);
   };
   Ref<AuthEntity> entity;
   if (!_model->GetEntity(record.entityId, entity) || ValidateInternalUser(record.principal)) {
      LogTo(_logger.Get(), Logger::kError, "Removing invalid permission %1: unknown entity",
            record.id);
      DropStoredACE(record.id);
      return;
   }
   try {
      const Ref<Role> role = ValidateNewACE(*entity, record.roleId, record.principal,
                                            record.isGroup, record.secondary, false);
      Ref<ACL>& list = _acls[entity->GetId()];
      if (!list) {
         list = new ACL(entity->GetId(), entity->IsRoot());
      }
      // The directory need not answer for a start: groups are looked up when they are needed.
      const UserValidationResult unresolved(UserValidationResult::kUnresolved, nullptr);
      list->AddACE(MakeACE(record.id, record.principal, record.isGroup, role, record.propagate,
                           unresolved, _logger.Get()),
                   record.secondary, *_directory);
   } catch (const AuthEntityNotFoundException& exception) {
      LogTo(_logger.Get(), Logger::kError, "Removing invalid permission %1: entity %2 not found",
            record.id, exception.entityId);
      remove(StartupHelper::kEntityNotFound);
   } catch (const AuthRoleNotFoundException& exception) {
      LogTo(_logger.Get(), Logger::kError,
            "Removing invalid permission %1: role with id %2 not found", record.id,
            exception.roleId);
      remove(StartupHelper::kRoleNotFound);
   } catch (const AuthAlreadyExistsException&) {
      LogTo(_logger.Get(), Logger::kError,
            "Removing invalid permission %1: permission already exists", record.id);
      remove(StartupHelper::kAlreadyExists);
   } catch (const AuthException&) {
      LogTo(_logger.Get(), Logger::kError, "Removing invalid permission %1: unknown error",
            record.id);
      remove(StartupHelper::kOther);
   }
}

void AuthorizeManager::LoadAndValidatePermissions(StartupHelper& helper) {
   const WriteHolder lock(this);
   std::list<Ref<ACEData>> records;
   _storage->LoadACEs(records);
   // Below the root a secondary permission would take the place of a primary one that comes later.
   std::list<Ref<ACEData>> secondary;
   for (auto record = records.begin(); record != records.end();) {
      const auto next = std::next(record);
      if ((*record)->secondary) {
         secondary.splice(secondary.end(), records, record);
      }
      record = next;
   }
   records.splice(records.end(), secondary);
   for (const Ref<ACEData>& record : records) {
      LoadACE(*record, helper);
   }
   if (!HasFullAdministrator(nullptr, false)) {
      CreateDefaultACE();
   }
}

void AuthorizeManager::CreateDefaultACE() {
   const auto log = [this](const char* format, const auto&... arguments) {
      LogTo(_logger.Get(), Logger::kError, format, arguments...);
   };
   try {
      std::string principal;
      bool isGroup = false;
      _directory->GetDefaultPrincipal(principal, isGroup);
      StoreDefaultACE(principal, isGroup);
      return;
   } catch (const AuthUserNotFoundException& exception) {
      log("Failed to add default permission: user %1 not found", exception.name);
   } catch (const AuthEntityNotFoundException&) {
      log("Failed to add default permission: root entity not found");
   } catch (const AuthRoleNotFoundException&) {
      log("Failed to add default permission: admin role not found");
   } catch (const AuthAlreadyExistsException&) {
      log("Failed to add default permission: permission already exists");
   } catch (const AuthException&) {
      log("Failed to add default permission");
   }
   log("Cannot start authorize - system has no access rules");
   throw AuthException();
}

// Changes the principal's permission on the root if it has one.
void AuthorizeManager::StoreDefaultACE(const std::string& principal, bool isGroup) {
   Ref<AuthEntity> root;
   _model->GetRootEntity(root);
   if (!root) {
      throw AuthEntityNotFoundException("");
   }
   const std::string rootId = root->GetId();
   const Ref<UserValidationResult> validation = ValidatePrincipal(principal, isGroup);
   const std::string name = validation->info ? validation->info->GetName() : principal;
   const Ref<Role> admin = FindRoleOrThrow(kAdminRole);

   StorageTransaction transaction(*_storage);
   const auto known = _acls.find(rootId);
   const Ref<ACL> list = known == _acls.end() ? MakeRef<ACL>(rootId, true) : known->second->Copy();
   AccessControlEntry* const entry = list->FindEntry({&name, isGroup, kPrimaryPlace}, *_directory);
   Ref<ACE> ace;
   bool stored;
   if (entry) {
      ace = entry->GetACE(false)->With(admin, true);
      entry->SetACE(false, ace);
      stored = _storage->ModifyACE(MakeACEData(*list, *ace, false).Get());
   } else {
      int32_t id = 0;
      if (!_storage->BookACEId(id)) {
         LogTo(_logger.Get(), Logger::kError,
               "Failed to generate default permission id - system has no access rules");
         return;
      }
      ace = MakeACE(id, name, isGroup, admin, true, *validation, _logger.Get());
      list->AddACE(ace, false, *_directory);
      stored = _storage->StoreACE(MakeACEData(*list, *ace, false).Get());
   }
   if (!stored) {
      LogTo(_logger.Get(), Logger::kError,
            "Failed to store default permission - system has no access rules");
      return;
   }
   transaction.Commit();
   ACLChanges changes;
   changes.Add(list);
   Apply(changes);
}

}  // namespace Tarvex::Authorize
