/*
 * Prefers the pool of the application; without an application, or while it has no pool, the
 * calling thread's pool is the answer.
 */
#include "tarvex/core/process_pool.h"

#include "tarvex/core/app.h"

namespace Tarvex::System {

ThreadPool* GetProcessPool() {
   Service::App* const app = Service::GetApp();
   ThreadPool* const pool = app ? app->GetThreadPool() : nullptr;
   return pool ? pool : GetThreadPool();
}

}  // namespace Tarvex::System
