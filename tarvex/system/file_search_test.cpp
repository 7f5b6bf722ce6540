/*
 * Runs searches and listings over a small tree that has a link back to its own top and a link to
 * nothing. The fixture builds the tree, and its Find turns results into paths relative to the top,
 * so that expectations can be written as short names. The tests cover the flags, patterns that are
 * refused, names that are costly to match, folders that cannot be read, and limits.
 */
#include <algorithm>
#include <filesystem>

#include "tarvex/core/system_factory.h"
#include "tarvex/system/file.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class FileSearch : public FolderTest {
protected:
   // a.TXT  b.txt  c.log  x.txt/d.txt  x.txt/deep/e.txt  back -> x.txt/..  gone.txt -> nothing
   FileSearch() {
      std::filesystem::create_directories(Path("x.txt/deep"));
      for (const char* name : {"a.TXT", "b.txt", "c.log", "x.txt/d.txt", "x.txt/deep/e.txt"}) {
         Put(name);
      }
      // A search that followed this link would come round to the same folder again and again.
      std::filesystem::create_symlink(_folder, Path("back"));
      std::filesystem::create_symlink("nothing", Path("gone.txt"));
   }

   std::vector<std::string> Find(const std::vector<std::string>& patterns, int32_t flags,
                                 int64_t maxCount = -1, const std::string& below = ".") {
      Ref<File> folder;
      GetSystemFactorySafe()->GetFile(Path(below), folder);
      std::vector<Ref<File>> results;
      folder->Find(patterns, flags, maxCount, results);
      std::vector<std::string> paths;
      for (const Ref<File>& file : results) {
         // Cuts the top folder and its separator: with /t/x as the folder, /t/x/b.txt loses 5
         // characters and becomes b.txt.
         paths.push_back(file->GetPath().substr(_folder.size() + 1));
      }
      return paths;
   }
};

}  // namespace

TEST_F(FileSearch, FlagsChooseWhatIsFound) {
   using Paths = std::vector<std::string>;
   // A name must match as a whole, so b does not find b.txt, and one matching pattern out of
   // several is enough. With FindRecursive the link back is listed but no path below it appears.
   const struct {
      Paths patterns;
      int32_t flags;
      Paths found;
   } cases[] = {
         {{"*.txt"}, 0, {"a.TXT", "b.txt", "gone.txt", "x.txt"}},
         {{"*.txt"}, File::FindCaseSensitive, {"b.txt", "gone.txt", "x.txt"}},
         {{"?.log", "B.*"}, 0, {"b.txt", "c.log"}},
         {{"b"}, 0, {}},
         {{"*.txt"}, File::FindOnlyFolders, {"x.txt"}},
         {{"*"}, File::FindOnlyFolders | File::FindRecursive, {"back", "x.txt", "x.txt/deep"}},
         {{"*.txt"},
          File::FindRecursive,
          {"a.TXT", "b.txt", "gone.txt", "x.txt", "x.txt/d.txt", "x.txt/deep/e.txt"}},
   };
   for (const auto& item : cases) {
      Paths found = Find(item.patterns, item.flags);
      // Outer folders come first.
      const auto depth = [](const std::string& path) {
         return std::count(path.begin(), path.end(), '/');
      };
      // Must be checked before the sort below, which destroys the order of finding. Within one
      // folder the system's order is not fixed, so only the depth is compared.
      EXPECT_TRUE(std::is_sorted(found.begin(), found.end(), [&](const auto& a, const auto& b) {
         return depth(a) < depth(b);
      }));
      std::sort(found.begin(), found.end());
      EXPECT_EQ(found, item.found) << item.patterns[0] << " " << item.flags;
   }
   // Four names match, but gone.txt leads nowhere and is dropped, and the folder x.txt moves to
   // the front.
   const Paths sorted = Find({"*.txt"}, File::FindSortFolders);
   ASSERT_EQ(sorted.size(), 3u) << "without the link to nothing";
   EXPECT_EQ(sorted[0], "x.txt");
   EXPECT_EQ(Find({"*"}, File::FindRecursive, 3).size(), 3u);
   EXPECT_EQ(Find({"*"}, 0, 0).size(), 0u);
}

TEST_F(FileSearch, RefusesWhatItCannotSearchFor) {
   // No pattern, an empty one, an empty one after a good one, and brackets left open.
   for (const std::vector<std::string>& patterns :
        std::vector<std::vector<std::string>>{{}, {""}, {"*.txt", ""}, {"[a"}, {"{a"}}) {
      EXPECT_THROW(Find(patterns, 0), InvalidArgumentException);
   }
   EXPECT_THROW(Find({"*"}, 0, -1, "b.txt"), InvalidArgumentException);
}

TEST_F(FileSearch, NoNameKeepsTheOthersFromBeingFound) {
   // All underscores and no .log: trying each way to place the pattern's three underscores among
   // 250 would take 2,573,000 attempts before giving up. The search must pass over this name and
   // still find the other.
   Put(std::string(250, '_'));
   Put("a_b_c_d.log");
   EXPECT_EQ(Find({"*_*_*_*.log"}, 0), std::vector<std::string>{"a_b_c_d.log"});
}

TEST_F(FileSearch, FoldersThatCannotBeReadHideNothingElse) {
   std::filesystem::create_directory(Path("closed"));
   std::filesystem::permissions(Path("closed"), std::filesystem::perms::none);
   // Root could read the closed folder, and no error would arise.
   RunWithoutRoot([&] {
      Ref<File> closed;
      GetSystemFactorySafe()->GetFile(Path("closed"), closed);
      std::deque<Ref<File>> entries;
      std::unique_ptr<Exception> error;
      closed->ListDirectory(-1, entries, error);
      // The cast gives null for a missing error as well as for another type, so the check below
      // fails without a crash.
      const auto* reason = dynamic_cast<SystemException*>(error.get());
      EXPECT_TRUE(reason && reason->ErrorId() == 5);
      // a.TXT, b.txt, x.txt, d.txt and e.txt; gone.txt is too long for one question mark. The
      // closed folder's failure is not thrown because there are results.
      EXPECT_EQ(Find({"?.txt"}, File::FindRecursive).size(), 5u);
   });
}

TEST_F(FileSearch, ListsUpToALimit) {
   std::vector<std::string> names;
   EXPECT_EQ(File::ListDirectory(_folder, names), 6);
   EXPECT_EQ(File::ListDirectory(_folder, 1, names), 1);
   EXPECT_EQ(File::ListDirectory(_folder, 0, names), 0);
   // Names are appended, never cleared: 6 from the first call, 1 from the second and none from the
   // third.
   EXPECT_EQ(names.size(), 7u);
   EXPECT_EQ(File::ListDirectory(Path("missing"), names), -1);
   int seen = 0;
   // The third entry is seen but answered with kStop, so 2 are counted.
   EXPECT_EQ(File::ListDirectory(_folder,
                                 [&](const char*) {
                                    return ++seen == 3 ? ListDirectoryAction::kStop
                                                       : ListDirectoryAction::kContinue;
                                 }),
             2);

   Ref<File> file;
   GetSystemFactorySafe()->GetFile(Path("b.txt"), file);
   std::deque<Ref<File>> entries;
   std::unique_ptr<Exception> error;
   // Listing a plain file is not an error, just empty.
   file->ListDirectory(-1, entries, error);
   EXPECT_TRUE(entries.empty() && !error);
}
