/*
 * Tests loading, symbol lookup and error texts through the factory, with real files of the system
 * and the test program itself.
 */
#include "tarvex/system/shared_library_win32.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "tarvex/core/system_factory.h"
#include "tarvex/platform/module.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

using namespace Tarvex;
using namespace Tarvex::System;

// C linkage keeps the name unmangled and default visibility lets it be exported, so that a lookup
// by the plain name can find it.
extern "C" __attribute__((visibility("default"))) int ExportedByTheTest() {
   return 42;
}

namespace {

Ref<SharedLibrary> Get(const std::string& path) {
   Ref<SharedLibrary> library;
   GetSystemFactorySafe()->GetSharedLibrary(path, library);
   return library;
}

// Gives the text of the NotFoundException that the action throws, or "found" if it throws nothing.
// Other exceptions pass through and fail the test.
template <typename Action>
std::string NotFoundText(Action action) {
   try {
      action();
   } catch (const NotFoundException& error) {
      return error.what();
   }
   return "found";
}

}  // namespace

TEST(SharedLibrary, FindsWhatALibraryExports) {
   // A small library that no program links, from beside the C library.
   Platform::Module system;
   // The address of getenv lies in the C library, which leads to the directory where its sibling
   // libraries are.
   ASSERT_TRUE(Platform::FindModule(reinterpret_cast<void*>(&getenv), system));
   const std::string path =
         Platform::JoinPath(Platform::ParentPath(system.path), "libBrokenLocale.so.1");
   std::string drivePath = "C:" + path;
   // Turns a path like /lib/x.so into C:\lib\x.so; both forms must load, and GetPath must return
   // each as it was given.
   std::replace(drivePath.begin(), drivePath.end(), '/', '\\');
   for (const std::string& form : {path, drivePath}) {
      const Ref<SharedLibrary> library = Get(form);
      EXPECT_EQ(library->GetPath(), form);
      // The process does have a getenv, so this would succeed if a lookup without a module
      // searched everything.
      EXPECT_THROW(library->GetEntryPoint("getenv"), NotFoundException) << "not loaded yet";
      library->Load();
      const auto entry =
            reinterpret_cast<size_t (*)()>(library->GetEntryPoint("__ctype_get_mb_cur_max"));
      library->Unload();
      // Calls into the library after Unload, which works only while its code is still mapped.
      EXPECT_EQ(entry(), 1u) << "unloaded code stays";
   }
}

TEST(SharedLibrary, AnEmptyPathIsTheProgram) {
   const Ref<SharedLibrary> program = Get("");
   EXPECT_EQ(program->GetPath(), Platform::GetProgramPath());
   program->Load();
   EXPECT_EQ(program->GetEntryPoint("ExportedByTheTest"),
             reinterpret_cast<void*>(&ExportedByTheTest));
   EXPECT_EQ(NotFoundText([&] { program->GetEntryPoint("Missing"); }),
             "Tarvex::System::SharedLibraryWin32::GetEntryPoint: entryPointName = Missing");
}

TEST(SharedLibrary, NamesWhatCannotBeLoaded) {
   EXPECT_EQ(NotFoundText([] { Get("/missing.so")->Load(); }),
             "Tarvex::System::SharedLibraryWin32::Load: /missing.so");
   try {
      // This file exists, so it passes the first check in Load and is refused by the loader: hence
      // a SystemException, not a NotFoundException.
      Get("/etc/passwd")->Load();
      ADD_FAILURE();
   } catch (const SystemException& error) {
      EXPECT_NE(std::string(error.what()).find("/etc/passwd"), std::string::npos) << error.what();
   }
}
