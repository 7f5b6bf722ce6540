#include "tarvex/logging/background_jobs.h"

#include <deque>

#include "tarvex/core/app.h"
#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/thread_pool.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::System {

namespace {

struct Jobs {
   Platform::Mutex mutex;
   std::deque<std::function<void()>> waiting TARVEX_GUARDED_BY(mutex);
   bool running TARVEX_GUARDED_BY(mutex) = false;  // a pool thread is at them, or about to be
   bool stopped TARVEX_GUARDED_BY(mutex) = false;
};

Jobs& GetJobs() {
   static auto* const jobs = new Jobs;
   return *jobs;
}

// The application's, if there is one: another pool may stop before it has run what it was given.
ThreadPool* GetJobPool() {
   Service::App* const app = Service::GetApp();
   return app ? app->GetThreadPool() : GetThreadPool();
}

void RunJobs() {
   const Service::OpIdScope nobodys;
   Jobs& jobs = GetJobs();
   while (true) {
      std::function<void()> job;
      {
         const Platform::MutexLock lock(jobs.mutex);
         if (jobs.waiting.empty()) {
            jobs.running = false;
            return;
         }
         job = std::move(jobs.waiting.front());
         jobs.waiting.pop_front();
      }
      job();
   }
}

}  // namespace

void RunInBackground(std::function<void()> job) {
   if (!GetJobPool() && !Service::GetApp()) {
      job();
      return;
   }
   {
      Jobs& jobs = GetJobs();
      const Platform::MutexLock lock(jobs.mutex);
      if (jobs.stopped) {
         return;
      }
      jobs.waiting.push_back(std::move(job));
   }
   StartBackgroundJobs();
}

void StartBackgroundJobs() {
   ThreadPool* const pool = GetJobPool();
   if (!pool) {
      return;
   }
   {
      Jobs& jobs = GetJobs();
      const Platform::MutexLock lock(jobs.mutex);
      if (jobs.running || jobs.waiting.empty()) {
         return;
      }
      jobs.running = true;
   }
   pool->PostLongTask(RunJobs);
}

void StopBackgroundJobs() {
   std::deque<std::function<void()>> forgotten;
   Jobs& jobs = GetJobs();
   const Platform::MutexLock lock(jobs.mutex);
   jobs.stopped = true;
   jobs.waiting.swap(forgotten);
}

bool AreBackgroundJobsStopped() {
   Jobs& jobs = GetJobs();
   const Platform::MutexLock lock(jobs.mutex);
   return jobs.stopped;
}

}  // namespace Tarvex::System
