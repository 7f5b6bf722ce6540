#include "tarvex/system/tls_key.h"

#include <utility>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/system/thread.h"

namespace Tarvex::System {

namespace {

constexpr uint32_t kNoIndex = TlsIndex(UINT32_MAX);

class TlsKeyTable {
public:
   uint32_t Reserve() {
      const Platform::MutexLock lock(_mutex);
      if (_firstFree == kNoIndex && _slots.size() == kNoIndex) {
         throw NotAvailableException("All keys for thread-local values are in use");
      }
      uint32_t version = ++_lastVersion << kTlsIndexBits;
      if (version == 0) {
         version = ++_lastVersion << kTlsIndexBits;
      }
      if (_firstFree == kNoIndex) {
         return _slots.emplace_back(version | static_cast<uint32_t>(_slots.size()));
      }
      const uint32_t index = _firstFree;
      _firstFree = std::exchange(_slots[index], version | index);
      return version | index;
   }

   void Release(uint32_t key) {
      const Platform::MutexLock lock(_mutex);
      const uint32_t index = TlsIndex(key);
      // A second release would put the index of someone else's key into the list.
      if (index < _slots.size() && _slots[index] == key) {
         _slots[index] = std::exchange(_firstFree, index);
      }
   }

private:
   Platform::Mutex _mutex;
   uint32_t _lastVersion TARVEX_GUARDED_BY(_mutex) = 0;
   uint32_t _firstFree TARVEX_GUARDED_BY(_mutex) = kNoIndex;
   // The key while it is in use, else the next free index.
   std::vector<uint32_t> _slots TARVEX_GUARDED_BY(_mutex);
};

// Lives until the process ends: threads still use keys then.
TlsKeyTable& Keys() {
   static TlsKeyTable* const keys = new TlsKeyTable;
   return *keys;
}

}  // namespace

int32_t ReserveTlsKey() {
   return static_cast<int32_t>(Keys().Reserve());
}

void ReleaseTlsKey(int32_t key) {
   Keys().Release(static_cast<uint32_t>(key));
}

}  // namespace Tarvex::System
