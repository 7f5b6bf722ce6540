#include "tarvex/lib/file/file_lock.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace {

struct Folder {
   Folder() { mkdtemp(path.data()); }
   ~Folder() { rmdir(path.c_str()); }
   std::string path = "/tmp/file_lock.XXXXXX";
};

void LockAndUnlock(benchmark::State& state) {
   Folder folder;
   std::string file = folder.path + "/f";
   for (auto _ : state) {
      int error = 0;
      FileLockToken* token = FileLock_Lock(file.c_str(), false, 0, &error, nullptr);
      if (!token || !FileLock_Unlock(token, &error, nullptr)) {
         state.SkipWithError("the lock failed");
         break;
      }
   }
   state.SetItemsProcessed(state.iterations());
}
BENCHMARK(LockAndUnlock)->Name("file_lock/ours");

void MakeAndRemoveAFolderAndAFile(benchmark::State& state) {
   Folder folder;
   std::string inner = folder.path + "/f.lck";
   std::string file = inner + "/M12345.lck";
   for (auto _ : state) {
      mkdir(inner.c_str(), 0777);
      close(open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666));
      unlink(file.c_str());
      if (rmdir(inner.c_str()) != 0) {
         state.SkipWithError("the folder stays");
         break;
      }
   }
   state.SetItemsProcessed(state.iterations());
}
BENCHMARK(MakeAndRemoveAFolderAndAFile)->Name("file_lock/baseline");

}  // namespace
