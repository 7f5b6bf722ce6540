#include <algorithm>

#include "tarvex/authorize/manager_parts.h"
#include "tarvex/core/app_settings.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/logging/log_exception.h"

// The life of the manager: what it loads, and who reaches it.
namespace Tarvex::Authorize {

namespace {

// What the host can reach. It is replaced as a whole.
struct Reachable : public ObjectImpl {
   Ref<AuthorizeManager> manager;
   Ref<UserDirectory> directory;
   Ref<StorageProvider> storage;
   Ref<AppModelProvider> model;
   bool hasStarted = false;
   // Set when the storage has finished. The storage keeps this, and nothing else of it.
   const std::shared_ptr<std::atomic<bool>> isOver = std::make_shared<std::atomic<bool>>(false);
};

StaticAtomicRef<Reachable> sReachable;
constinit Platform::Mutex sReplacing;

template <typename T>
Ref<T> Read(Ref<T> Reachable::*part) {
   const Ref<Reachable> reachable = sReachable.Read();
   return reachable ? reachable.Get()->*part : Ref<T>();
}

// Brings back what was there before, however an Init ends that does not succeed.
class StartAttempt {
public:
   StartAttempt() : _before(sReachable.Read()) {}
   StartAttempt(const StartAttempt&) = delete;
   StartAttempt& operator=(const StartAttempt&) = delete;
   ~StartAttempt() {
      if (_hasSucceeded || !_before || !_before->hasStarted) {
         return;
      }
      const Ref<Reachable> released = sReachable.Read();  // after the lock: it ends host objects
      const Platform::MutexLock lock(sReplacing);
      if (!*_before->isOver) {
         sReachable.Write(_before);
      }
   }

