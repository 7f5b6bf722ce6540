#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "tarvex/core/constants.h"
#include "tarvex/core/logger.h"

namespace Tarvex::Service {

// The request of a client that the calling thread works for, by a number that none had before; 0
// for none.
inline constinit thread_local uint64_t currentRequest = 0;

// What a thread works for.
struct OpId {
   std::string text;  // in its log lines
   uint64_t request = 0;
};

inline OpId GetOpId() {
   return {GetLogContext(kOpId), currentRequest};
}

// Sets the "opId" and the request of the calling thread. Work takes those of the thread that makes
// it, which may be at the end of somebody else's: so what has waited keeps its own and gets them
// back here, and what belongs to nobody is made without.
class OpIdScope {
public:
   explicit OpIdScope(const OpId& id = {}) : _saved(GetOpId()) { Set(_saved.text, id); }
   OpIdScope(const OpIdScope&) = delete;
   OpIdScope& operator=(const OpIdScope&) = delete;
   ~OpIdScope() { Set(GetLogContext(kOpId), _saved); }  // what ran may have set one of its own

private:
   static void Set(const std::string& current, const OpId& id) {
      if (id.text != current) {
         SetLogContext(kOpId, id.text);
      }
      currentRequest = id.request;
   }

   const OpId _saved;
};

}  // namespace Tarvex::Service
