#pragma once

#include <string>
#include <vector>

#include "tarvex/counter/metadata.h"
#include "tarvex/counter/query.h"

namespace Tarvex::PerfCounter {

// Produces the values of a group of counters. May register, unregister and query from within.
class TARVEX_API GroupPublisher : public virtual Object {
public:
   // Appends one value for each counter asked for, in their order. All are of the group. Queries
   // may call it from several threads at a time.
   virtual void CollectValues(const std::vector<Ref<Metadata>>& counters,
                              std::vector<Value>& values) = 0;
};

// Produces the value of a counter that is registered alone.
class TARVEX_API CounterSource : public virtual Object {
public:
   virtual Value GetValue(Metadata* counter) = 0;
};

// What holds a registration: it ends with this object at the latest.
class TARVEX_API RegistryItem : public virtual Object {
public:
   // When it returns, the publisher has been released, no call to it is in progress and none will
   // follow. Only when it is called from within a publisher's CollectValues, calls that other
   // threads have begun may still be finishing. So hold no lock that the publisher takes. A second
   // call does nothing.
   virtual void Unregister() = 0;
};

// The directory of the published counters. Their names are absolute paths, as in
// "/Demo/Echoes/total". What a GetStats tells, as that of the thread pool, is not among them. Any
// thread may call it.
class TARVEX_API Registry : public virtual Object {
public:
   virtual void RegisterCounter(Metadata* counter, CounterSource* source,
                                Ref<RegistryItem>& out) = 0;
   // Registers all or none. InvalidArgumentException for a malformed name, AlreadyExistsException
   // for one that is taken. A publisher that keeps the handle lives until Unregister.
   virtual void RegisterGroup(const std::vector<Ref<Metadata>>& counters, GroupPublisher* publisher,
                              Ref<RegistryItem>& out) = 0;
   // Appends what stands in a folder, a path that ends with "/": its counters, and its folders with
   // their "/". Any other path appends itself if it names a counter.
   virtual void ListCounters(const std::string& path, std::vector<std::string>& names) = 0;
   virtual void CreateNamesQuery(const std::vector<std::string>& names, Ref<Query>& out) = 0;
   // Selects the names in which the pattern is found. A malformed pattern throws
   // boost::regex_error.
   virtual void CreateRegexQuery(const std::string& pattern, bool caseSensitive,
                                 Ref<Query>& out) = 0;
};

// The registry of the process. It is never destroyed.
TARVEX_API Registry* GetCounterRegistry();

}  // namespace Tarvex::PerfCounter
