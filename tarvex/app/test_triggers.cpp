#include "tarvex/app/test_triggers.h"

#include <string_view>
#include <unordered_map>

#include "tarvex/core/exception.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/lib/digest/random.h"
#include "tarvex/system/clock.h"

namespace Tarvex::Service {

namespace {

// TARVEX_TF("path")
constexpr std::string_view kPrefix = "TARVEX_TF";
constexpr size_t kOpeningLength = 2;
constexpr size_t kClosingLength = 2;

constinit StaticAtomicRef<Tester> tester;

struct StressOptions {
   std::unordered_map<std::string, Ref<StressOption>> byName;
   std::vector<Ref<StressOption>> all;
};

StressOptions& GetStressOptions() {
   static auto* const options = new StressOptions;
   return *options;
}

}  // namespace

void Tester::Create(Config::View* view, Logger* logger) {
   if (!tester.SetIfEmpty(Ref<Tester>(new Tester(view, logger)).Get())) {
      throw AlreadyInitializedException();
   }
}

Tester* Tester::Get() {
   return tester.Read().Get();  // never replaced
}

std::string Tester::Id2Path(const std::string& identifier) {
   if (!identifier.starts_with(kPrefix) ||
       identifier.size() < kPrefix.size() + kOpeningLength + kClosingLength) {
      throw InvalidArgumentException();
   }
   const size_t start = kPrefix.size() + kOpeningLength;
   return identifier.substr(start, identifier.size() - start - kClosingLength);
}

bool Tester::IsTriggerSet(const std::string& identifier) {
   const std::string path = Id2Path(identifier);
   const bool value = ReadSetting(_view.Get(), path, false);
   if (value && _logger) {
      LogTo(_logger.Get(), Logger::kWarning, "Negative test trigger '%1' firing", path);
   }
   return value;
}

bool IsTriggerSet(const std::string& identifier) {
   Tester* const current = Tester::Get();
   return current && current->IsTriggerSet(identifier);
}

int32_t AddNewStressOption(const Ref<StressOption>& option) {
   StressOptions& options = GetStressOptions();
   options.byName.emplace(option->name, option);
   options.all.push_back(option);
   return static_cast<int32_t>(options.all.size());
}

Ref<StressOption> GetStressOptionByIndex(int32_t index) {
   const std::vector<Ref<StressOption>>& all = GetStressOptions().all;
   return index >= 1 && static_cast<size_t>(index) <= all.size() ? all[index - 1] : nullptr;
}

void GetStressOptionByIndex(std::vector<Ref<StressOption>>& options) {
   options = GetStressOptions().all;
}

Ref<StressOption> GetStressOptionByName(const std::string& name) {
   const auto& byName = GetStressOptions().byName;
   const auto found = byName.find(name);
   return found == byName.end() ? nullptr : found->second;
}

bool GetRandomStressOptionHit(StressOption* option) {
   if (!option || option->frequency == 0) {
      return false;
   }
   if (option->randomState == 0) {
      option->randomState = static_cast<uint32_t>(System::GetMonotonicTime());
   }
   option->randomState = Random_SimpleNext(option->randomState);
   if (option->randomState % option->frequency != 0) {
      return false;
   }
   ++option->hitCount;
   return true;
}

}  // namespace Tarvex::Service
