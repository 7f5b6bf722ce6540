/*
 * Collects statistics in a hash table with one accumulator for each full name, which is the
 * current path followed by the inserted name. Push and Pop move that path, and PushContext sets it
 * aside for a new one that begins at "/". Readers go through GetMap, which first files what a
 * derived builder keeps aside. The check of scopes at the end works on text alone.
 */
#include "tarvex/counter/stats_builder.h"

#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::PerfCounter {

namespace {

// Room for a usual path, so that it grows once.
constexpr size_t kPathCapacity = 96;

}  // namespace

LwStatsBuilderImpl::LwStatsBuilderImpl() : _contexts(1) {}

LwStatsBuilderImpl::LwStatsBuilderImpl(const LwStatsBuilderImpl& other)
      : _table(other.GetMap()), _contexts(other._contexts), _contextCount(other._contextCount) {}

LwStatsBuilderImpl& LwStatsBuilderImpl::operator=(const LwStatsBuilderImpl& other) {
   // Copying first means that a failure leaves this builder as it was.
   LwStatsBuilderImpl copy(other);
   Swap(copy);
   return *this;
}

void LwStatsBuilderImpl::Push(const std::string& name, const std::string& value) {
   Push(ASPrint("%1='%2'", name, value));
}

void LwStatsBuilderImpl::Push(const std::string& name) {
   Context& context = Current();
   context.path.reserve(kPathCapacity);
   // Remembers where the part begins, for Pop. After Push("ThreadPool") and Push("Queue", "io")
   // the path is "/ThreadPool/Queue='io'/" and the parts are 1 and 12, so Pop cuts it back to
   // "/ThreadPool/".
   context.parts.push_back(context.path.size());
   context.path.append(name).push_back('/');
}

void LwStatsBuilderImpl::Pop() {
   Context& context = Current();
   if (context.parts.empty()) {
      throw InvalidStateException();
   }
   context.path.resize(context.parts.back());
   context.parts.pop_back();
}

void LwStatsBuilderImpl::PushContext() {
   if (_contextCount == _contexts.size()) {
      // May move the contexts, so a reference from Current or GetPath must not be kept across
      // this.
      _contexts.emplace_back();
   }
   ++_contextCount;
}

void LwStatsBuilderImpl::PopContext() {
   if (_contextCount == 1) {
      throw InvalidStateException();
   }
   // Leaves a bare "/" behind, as PushContext takes the entry up again without clearing it.
   Current().path.resize(1);
   Current().parts.clear();
   --_contextCount;
}

std::string LwStatsBuilderImpl::GetContext() {
   std::string path;
   path.reserve(kPathCapacity);
   return path.append(GetPath());
}

template <typename Fold>
LwAccumulator* LwStatsBuilderImpl::File(const std::string& name, FactoryBase& factory, Fold fold) {
   std::string key = GetContext();
   key += name;
   if (const auto entry = _table.find(key); entry != _table.end()) {
      fold(*entry->second);
      return entry->second.Get();
   }
   Ref<LwAccumulator> accumulator;
   factory.Create(accumulator);
   accumulator->SetName(key);
   // Before it is filed: what fails leaves no trace.
   fold(*accumulator);
   return _table.emplace(std::move(key), std::move(accumulator)).first->second.Get();
}

LwAccumulator* LwStatsBuilderImpl::Insert(const std::string& name, LwAccumulator* accumulator,
                                          FactoryBase& factory) {
   // The caller's accumulator is not filed itself, even under a new name: the one from the factory
   // is, and takes over its content.
   return File(name, factory, [&](LwAccumulator& filed) { filed.Merge(accumulator); });
}

LwAccumulator* LwStatsBuilderImpl::Insert(const std::string& name, int64_t value) {
   Factory<LwCounter> factory;
   return Insert(name, value, factory);
}

LwAccumulator* LwStatsBuilderImpl::Insert(const std::string& name, int64_t value,
                                          FactoryBase& factory) {
   return File(name, factory, [&](LwAccumulator& filed) { filed.Sample(value); });
}

bool LwStatsBuilderImpl::GetTotalCount(const char* name, int64_t& total) const {
   total = 0;
   const Map& table = GetMap();
   const auto entry = table.find(name);
   if (entry == table.end()) {
      return false;
   }
   DescribedValues values;
   entry->second->GetValues(values);
   for (const auto& [metadata, value] : values) {
      if (value.valid) {
         // A name whose values are all invalid still gives true, with a total of 0.
         total = WrappingAdd(total, value.value);
      }
   }
   return true;
}

void LwStatsBuilderImpl::Serialize(Writer* writer) const {
   DescribedValues values;
   for (const auto& [name, accumulator] : GetMap()) {
      values.clear();
      accumulator->GetValues(values);
      for (const auto& [metadata, value] : values) {
         Print(writer, "%1 %2\n", metadata->_name, value.value);
      }
   }
}

void LwStatsBuilderImpl::Swap(LwStatsBuilderImpl& other) {
   // Both are filed before the tables change hands, or what one builder kept aside could later
   // land in the other's table.
   FileAside();
   other.FileAside();
   _table.swap(other._table);
   _contexts.swap(other._contexts);
   std::swap(_contextCount, other._contextCount);
}

void LwStatsBuilderImpl::Reset() {
   // Filed only to be cleared with the rest, or it could turn up when the table is next read.
   FileAside();
   _table.clear();
   ResetContexts();
}

void LwStatsBuilderImpl::ResetContexts() {
   while (_contextCount > 1) {
      PopContext();
   }
   Current().path.resize(1);
   Current().parts.clear();
}

namespace {

// A segment begins with an upper-case letter, or with a lower-case one once a value has been seen.
// So "ThreadPool/Queue='io'/size" passes, while "ThreadPool/size" fails at its slash. A segment
// may hold one '=', and a quote must follow it. The table's own keys begin with "/" and would fail
// the first test.
bool IsStatsScope(const std::string& scope) {
   if (scope.empty() || !Ascii_IsUpper(scope.front()) || scope.back() == '/' ||
       scope.back() == '=') {
      return false;
   }
   bool valueSeen = false;
   bool valueInSegment = false;
   for (size_t i = 0; i + 1 < scope.size(); ++i) {
      const char next = scope[i + 1];
      if (scope[i] == '=') {
         if (next != '\'' || valueInSegment) {
            return false;
         }
         valueSeen = valueInSegment = true;
      } else if (scope[i] == '/') {
         if (!Ascii_IsUpper(next) && !(valueSeen && Ascii_IsLower(next))) {
            return false;
         }
         valueInSegment = false;
      }
   }
   return true;
}

}  // namespace

bool ValidateStatsScope(const std::string& scope) {
   if (IsStatsScope(scope)) {
      return true;
   }
   Service::LogDefault(Service::Logger::kError, "[ValidateStatsScope] Found an invalid key: %1",
                       scope);
   return false;
}

}  // namespace Tarvex::PerfCounter
