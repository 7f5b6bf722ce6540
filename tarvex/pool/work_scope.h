#pragma once

#include "tarvex/core/op_id_scope.h"
#include "tarvex/counter/published_accumulator_map.h"
#include "tarvex/system/impersonation_end.h"

namespace Tarvex::System {

struct WorkItem;

// What a worker sets up around one item: the thread's current queue, a statistics scope, and the
// operation id of the thread that posted it. Errors that the crypto library recorded for the item
// before are forgotten, and so is a user as whom it still acts at its end.
class WorkScope {
public:
   explicit WorkScope(const WorkItem& item);
   WorkScope(const WorkScope&) = delete;
   WorkScope& operator=(const WorkScope&) = delete;
   ~WorkScope();

private:
   Service::OpIdScope _opId;
   PerfCounter::PublishedAccumulatorMap::TlsScope _statistics;
   ImpersonationEnd _impersonation;
};

}  // namespace Tarvex::System
