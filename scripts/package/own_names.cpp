// A host with functions that are called as some inside the library.

#include <cstdlib>

#include "tarvex/tarvex.h"

void Log(const char*, ...) {
   _Exit(1);
}

void Warning(const char*, ...) {
   _Exit(1);
}

int main() {
   Tarvex::Ref<Tarvex::System::File> file, temporary;
   Tarvex::System::GetSystemFactorySafe()->GetFile("/missing/file", file);
   try {
      file->CreateTempFile(temporary);
   } catch (const Tarvex::SystemException&) {
      return 0;  // the library has logged why
   }
   return 2;
}
