#include "tarvex/pool/worker_bound.h"

#include <algorithm>

#include "tarvex/platform/thread_limit.h"

namespace Tarvex::System {

constinit std::atomic<int32_t> WorkerBound::sWorkers{0};
constinit std::atomic<int32_t> WorkerBound::sMost{0};

void WorkerBound::Update() {
   constexpr int64_t kMost = 10'000;
   sMost = static_cast<int32_t>(std::min(Platform::GetThreadLimit() / 2, kMost));
}

}  // namespace Tarvex::System
