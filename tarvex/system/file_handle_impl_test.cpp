#include "tarvex/system/file_handle_impl.h"

#include <sys/stat.h>

#include <filesystem>
#include <typeinfo>

#include "tarvex/core/system_factory.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

constexpr int32_t kReadWrite = FileHandle::OpenAccessRead | FileHandle::OpenAccessWrite;

class FileHandleTest : public FolderTest {
protected:
   static Ref<FileHandle> Open(const std::string& path, int32_t action, int32_t flags) {
      Ref<FileHandle> file;
      GetSystemFactorySafe()->GetFileHandle(path, file);
      EXPECT_FALSE(file->IsOpen());
      file->Open(action, flags);
      return file;
   }
};

}  // namespace

TEST_F(FileHandleTest, EachFailureIsItsOwnException) {
   Put("file");
   Put("closed");
   chmod(Path("closed").c_str(), 0);
   const struct {
      std::string path;
      int32_t action;
      const std::type_info& type;
      const char* reason;
   } cases[] = {
         {Path("file"), 3, typeid(FileIOAlreadyExistsException), "File already exists "},
         {Path("missing"), 0, typeid(FileIONotFoundException), "Could not find file "},
         {Path("missing/file"), 2, typeid(FileIONotFoundException), "Could not find file "},
         {Path("closed"), 0, typeid(FileIOPermissionDeniedException),
          "Permission denied for file "},
         {Path(std::string(300, 'a')), 2, typeid(FileIOException), "Unkown file io error"},
         {"/dev/full", 0, typeid(FileIONoSpaceException), "No space left "},
   };
   for (const auto& item : cases) {
      SCOPED_TRACE(item.path);
      RunWithoutRoot([&] {
         try {
            Open(item.path, item.action, kReadWrite)->Write("x", 1);
            ADD_FAILURE() << "nothing was thrown";
         } catch (const FileIOException& error) {
            EXPECT_EQ(typeid(error), item.type);
            EXPECT_EQ(error.GetPath(), item.path);
            EXPECT_EQ(error.GetReason(), item.reason);
         }
      });
   }
}

TEST_F(FileHandleTest, ReadsAndWritesAtPositions) {
   const Ref<FileHandle> file = Open(Path("file"), 2, kReadWrite);
   EXPECT_EQ(file->Write("0123456789", 10), 10);
   EXPECT_EQ(file->Seek(-4, 2), 6);
   char buffer[100];
   EXPECT_EQ(file->Read(buffer, sizeof buffer), 4);
   EXPECT_EQ(std::string(buffer, 4), "6789");
   EXPECT_EQ(file->Read(buffer, sizeof buffer), 0);
   EXPECT_TRUE(file->Truncate(3));
   EXPECT_EQ(file->GetSize(), 3);
   EXPECT_EQ(file->Seek(0, 1), 10);
   EXPECT_THROW(file->Seek(-11, 1), SystemException);
   EXPECT_TRUE(file->Sync());
   EXPECT_THROW(file->Open(0, kReadWrite), InvalidStateException);
   EXPECT_EQ(file->Close(), 0);
   EXPECT_FALSE(file->IsOpen());
   EXPECT_THROW(file->GetSize(), SystemException);
   EXPECT_EQ(Content("file"), "012");
}

TEST_F(FileHandleTest, AReleasedHandleLetsGoOfItsFile) {
   Put("file");
   Open(Path("file"), 0, kReadWrite | FileHandle::OpenExclusiveWrite | FileHandle::OpenLocked);
   Open(Path("file"), 0, kReadWrite | FileHandle::OpenDeleteAsap);
   EXPECT_FALSE(std::filesystem::exists(Path("file")));
}
