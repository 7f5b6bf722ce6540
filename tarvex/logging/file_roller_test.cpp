#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/lib/file/file_io.h"
#include "tarvex/logging/file_compression.h"
#include "tarvex/logging/file_roller_impl.h"
#include "tarvex/logging/log_writer.h"
#include "tarvex/logging/rollover_log_writer_impl.h"

using namespace Tarvex;
using namespace Tarvex::System;
namespace fs = std::filesystem;

namespace {

class LogFilesTest : public testing::Test {
protected:
   LogFilesTest() {
      char name[] = "/tmp/tarvex-logs-XXXXXX";
      _folder = mkdtemp(name);
   }
   ~LogFilesTest() override { fs::remove_all(_folder); }

   void Make(const std::string& name, const std::string& text = "") {
      std::ofstream(_folder / name) << text;
   }
   std::string Read(const std::string& name) const {
      std::stringstream text;
      text << std::ifstream(_folder / name).rdbuf();
      return text.str();
   }
   std::set<std::string> Names() const {
      std::set<std::string> names;
      for (const auto& entry : fs::directory_iterator(_folder)) {
         names.insert(entry.path().filename());
      }
      return names;
   }
   Ref<FileRollerImpl> Roller(int32_t maxFileNum, uint32_t flags, const std::string& name = "app") {
      return Ref<FileRollerImpl>(
            new FileRollerImpl(_folder, name, "-", ".log", "", maxFileNum, -1, flags));
   }
   // Text without the header line and the end mark.
   std::string Text(const std::string& name) const {
      std::string text = Read(name);
      text.erase(0, text.find('\n') + 1);
      if (text.ends_with("Writer rotated...")) {
         text.resize(text.size() - 17);
      }
      return text;
   }

   fs::path _folder;
};

}  // namespace

TEST_F(LogFilesTest, GoesOnBehindTheHighestNumberOfTheSeries) {
   for (const char* name : {"app-1.log", "app-2.log.gz", "app-10.log", "app-03.log", "app-0.log",
                            "app-99999999999.log", "other-77.log", "app-20.txt"}) {
      Make(name);
   }
   fs::create_directory(_folder / "app-40.log");
   Ref<Writer> writer;
   Roller(-1, FileRollerImpl::kKeepPlainName)->RollWriter(writer);
   writer->Write("x", 1);
   EXPECT_EQ(Read("app-11.log"), "x");
   EXPECT_EQ(fs::read_symlink(_folder / "app.log"), "app-11.log");
   EXPECT_EQ(fs::status(_folder / "app-11.log").permissions(), fs::perms(0640));
}

TEST_F(LogFilesTest, KeepsTheNewestAndWhatAnotherProcessWrites) {
   for (int i = 1; i <= 4; ++i) {
      Make("app-" + std::to_string(i) + ".log");
      Make("app-" + std::to_string(i) + ".log.gz");
   }
   Ref<Writer> others, writer;
   Roller(-1, 0)->RollWriter(others);  // takes 5 and holds it
   const Ref<FileRollerImpl> roller = Roller(2, 0);
   for (int i = 0; i < 3; ++i) {
      roller->RollWriter(writer);
   }
   EXPECT_EQ(Names(), (std::set<std::string>{"app-5.log", "app-7.log", "app-8.log"}));
}

TEST_F(LogFilesTest, RefusesWhatCannotBeASeries) {
   EXPECT_THROW(Roller(0, 0), InvalidArgumentException);
   EXPECT_THROW(Roller(-1, 0, "a(b"), InvalidArgumentException);
   EXPECT_NO_THROW(Roller(1, 0, "a.b"));
   const std::string folder = _folder;
   EXPECT_THROW(FileRollerImpl(folder + "/none", "a", "-", ".log", "", 3, -1, 0),
                InvalidArgumentException);
   EXPECT_THROW(FileRollerImpl(folder, "a", "-", ".log", "9", 3, -1, 0), InvalidArgumentException);
   SystemFactory* factory = GetSystemFactorySafe();
   Ref<Writer> writer;
   EXPECT_THROW(factory->CreateRolloverLogWriter(folder, "a", 0, 3, true, writer),
                InvalidArgumentException);
   EXPECT_THROW(factory->CreateRolloverLogWriter(folder, "a", 100, 1, true, writer),
                InvalidArgumentException);
}

TEST_F(LogFilesTest, HandsOutAFileRecord) {
   FileIODescriptor file;
   Roller(3, 0)->RollFileIO(&file);
   EXPECT_EQ(FileIO_Write(&file, "core", 4, nullptr), FILEIO_SUCCESS);
   FileIO_Close(&file);
   EXPECT_EQ(Read("app-1.log"), "core");
}

TEST_F(LogFilesTest, NeverPartsATextThatFits) {
   Ref<Writer> writer(new RolloverLogWriterImpl(100, Roller(-1, 0).Get()));
   const std::string sixty(60, 'a');
   writer->Write(sixty.data(), 60);
   writer->Write(sixty.data(), 60);
   const std::string lines = std::string(70, 'b') + "\n" + std::string(70, 'c') + "\n";
   writer->Write(lines.data(), static_cast<int32_t>(lines.size()));
   const std::string endless(250, 'd');
   writer->Write(endless.data(), 250);
   writer->Close();
   const std::string expected[] = {sixty,
                                   sixty,
                                   std::string(70, 'b') + "\n",
                                   std::string(70, 'c') + "\n",
                                   std::string(100, 'd'),
                                   std::string(100, 'd'),
                                   std::string(50, 'd')};
   for (int i = 0; i < 7; ++i) {
      EXPECT_EQ(Text("app-" + std::to_string(i + 1) + ".log"), expected[i]) << i;
   }
   EXPECT_TRUE(Read("app-1.log").ends_with("Writer rotated..."));
   EXPECT_NE(Read("app-7.log").find("time the service was last started"), std::string::npos);
}

