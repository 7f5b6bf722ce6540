/*
 * Runs configurations and their file backends against real files in a folder made for each test.
 * Typically a test sets the key "a" through a view, calls Flush, looks at or changes the file from
 * outside, then calls Load and reads "a" back. The list of names in the folder is often compared
 * too, so that a helper file left behind by a save fails the test. Some tests fork: the children
 * inherit the configuration and save at the same time, and the parent judges the file they leave.
 */
#include "tarvex/config/config_backend.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "tarvex/config/config_factory.h"
#include "tarvex/config/gzip_file.h"
#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

class FileConfig : public testing::Test {
protected:
   // mkdtemp writes its unique letters over the six X at the end of its argument, so it needs a
   // string that it may change.
   FileConfig() {
      std::string folder = testing::TempDir() + "file_config.XXXXXX";
      _folder = mkdtemp(folder.data());
      _path = _folder + "/app.xml";
   }
   ~FileConfig() override { std::filesystem::remove_all(_folder); }

   Ref<Config> Make(uint32_t flags = 0) const {
      Ref<Config> config;
      CreateXmlFileConfig(_path, -1, flags, config);
      return config;
   }
   static void Set(const Ref<Config>& config, const std::string& value) {
      Ref<Config::View> root;
      config->GetRootView(root);
      root->Set("a", value);
   }
   // A missing setting leaves the value alone, so "(none)" tells it from one that is empty.
   static std::string Get(const Ref<Config>& config) {
      Ref<Config::View> root;
      config->GetRootView(root);
      std::string value = "(none)";
      root->Get("a", value);
      return value;
   }
   static std::string ReadText(const std::string& path) {
      std::ostringstream text;
      text << std::ifstream(path).rdbuf();
      return text.str();
   }
   static void WriteText(const std::string& path, const std::string& text) {
      std::ofstream(path) << text;
   }
   std::set<std::string> Files() const {
      std::set<std::string> names;
      for (const auto& entry : std::filesystem::directory_iterator(_folder)) {
         names.insert(entry.path().filename());
      }
      return names;
   }

   std::string _folder;
   std::string _path;
};

// Load drops what was set but not flushed: "1" is gone after the load of a file that is not there,
// while "2" survives because Flush has created the file. A missing folder, or a folder in the
// file's place, is an error and not an empty configuration.
TEST_F(FileConfig, OnlyAMissingFileIsAnEmptyConfiguration) {
   const Ref<Config> config = Make();
   Set(config, "1");
   config->Load();
   EXPECT_EQ(Get(config), "(none)");
   Set(config, "2");
   EXPECT_TRUE(config->Flush());
   config->Load();
   EXPECT_EQ(Get(config), "2");

   Ref<Config> other;
   CreateXmlFileConfig(_folder + "/missing/app.xml", -1, 0, other);
   EXPECT_THROW(other->Load(), SystemException);
   EXPECT_THROW(other->Flush(), SystemException);
   CreateXmlFileConfig(_folder, -1, 0, other);
   EXPECT_THROW(other->Load(), SystemException);
}

TEST_F(FileConfig, KeepsModeOwnerAndLinks) {
   WriteText(_folder + "/real.xml", "<c/>");
   // The target is relative to the folder of the link. chmod, chown and stat follow the link and
   // so act on real.xml.
   std::filesystem::create_symlink("real.xml", _path);
   ASSERT_EQ(chmod(_path.c_str(), 0640), 0);
   const bool isRoot = geteuid() == 0;
   if (isRoot) {
      ASSERT_EQ(chown(_path.c_str(), 1234, 5678), 0);
   }
   const Ref<Config> config = Make();
   Set(config, "1");
   config->Flush();
   EXPECT_TRUE(std::filesystem::is_symlink(_path));
   EXPECT_EQ(ReadText(_folder + "/real.xml"), "<ConfigRoot>\n  <a>1</a>\n</ConfigRoot>");
   struct stat status;
   ASSERT_EQ(stat(_path.c_str(), &status), 0);
   EXPECT_EQ(status.st_mode & 07777, 0640u);
   if (isRoot) {
      EXPECT_EQ(status.st_uid, 1234u);
      EXPECT_EQ(status.st_gid, 5678u);
   }
   EXPECT_EQ(Files(), (std::set<std::string>{"app.xml", "real.xml"}));
}

