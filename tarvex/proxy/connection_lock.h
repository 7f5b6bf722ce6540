#pragma once

#include "tarvex/platform/mutex.h"

namespace Tarvex::Http {

// One client's connection, its handler and its forwarders: all of them have the handler's mutex as
// their lock. Code of one connection never touches another's, so annotations can name them all by
// this one word.
class TARVEX_CAPABILITY("mutex") ConnectionRole {};
inline ConnectionRole thisConnection;

class TARVEX_SCOPED_CAPABILITY ConnectionLock {
public:
   explicit ConnectionLock(Platform::Mutex& mutex) TARVEX_ACQUIRE(thisConnection) : _lock(mutex) {}
   ConnectionLock(const ConnectionLock&) = delete;
   ConnectionLock& operator=(const ConnectionLock&) = delete;
   ~ConnectionLock() TARVEX_RELEASE() {}

private:
   const Platform::MutexLock _lock;
};

}  // namespace Tarvex::Http
