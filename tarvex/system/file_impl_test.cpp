/*
 * Checks how File objects from the system factory split paths, report on what is on disk, and
 * create, remove, rename and link it. The first test works on path text alone for the most part.
 * The FileTest ones set up a folder through the fixture, act through File, and then look at the
 * disk with std::filesystem or system calls, so that File is not its own witness. They also fix
 * which failures are a false result and which are an exception: something in the way tends to be
 * false, the wrong kind of object an InvalidArgumentException.
 */
#include "tarvex/system/file_impl.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "tarvex/core/system_factory.h"
#include "tarvex/system/clock.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

// Goes through the factory as callers do, so the tests see File and not FileImpl. The path need
// not exist.
Ref<File> Get(const std::string& path) {
   Ref<File> file;
   GetSystemFactorySafe()->GetFile(path, file);
   return file;
}

class FileTest : public FolderTest {
protected:
   Ref<File> At(const std::string& name) const { return Get(Path(name)); }
   // Looks at the entry itself and does not follow it, so a link to nothing still counts as
   // present.
   bool Has(const std::string& name) const {
      return std::filesystem::exists(std::filesystem::symlink_status(Path(name)));
   }
};

}  // namespace

TEST(FileNames, ComeFromThePathInItsForm) {
   // The name is what follows the last separator, so a path that ends in one has an empty name.
   // The last dot splits it: b.tar.gz gives b.tar and gz. The parent keeps its separator, and a
   // root is its own parent. A backslash separates only in drive and host paths; in /no/a\b.c it
   // is part of the name.
   const struct {
      const char* path;
      const char* full;
      const char* name;
      const char* baseName;
      const char* extension;
      const char* parent;
   } cases[] = {
         {"/", "/", "", "", "", "/"},
         {"/no.a", "/no.a", "no.a", "no", "a", "/"},
         {"/no/b.tar.gz", "/no/b.tar.gz", "b.tar.gz", "b.tar", "gz", "/no/"},
         {"/no.d/b", "/no.d/b", "b", "b", "", "/no.d/"},
         {"/no/a/", "/no/a/", "", "", "", "/no/"},
         {"/no/./x/../a\\b.c", "/no/a\\b.c", "a\\b.c", "a\\b", "c", "/no/"},
         {"D:", "D:\\", "", "", "", "D:\\"},
         {"D:\\a\\b.txt", "D:\\a\\b.txt", "b.txt", "b", "txt", "D:\\a\\"},
         {"D:\\a.d\\b", "D:\\a.d\\b", "b", "b", "", "D:\\a.d\\"},
         {"D:\\a\\", "D:\\a\\", "", "", "", "D:\\"},
         {"D:/a/../b.c", "D:\\b.c", "b.c", "b", "c", "D:\\"},
         {"\\\\host\\share\\a.b", "\\\\host\\share\\a.b", "a.b", "a", "b", "\\\\host\\share\\"},
   };
   for (const auto& item : cases) {
      const Ref<File> file = Get(item.path);
      EXPECT_EQ(file->GetPath(), item.full);
      EXPECT_EQ(file->GetName(), item.name) << item.path;
      EXPECT_EQ(file->GetBaseName(), item.baseName) << item.path;
      EXPECT_EQ(file->GetExtension(), item.extension) << item.path;
      EXPECT_EQ(file->GetParentPath(), item.parent) << item.path;
      EXPECT_TRUE(file->IsAbsolute()) << item.path;
   }
   // A relative path is resolved against the current folder for GetPath, but IsAbsolute still
   // tells how it was given.
   EXPECT_FALSE(Get("a/b")->IsAbsolute());
   EXPECT_EQ(Get("a/b")->GetPath(), std::filesystem::current_path() / "a/b");
   EXPECT_TRUE(Get("C:")->IsDirectory());
}

TEST_F(FileTest, LeadsToItsNeighbours) {
   // The folder has to exist: only then can GetExtension see that a.d is a folder and leave out
   // the d.
   std::filesystem::create_directory(Path("a.d"));
   EXPECT_EQ(At("a.d/b.txt")->GetParent()->GetPath(), Path("a.d/"));
   // An empty name keeps the base name, here b, and an empty extension adds no dot. With both
   // empty there is nothing to build a sibling from.
   EXPECT_EQ(At("a.d/b.txt")->GetSibling("", "log")->GetPath(), Path("a.d/b.log"));
   EXPECT_EQ(At("a.d/b.txt")->GetSibling("c", "")->GetPath(), Path("a.d/c"));
   EXPECT_THROW(At("a.d/b.txt")->GetSibling("", ""), InvalidArgumentException);
   EXPECT_EQ(At("a.d")->GetExtension(), "") << "a folder has none";
   Ref<File> child, temporary, another;
   At("a.d/")->GetChild("e", child);
   EXPECT_EQ(child->GetPath(), Path("a.d/e"));
   // The file a.d/e does not exist. Its path is only the beginning of the temporary names, and its
   // folder is where they are made, so a missing folder is an error.
   child->CreateTempFile(temporary);
   child->CreateTempFile(another);
   EXPECT_NE(temporary->GetPath(), another->GetPath());
   EXPECT_TRUE(temporary->GetPath().starts_with(Path("a.d/e")));
   EXPECT_EQ(temporary->GetSize(), 0);
   EXPECT_THROW(At("missing/e")->CreateTempFile(temporary), SystemException);
}

