#pragma once

#include "tarvex/authorize/host_interfaces.h"

namespace Tarvex::Authorize {

// Opens a transaction of the storage and aborts it unless it is committed. Both throw
// AuthStorageException when the storage refuses. First make everything that the change of memory
// needs, then commit, then change memory, by steps that cannot fail.
class StorageTransaction {
public:
   explicit StorageTransaction(StorageProvider& storage);
   ~StorageTransaction();
   StorageTransaction(const StorageTransaction&) = delete;
   StorageTransaction& operator=(const StorageTransaction&) = delete;

   void Commit();

private:
   StorageProvider& _storage;
   bool _open = true;
};

// For the answers of the storage.
void ThrowUnlessStored(bool stored);

}  // namespace Tarvex::Authorize
