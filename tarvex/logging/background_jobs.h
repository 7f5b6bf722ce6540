#pragma once

#include <functional>

namespace Tarvex::System {

// Runs the job on the thread pool, one after another and in the order given. Without an application
// there may be no pool: then it runs here and now. While the application starts, jobs wait for
// StartBackgroundJobs. May be called while the log is written, so it takes no lock that a log line
// needs.
void RunInBackground(std::function<void()> job);

// The application's pool stands: runs what has waited for it.
void StartBackgroundJobs();

// The application ends: forgets the jobs that have not begun, and all later ones. The one that runs
// holds up the pool, so a long one asks whether it is to give up.
void StopBackgroundJobs();
bool AreBackgroundJobsStopped();

}  // namespace Tarvex::System
