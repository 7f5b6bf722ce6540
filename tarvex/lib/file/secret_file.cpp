/*
 * Reads a file into one growing buffer until a read leaves room over, which is taken as the end,
 * and then trims the buffer to the bytes read.
 */
#include "tarvex/lib/file/secret_file.h"

#include <algorithm>
#include <climits>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"

bool File_ReadSecret(const std::string& path, SecretBytes& bytes) {
   using namespace Tarvex::Platform;
   const FileDescriptor file = OpenFile(path, kOpenRead, OpenAction::kOpen);
   FileStatus status;
   if (!file || !GetFileStatus(file.Get(), status)) {
      return false;
   }
   if (status.size >= INT_MAX) {
      return Fail(kErrorFileTooLarge);
   }
   // One byte more than the file has shows its end at once. Pipes have no size.
   size_t room = std::clamp<uint64_t>(status.size + 1, 4096, INT_MAX);
   size_t used = 0;
   for (;;) {
      bytes.resize(room);
      size_t done = 0;
      if (!ReadFile(file.Get(), bytes.data() + used, room - used, done)) {
         return false;
      }
      used += done;
      if (used < room) {
         bytes.resize(used);
         return true;
      }
      if (room == INT_MAX) {
         return Fail(kErrorFileTooLarge);
      }
      // A pipe, or a file that grew meanwhile, lands here; doubling stops at INT_MAX, and filling
      // even that is refused above.
      room = std::min<size_t>(room * 2, INT_MAX);
   }
}