TEST_F(FileTest, TellsWhatItIs) {
   Put("file", "12345");
   const int64_t written = 1'600'000'000;
   // The second entry is the modification time. Its 999,999,999 nanoseconds must be dropped, not
   // rounded up: the result is 1,600,000,000 seconds, written as 1,600,000,000,000,000
   // microseconds.
   const timespec times[] = {{written, 0}, {written, 999'999'999}};
   utimensat(AT_FDCWD, Path("file").c_str(), times, 0);
   DateTime modified;
   At("file")->GetModificationTime(modified);
   EXPECT_EQ(modified.GetUtcTime(), written * 1'000'000);
   // A time before 1970 is reported as 0, not as a negative number.
   const timespec early[] = {{-1000, 0}, {-1000, 0}};
   utimensat(AT_FDCWD, Path("file").c_str(), early, 0);
   At("file")->GetModificationTime(modified);
   EXPECT_EQ(modified.GetUtcTime(), 0);
   At("missing")->GetModificationTime(modified);
   EXPECT_EQ(modified.GetUtcTime(), 0);
   EXPECT_EQ(At("file")->GetSize(), 5);
   // A folder has no size of its own to report, and -1 keeps it apart from an empty file.
   EXPECT_EQ(At("")->GetSize(), -1);
   EXPECT_FALSE(At("file")->IsDirectory());
   EXPECT_TRUE(At("")->IsDirectory());
   EXPECT_GE(At("file")->GetTotalSpace(), At("file")->GetFreeSpace());
   EXPECT_GT(At("")->GetTotalSpace(), 0u);
   EXPECT_THROW(At("missing/file")->GetFreeSpace(), SystemException);
}

TEST_F(FileTest, FoldersAreMadeWithTheirParents) {
   Put("file");
   // Fails because a/b is missing. With parents allowed the same call succeeds, and succeeds again
   // when the folder is already there.
   EXPECT_FALSE(At("a/b/c")->MakeDirectory(false));
   EXPECT_TRUE(At("a/b/c")->MakeDirectory(true));
   EXPECT_TRUE(At("a/b/c")->MakeDirectory(true));
   // The same place written as a drive path: /x/d/e/ becomes C:\x\d\e\. The folder must then
   // appear under the plain path, since C: stands for the root.
   std::string drivePath = "C:" + Path("d/e/");
   std::replace(drivePath.begin(), drivePath.end(), '/', '\\');
   EXPECT_TRUE(Get(drivePath)->MakeDirectory(true));
   EXPECT_TRUE(std::filesystem::is_directory(Path("d/e")));
   EXPECT_FALSE(At("file")->MakeDirectory(true));
   EXPECT_FALSE(At("file/a/b")->MakeDirectory(true));
   EXPECT_THROW(Get("Q:\\a")->MakeDirectory(true), InvalidArgumentException) << "no such drive";
}

