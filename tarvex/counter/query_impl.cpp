/*
 * Runs a query in two stages: Select finds the matching counters and groups them by publisher,
 * then Execute asks each publisher once for the values of its group. The first stage is skipped
 * while a selection from an earlier run is in place. The derived classes supply only the matching,
 * one by looking up exact names and the other by searching every name in the tree.
 */
#include "tarvex/counter/query_impl.h"

#include <algorithm>

#include "tarvex/core/exception.h"

namespace Tarvex::PerfCounter {

std::string QueryResult::ToString() const {
   return ASPrint("{ %1 _metadata(%2), _value(%3) }", ObjectImpl::ToString(),
                  _metadata ? _metadata->ToString() : std::string(), _value.ToString());
}

std::atomic<bool>& QueryImpl::Option(int32_t option) {
   // The option serves as the index into _options, so this check also keeps the access in range.
   if (option != IncludeMetadata && option != FetchValues) {
      throw InvalidArgumentException();
   }
   return _options[option];
}

std::shared_ptr<const QueryImpl::Selection> QueryImpl::Select() {
   // The read lock suffices for setting _selection: Reset holds the write lock, and only one
   // thread at a time uses a query.
   const System::ReadHolder lock(_registry.Get());
   if (!_selection) {
      Matches matches;
      MatchCounters(_registry->GetCounterTree(), matches);
      // By group, and each counter once.
      std::sort(matches.begin(), matches.end(), [](const CounterNode* a, const CounterNode* b) {
         // The node's address as second key puts duplicates side by side, as std::unique needs.
         return std::pair(a->publisher->GetId(), a) < std::pair(b->publisher->GetId(), b);
      });
      matches.erase(std::unique(matches.begin(), matches.end()), matches.end());
      auto selection = std::make_shared<Selection>();
      for (const CounterNode* node : matches) {
         // The sorting has put equal publishers together, so matches from publishers 1, 1 and 2
         // give two groups.
         if (selection->empty() || selection->back().publisher != node->publisher) {
            selection->push_back({node->publisher, {}});
         }
         selection->back().counters.push_back(node->counter);
      }
      _selection = std::move(selection);
   }
   return _selection;
}

void QueryImpl::Execute(QueryResults& results) {
   const auto selection = Select();
   const bool includeMetadata = Option(IncludeMetadata);
   const bool fetchValues = Option(FetchValues);
   std::vector<Value> values;
   for (const Group& group : *selection) {
      values.clear();
      if (!fetchValues) {
         values.resize(group.counters.size());
      } else if (!group.publisher->CollectValues(group.counters, values)) {
         continue;
      }
      // A publisher may deliver more or fewer values than it was asked for; what has no partner is
      // left out.
      const size_t count = std::min(values.size(), group.counters.size());
      for (size_t i = 0; i < count; ++i) {
         const Ref<Metadata>& counter = group.counters[i];
         results.try_emplace(counter->_name,
                             MakeRef<QueryResult>(includeMetadata ? counter : nullptr, values[i]));
      }
   }
}

void NamesQueryImpl::MatchCounters(const CounterTree& tree, Matches& matches) const {
   for (const std::string& name : _names) {
      // A name that is not registered is skipped and gets no result.
      if (const auto entry = tree.find(name); entry != tree.end()) {
         matches.push_back(&entry->second);
      }
   }
}

RegexQueryImpl::RegexQueryImpl(RegistryImpl* registry, const std::string& pattern,
                               bool caseSensitive)
      : QueryImpl(registry),
        _pattern(pattern, caseSensitive ? boost::regex::normal
                                        : boost::regex::normal | boost::regex::icase) {}

void RegexQueryImpl::MatchCounters(const CounterTree& tree, Matches& matches) const {
   try {
      for (const auto& [name, node] : tree) {
         // Matches anywhere in the name: "max" selects "/M/max", and an empty pattern selects
         // every counter.
         if (boost::regex_search(name, _pattern)) {
            matches.push_back(&node);
         }
      }
   } catch (const boost::regex_error& error) {
      // The expression needs more steps than the library allows.
      throw InvalidArgumentException(error.what());
   }
}

}  // namespace Tarvex::PerfCounter
