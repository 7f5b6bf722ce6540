/*
 * Measures the time to append one synced record of 100 bytes through the journal class against a
 * plain open, write, fdatasync and close. Both run in every iteration on files in a fresh folder
 * below the working directory, and the flag picks whose time is reported.
 */
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "tarvex/journal/file_persistence_provider.h"

using namespace Tarvex;

namespace {

// Disks have moods, so both write in turns, and each measure counts its own turns only.
void Record(benchmark::State& state, bool ours) {
   std::string folder = std::filesystem::current_path() / "journal.XXXXXX";
   if (!mkdtemp(folder.data())) {
      state.SkipWithError("no folder");
      return;
   }
   // Zero bytes make no framed record. They do here because creating the journal marks its end as
   // known, so WriteRecord appends at the file size and does not look at what is there.
   const std::string record(100, '\0');
   const std::string plain = folder + "/plain";
   close(open(plain.c_str(), O_CREAT | O_WRONLY, 0600));
   const auto journal =
         MakeRef<Service::JrnlFilePersistenceProvider>(folder + "/journal", nullptr, "");
   const auto time = [](auto write) {
      const auto start = std::chrono::steady_clock::now();
      write();
      return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
   };
   for (auto _ : state) {
      const double journalTime = time([&] { journal->WriteRecord(record); });
      const double plainTime = time([&] {
         const int file = open(plain.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);
         benchmark::DoNotOptimize(write(file, record.data(), record.size()));
         fdatasync(file);
         close(file);
      });
      state.SetIterationTime(ours ? journalTime : plainTime);
   }
   state.SetItemsProcessed(state.iterations());
   std::filesystem::remove_all(folder);
}

}  // namespace

BENCHMARK_CAPTURE(Record, journal_record, true)->Name("journal_record/ours")->UseManualTime();
BENCHMARK_CAPTURE(Record, journal_record, false)->Name("journal_record/baseline")->UseManualTime();