   Ref<AuthorizeManager> GetManagerBefore() const {
      return _before ? _before->manager : Ref<AuthorizeManager>();
   }
   void Succeed() { _hasSucceeded = true; }

private:
   const Ref<Reachable> _before;
   bool _hasSucceeded = false;
};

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
        _userCache(new UserCache(maxEntityCache)),
        _groupLookups(std::make_unique<GroupLookups>()) {
   LoadRoles();
}

AuthorizeManager::~AuthorizeManager() = default;

bool AuthorizeManager::Init(UserDirectory* directory, StorageProvider* storage,
                            AppModelProvider* model, Logger* logger, StartupHelper& helper) {
   StartAttempt attempt;
   const auto publish = [&](Ref<AuthorizeManager> manager) {
      const auto reachable = MakeRef<Reachable>();
      reachable->manager = std::move(manager);
      reachable->directory = directory;
      reachable->storage = storage;
      reachable->model = model;
      sReachable.Write(reachable);
      return reachable;
   };
   publish(attempt.GetManagerBefore());
   try {
      const Ref<AuthorizeManager> manager(
            new AuthorizeManager(directory, storage, model, logger, ReadMaxEntityCache()));
      AuthorizeManager* const loading = manager.Get();
      // Whoever reaches it already waits until its permissions are there.
      const WriteHolder lock(loading);
      const Ref<Reachable> reachable = publish(manager);
      loading->LoadAndValidatePermissions(helper);
      reachable->hasStarted = true;
      attempt.Succeed();
      return true;
   } catch (const Exception& exception) {
      LogTo(logger, Logger::kError, "[Auth] Failed to initialize: <%1>", &exception);
      return false;
   }
}

void AuthorizeManager::GetInstance(Ref<AuthorizeManager>& instance) {
   instance = Read(&Reachable::manager);
}

void AuthorizeManager::GetUserDirectory(Ref<UserDirectory>& directory) {
   directory = Read(&Reachable::directory);
}

void AuthorizeManager::GetStorageProvider(Ref<StorageProvider>& storage) {
   storage = Read(&Reachable::storage);
}

void AuthorizeManager::GetAppModelProvider(Ref<AppModelProvider>& model) {
   model = Read(&Reachable::model);
}

// A storage may finish after the next Init.
void AuthorizeManager::Shutdown() {
   const Ref<Reachable> reachable = sReachable.Read();
   if (!reachable || !reachable->storage) {
      return;
   }
   const Ref<StorageProvider>& storage = reachable->storage;
   storage->Shutdown([isOver = reachable->isOver] {
      Ref<Reachable> released;  // after the lock: it ends host objects
      const Platform::MutexLock lock(sReplacing);
      *isOver = true;
      released = sReachable.Read();
      if (released && released->isOver == isOver) {
         sReachable.Write(nullptr);
      }
   });
}

void AuthorizeManager::LoadRoles() {
   std::list<Ref<RoleData>> roles;
   _storage->LoadRoles(roles);
   for (const Ref<RoleData>& role : roles) {
      std::list<std::string> ids;
      _storage->LoadRolePrivileges(role->id, ids);
      std::set<std::string> unknown;
      for (const std::string& id : ids) {
         Ref<Privilege> privilege;
         if (!_roles->FindPrivilege(id, privilege)) {
            LogTo(_logger.Get(), Logger::kError, "Role referred to invalid privilege %1, ignoring",
                  id);
            unknown.insert(id);
         }
      }
      _roles->CreateRole(role->id, role->name, _roles->GetSet(ids), std::move(unknown));
   }
}

// A stored permission that does not fit, and what the host hears of it.
struct AuthorizeManager::Unfit {
   Ref<ACEData> record;
   std::optional<StartupHelper::Reason> reason;
};

void AuthorizeManager::LoadACE(const Ref<ACEData>& record, std::vector<Unfit>& unfit) {
   Ref<AuthEntity> entity;
   if (!_model->GetEntity(record->entityId, entity) || ValidateInternalUser(record->principal)) {
      LogTo(_logger.Get(), Logger::kError, "Removing invalid permission %1: unknown entity",
            record->id);
      unfit.push_back({record, std::nullopt});
      return;
   }
   try {
      const Ref<Role> role = ValidateNewACE(*entity, record->roleId, record->principal,
                                            record->isGroup, record->secondary, false);
      Ref<ACL>& list = _acls[entity->GetId()];
      if (!list) {
         list = new ACL(entity->GetId(), entity->IsRoot());
      }
      // The directory need not answer for a start: groups are looked up when they are needed.
      const UserValidationResult unresolved(UserValidationResult::kUnresolved, nullptr);
      list->AddACE(MakeACE(record->id, record->principal, record->isGroup, role, record->propagate,
                           unresolved, _logger.Get()),
                   record->secondary, *_directory);
   } catch (const AuthEntityNotFoundException& exception) {
      LogTo(_logger.Get(), Logger::kError, "Removing invalid permission %1: entity %2 not found",
            record->id, exception.entityId);
      unfit.push_back({record, StartupHelper::kEntityNotFound});
   } catch (const AuthRoleNotFoundException& exception) {
      LogTo(_logger.Get(), Logger::kError,
            "Removing invalid permission %1: role with id %2 not found", record->id,
            exception.roleId);
      unfit.push_back({record, StartupHelper::kRoleNotFound});
   } catch (const AuthAlreadyExistsException&) {
      LogTo(_logger.Get(), Logger::kError,
            "Removing invalid permission %1: permission already exists", record->id);
      unfit.push_back({record, StartupHelper::kAlreadyExists});
   } catch (const AuthException&) {
      LogTo(_logger.Get(), Logger::kError, "Removing invalid permission %1: unknown error",
            record->id);
      unfit.push_back({record, StartupHelper::kOther});
   }
}

// Whatever does not fit is deleted by the last step that can fail, so that a start which fails
// leaves the storage as it was. Until then a missing tree may be the reason.
void AuthorizeManager::LoadAndValidatePermissions(StartupHelper& helper) {
   std::vector<Unfit> unfit;
   try {
      std::list<Ref<ACEData>> records;
      _storage->LoadACEs(records);
      const std::set<int32_t> sharedNumbers = FindSharedNumbers(records);
      // Below the root a secondary permission would take the place of a primary one that comes
      // later.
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
         LoadACE(record, unfit);
      }
      std::erase_if(unfit,
                    [&](const Unfit& one) { return sharedNumbers.contains(one.record->id); });
      if (HasFullAdministrator(nullptr, false)) {
         DeleteUnfit(unfit);
      } else {
         CreateDefaultACE(unfit);
      }
      ++_changes;
   } catch (...) {
      // What was not read may be a NoAccess.
      _acls.clear();
      ++_changes;
      if (!unfit.empty()) {
         LogTo(_logger.Get(), Logger::kError,
               "No permission was removed, since the start has failed");
      }
      throw;
   }
   for (const Unfit& one : unfit) {
      if (one.reason) {
         TellOfRemoved(*one.record, *one.reason, helper);
      }
   }
}

// The host may have merged its tables by hand. Whoever deletes one of such a pair deletes both.
std::set<int32_t> AuthorizeManager::FindSharedNumbers(
      const std::list<Ref<ACEData>>& records) const {
   std::set<int32_t> shared;
   std::unordered_map<int32_t, const ACEData*> numbers;
   for (const Ref<ACEData>& record : records) {
      const auto [known, isNew] = numbers.try_emplace(record->id, record.Get());
      if (!isNew) {
         shared.insert(record->id);
         LogTo(_logger.Get(), Logger::kError,
               "Stored permissions share the number %1, and are removed together: %2 on %3, %4 on "
               "%5",
               record->id, known->second->principal, known->second->entityId, record->principal,
               record->entityId);
      }
   }
   return shared;
}

void AuthorizeManager::TellOfRemoved(const ACEData& record, StartupHelper::Reason reason,
                                     StartupHelper& helper) {
   try {
      helper.PermissionRemoved(record.entityId, record.principal, record.isGroup, record.roleId,
                               reason);
   } catch (...) {
      LogCurrentException("The host, when it was told of a removed permission,");
   }
}

// One that the storage does not give up now is met again at the next start.
void AuthorizeManager::DeleteUnfit(const std::vector<Unfit>& unfit) {
   for (const Unfit& one : unfit) {
      try {
         StorageTransaction transaction(*_storage);
         ThrowUnlessStored(_storage->DeleteACE(one.record->id));
         transaction.Commit();
      } catch (const std::exception&) {
         LogTo(_logger.Get(), Logger::kError, "Failed to delete ACE from storage. ACE ID: %1.",
               one.record->id);
      }
   }
}

void AuthorizeManager::CreateDefaultACE(const std::vector<Unfit>& unfit) {
   const auto log = [this](const char* format, const auto&... arguments) {
      LogTo(_logger.Get(), Logger::kError, format, arguments...);
   };
   try {
      std::string principal;
      bool isGroup = false;
      _directory->GetDefaultPrincipal(principal, isGroup);
      if (!StoreDefaultACE(principal, isGroup, unfit) && !unfit.empty()) {
         // One of the deletions may have been the reason.
         StoreDefaultACE(principal, isGroup, {});
         DeleteUnfit(unfit);
      }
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

// Changes the principal's permission on the root if it has one. What does not fit goes in the same
// transaction, and first: a storage may allow one permission for each principal and entity.
bool AuthorizeManager::StoreDefaultACE(const std::string& principal, bool isGroup,
                                       const std::vector<Unfit>& unfit) {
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
   for (const Unfit& one : unfit) {
      if (!_storage->DeleteACE(one.record->id)) {
         LogTo(_logger.Get(), Logger::kError, "Failed to delete ACE from storage. ACE ID: %1.",
               one.record->id);
      }
   }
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
         return false;
      }
      ace = MakeACE(id, name, isGroup, admin, true, *validation, _logger.Get());
      list->AddACE(ace, false, *_directory);
      stored = _storage->StoreACE(MakeACEData(*list, *ace, false).Get());
   }
   if (!stored) {
      LogTo(_logger.Get(), Logger::kError,
            "Failed to store default permission - system has no access rules");
      return false;
   }
   transaction.Commit();
   ACLChanges changes;
   changes.Add(list);
   Apply(changes);
   return true;
}

}  // namespace Tarvex::Authorize
