#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tarvex/core/config.h"
#include "tarvex/core/logger.h"

// Faults that a host injects into itself for its tests: switched on by name, or at random. Set up
// during start-up, before other threads use them.
namespace Tarvex::Service {

// Holds the switches of the negative test triggers. A trigger's identifier is TARVEX_TF("key/path")
// as a text, the path being that of a boolean in the view.
class TARVEX_API Tester : public ObjectImpl {
public:
   // The process has one. The logger, which may be null, hears of triggers that fire.
   static void Create(Config::View* view, Logger* logger);
   static Tester* Get();

   static std::string Id2Path(const std::string& identifier);

   bool IsTriggerSet(const std::string& identifier);

private:
   Tester(Config::View* view, Logger* logger) : _view(view), _logger(logger) {}

   Ref<Config::View> _view;
   Ref<Logger> _logger;
};

// Whether the code that asks should fail now. False while there is no tester.
TARVEX_API bool IsTriggerSet(const std::string& identifier);

// A fault that happens about once in `frequency` draws. Hosts derive from it.
class TARVEX_API StressOption : public virtual Object {
public:
   std::string name;
   uint32_t frequency = 0;    // 0: never
   uint32_t randomState = 0;  // 0: seeded by the first draw
   uint32_t hitCount = 0;

protected:
   ~StressOption() = default;
};

// Returns the option's index, which starts at 1. Of options with one name the first keeps it.
TARVEX_API int32_t AddNewStressOption(const Ref<StressOption>& option);
// Both null when there is none.
TARVEX_API Ref<StressOption> GetStressOptionByIndex(int32_t index);
TARVEX_API Ref<StressOption> GetStressOptionByName(const std::string& name);
// All, in the order of their indexes.
TARVEX_API void GetStressOptionByIndex(std::vector<Ref<StressOption>>& options);
TARVEX_API bool GetRandomStressOptionHit(StressOption* option);

}  // namespace Tarvex::Service
