#pragma once

#include <functional>
#include <string>

#include "tarvex/counter/published_accumulator_map.h"

namespace Tarvex::System {

struct WorkItem;

// What a worker sets up around one item: the thread's current queue, a statistics scope, and the
// operation id of the thread that posted it.
class WorkScope {
public:
   explicit WorkScope(const WorkItem& item);
   WorkScope(const WorkScope&) = delete;
   WorkScope& operator=(const WorkScope&) = delete;
   ~WorkScope();

private:
   std::string _savedOpId;
   PerfCounter::PublishedAccumulatorMap::TlsScope _statistics;
};

// Runs before each item. The TLS layer clears the thread's error queue here, so that errors that
// one item left are not taken for those of the next. Null for none.
void SetBeforeWorkItem(void (*function)());

}  // namespace Tarvex::System
