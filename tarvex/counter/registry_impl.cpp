/*
 * Keeps the published counters in a tree sorted by name, beside a table of their groups and a list
 * of live queries. A registration checks its names in a side tree, then enters the group and its
 * counters under one write lock and hands out an item that can take them out again. Each change to
 * the tree resets the queries under the same lock. A publisher is closed only after that lock is
 * dropped.
 */
#include "tarvex/counter/registry_impl.h"

#include <atomic>
#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/counter/publish_once.h"
#include "tarvex/counter/query_impl.h"

namespace Tarvex::PerfCounter {

using Service::Logger;

namespace {

// Refuses "/" itself, since it also ends with a slash. So a path that ends with "/" can only mean
// a folder in ListCounters.
bool IsCounterName(const std::string& name) {
   return name.starts_with('/') && !name.ends_with('/') && name.find("//") == std::string::npos;
}

class SingleGroupPublisher : public GroupPublisher, public ObjectImpl {
public:
   SingleGroupPublisher(Metadata* counter, CounterSource* source)
         : _counter(counter), _source(source) {}

   void CollectValues(const std::vector<Ref<Metadata>>& counters,
                      std::vector<Value>& values) override {
      for (const auto& counter : counters) {
         if (counter != _counter) {
            throw InvalidArgumentException(_counter->_name);
         }
         values.push_back(_source->GetValue(counter.Get()));
      }
   }

private:
   const Ref<Metadata> _counter;
   const Ref<CounterSource> _source;
};

}  // namespace

class RegistryImpl::RegistryItemImpl : public RegistryItem, public ObjectImpl {
public:
   explicit RegistryItemImpl(RegistryImpl* registry) : _registry(registry) {}

   // Until then the handle stands for nothing.
   void Activate(uint32_t id) {
      _id = id;
      _unregistered = false;
   }

