#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarvex/core/reader_writer.h"
#include "tarvex/core/stats.h"
#include "tarvex/counter/lw_accumulator.h"

namespace Tarvex::PerfCounter {

// Keeps one accumulator for each full name. A copy shares the accumulators.
class TARVEX_API LwStatsBuilderImpl : public LwStatsBuilder {
public:
   using Map = std::unordered_map<std::string, Ref<LwAccumulator>>;

   LwStatsBuilderImpl();
   // Moves copy, so that a builder can be used afterwards.
   LwStatsBuilderImpl(const LwStatsBuilderImpl& other);
   LwStatsBuilderImpl& operator=(const LwStatsBuilderImpl& other);

   void Push(const std::string& name, const std::string& value) override;
   void Push(const std::string& name) override;
   // InvalidStateException when nothing has been pushed in this context.
   void Pop() override;
   void PushContext() override;
   // InvalidStateException for the first context.
   void PopContext() override;
   std::string GetContext() override;
   // Merges the accumulator into the one filed under the name. The factory makes that one when the
   // name is new. The answer is valid while the builder holds the name.
   LwAccumulator* Insert(const std::string& name, LwAccumulator* accumulator,
                         FactoryBase& factory) override;
   LwAccumulator* Insert(const std::string& name, int64_t value) override;
   LwAccumulator* Insert(const std::string& name, int64_t value, FactoryBase& factory) override;

   const Map& GetMap() const {
      FileAside();
      return _table;
   }
   // The sum of all values under a full name. False when there is no such name.
   bool GetTotalCount(const char* name, int64_t& total) const;
   // One line for each value: its name, a blank and the number.
   void Serialize(Writer* writer) const;
   void Swap(LwStatsBuilderImpl& other);
   void Reset();

protected:
   // Files in the table what a derived builder keeps aside. Called before anybody sees the table.
   virtual void FileAside() const {}
   const std::string& GetPath() const { return _contexts[_contextCount - 1].path; }
   void ResetContexts();

   mutable Map _table;

private:
   // A path, and where each of its parts begins.
   struct Context {
      std::string path = "/";
      std::vector<size_t> parts;
   };

   template <typename Fold>
   LwAccumulator* File(const std::string& name, FactoryBase& factory, Fold fold);
   Context& Current() { return _contexts[_contextCount - 1]; }

   std::vector<Context> _contexts;  // those beyond the count are kept for their memory
   size_t _contextCount = 1;
};

// Whether a path of statistics is well formed, as in "ThreadPool/Queue='io'/size". Logs an error
// when it is not.
TARVEX_API bool ValidateStatsScope(const std::string& scope);

}  // namespace Tarvex::PerfCounter
