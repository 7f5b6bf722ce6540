#pragma once

#include <string>

#include "tarvex/core/constants.h"
#include "tarvex/core/logger.h"

namespace Tarvex::Service {

inline std::string GetOpId() {
   return GetLogContext(kOpId);
}

// Sets the "opId" of the calling thread. Work takes the id of the thread that makes it, which may
// be at the end of somebody else's: so what has waited keeps its own id and gets it back here, and
// what belongs to nobody is made without one.
class OpIdScope {
public:
   explicit OpIdScope(const std::string& id = {}) : _saved(GetOpId()) { Set(_saved, id); }
   OpIdScope(const OpIdScope&) = delete;
   OpIdScope& operator=(const OpIdScope&) = delete;
   ~OpIdScope() { Set(GetOpId(), _saved); }  // what ran may have set one of its own

private:
   static void Set(const std::string& current, const std::string& id) {
      if (id != current) {
         SetLogContext(kOpId, id);
      }
   }

   const std::string _saved;
};

}  // namespace Tarvex::Service
