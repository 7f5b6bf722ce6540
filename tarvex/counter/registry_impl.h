#pragma once

#include <map>
#include <string>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/counter/registry.h"
#include "tarvex/counter/registry_publisher.h"

namespace Tarvex::PerfCounter {

class QueryImpl;

// A registered counter. The group keeps both alive.
struct CounterNode {
   Metadata* counter;
   RegistryPublisher* publisher;
};

using CounterTree = std::map<std::string, CounterNode>;

// Its lock guards the tables and the selections of the queries. No publisher runs under it, and
// nothing is released under it that could lead to one.
class RegistryImpl : public Registry, public System::RWLockableObjectImpl {
public:
   RegistryImpl();

   void RegisterCounter(Metadata* counter, CounterSource* source, Ref<RegistryItem>& out) override;
   void RegisterGroup(const std::vector<Ref<Metadata>>& counters, GroupPublisher* publisher,
                      Ref<RegistryItem>& out) override;
   void ListCounters(const std::string& path, std::vector<std::string>& names) override;
   void CreateNamesQuery(const std::vector<std::string>& names, Ref<Query>& out) override;
   void CreateRegexQuery(const std::string& pattern, bool caseSensitive, Ref<Query>& out) override;
   // Lists the groups, counters and queries.
   std::string ToString() const override;

   // For queries. The tree may be read under the registry's lock.
   const CounterTree& GetCounterTree() const { return _counterTree; }
   void RemoveQuery(QueryImpl* query);

protected:
   ~RegistryImpl() override;

private:
   class RegistryItemImpl;

   void UnregisterGroup(uint32_t id);
   void AddQuery(QueryImpl* query);
   void ResetQueries() TARVEX_REQUIRES(this);

   const Ref<Service::Logger> _logger;
   uint32_t _nextGroupId TARVEX_GUARDED_BY(this) = 0;
   std::map<uint32_t, Ref<RegistryPublisher>> _publishers TARVEX_GUARDED_BY(this);
   CounterTree _counterTree TARVEX_GUARDED_BY(this);
   // In the order in which they were made; each removes itself.
   std::vector<QueryImpl*> _queries TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex::PerfCounter