// Puts into one tree the kinds of entry that need care: links to a folder and to nothing, a pipe
// and a socket. Removal has to unlink them without following or opening them.
TEST_F(FileTest, RemovesATreeAndNothingBehindItsLinks) {
   std::filesystem::create_directories(Path("outside"));
   Put("outside/kept");
   std::filesystem::create_directories(Path("tree/a/b/c"));
   Put("tree/a/b/file");
   std::filesystem::create_symlink(Path("outside"), Path("tree/a/link"));
   std::filesystem::create_symlink("nothing", Path("tree/a/dangling"));
   mkfifo(Path("tree/a/pipe").c_str(), 0600);
   const int descriptor = socket(AF_UNIX, SOCK_STREAM, 0);
   sockaddr_un address{AF_UNIX, {}};
   // The address starts out zeroed, and copying one byte less than its size keeps the final zero.
   strncpy(address.sun_path, Path("tree/a/socket").c_str(), sizeof address.sun_path - 1);
   EXPECT_EQ(bind(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
   // Closing the descriptor leaves the socket's name in the folder, which is the entry to be
   // removed.
   close(descriptor);

   EXPECT_FALSE(At("tree")->RemoveDirectory());
   EXPECT_TRUE(At("tree")->RemoveDirectoryRecursive());
   EXPECT_FALSE(Has("tree"));
   std::filesystem::create_symlink(Path("outside"), Path("link"));
   // With a trailing slash the system would resolve the link to its target. The link must go and
   // the folder behind it must keep its file.
   EXPECT_TRUE(At("link/")->RemoveDirectoryRecursive());
   EXPECT_FALSE(Has("link"));
   EXPECT_TRUE(Has("outside/kept"));
   EXPECT_THROW(At("outside/kept")->RemoveDirectoryRecursive(), InvalidArgumentException);
   EXPECT_THROW(At("outside/kept")->RemoveDirectory(), InvalidArgumentException);
}

TEST_F(FileTest, OneEntryThatStaysDoesNotKeepTheOthers) {
   // Root is not held back by permission bits, so the locked folder would be emptied after all.
   RunWithoutRoot([&] {
      for (const char* name : {"tree/a", "tree/locked", "tree/z"}) {
         std::filesystem::create_directories(Path(name));
         Put(std::string(name) + "/file");
      }
      // Mode 0500 lets the folder be listed and entered but not changed. Its file stays, and with
      // it the folder and the tree above, while the folders beside it must still go.
      chmod(Path("tree/locked").c_str(), 0500);
      EXPECT_FALSE(At("tree")->RemoveDirectoryRecursive());
      EXPECT_TRUE(Has("tree/locked/file"));
      EXPECT_FALSE(Has("tree/a") || Has("tree/z"));
   });
}

TEST_F(FileTest, RemovesFilesAndLinksOnly) {
   Put("file");
   // Removal acts on the link, so it does not matter that the target is missing.
   std::filesystem::create_symlink("nothing", Path("link"));
   EXPECT_TRUE(At("file")->RemoveFile());
   EXPECT_FALSE(At("file")->RemoveFile());
   EXPECT_TRUE(At("link")->RemoveFile());
   EXPECT_THROW(At("")->RemoveFile(), InvalidArgumentException);
}

TEST_F(FileTest, RenamesButNeverOntoAFile) {
   Put("a", "first");
   Put("b", "second");
   const Ref<File> file = At("a");
   // A taken name gives false or a null Ref, and both files keep their contents.
   EXPECT_FALSE(file->Rename(Path("b")));
   EXPECT_FALSE(file->RenameTo(Path("b")));
   EXPECT_EQ(file->GetPath(), Path("a"));
   EXPECT_EQ(Content("a") + Content("b"), "firstsecond");
   // RenameTo leaves the old object at a, where nothing is left, so its next Rename fails. Rename
   // itself moves the object along, as moved shows.
   EXPECT_EQ(file->RenameTo(Path("c.d"))->GetPath(), Path("c.d"));
   EXPECT_EQ(file->GetPath(), Path("a"));
   EXPECT_FALSE(file->Rename(Path("e"))) << "it has moved away";
   const Ref<File> moved = At("c.d");
   EXPECT_TRUE(moved->Rename(Path("f.g")));
   EXPECT_EQ(moved->GetName(), "f.g");
   EXPECT_EQ(Content("f.g"), "first");
}

TEST_F(FileTest, LinksAreReplacedOnlyWhenAsked) {
   Put("old");
   Put("new", "new text");
   // The link is made at the path passed in and points to the file the call is made on.
   EXPECT_TRUE(At("old")->MakeLink(Path("link"), false));
   EXPECT_FALSE(At("new")->MakeLink(Path("link"), false));
   EXPECT_TRUE(At("new")->MakeLink(Path("link"), true));
   EXPECT_TRUE(At("link")->IsLink());
   EXPECT_EQ(Content("link"), "new text");
   // Replacing covers links only. A real file at that path survives even when replace is true.
   EXPECT_FALSE(At("new")->MakeLink(Path("old"), true)) << "a file is no link";
   EXPECT_EQ(Content("old"), "text");
}

TEST_F(FileTest, NamesNeedNotBeText) {
   // The bytes E9, FF and FE do not form valid UTF-8 here. Any conversion on the way would change
   // the name or fail, so they must pass through as they are.
   const std::string name = "caf\xE9\xFF.t\xFEt";
   Put(name);
   std::deque<Ref<File>> entries;
   At("")->ListDirectory(entries);
   ASSERT_EQ(entries.size(), 1u);
   const Ref<File> file = entries.front();
   EXPECT_EQ(file->GetName(), name);
   EXPECT_EQ(file->GetExtension(), "t\xFEt");
   EXPECT_EQ(file->GetSize(), 4);
   std::vector<Ref<File>> found;
   // Without FindCaseSensitive CAF matches caf, and the star has to run over the bytes that are
   // not text.
   At("")->Find({"CAF*"}, File::FindRecursive, found);
   EXPECT_EQ(found.size(), 1u);
   Ref<File> temporary;
   file->CreateTempFile(temporary);
   EXPECT_TRUE(temporary->GetName().starts_with(name));
   // The empty name keeps the base name with its odd bytes. The object follows the rename, so
   // RemoveFile below deletes the new name.
   EXPECT_TRUE(file->Rename(file->GetSibling("", "\xFF")->GetPath()));
   EXPECT_TRUE(Has("caf\xE9\xFF.\xFF"));
   EXPECT_TRUE(file->RemoveFile());
   Ref<File> missing;
   EXPECT_THROW(At("\xFF/\xFE")->CreateTempFile(missing), SystemException);
}

TEST(TempDir, IsPrivate) {
   Ref<File> folder;
   GetSystemFactorySafe()->GetTempDir(folder);
   struct stat status;
   ASSERT_EQ(stat(folder->GetPath().c_str(), &status), 0);
   EXPECT_EQ(status.st_uid, geteuid());
   // 022 are the write bits of group and others: 0755 passes, 0775 leaves 020 and fails.
   EXPECT_EQ(status.st_mode & 022, 0u);
}
