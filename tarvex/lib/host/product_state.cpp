/*
 * Holds one record of the hosting product for the whole process behind a read-write lock. SetOnce
 * replaces the built-in values at most once, and plain getters copy one field out under the read
 * lock. The build number text and the registry path are made at their first request, under the
 * write lock, and then kept. Pointers stay valid after the lock is released because the record's
 * texts are literals or copies that are never freed.
 */
#include "tarvex/lib/host/product_state.h"

#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/str.h"

namespace {

struct ProductState {
   uint32_t product = 0;
   const char* name = "Ostrel Harborline";
   const char* version = TARVEX_PRODUCT_VERSION;
   uint32_t buildNumber = TARVEX_BUILD_NUMBER;
   bool isSet = false;
   const char* buildNumberText = nullptr;
   const char* registryPath = nullptr;
};

// Initialised at compile time, so even constructors of other statics may use it.
constinit ProductState state;
constinit std::atomic<MXUserRWLock*> lockStorage{nullptr};

MXUserRWLock* Lock() {
   return MXUser_CreateSingletonRWLockInt(&lockStorage, "productStateLock", 0xFF000000);
}

// For a text only the pointer is copied under the lock.
template <class Value>
Value Read(Value ProductState::*field) {
   const MXUserReadGuard guard(Lock());
   return state.*field;
}

bool SetOnce(uint32_t product, const char* name, const char* version, uint32_t buildNumber) {
   const MXUserWriteGuard guard(Lock());
   // Test and change happen under one write lock, so of several threads exactly one wins.
   if (state.isSet) {
      return false;
   }
   state.isSet = true;
   state.product = product;
   state.buildNumber = buildNumber;
   if (name != nullptr) {
      state.name = Util_StrdupOrPanic(name);
   }
   if (version != nullptr) {
      state.version = Util_StrdupOrPanic(version);
   }
   return true;
}

}  // namespace

void ProductState_Set(uint32_t product, const char* name, const char* version, uint32_t buildNumber,
                      uint32_t, const char*, const char*, const char*) {
   // SetOnce has released the lock by now, so a log output may itself ask for the product.
   if (!SetOnce(product, name, version, buildNumber)) {
      Warning("Ignoring subsequent product state set\n");
   }
}

uint32_t ProductState_GetProduct() {
   return Read(&ProductState::product);
}
bool ProductState_IsProduct(uint32_t mask) {
   return (ProductState_GetProduct() & mask) != 0;
}
const char* ProductState_GetName() {
   return Read(&ProductState::name);
}
const char* ProductState_GetVersion() {
   return Read(&ProductState::version);
}
uint32_t ProductState_GetBuildNumber() {
   return Read(&ProductState::buildNumber);
}
const char* ProductState_GetBuildType() {
   return "Release";
}

const char* ProductState_GetBuildNumberString() {
   // A write lock, since the call may fill in the text. The field is read directly because Read
   // would take the lock again.
   const MXUserWriteGuard guard(Lock());
   if (state.buildNumberText == nullptr) {
      state.buildNumberText = Str_SafeAsprintf(nullptr, "build-%05u", state.buildNumber);
   }
   return state.buildNumberText;
}

const char* ProductState_GetRegistryPath() {
   const MXUserWriteGuard guard(Lock());
   if (state.registryPath == nullptr) {
      // May be called with the lock held, as it takes none itself.
      state.registryPath = ProductState_GetRegistryPathForName(state.name);
   }
   return state.registryPath;
}

char* ProductState_GetRegistryPathForName(const char* name) {
   return Str_SafeAsprintf(nullptr, "SOFTWARE\\Ostrel, Inc.\\%s", name);
}
