/*
 * Measures what logging costs in four situations: a plain line, a caught exception, files that
 * roll, and the release of loggers that share a name. For the first two, the baseline does similar
 * work with snprintf and a direct write. For the other two, it runs the same library code with a
 * size or count that makes the measured effect small. The line and exception benchmarks write to
 * one shared temporary file, which thread 0 empties after its loop.
 */
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <stdexcept>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/logging/log_writer.h"

namespace {

using namespace Tarvex;
using namespace Tarvex::Service;

// A temporary file without a name, open for appending.
class LogFile {
public:
   LogFile() {
      char path[] = "/tmp/log_benchmark_XXXXXX";
      // Appending lets several threads write through one descriptor without overwriting each
      // other. It also makes the next write after Empty start at the new end instead of leaving a
      // hole.
      _descriptor = mkostemp(path, O_APPEND | O_CLOEXEC);
      // The file lives on through its descriptor and disappears with the process, even after a
      // crash.
      unlink(path);
   }
   ~LogFile() { close(_descriptor); }

   void Write(const char* data, size_t length) {
      // A short write counts as a failure too, so a full disk ends the run instead of distorting
      // the numbers.
      if (write(_descriptor, data, length) != static_cast<ssize_t>(length)) {
         throw IOException();
      }
   }
   // Keeps the disk from filling up.
   void Empty() { benchmark::DoNotOptimize(ftruncate(_descriptor, 0)); }

private:
   int _descriptor;
};

// Borrows the file, which must outlive it. Close does nothing because the benchmarks go on sharing
// the file.
class LogFileWriter : public ObjectImpl, public virtual Writer {
public:
   explicit LogFileWriter(LogFile& file) : _file(file) {}
   void Write(const char* data, int32_t length) override { _file.Write(data, length); }
   void Close() override {}

private:
   LogFile& _file;
};

LogFile& SharedFile() {
   // Never destroyed, so the descriptor stays open for whoever still writes at exit. The static
   // also makes sure that eight threads starting together get the same file.
   static LogFile& file = *new LogFile;
   return file;
}

Logger* SharedLogger() {
   static Logger* const logger = [] {
      const Ref<Logger> made = CreateLogger(new LogFileWriter(SharedFile()), "file", "Default");
      // This extra reference is never given back; it keeps the logger alive once the local one is
      // gone.
      made->IncRef();
      return made.Get();
   }();
   return logger;
}

void Ours(benchmark::State& state) {
   Logger* const logger = SharedLogger();
   int64_t number = 0;
   for (auto _ : state) {
      LogTo(logger, Logger::kInfo, "Request %1 of %2 took %3 ms", ++number, "client-17", 42);
   }
   state.SetItemsProcessed(state.iterations());
   // The library lets threads leave the loop only when all have finished it, so nobody is still
   // writing when the file is emptied.
   if (state.thread_index() == 0) {
      SharedFile().Empty();
   }
}

// Formats a line of the same shape by hand and writes it at once. The thread id is read before the
// loop, as it cannot change within it.
void Baseline(benchmark::State& state) {
   const int thread = gettid();
   int64_t number = 0;
   for (auto _ : state) {
      timespec now;
      clock_gettime(CLOCK_REALTIME, &now);
      tm local;
      localtime_r(&now.tv_sec, &local);
      char line[512];
      // The texts are fixed and fit well within 512 bytes, so the returned length is what stands
      // in the buffer, without the terminating null.
      const int length = snprintf(
            line, sizeof line,
            "%04d-%02d-%02dT%02d:%02d:%02d.%03dZ %s %s[%05d] [%s@32473 sub=%s] "
            "Request %ld of %s took %d ms\r\n",
            local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min,
            local.tm_sec, static_cast<int>(now.tv_nsec / 1'000'000), "info", "-", thread,
            "Originator", "Default", static_cast<long>(++number), "client-17", 42);
      SharedFile().Write(line, length);
   }
   state.SetItemsProcessed(state.iterations());
   if (state.thread_index() == 0) {
      SharedFile().Empty();
   }
}

// A request that fails: thrown a few calls down, caught and logged with where it came from.
template <typename Error>
__attribute__((noinline)) void Fail(int depth) {
   // Called with 5, it throws with six of its frames on the stack, which gives unwinding the same
   // work in both exception benchmarks.
   if (depth == 0) {
      throw Error("No such client");
   }
   Fail<Error>(depth - 1);
   // Leaves something to do after the inner call. Otherwise it could become a tail call that
   // reuses the frame, and the stack would be flat.
   asm volatile("");
}

void ExceptionOurs(benchmark::State& state) {
   for (auto _ : state) {
      try {
         Fail<NotFoundException>(5);
      } catch (const Exception& error) {
         LogTo(SharedLogger(), Logger::kError, "Request failed: %1", &error);
      }
   }
   state.SetItemsProcessed(state.iterations());
   if (state.thread_index() == 0) {
      SharedFile().Empty();
   }
}

void ExceptionBaseline(benchmark::State& state) {
   for (auto _ : state) {
      try {
         Fail<std::runtime_error>(5);
      } catch (const std::exception& error) {
         char line[256];
         const int length = snprintf(line, sizeof line, "Request failed: %s\r\n", error.what());
         SharedFile().Write(line, length);
      }
   }
   state.SetItemsProcessed(state.iterations());
   if (state.thread_index() == 0) {
      SharedFile().Empty();
   }
}

// A log in a folder of its own, with files of the given size.
void LogIntoFolder(benchmark::State& state, int64_t maxFileSize) {
   // Rolled files are compressed on the pool of the thread that logs.
   static System::ThreadPool& pool = *[] {
      Ref<System::ThreadPool> made;
      System::GetSystemFactorySafe()->CreateThreadPool(nullptr, made);
      // The pool is made once and kept by this extra reference, so later runs do not pay for its
      // creation.
      made->IncRef();
      return made.Get();
   }();
   char folder[] = "/tmp/log_benchmark_XXXXXX";
   benchmark::DoNotOptimize(mkdtemp(folder));
   // Must come before the logging, because rolled files go to the pool this thread belongs to.
   pool.EnlistThread();
   {
      // The scope releases logger and writer before the thread leaves the pool and the folder is
      // removed.
      Ref<Writer> file;
      System::GetSystemFactorySafe()->CreateRolloverLogWriter(folder, "log", maxFileSize, 10, true,
                                                              file);
      const Ref<Logger> logger = CreateLogger(file.Get(), "file", "Default");
      int64_t number = 0;
      for (auto _ : state) {
         LogTo(logger.Get(), Logger::kInfo, "Request %1 of %2 took %3 ms", ++number, "client-17",
               42);
      }
   }
   pool.DelistThread();
   state.SetItemsProcessed(state.iterations());
   // The last files may still be compressed.
   for (std::error_code error; std::filesystem::remove_all(folder, error), error;) {
   }
}

void RollOurs(benchmark::State& state) {
   LogIntoFolder(state, 10 * 1024 * 1024);
}

void RollBaseline(benchmark::State& state) {
   // 1 << 40 is far more than two million of these short lines can fill, so the file does not
   // roll.
   LogIntoFolder(state, int64_t{1} << 40);
}

// Makes and releases a logger while others have its name, as those of many connections do.
void ReleaseAmong(benchmark::State& state, size_t others) {
   // Holds the other loggers for the whole loop, so each new one is released among that many of
   // the same name.
   std::vector<Ref<Logger>> kept;
   for (size_t i = 0; i < others; ++i) {
      kept.push_back(CreateLogger("Connection"));
   }
   for (auto _ : state) {
      benchmark::DoNotOptimize(CreateLogger("Connection"));
   }
   state.SetItemsProcessed(state.iterations());
}

// Compared with the 10 of the baseline, 30,000 shows whether the cost of a release grows with the
// number of loggers sharing the name.
void ReleaseOurs(benchmark::State& state) {
   ReleaseAmong(state, 30'000);
}

void ReleaseBaseline(benchmark::State& state) {
   ReleaseAmong(state, 10);
}

BENCHMARK(ReleaseOurs)->Name("log_loggers/ours")->UseRealTime();
BENCHMARK(ReleaseBaseline)->Name("log_loggers/baseline")->UseRealTime();
// A fixed count makes both variants write the same number of lines; otherwise the faster one would
// run longer and roll more often.
BENCHMARK(RollOurs)->Name("log_roll/ours")->UseRealTime()->Iterations(2'000'000);
BENCHMARK(RollBaseline)->Name("log_roll/baseline")->UseRealTime()->Iterations(2'000'000);
BENCHMARK(ExceptionOurs)->Name("log_exception/ours")->UseRealTime();
BENCHMARK(ExceptionBaseline)->Name("log_exception/baseline")->UseRealTime();
BENCHMARK(Ours)->Name("log_1/ours")->UseRealTime();
BENCHMARK(Baseline)->Name("log_1/baseline")->UseRealTime();
BENCHMARK(Ours)->Name("log_8/ours")->Threads(8)->UseRealTime();
BENCHMARK(Baseline)->Name("log_8/baseline")->Threads(8)->UseRealTime();

}  // namespace
