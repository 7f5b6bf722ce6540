#include "tarvex/system/file_stream.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class FileStream : public FolderTest {
protected:
   Ref<Reader> OpenReader(const std::string& path) {
      Ref<Reader> reader;
      GetSystemFactorySafe()->CreateFileReader(path, reader);
      return reader;
   }
   Ref<Writer> OpenWriter(const std::string& path, bool append, const std::string& mode = "") {
      Ref<Writer> writer;
      GetSystemFactorySafe()->CreateFileWriter(path, mode, append, writer);
      return writer;
   }
};

int32_t ErrorOf(const std::function<void()>& action) {
   try {
      action();
   } catch (const SystemException& error) {
      return error.ErrorId();
   }
   return 0;
}

}  // namespace

TEST_F(FileStream, WritesAndReadsBack) {
   Put("file", "what was there before");
   OpenWriter(Path("file"), false)->Write("new", 3);
   const Ref<Writer> writer = OpenWriter(Path("file"), true);
   writer->Write("ignored", 0);
   writer->Write("ignored", -1);
   writer->Write("er", 2);
   const Ref<Reader> reader = OpenReader(Path("file"));
   char buffer[8];
   EXPECT_EQ(reader->Read(buffer, 4), 4);
   EXPECT_EQ(reader->Read(buffer + 4, 4), 1);
   EXPECT_EQ(std::string(buffer, 5), "newer");
   EXPECT_EQ(reader->Read(buffer, 4), -1);

   writer->Close();
   writer->Close();
   reader->Close();
   EXPECT_EQ(ErrorOf([&] { writer->Write("x", 1); }), 6);
   EXPECT_EQ(ErrorOf([&] { reader->Read(buffer, 1); }), 6);
}

TEST_F(FileStream, FailuresKeepTheirReasons) {
   try {
      OpenReader(Path("missing"));
      ADD_FAILURE();
   } catch (const FileIONotFoundException& error) {
      EXPECT_EQ(error.what(), Path("missing") + " : Could not find file ");
   }
   try {
      OpenReader(Path("missing/file"));
      ADD_FAILURE();
   } catch (const SystemException& error) {
      EXPECT_EQ(error.what(), Path("missing/file") + " : The path was not found.");
   }
   Put("closed");
   chmod(Path("closed").c_str(), 0);
   const std::string longName(300, 'a');
   EXPECT_EQ(ErrorOf([&] { OpenReader(Path("missing/file")); }), 3);
   EXPECT_EQ(ErrorOf([&] { OpenWriter(Path("missing/file"), true); }), 3);
   EXPECT_EQ(ErrorOf([&] { OpenWriter(Path(longName), false); }), 206);
   EXPECT_EQ(ErrorOf([&] { OpenWriter(_folder, false); }), 5);
   EXPECT_EQ(ErrorOf([&] { OpenWriter("/dev/full", false)->Write("x", 1); }), 112);
   RunWithoutRoot([&] {
      EXPECT_EQ(ErrorOf([&] { OpenReader(Path("closed")); }), 5);
      EXPECT_EQ(ErrorOf([&] { OpenWriter(Path("closed"), true); }), 5);
   });
}

TEST_F(FileStream, NewFilesGetTheirMode) {
   OpenWriter(Path("private"), true, "0600");
   struct stat status;
   ASSERT_EQ(stat(Path("private").c_str(), &status), 0);
   EXPECT_EQ(status.st_mode & 0777, 0600u);
   for (const char* mode : {"rw", "0688", "-600", "600 ", "1777", "77777777777777"}) {
      EXPECT_THROW(OpenWriter(Path("other"), true, mode), InvalidArgumentException) << mode;
   }
   EXPECT_FALSE(std::filesystem::exists(Path("other")));
}

TEST_F(FileStream, RecordsOfSeveralWritersStayWhole) {
   constexpr int kLength = 25'000;
   constexpr int kRecords = 50;
   std::vector<std::thread> threads;
   for (const char letter : {'a', 'b', 'c', 'd'}) {
      threads.emplace_back([&, letter] {
         const Ref<Writer> writer = OpenWriter(Path("log"), true);
         const std::string record(kLength, letter);
         for (int i = 0; i < kRecords; ++i) {
            writer->Write(record.data(), kLength);
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   const std::string log = Content("log");
   ASSERT_EQ(log.size(), size_t{4} * kRecords * kLength);
   for (size_t at = 0; at < log.size(); at += kLength) {
      ASSERT_EQ(log.substr(at, kLength), std::string(kLength, log[at]));
   }
}

TEST_F(FileStream, ConsolesAreTheStandardStreamsAndStayOpen) {
   Put("input", "typed");
   const pid_t child = fork();
   if (child == 0) {
      dup2(open(Path("input").c_str(), O_RDONLY), 0);
      dup2(open(Path("output").c_str(), O_WRONLY | O_CREAT, 0600), 1);
      dup2(open(Path("error").c_str(), O_WRONLY | O_CREAT, 0600), 2);
      for (int i = 0; i < 2; ++i) {
         Ref<Reader> input;
         Ref<Writer> output, error;
         GetSystemFactorySafe()->CreateConsoleReader(input);
         GetSystemFactorySafe()->CreateConsoleWriter(output);
         GetSystemFactorySafe()->CreateErrorWriter(error);
         char buffer[3];
         output->Write(buffer, input->Read(buffer, 3));
         error->Write("!", 1);
         input->Close();
         output->Close();
         error->Close();
      }
      close(1);
      Ref<Writer> none;
      _exit(ErrorOf([&] { GetSystemFactorySafe()->CreateConsoleWriter(none); }));
   }
   int status = -1;
   ASSERT_EQ(waitpid(child, &status, 0), child);
   EXPECT_EQ(WEXITSTATUS(status), 6);
   EXPECT_EQ(Content("output"), "typed");
   EXPECT_EQ(Content("error"), "!!");
}