// Beside a list the mode's bits for the group are not the group's.
TEST_F(FileConfig, KeepsAccessLists) {
   constexpr char kList[] = "system.posix_acl_access";
   // Has the layout of the attribute itself, without padding: 4 bytes of version and five entries
   // of 8 make the 44 bytes that setxattr takes as they are.
   struct Entry {
      uint16_t tag, permissions;
      uint32_t id;
   };
   const struct {
      uint32_t version = 2;
      Entry entries[5] = {
            {0x1, 6, ~0u}, {0x2, 4, 1234}, {0x4, 0, ~0u}, {0x10, 4, ~0u}, {0x20, 0, ~0u}};
   } list;
   const Ref<Config> config = Make();
   Set(config, "1");
   config->Flush();
   if (setxattr(_path.c_str(), kList, &list, sizeof list, 0) != 0) {
      GTEST_SKIP() << "This file system has no access lists";
   }
   const auto read = [&] {
      std::string text(256, '\0');
      const ssize_t length = getxattr(_path.c_str(), kList, text.data(), text.size());
      // getxattr returns -1 for a missing attribute, which becomes the empty text expected further
      // down.
      return text.substr(0, length < 0 ? 0 : length);
   };
   config->Flush();
   EXPECT_EQ(read(), std::string(reinterpret_cast<const char*>(&list), sizeof list));

   ASSERT_EQ(removexattr(_path.c_str(), kList), 0);
   ASSERT_EQ(chmod(_path.c_str(), 0640), 0);
   // New files in a folder inherit its default list. The file has a plain mode by now, so a save
   // must not let the folder's list through to it.
   ASSERT_EQ(setxattr(_folder.c_str(), "system.posix_acl_default", &list, sizeof list, 0), 0);
   config->Flush();
   EXPECT_EQ(read(), "");
   EXPECT_EQ(std::filesystem::status(_path).permissions(), std::filesystem::perms(0640));
}