TEST_F(LogFilesTest, WritesOnInTheOldFileWhenARollFails) {
   class Failing : public ObjectImpl, public virtual FileRoller {
   public:
      explicit Failing(Ref<FileRollerImpl> roller) : _roller(std::move(roller)) {}
      bool fail = false;
      void RollWriter(Ref<Writer>& out) override {
         if (fail) {
            throw IOException("no folder");
         }
         _roller->RollWriter(out);
      }
      void RollFileIO(FileIODescriptor*) override {}

   private:
      const Ref<FileRollerImpl> _roller;
   };
   Ref<Failing> roller(new Failing(Roller(-1, 0)));
   Ref<Writer> writer(new RolloverLogWriterImpl(10, roller.Get()));
   roller->fail = true;
   writer->Write("one 6789\n", 9);
   EXPECT_THROW(writer->Write("two 6789\n", 9), IOException);
   EXPECT_NO_THROW(writer->Write("three 89\n", 9));  // the next try comes later
   EXPECT_EQ(Text("app-1.log"),
             "one 6789\nFailed to roll: Tarvex::IOException(no folder)\r\ntwo 6789\nthree 89\n");
   roller->fail = false;
   std::this_thread::sleep_for(std::chrono::milliseconds(150));
   writer->Write("four 789\n", 9);
   EXPECT_EQ(Text("app-2.log"), "four 789\n");
}

TEST_F(LogFilesTest, CompressesAndExpands) {
   const std::string text = std::string(200'000, 'x') + "end";
   const std::string plain = _folder / "a", packed = _folder / "a.gz";
   Make("a", text);
   EXPECT_TRUE(CompressFile(plain, packed, 10).starts_with("Invalid compression level 10"));
   EXPECT_EQ(Names(), std::set<std::string>{"a"});
   EXPECT_TRUE(CompressFile(plain, packed, -1).starts_with("compression of "));
   EXPECT_EQ(Names(), std::set<std::string>{"a.gz"});
   EXPECT_TRUE(DecompressFile(packed, plain).starts_with("decompression of "));
   EXPECT_EQ(Read("a"), text);
   Make("empty.gz");
   EXPECT_TRUE(
         DecompressFile(_folder / "empty.gz", _folder / "e").starts_with("Failed to read from"));
   Make("bad.gz", "this is no compressed file");
   EXPECT_TRUE(DecompressFile(_folder / "bad.gz", _folder / "e").starts_with("Failed in zlib"));
   EXPECT_TRUE(CompressFile(_folder / "none", packed, -1).starts_with("Couldn't open source file"));
   EXPECT_EQ(Names(), (std::set<std::string>{"a", "bad.gz", "empty.gz"}));
}

// A hundred thousand lines from eight threads, through rotation and compression, while rolls fail
// now and then: every line is in the files once, whole.
TEST_F(LogFilesTest, LosesNoLineHoweverRollsGo) {
   constexpr int kThreads = 8, kLines = 12'500;
   Ref<Writer> file;
   GetSystemFactorySafe()->CreateRolloverLogWriter(_folder, "app", 200'000, -1, true, file);
   const Ref<Service::Logger> logger = Service::CreateLogger(file.Get(), "file", "Lines");
   std::atomic<bool> done{false};
   const bool isRoot = geteuid() == 0;
   std::thread saboteur([&] {
      // Root may write into a read-only folder, so there the folder is gone for a while.
      const fs::path aside = _folder.string() + ".aside";
      while (!done) {
         if (isRoot) {
            fs::rename(_folder, aside);
         } else {
            fs::permissions(_folder, fs::perms(0500));
         }
         std::this_thread::sleep_for(std::chrono::milliseconds(3));
         if (isRoot) {
            fs::rename(aside, _folder);
         } else {
            fs::permissions(_folder, fs::perms(0700));
         }
         std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
   });
   std::vector<std::thread> threads;
   for (int thread = 0; thread < kThreads; ++thread) {
      threads.emplace_back([&, thread] {
         for (int i = 0; i < kLines; ++i) {
            Service::LogTo(logger.Get(), Service::Logger::kInfo, "line %1 of %2 ends", i, thread);
            if (i % 100 == 0) {
               std::this_thread::sleep_for(std::chrono::milliseconds(10));
            }
         }
      });
   }
   for (auto& thread : threads) {
      thread.join();
   }
   done = true;
   saboteur.join();
   logger->Close();

   std::map<std::string, int> lines;
   int compressed = 0;
   const std::set<std::string> names = Names();
   for (const std::string& name : names) {
      std::string path = name;
      if (name.ends_with(".gz")) {
         ++compressed;
         path = name.substr(0, name.size() - 3);
         if (names.contains(path)) {
            continue;  // could not be deleted then, and is compressed again by a later roll
         }
         DecompressFile(_folder / name, _folder / path);
      } else if (name == "app.log") {
         continue;
      }
      std::stringstream text(Read(path));
      for (std::string line; std::getline(text, line);) {
         if (const size_t begin = line.find("] line "); begin != std::string::npos) {
            ++lines[line.substr(begin + 2)];
         }
      }
   }
   EXPECT_GT(compressed, 5);
   ASSERT_EQ(lines.size(), static_cast<size_t>(kThreads * kLines));
   for (const auto& [line, count] : lines) {
      ASSERT_TRUE(count == 1 && line.ends_with(" ends\r")) << count << " x " << line;
   }
}
