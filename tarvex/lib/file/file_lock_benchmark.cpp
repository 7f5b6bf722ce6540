#include "tarvex/lib/file/file_lock.h"

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "tarvex/lib/file/file_lock_member.h"

namespace {

// In memory where there is such a place, so that the disk does not drown the measure.
struct Folder {
   Folder() {
      if (!mkdtemp(path.data())) {
         path = "/tmp/file_lock.XXXXXX";
         mkdtemp(path.data());
      }
   }
   ~Folder() { rmdir(path.c_str()); }
   std::string path = "/dev/shm/file_lock.XXXXXX";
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

// The least that a lock of this kind could do: a folder, and in it a file that says who holds it.
void MakeAndRemoveAFolderAndAFile(benchmark::State& state) {
   Folder folder;
   std::string inner = folder.path + "/f.lck";
   std::string file = inner + "/M12345.lck";
   const char holder[kFileLockMemberSize] = "someone";
   for (auto _ : state) {
      mkdir(inner.c_str(), 0777);
      int descriptor = open(file.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0666);
      bool written = write(descriptor, holder, sizeof holder) == sizeof holder;
      close(descriptor);
      unlink(file.c_str());
      if (rmdir(inner.c_str()) != 0 || !written) {
         state.SkipWithError("the folder or the file failed");
         break;
      }
   }
   state.SetItemsProcessed(state.iterations());
}
BENCHMARK(MakeAndRemoveAFolderAndAFile)->Name("file_lock/baseline");

}  // namespace