// Root's tool and a service of two processes, say, all save without a pause.
TEST_F(FileConfig, SaversOfTwoUsersLoseNothing) {
   const bool isRoot = geteuid() == 0;
   const Ref<Config> config = Make();
   Set(config, "0");
   config->Flush();
   ASSERT_EQ(chmod(_path.c_str(), 0664), 0);
   ASSERT_EQ(chmod(_folder.c_str(), 0777), 0);
   pid_t children[4];
   for (int i = 0; i < 4; ++i) {
      children[i] = fork();
      if (children[i] == 0) {
         // Under root, children 1 and 3 become another user while 0 and 2 stay root. setresuid
         // leaves the group as it is, so the group's write bit in 0664 still counts for them.
         const bool isReady = !isRoot || i % 2 == 0 || setresuid(1234, 1234, 1234) == 0;
         const Platform::Deadline end(std::chrono::milliseconds(500));
         try {
            while (isReady && !end.IsOver()) {
               Set(config, std::string(100'000, static_cast<char>('a' + i)));
               config->Flush();
               // Another child may be saving right now. If that makes Load or Flush throw, the
               // child ends with status 1 and the parent's check fails.
               config->Load();
            }
            // Ends the child here: going on would run the fixture's destructor, which removes the
            // folder that the others still use.
            _exit(!isReady);
         } catch (const std::exception& error) {
            fprintf(stderr, "%s\n", error.what());
            _exit(1);
         }
      }
   }
   for (const pid_t child : children) {
      int status = -1;
      waitpid(child, &status, 0);
      EXPECT_EQ(status, 0);
   }
   config->Load();
   const std::string value = Get(config);
   // One letter throughout means that one save won as a whole. The "0" from the start is too short
   // to pass.
   EXPECT_EQ(value, std::string(100'000, value[0]));
   EXPECT_EQ(std::filesystem::status(_path).permissions(), std::filesystem::perms(0664));
   EXPECT_EQ(Files(), std::set<std::string>{"app.xml"});
}

TEST_F(FileConfig, NeverReplacesWhatIsNoFile) {
   ASSERT_EQ(mkfifo(_path.c_str(), 0600), 0);
   const Ref<Config> config = Make();
   Set(config, "1");
   // Opening a fifo for writing normally waits for a reader, and there is none, so the throw also
   // shows that Flush does not get stuck.
   EXPECT_THROW(config->Flush(), InvalidArgumentException);
   EXPECT_TRUE(std::filesystem::is_fifo(_path));
}

TEST_F(FileConfig, AFileThatIsBeingSavedIsNotSavedTwice) {
   // Leaves no time to wait, so an Open that finds the file taken fails at once.
   const Platform::Deadline now(std::chrono::seconds(0));
   WriteText(_path, "old");
   Ref<FileConfigBackend> first = new FileConfigBackend(_path, -1, 0);
   Ref<FileConfigBackend> second = new FileConfigBackend(_path, -1, 0);
   Ref<Writer> writer, refused;
   first->Open(writer, now);
   writer->Write("new", 3);
   // A second Open on the same backend has an exception of its own; another backend on the same
   // path gets SystemException, and may be closed after that.
   EXPECT_THROW(first->Open(refused, now), InProgressException);
   EXPECT_THROW(second->Open(refused, now), SystemException);
   second->Close();
   EXPECT_EQ(ReadText(_path), "old");
   first->Commit();
   first->Close();
   EXPECT_EQ(ReadText(_path), "new");
   // What was not committed has no effect, and the next writer starts anew.
   second->Open(writer, now);
   // Longer than the 32768 bytes that a negative buffer size means, so the text cannot all wait in
   // the buffer.
   writer->Write(std::string(100'000, 'x').data(), 100'000);
   second->Close();
   EXPECT_EQ(ReadText(_path), "new");
   EXPECT_EQ(Files(), std::set<std::string>{"app.xml"}) << "it would keep a full disk full";
   second->Open(writer, now);
   writer->Write("newer", 5);
   second->Commit();
   EXPECT_EQ(ReadText(_path), "newer");
}

TEST_F(FileConfig, CompressesTheFile) {
   const Ref<Config> config = Make(kXmlConfigCompressed);
   try {
      config->Load();
      ADD_FAILURE() << "neither file is there";
   } catch (const SystemException& exception) {
      EXPECT_EQ(exception.what(), "Failed to open read file " + _path);
   }
   // Without a compressed file the plain one is read. Flush then writes the compressed one with
   // the plain file's mode, 0600, and takes the plain one away. Once both are there, the
   // compressed one counts.
   WriteText(_path, "<c><a>plain</a></c>");
   chmod(_path.c_str(), 0600);
   config->Load();
   EXPECT_EQ(Get(config), "plain");
   Set(config, std::string(1000, 'x'));
   config->Flush();
   EXPECT_EQ(Files(), std::set<std::string>{"app.xml.gz"});
   EXPECT_LT(std::filesystem::file_size(_path + ".gz"), 200u);
   EXPECT_EQ(std::filesystem::status(_path + ".gz").permissions(), std::filesystem::perms(0600));
   WriteText(_path, "<c><a>ignored</a></c>");
   config->Load();
   EXPECT_EQ(Get(config), std::string(1000, 'x'));

   Ref<Config> refused;
   EXPECT_THROW(CreateXmlFileConfig("app.gz.xml", -1, kXmlConfigCompressed, refused),
                InvalidArgumentException);
}

TEST_F(FileConfig, ReportsADamagedCompressedFile) {
   const std::string path = _path + ".gz";
   const auto write = [](const std::string& name) {
      return Ref<Writer>(new GzippedFileWriter(
            Platform::OpenFile(name, Platform::kOpenWrite, Platform::OpenAction::kOpenOrCreate),
            name));
   };
   Ref<Writer> writer = write(path);
   for (int i = 0; i < 1000; ++i) {
      // Names that differ keep the compressed text long enough to be damaged from byte 100 to 399
      // or cut in half.
      const std::string line = "a" + std::to_string(i * 7919) + " = \"1\"\n";
      writer->Write(line.data(), static_cast<int32_t>(line.size()));
   }
   writer->Close();
   writer->Close();
   const std::string whole = ReadText(path);
   std::string damaged = whole;
   // Overwrites 300 bytes with as many others, so the length stays and only the data is wrong.
   damaged.replace(100, 300, 300, '\xff');
   const struct {
      std::string content;
      const char* message;
   } cases[] = {{damaged, "Data error"}, {whole.substr(0, whole.size() / 2), "Buffer error"}};
   for (const auto& [content, message] : cases) {
      WriteText(path, content);
      try {
         Ref<Reader> reader = new GzippedFileReader(path);
         char buffer[512];
         while (reader->Read(buffer, sizeof buffer) >= 0) {
         }
         ADD_FAILURE() << "nothing thrown instead of: " << message;
      } catch (const FileIOException& exception) {
         EXPECT_EQ(exception.GetReason(), "Failed to read file " + path + " Zlib error " + message);
      }
   }
   Ref<Writer> full = write("/dev/full");
   // Writes to /dev/full fail for want of space. Compressed bytes may be held back until Close, so
   // the exception may come from either call.
   EXPECT_THROW(
         {
            full->Write(whole.data(), static_cast<int32_t>(whole.size()));
            full->Close();
         },
         SystemException);
}

// Two processes save without a pause, each its own text, until they are killed.
TEST_F(FileConfig, AKilledProcessLeavesAWholeFile) {
   for (const uint32_t flags : {0u, uint32_t(kXmlConfigCompressed)}) {
      const Ref<Config> config = Make(flags);
      // Children that are killed before their first save leave this text, so the check below
      // accepts it.
      Set(config, "first");
      config->Flush();
      for (int round = 0; round < 60; ++round) {
         pid_t children[2];
         for (int i = 0; i < 2; ++i) {
            children[i] = fork();
            if (children[i] == 0) {
               Set(config, std::string(200'000, static_cast<char>('a' + i)));
               while (true) {
                  config->Flush();
               }
            }
         }
         // Moves the kill to another point of a save: 500 microseconds in round 0, 7342 in round
         // 22, and 653 in round 23, where 7153 % 7000 begins again at 153.
         std::this_thread::sleep_for(std::chrono::microseconds(500 + 311 * round % 7000));
         for (const pid_t child : children) {
            kill(child, SIGKILL);
            waitpid(child, nullptr, 0);
         }
         config->Load();
         const std::string value = Get(config);
         EXPECT_TRUE(value == "first" ||
                     (value.size() == 200'000 && value == std::string(200'000, value[0])));
      }
   }
}

}  // namespace
