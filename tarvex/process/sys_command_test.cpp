#include "tarvex/process/sys_command.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <csignal>
#include <future>
#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/testing/descriptors.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/stream_outcome.h"
#include "tarvex/testing/wait_until.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class SysCommandTest : public FolderTest {
protected:
   SysCommandTest() {
      JoinPool();
      GetSystemFactorySafe()->CreateSysCommand(_command);
   }

   void SetScript(const std::string& script) {
      _command->SetCommand("/bin/sh");
      _command->SetArgs({"-c", script});
   }

   int32_t Run(const std::string& script) {
      SetScript(script);
      EXPECT_TRUE(_command->Invoke(false)) << _command->GetLastErrorText();
      return WaitForCode();
   }

   int32_t WaitForCode() {
      EXPECT_TRUE(_command->WaitForExit(-1)) << _command->GetLastErrorText();
      int32_t code = -1;
      EXPECT_TRUE(_command->GetExitCode(code));
      return code;
   }

   // Starts it with a time-out, and gives the text of what the callback gets.
   std::future<std::string> AsyncInvoke(int64_t timeout, bool started = true) {
      const auto ended = std::make_shared<std::promise<std::string>>();
      EXPECT_EQ(started, _command->AsyncInvoke(false, timeout, [ended](SysCommand*, Exception* e) {
         ended->set_value(e ? e->what() : "");  // throws when it is called twice
      }));
      return ended->get_future();
   }

   int ReadPid(const std::string& name) {
      EXPECT_TRUE(WaitUntil([&] { return Content(name).ends_with('\n'); }));
      return std::stoi(Content(name));
   }

   Ref<SysCommand> _command;
};

bool IsGone(int pid) {
   std::ifstream status("/proc/" + std::to_string(pid) + "/stat");
   std::string id, name, state;
   return !(status >> id >> name >> state) || state == "Z";
}

// Children of this process that are still in the system's list, running or not.
int CountChildren() {
   std::ifstream list("/proc/self/task/" + std::to_string(getpid()) + "/children");
   return static_cast<int>(std::distance(std::istream_iterator<int>(list), {}));
}

}  // namespace

