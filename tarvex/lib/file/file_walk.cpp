#include <cstdlib>
#include <vector>

#include "tarvex/lib/file/file.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"

using namespace Tarvex::Platform;

struct FileWalk {
   DirectoryReader reader;
};

FileWalk* File_WalkDirectoryStart(const char* path, uint32_t retryTime) {
   if (FileAttributesRetry(path, retryTime, nullptr) != kFileErrnoNone) {
      return nullptr;
   }
   auto walk = std::make_unique<FileWalk>();
   if (!walk->reader.Open(path)) {
      Log("FILE: %s: Failed to find file. Error: %d\n", __func__, GetLastError());
      return nullptr;
   }
   SetLastError(kErrorNone);
   return walk.release();
}

bool File_WalkDirectoryNext(FileWalk* walk, char** name) {
   DirectoryEntry entry;
   if (walk->reader.Next(entry)) {
      *name = NewText(entry.name);
      return true;
   }
   *name = nullptr;
   if (GetLastError() != kErrorNoMoreFiles) {
      Log("FILE: %s: FindNextFile failed. Error code: %d\n", __func__, GetLastError());
   }
   return false;
}

void File_WalkDirectoryEnd(FileWalk* walk) {
   delete walk;
   SetLastError(kErrorNone);
}

int FileListDirectoryRetry(const char* path, uint32_t retryTime, char*** names) {
   FileWalk* walk = File_WalkDirectoryStart(path, retryTime);
   if (!walk) {
      return -1;
   }
   std::vector<char*> found;
   for (char* name; File_WalkDirectoryNext(walk, &name);) {
      found.push_back(name);
   }
   int32_t error = GetLastError();
   File_WalkDirectoryEnd(walk);
   int count = static_cast<int>(found.size());
   found.push_back(nullptr);
   auto* array = static_cast<char**>(malloc(found.size() * sizeof(char*)));
   VERIFY(array != nullptr);
   std::copy(found.begin(), found.end(), array);
   if (error != kErrorNoMoreFiles) {
      Log("FILE: %s: FindNextFile failure (%d) on (%s)\n", __func__, error, path);
      Util_FreeStringList(array, count);
      SetLastError(error);
      return -1;
   }
   if (names) {
      *names = array;
   } else {
      Util_FreeStringList(array, count);
   }
   return count;
}

void Util_FreeStringList(char** texts, int64_t count) {
   if (!texts) {
      return;
   }
   for (int64_t i = 0; count < 0 ? texts[i] != nullptr : i < count; ++i) {
      free(texts[i]);
   }
   free(texts);
}
