#include "tarvex/authorize/storage_transaction.h"

#include "tarvex/authorize/auth_exception.h"
#include "tarvex/logging/log_exception.h"

namespace Tarvex::Authorize {

void ThrowUnlessStored(bool stored) {
   if (!stored) {
      throw AuthStorageException();
   }
}

StorageTransaction::StorageTransaction(StorageProvider& storage) : _storage(storage) {
   ThrowUnlessStored(_storage.BeginTransaction());
}

StorageTransaction::~StorageTransaction() {
   if (!_open) {
      return;
   }
   try {
      _storage.AbortTransaction();
   } catch (...) {
      LogCurrentException("The storage of permissions, when it was to abort a transaction,");
   }
}

void StorageTransaction::Commit() {
   ThrowUnlessStored(_storage.CommitTransaction());
   _open = false;
}

}  // namespace Tarvex::Authorize
