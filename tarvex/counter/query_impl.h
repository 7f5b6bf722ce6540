#pragma once

#include <atomic>
#include <boost/regex.hpp>
#include <memory>
#include <string>
#include <vector>

#include "tarvex/counter/registry_impl.h"

namespace Tarvex::PerfCounter {

// Keeps its selection from run to run, until the registry resets it because counters have come or
// gone.
class QueryImpl : public Query, public ObjectImpl {
public:
   bool GetOption(int32_t option) override { return Option(option); }
   void SetOption(int32_t option, bool value) override { Option(option) = value; }
   void Execute(QueryResults& results) override;

   // Called under the registry's write lock.
   void Reset() { _selection.reset(); }

protected:
   using Matches = std::vector<const CounterNode*>;

   explicit QueryImpl(RegistryImpl* registry) : _registry(registry) {}

   // Finds the counters in the tree. May find one twice.
   virtual void MatchCounters(const CounterTree& tree, Matches& matches) const = 0;

   void FinalDecRef() override { _registry->RemoveQuery(this); }

private:
   // The counters selected of one group.
   struct Group {
      Ref<RegistryPublisher> publisher;
      std::vector<Ref<Metadata>> counters;
   };
   using Selection = std::vector<Group>;

   std::atomic<bool>& Option(int32_t option);
   std::shared_ptr<const Selection> Select();

   const Ref<RegistryImpl> _registry;
   // Changes under the registry's lock; a run holds on to the one with which it began.
   std::shared_ptr<const Selection> _selection;
   std::atomic<bool> _options[2] = {true, true};
};

class NamesQueryImpl : public QueryImpl {
public:
   NamesQueryImpl(RegistryImpl* registry, const std::vector<std::string>& names)
         : QueryImpl(registry), _names(names) {}

private:
   void MatchCounters(const CounterTree& tree, Matches& matches) const override;

   const std::vector<std::string> _names;
};

class RegexQueryImpl : public QueryImpl {
public:
   RegexQueryImpl(RegistryImpl* registry, const std::string& pattern, bool caseSensitive);

private:
   void MatchCounters(const CounterTree& tree, Matches& matches) const override;

   const boost::regex _pattern;
};

}  // namespace Tarvex::PerfCounter