   void Unregister() override {
      // The exchange lets one caller through, even among several threads. A handle that was never
      // activated still holds true, so dropping it after a refused registration leaves the
      // registry alone.
      if (!_unregistered.exchange(true)) {
         _registry->UnregisterGroup(_id);
      }
   }

protected:
   void FinalDecRef() override { Unregister(); }

private:
   // Keeps the registry alive while a handle exists, so that Unregister can still reach it.
   const Ref<RegistryImpl> _registry;
   std::atomic<bool> _unregistered{true};
   uint32_t _id = 0;
};

RegistryImpl::RegistryImpl() : _logger(Service::CreateLogger("PerfCounter::Registry")) {}

RegistryImpl::~RegistryImpl() {
   if (!_queries.empty()) {
      LogTo(_logger.Get(), Logger::kWarning,
            "Destruction: Queries are still registered -- %1 queries.", _queries.size());
   }
   if (!_counterTree.empty()) {
      LogTo(_logger.Get(), Logger::kWarning,
            "Destruction: Counters are still registered -- %1 counters.", _counterTree.size());
   }
}

void RegistryImpl::RegisterCounter(Metadata* counter, CounterSource* source,
                                   Ref<RegistryItem>& out) {
   if (!counter || !source) {
      throw InvalidArgumentException();
   }
   RegisterGroup({counter}, MakeRef<SingleGroupPublisher>(counter, source).Get(), out);
}

void RegistryImpl::RegisterGroup(const std::vector<Ref<Metadata>>& counters,
                                 GroupPublisher* publisher, Ref<RegistryItem>& out) {
   if (!publisher) {
      throw InvalidArgumentException();
   }
   // Made before the lock is taken, so an exception in the block gives up the lock first and
   // releases the group and its publisher after that.
   const auto group = MakeRef<RegistryPublisher>(counters, publisher);
   const auto item = MakeRef<RegistryItemImpl>(this);
   const char* conflict = nullptr;
   const std::string* name = nullptr;
   {
      const System::WriteHolder lock(this);
      // Gathers the new nodes apart from the tree, so that a bad name in the middle leaves the
      // tree untouched. For {"/new", "/new"} the second try_emplace fails; for {"/new", "/held"}
      // the lookup in the tree does.
      CounterTree nodes;
      for (const auto& counter : group->GetCounters()) {
         if (!counter) {
            throw InvalidArgumentException();
         }
         name = &counter->_name;
         if (!IsCounterName(*name)) {
            throw InvalidArgumentException(*name);
         }
         if (!nodes.try_emplace(*name, CounterNode{counter.Get(), group.Get()}).second) {
            conflict = "ValidateNewCounters: Counter %1 added twice.";
            break;
         }
         if (_counterTree.contains(*name)) {
            conflict = "ValidateNewCounters: Counter %1 exists.";
            break;
         }
      }
      if (!conflict) {
         // After four thousand million registrations the numbers begin again.
         while (_publishers.contains(_nextGroupId)) {
            ++_nextGroupId;
         }
         _publishers.emplace(_nextGroupId, group);
         group->SetId(_nextGroupId);
         item->Activate(_nextGroupId);
         ++_nextGroupId;
         // Moves the nodes over without allocating, so it cannot stop halfway. None stays behind,
         // since each name was looked up above under this same lock.
         _counterTree.merge(nodes);
         ResetQueries();
      }
   }
   if (conflict) {
      LogTo(_logger.Get(), Logger::kWarning, conflict, *name);
      throw AlreadyExistsException();
   }
   out = item;
}

void RegistryImpl::UnregisterGroup(uint32_t id) {
   Ref<RegistryPublisher> group;
   {
      const System::WriteHolder lock(this);
      const auto entry = _publishers.find(id);
      if (entry == _publishers.end()) {
         throw NotFoundException(
               ASPrint("%1: id = %2", "Tarvex::PerfCounter::RegistryImpl::UnregisterGroup", id));
      }
      ResetQueries();
      // Takes the reference out of the table before the entry goes, because the group is still
      // needed for its names and for Close.
      group.Swap(entry->second);
      _publishers.erase(entry);
      for (const auto& counter : group->GetCounters()) {
         _counterTree.erase(counter->_name);
      }
   }
   // Has to wait until the lock is dropped: Close waits for running calls, and such a call may
   // itself want the registry's lock.
   group->Close();
}

void RegistryImpl::ListCounters(const std::string& path, std::vector<std::string>& names) {
   const System::ReadHolder lock(this);
   if (!path.ends_with('/')) {
      if (_counterTree.contains(path)) {
         names.push_back(path);
      }
      return;
   }
   auto entry = _counterTree.lower_bound(path);
   while (entry != _counterTree.end() && entry->first.starts_with(path)) {
      const size_t slash = entry->first.find('/', path.size());
      if (slash == std::string::npos) {
         names.push_back(entry->first);
         ++entry;
         continue;
      }
      std::string folder = entry->first.substr(0, slash + 1);
      names.push_back(folder);
      // The first name that can follow all names in the folder.
      ++folder.back();
      // Skips the folder's whole content in one search. With "/a/b/c", "/a/b/d", "/a/e" and "/f"
      // listed under "/", the folder "/a/" is added once and becomes "/a0", as '0' follows '/' in
      // ASCII, and the search lands on "/f". A counter named just like the changed string is still
      // found, since lower_bound includes it.
      entry = _counterTree.lower_bound(folder);
   }
}

void RegistryImpl::CreateNamesQuery(const std::vector<std::string>& names, Ref<Query>& out) {
   const auto query = MakeRef<NamesQueryImpl>(this, names);
   AddQuery(query.Get());
   out = query;
}

void RegistryImpl::CreateRegexQuery(const std::string& pattern, bool caseSensitive,
                                    Ref<Query>& out) {
   const auto query = MakeRef<RegexQueryImpl>(this, pattern, caseSensitive);
   AddQuery(query.Get());
   out = query;
}

void RegistryImpl::AddQuery(QueryImpl* query) {
   const System::WriteHolder lock(this);
   // A plain pointer, which does not keep the query alive. The query must therefore call
   // RemoveQuery before it is gone.
   _queries.push_back(query);
}

void RegistryImpl::RemoveQuery(QueryImpl* query) {
   const System::WriteHolder lock(this);
   std::erase(_queries, query);
}

void RegistryImpl::ResetQueries() {
   for (QueryImpl* query : _queries) {
      query->Reset();
   }
}

std::string RegistryImpl::ToString() const {
   const System::ReadHolder lock(this);
   std::string text;
   text.reserve(256);
   const auto appendList = [&](const char* title, const auto& items, const auto& append) {
      // The title serves as the first separator, so it is written once before the first item. An
      // empty list never reaches it and adds the title below.
      const char* separator = title;
      for (const auto& item : items) {
         text += std::exchange(separator, ", ");
         append(item);
      }
      if (items.empty()) {
         text += title;
      }
   };
   text += ObjectImpl::ToString();
   appendList(" Publisher = { ", _publishers,
              [&](const auto& entry) { text += entry.second->ToString(); });
   appendList("} CounterTree = { ", _counterTree, [&](const auto& entry) {
      AppendToString(text, "{%1 => 0x%2}", entry.first,
                     static_cast<const Object*>(entry.second.counter));
   });
   appendList("} Queries = { ", _queries,
              [&](const QueryImpl* query) { text += query->ToString(); });
   return text += "}";
}

Registry* GetCounterRegistry() {
   static constinit std::atomic<Registry*> registry{nullptr};
   return PublishOnce(registry, [] { return MakeRef<RegistryImpl>(); });
}

}  // namespace Tarvex::PerfCounter