TEST_F(SysCommandTest, MovesBytesOfEveryKindThroughTheStreams) {
   _command->SetCommand("/bin/cat");
   ASSERT_TRUE(_command->Invoke(false));
   std::string sent(3'000'000, 'x');
   sent[5] = '\0';
   sent[70'000] = '\n';
   std::thread writer([&] {
      EXPECT_TRUE(_command->Write(sent));
      EXPECT_TRUE(_command->Write(""));
      _command->CloseStream(0);
   });
   EXPECT_EQ(_command->ReadLine(1), sent.substr(0, 5) + sent.substr(6, 69'995));
   std::string rest = _command->Read(1, 1'000'000, true);
   EXPECT_EQ(rest.size(), 1'000'000);
   while (!_command->IsEof(1)) {
      rest += _command->Read(1, 100'000, false);
   }
   writer.join();
   EXPECT_EQ(rest, sent.substr(70'001));
   EXPECT_EQ(WaitForCode(), 0);
   EXPECT_FALSE(_command->Write("late"));

   SetScript("exec <&-; echo deaf; sleep 1000");
   ASSERT_TRUE(_command->Invoke(false));
   EXPECT_EQ(_command->ReadLine(1), "deaf\n");
   EXPECT_FALSE(_command->Write("x"));
   EXPECT_NE(_command->GetLastErrorText().find("code: 109, detail: "), std::string::npos);
   EXPECT_TRUE(_command->Kill());
}

// Whoever reads, and by whatever call.
TEST_F(SysCommandTest, LeavesWhatFollowsALineToTheNextReader) {
   SetScript("printf 'one\\ntwo\\nthree\\nlast'");
   ASSERT_TRUE(_command->Invoke(false));
   EXPECT_EQ(_command->ReadLine(1), "one\n");
   EXPECT_EQ(_command->ReadLine(1), "two\n");
   EXPECT_EQ(_command->Read(1, 2, true), "th");
   Ref<Stream> output;
   char buffer[100];
   _command->GetOutputStream(1, output);
   EXPECT_TRUE(HasInput(output.Get()));
   EXPECT_EQ(Read(output.Get(), nullptr, 0).get().error, "");
   EXPECT_EQ(Read(output.Get(), buffer, 4).get().bytes, 4);
   EXPECT_EQ(std::string(buffer, 4), "ree\n");
   EXPECT_FALSE(_command->IsEof(1));
   EXPECT_EQ(_command->ReadLine(1), "last");
   EXPECT_TRUE(_command->IsEof(1));
   EXPECT_EQ(WaitForCode(), 0);
}

TEST_F(SysCommandTest, KeepsOutputAndErrorsApartOrMergesThem) {
   EXPECT_EQ(Run("echo out; echo err >&2; exit 7"), 7);
   EXPECT_EQ(_command->Read(1, 100, true), "out\n");
   EXPECT_EQ(_command->Read(2, 100, true), "err\n");
   EXPECT_THROW(_command->Read(3, 100, true), InvalidArgumentException);
   EXPECT_EQ(_command->Read(0, 100, true), "");
   EXPECT_EQ(_command->GetLastErrorText(), "invalid argument stream");

   ASSERT_TRUE(_command->Invoke(true));
   EXPECT_EQ(_command->Read(3, 100, true), "out\nerr\n");
   EXPECT_TRUE(_command->IsEof(2));
   EXPECT_EQ(WaitForCode(), 7);
}

TEST_F(SysCommandTest, GivesTheChildItsSettingsAndNothingElse) {
   // Neither arguments nor the path pass through a shell.
   Put("a $(program) \"x\"", "#!/bin/sh\necho \"$1\" \"$NAME\"; pwd; ls /proc/self/fd | wc -l\n");
   std::filesystem::permissions(Path("a $(program) \"x\""), std::filesystem::perms::owner_all);
   SysCommandSpec spec{Path("a $(program) \"x\""), {"*; \"a\\ $HOME"}, {"NAME=a=b"}, _folder};
   GetSystemFactorySafe()->CreateSysCommand(spec, _command);
   std::signal(SIGUSR1, SIG_IGN);
   ASSERT_TRUE(_command->Invoke(false)) << _command->GetLastErrorText();
   // `ls` has the three streams and the folder that it lists.
   EXPECT_EQ(_command->Read(1, 1000, true), "*; \"a\\ $HOME a=b\n" + _folder + "\n4\n");
   EXPECT_EQ(WaitForCode(), 0);
   EXPECT_EQ(Run("kill -USR1 $$"), 128 + SIGUSR1);
   std::signal(SIGUSR1, SIG_DFL);

   // It runs as this process does, whoever the calling thread is at the moment.
   {
      const Platform::Identity user{getuid() == 0 ? kNobody : getuid(), kNobody, {}};
      const Platform::ImpersonationScope asUser(&user);
      ASSERT_TRUE(asUser.IsActive());
      EXPECT_EQ(Run("id -u"), 0);
   }
   EXPECT_EQ(_command->Read(1, 100, true), std::to_string(getuid()) + "\n");

   Put("plain");
   for (const char* name : {"plain", "missing", "missing.EXE"}) {
      _command->SetCommand(Path(name));
      EXPECT_FALSE(_command->Invoke(false));
      EXPECT_EQ(_command->GetLastErrorText(), Path(name) + " : Command is not executable");
   }
   // The reason is still there when somebody goes on all the same.
   Ref<SysCommand> unstarted;
   GetSystemFactorySafe()->CreateSysCommand({"/bin/nope", {}, {}, ""}, unstarted);
   EXPECT_FALSE(unstarted->Invoke(false));
   const std::string reason = "/bin/nope : Command is not executable";
   Ref<Stream> output;
   try {
      unstarted->GetOutputStream(1, output);
      ADD_FAILURE();
   } catch (const InvalidStateException& failure) {
      EXPECT_EQ(failure.what(), reason);
   }
   EXPECT_EQ(unstarted->Read(1, 1, false), "");
   EXPECT_EQ(unstarted->GetLastErrorText(), reason);

   _command->SetCommand(Path("missing.cmd"));
   EXPECT_FALSE(_command->Invoke(false));
   EXPECT_EQ(_command->GetLastErrorText(), Path("missing.cmd") + " : Command is not found");
   EXPECT_EQ(Run("exit 3"), 3);

   // What the system refuses makes the command unusable.
   _command->SetWorkingDir(Path("missing"));
   EXPECT_FALSE(_command->Invoke(false));
   EXPECT_TRUE(_command->GetLastErrorText().starts_with("Error: CreateProcessW, code: 2, detail"));
   _command->SetWorkingDir(".");
   EXPECT_FALSE(_command->Invoke(false));

   // Nothing is cut off without a word.
   GetSystemFactorySafe()->CreateSysCommand({"/bin/echo", {std::string("a\0b", 3)}, {}, ""},
                                            _command);
   EXPECT_FALSE(_command->Invoke(false));
}

TEST_F(SysCommandTest, EndsAllThatTheProgramHasStarted) {
   // One in the program's own group, one in another.
   const std::string script = "sleep 1000 & echo $! >" + Path("own") +
                              "; bash -mc 'sleep 1000 & echo $! >" + Path("other") + "'; ";
   // And one in a session of its own.
   SetScript(script + "setsid -w sh -c 'echo $$ >" + Path("far") + "; exec sleep 1000'");
   ASSERT_TRUE(_command->Invoke(false));
   const int pids[] = {ReadPid("own"), ReadPid("other"), ReadPid("far")};
   EXPECT_FALSE(_command->WaitForExit(999));
   EXPECT_EQ(_command->GetLastErrorText(), "Timeout occured after 0 seconds");
   EXPECT_FALSE(_command->HasExited());
   EXPECT_TRUE(_command->Kill());
   EXPECT_EQ(WaitForCode(), 1);
   EXPECT_TRUE(WaitUntil([&] { return std::all_of(std::begin(pids), std::end(pids), IsGone); }));

   // The same when the program ends by itself.
   std::filesystem::remove(Path("own"));
   std::filesystem::remove(Path("other"));
   EXPECT_EQ(Run(script + "exit 4"), 4);
   EXPECT_TRUE(WaitUntil([&] { return IsGone(ReadPid("own")) && IsGone(ReadPid("other")); }));
   EXPECT_FALSE(_command->Kill());
}

TEST_F(SysCommandTest, CallsBackExactlyOnce) {
   int32_t code = 0;
   EXPECT_FALSE(_command->GetExitCode(code));
   EXPECT_EQ(_command->GetLastErrorText(), "Call Invoke() first");
   SetScript("exit 5");
   EXPECT_EQ(AsyncInvoke(60'000'000).get(), "");
   EXPECT_TRUE(_command->GetExitCode(code));
   EXPECT_EQ(code, 5);

   _command->SetCommand("/missing");
   EXPECT_EQ(AsyncInvoke(-1, false).get(), "/missing : Command is not executable");

   SetScript("exit 6");
   EXPECT_TRUE(_command->AsyncInvoke(false, -1, {}));
   EXPECT_EQ(WaitForCode(), 6);

   SetScript("read line");
   EXPECT_EQ(AsyncInvoke(1000).get(), "Operation timed out");
   EXPECT_EQ(AsyncInvoke(-1, false).get(), "Operation is already in progress");
   EXPECT_TRUE(_command->Kill());
   EXPECT_EQ(WaitForCode(), 1);

   // The end of one run is not taken for that of the next.
   for (int i = 0; i < 50; ++i) {
      SetScript("exit 6");
      auto ended = AsyncInvoke(i % 2 ? -1 : 60'000'000);
      EXPECT_EQ(WaitForCode(), 6);
      SetScript("read line; exit 8");
      ASSERT_TRUE(_command->Invoke(false));
      EXPECT_EQ(ended.get(), "");
      EXPECT_FALSE(_command->HasExited());
      EXPECT_TRUE(_command->Write("\n"));
      EXPECT_EQ(WaitForCode(), 8);
   }
}

TEST_F(SysCommandTest, LeavesNothingBehind) {
   SetScript("exit 0");
   AsyncInvoke(-1).wait();  // starts what the pool starts once
   _command.Reset();
   const size_t descriptors = CountDescriptors();
   EXPECT_TRUE(WaitUntil([] { return CountChildren() == 0; }));
   for (int i = 0; i < 100; ++i) {
      GetSystemFactorySafe()->CreateSysCommand(_command);
      SetScript(i % 4 == 0 ? "sleep 0.01" : "exit 0");
      switch (i % 4) {
         case 0:  // dropped while it runs
            EXPECT_TRUE(_command->Invoke(false));
            break;
         case 1:
            EXPECT_TRUE(_command->Invoke(true));
            EXPECT_EQ(WaitForCode(), 0);
            break;
         case 2:
            AsyncInvoke(60'000'000).wait();
            break;
         default:
            AsyncInvoke(0).wait();
      }
   }
   _command.Reset();
   EXPECT_TRUE(WaitUntil([] { return CountChildren() == 0; })) << CountChildren();
   EXPECT_TRUE(WaitUntil([&] { return CountDescriptors() <= descriptors; })) << CountDescriptors();
}

TEST_F(SysCommandTest, ShowsItsStateAsText) {
   const std::string text = _command->ToString();
   EXPECT_TRUE(text.ends_with("_procState(SC_IDLE), _lastError(n/a) }")) << text;
   EXPECT_TRUE(text.starts_with("OBJ: Tarvex::System::SysCommandBase")) << text;
}
