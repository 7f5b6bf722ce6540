#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/mutex.h"

// A PEM file of authorities, of their revocation lists, or of both. It is read when it is first
// needed, and again when it has changed. One that could not even be opened is tried each time,
// since descriptors or rights may have been missing.
class AuthorityFile {
public:
   struct Contents {
      std::vector<X509Handle> certificates;
      std::vector<CrlHandle> lists;
      std::string failure;  // why there is nothing: the file could not be read to its end
      bool isOpened = false;
      uint64_t number = 0;  // of the reading
   };

   // The path is the system's.
   explicit AuthorityFile(std::string path) : _path(std::move(path)) {}

   // Never null. Reading may take long, and is left to one thread: others get what the file held
   // before, and wait only when that was never read.
   std::shared_ptr<const Contents> Get();

private:
   const std::string _path;
   Tarvex::Platform::Mutex _mutex;
   Tarvex::Platform::ConditionVariable _wasRead;
   bool _isBeingRead TARVEX_GUARDED_BY(_mutex) = false;
   Tarvex::Platform::FileStatus _status TARVEX_GUARDED_BY(_mutex) = {};
   std::shared_ptr<const Contents> _contents TARVEX_GUARDED_BY(_mutex);
};
