/*
 * Drives loggers through LogTo and checks what arrives at their writers: exact lines, order across
 * threads and nesting, locks, failures and panics. A Log pairs a root logger with a TextWriter
 * that collects text in memory, and the writer's _onWrite hook lets a test log, throw or change
 * the output in the middle of a write. Prefix settings, context items and the default logger's
 * writers outlive a test, so the tests that change them put them back. Scenarios that end the
 * process run as death tests in a child process.
 */
#include "tarvex/core/logger.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <atomic>
#include <csignal>
#include <functional>
#include <set>
#include <sstream>
#include <thread>

#include "tarvex/core/exception.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/logging/log_output.h"
#include "tarvex/logging/log_settings.h"
#include "tarvex/logging/log_thread_state.h"
#include "tarvex/system/thread_record.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

// Keeps what is written; runs a function before each write.
class TextWriter : public ObjectImpl, public virtual Writer {
public:
   std::string ToString() const override { return _text; }
   void Write(const char* data, int32_t length) override {
      // Runs before the text is kept, so a record that were written at once from within the hook
      // would stand ahead of the outer one.
      if (_onWrite) {
         _onWrite(std::string(data, length));
      }
      _text.append(data, length);
   }
   void Close() override { _closed = true; }

   std::string _text;
   std::function<void(const std::string&)> _onWrite;
   bool _closed = false;
};

struct Log {
   explicit Log(const char* name = "Default") : logger(CreateLogger(writer.Get(), "text", name)) {}

   // The log, with the digits of each line's time replaced and the thread's number named.
   std::string Text() const {
      std::string text;
      std::istringstream lines(writer->_text);
      for (std::string line; std::getline(lines, line);) {
         const size_t end = line.starts_with("20") ? line.find(' ') : 0;
         for (size_t i = 0; i < end; ++i) {
            line[i] = isdigit(line[i]) ? '0' : line[i];
         }
         text += line + "\n";
      }
      const std::string id = ThreadNumber();
      for (size_t i; (i = text.find(id)) != std::string::npos;) {
         text.replace(i, id.size(), "THREAD");
      }
      return text;
   }
   // Only the messages: what follows each "] ".
   std::vector<std::string> Messages() const {
      std::vector<std::string> messages;
      std::istringstream lines(writer->_text);
      for (std::string line; std::getline(lines, line);) {
         // The search starts at "sub=" because the thread's number is also followed by "] ": for
         // "-[01234] [Originator@32473 sub=Default] m" it yields "m", once the carriage return
         // that getline leaves is taken off.
         messages.push_back(line.substr(line.find("] ", line.find("sub=")) + 2));
         messages.back().pop_back();
      }
      return messages;
   }

   static std::string ThreadNumber() {
      char number[24];
      snprintf(number, sizeof number, "%05d", gettid());
      return number;
   }

   // Declared ahead of logger, whose initializer uses it: members are initialized in the order of
   // their declaration.
   Ref<TextWriter> writer{new TextWriter};
   Ref<Logger> logger;
};

using Texts = std::vector<std::string>;

// The zone of the process decides what stands behind the time.
struct UtcZone {
   // Built during static initialization, before the tests run, so that times end in Z whatever the
   // machine's zone. tzset makes the C library read the changed variable.
   UtcZone() {
      setenv("TZ", "UTC0", 1);
      tzset();
   }
} const utcZone;

}  // namespace

TEST(Logger, WritesExactLines) {
   // The context item's byte 0x1B has to appear as \x1b. In the last message the newline starts a
   // continuation line with "--> ", and the bell and 0x7F are escaped, while the tab, the lone
   // carriage return and the bytes C3 A9 pass unchanged. The message "100%" has no arguments and
   // must not be read as a format.
   const struct {
      bool oldPrefix;
      std::string message;
      std::string line;
   } cases[] = {
         {false, "Starting",
          "0000-00-00T00:00:00.000Z info -[THREAD] [Originator@32473 sub=Default opId=a\\x1bb] "
          "Starting\r\n"},
         {true, "Starting",
          "0000-00-00T00:00:00.000Z [THREAD info 'Default' opId=a\\x1bb] Starting\r\n"},
         {true, "100%", "0000-00-00T00:00:00.000Z [THREAD info 'Default' opId=a\\x1bb] 100%\r\n"},
         {true, "a\nb\a\tc\r\x7f\xC3\xA9",
          "0000-00-00T00:00:00.000Z [THREAD info 'Default' opId=a\\x1bb] a\r\n"
          "--> b\\x07\tc\r\\x7f\xC3\xA9\r\n"},
   };
   // Two literals, since b is a hexadecimal digit and \x1bb would be read as one escape.
   SetLogContext("opId",
                 "a\x1b"
                 "b");
   for (const auto& c : cases) {
      SetUseOldLogPrefix(c.oldPrefix);
      const Log log;
      LogTo(log.logger.Get(), Logger::kInfo, c.message.c_str());
      EXPECT_EQ(log.Text(), c.line);
   }
   SetUseOldLogPrefix(false);
   SetLogContext("opId", "");
}

TEST(Logger, AForkedProcessLogsUnderItsOwnThread) {
   const Log log;
   LogTo(log.logger.Get(), Logger::kInfo, "before");
   const pid_t child = fork();
   if (child == 0) {
      LogTo(log.logger.Get(), Logger::kInfo, "after");
      // The parent's line carries another thread number, so [THREAD] can only come from the
      // child's own record. _exit reports it without running the parent's exit handlers in the
      // copy.
      _exit(log.Text().find("[THREAD]") == std::string::npos);
   }
   int status = -1;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
}

TEST(Logger, OutsideTextCannotForgeALine) {
   const std::string forged = "x\r\n2024-01-01T00:00:00.000Z error forged";
   const Log log;
   SetLogContext("opId", forged);
   LogTo(log.logger.Get(), Logger::kInfo, "User '%1'", forged);
   SetLogContext("opId", "");
   // The one record starts at the beginning of the text, so "\n20" would mean that the message or
   // the context item had opened a line that looks like a record.
   EXPECT_EQ(log.writer->_text.find("\n20"), std::string::npos) << log.writer->_text;
}

TEST(Logger, ComponentNameHasLimits) {
   EXPECT_STREQ(GetLogComponentName(), "-");
   EXPECT_THROW(SetLogComponentName(""), InvalidArgumentException);
   EXPECT_THROW(SetLogComponentName(std::string(49, 'x')), InvalidArgumentException);
   const std::string longest(48, 'x');
   SetLogComponentName(longest);
   const Log log;
   LogTo(log.logger.Get(), Logger::kError, "m");
   EXPECT_NE(log.Text().find("Z error " + longest + "[THREAD] ["), std::string::npos);
   SetLogComponentName("-");
}

TEST(Logger, ContextTellsChangesAndPreviousValues) {
   // The callback stays registered after the test, so what it writes to has to be static; the
   // static flag adds it just once when the test is repeated in one process.
   static Texts changes;
   static const bool added = [] {
      AddLogContextUpdateCallback([](const std::string& key, const std::string& value) {
         changes.push_back(key + "=" + value);
      });
      return true;
   }();
   ASSERT_TRUE(added);
   changes.clear();
   EXPECT_EQ(SetLogContext("k", ""), "");
   EXPECT_EQ(SetLogContext("k", "1"), "");
   EXPECT_EQ(SetLogContext("k", "1"), "1");
   EXPECT_EQ(GetLogContext("k"), "1");
   std::thread([] { EXPECT_EQ(GetLogContext("k"), ""); }).join();
   EXPECT_EQ(SetLogContext("k", ""), "1");
   std::map<std::string, std::string> items{{"old", "item"}};
   GetLogContextItems(items);
   EXPECT_TRUE(items.empty());
   // Four calls make two changes: clearing an absent item and setting the same value again are not
   // reported.
   EXPECT_EQ(changes, Texts({"k=1", "k="}));
}

TEST(Logger, LongRecordsOfManyThreadsStayWhole) {
   constexpr int kThreads = 8;
   constexpr int kRecords = 400;
   const Log log;
   std::vector<std::thread> threads;
   for (int t = 0; t < kThreads; ++t) {
      threads.emplace_back([&, t] {
         // Records 0, 50, 100 and so on are 40,000 letters long; the others run from 14 to 4,001,
         // as i * 13 wraps at 4,000: record 307 gives 4,001 and record 308 gives 14.
         for (int i = 0; i < kRecords; ++i) {
            // From short to far longer than any buffer on the way.
            const size_t length = i % 50 == 0 ? 40'000 : 10 + i * 13 % 4000;
            LogTo(log.logger.Get(), Logger::kInfo, "%1 %2", i,
                  std::string(length, static_cast<char>('a' + t)));
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   int next[kThreads] = {};
   for (const std::string& message : log.Messages()) {
      const size_t blank = message.find(' ');
      const int thread = message.back() - 'a';
      ASSERT_TRUE(thread >= 0 && thread < kThreads) << message;
      // The letter names the thread and stoi stops at the blank, so this checks that each thread's
      // records arrive without gaps and in their own order. The next check fails if a foreign
      // letter got in between.
      ASSERT_EQ(std::stoi(message), next[thread]++);
      ASSERT_EQ(message.find_first_not_of(message.back(), blank + 1), std::string::npos);
   }
   for (const int count : next) {
      EXPECT_EQ(count, kRecords);
   }
}

TEST(Logger, ARecordIsWrittenWhenItsCallReturns) {
   std::atomic<int> written{0};
   const Log log;
   log.writer->_onWrite = [&](const std::string& text) {
      // One write may carry the records of several threads, so lines are counted, not calls.
      written += static_cast<int>(std::count(text.begin(), text.end(), '\n'));
   };
   std::atomic<int> returned{0};
   std::vector<std::thread> threads;
   for (int t = 0; t < 8; ++t) {
      threads.emplace_back([&] {
         for (int i = 0; i < 2000; ++i) {
            LogTo(log.logger.Get(), Logger::kInfo, "m");
            const int before = ++returned;
            // The calls counted in before have returned, and their lines must have been written by
            // then. Since written only grows, reading it a little later does no harm.
            ASSERT_GE(written.load(), before);
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
}

TEST(Logger, ASmallRingKeepsTheNewestLineOfManyThreads) {
   Ref<RingBufferWriter> ring;
   CreateRingStringWriter(400, ring);
   const Ref<Logger> logger = CreateLogger(ring.Get(), "ring", "Default");
   LogOutput* const output = logger->GetLogOutput();
   // Keeps the threads waiting, so that their records pile up and may go out in one write. Eight
   // lines take at least 8 * 82 = 656 bytes and cannot all fit into 400.
   output->Lock();
   std::vector<std::thread> threads;
   for (int t = 0; t < 8; ++t) {
      threads.emplace_back(
            [&] { LogTo(logger.Get(), Logger::kInfo, std::string(80, 'x').c_str()); });
   }
   std::this_thread::sleep_for(std::chrono::milliseconds(50));  // all wait for their turn
   output->Unlock();
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_TRUE(ring->ToString().ends_with(std::string(80, 'x') + "\r\n")) << ring->ToString();
}

TEST(Logger, RecordsLoggedByAWriterFollowTheOuterOne) {
   const Log log;
   int nested = 0;
   log.writer->_onWrite = [&](const std::string&) {
      // The five are logged while the outer record is being written and are parked in this order.
      // They all get number 2, since the same record 1 caused them; when they are written
      // themselves, nested is 5 and nothing more is logged.
      while (nested < 5) {
         LogTo(log.logger.Get(), Logger::kInfo, "nested %1", ++nested);
      }
   };
   LogTo(log.logger.Get(), Logger::kInfo, "outer");
   EXPECT_EQ(log.Messages(),
             Texts({"outer", "(Log recursion level 2) nested 1", "(Log recursion level 2) nested 2",
                    "(Log recursion level 2) nested 3", "(Log recursion level 2) nested 4",
                    "(Log recursion level 2) nested 5"}));
}

TEST(Logger, AWriterThatAlwaysLogsComesToAnEnd) {
   const Log log;
   log.writer->_onWrite = [&](const std::string&) {
      LogTo(log.logger.Get(), Logger::kInfo, "again");
   };
   LogTo(log.logger.Get(), Logger::kInfo, "outer");
   const Texts messages = log.Messages();
   ASSERT_GE(messages.size(), 5u);
   // Each write causes one record a number higher: outer is 1, so the entry at index 4 has number
   // 5. The chain stops when a number passes the limit of 8.
   EXPECT_EQ(messages[4], "(Log recursion level 5) again");
}

TEST(Logger, FormattedArgumentsMayLog) {
   class Talker : public ObjectImpl {
   public:
      Talker(Logger* logger, int depth) : _logger(logger), _depth(depth) {}
      // Logs while its own record is still open. Depth 4 opens five records inside one another;
      // the innermost ends first, but it is parked until the outermost has been written.
      std::string ToString() const override {
         if (_depth > 0) {
            LogTo(_logger, Logger::kInfo, "%1", MakeRef<Talker>(_logger, _depth - 1));
         }
         return "depth " + std::to_string(_depth);
      }

   private:
      Logger* _logger;
      int _depth;
   };
   const Log log;
   LogTo(log.logger.Get(), Logger::kInfo, "%1", MakeRef<Talker>(log.logger.Get(), 4));
   const Texts messages = log.Messages();
   ASSERT_EQ(messages.size(), 5u);
   EXPECT_EQ(messages[0], "depth 4");
   EXPECT_EQ(std::set<std::string>(messages.begin(), messages.end()).size(), 5u);
}

TEST(Logger, TwoThreadsThatRollTwoLogsDoNotWaitForEachOther) {
   // As a file writer does when it changes files, each log reports to the other while it is
   // written.
   Log logs[2];
   for (int i = 0; i < 2; ++i) {
      logs[i].writer->_onWrite = [&, i](const std::string& text) {
         // The "rolled" record is nested and carries the recursion mark, so it does not set off
         // another one in the first log.
         if (text.find("recursion") == std::string::npos) {
            LogTo(logs[1 - i].logger.Get(), Logger::kInfo, "rolled");
         }
      };
   }
   constexpr int kRecords = 5000;
   std::thread threads[2];
   for (int i = 0; i < 2; ++i) {
      // Without parking, a thread could hold log 0 and wait for log 1 while the other does the
      // reverse, and the joins below would not return.
      threads[i] = std::thread([&, i] {
         for (int n = 0; n < kRecords; ++n) {
            LogTo(logs[i].logger.Get(), Logger::kInfo, "m");
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   for (const Log& log : logs) {
      const Texts messages = log.Messages();
      EXPECT_EQ(std::count(messages.begin(), messages.end(), "m"), kRecords);
   }
}

TEST(Logger, WritersTakeTheirLevelsInTheOrderOfTheirNames) {
   Texts order;
   const auto makeWriter = [&](const char* name) {
      const Ref<TextWriter> writer(new TextWriter);
      writer->_onWrite = [&order, name](const std::string& text) {
         order.push_back(name + text.substr(text.find("] ")));
      };
      return writer;
   };
   const Ref<TextWriter> all = makeWriter("all");
   const Ref<TextWriter> important = makeWriter("Important");
   // The map sorts by bytes and puts upper case first, so "Important" comes before "all" although
   // it is listed second.
   const Ref<Logger> logger =
         CreateLogger({{"all", CreateLogWriter(all.Get(), Logger::kTrivia)},
                       {"Important", CreateLogWriter(important.Get(), Logger::kWarning)}},
                      "Root");
   LogTo(logger.Get(), Logger::kWarning, "w");
   LogTo(logger.Get(), Logger::kInfo, "i");
   LogTo(logger.Get(), Logger::kTrivia, "t");  // a root starts at verbose
   EXPECT_EQ(order, Texts({"Important] [Originator@32473 sub=Root] w\r\n",
                           "all] [Originator@32473 sub=Root] w\r\n",
                           "all] [Originator@32473 sub=Root] i\r\n"}));
}

TEST(Logger, WritersComeAndGo) {
   const Log log;
   LogOutput* const output = log.logger->GetLogOutput();
   const Ref<TextWriter> other(new TextWriter);
   const Ref<LogWriter> otherLog = CreateLogWriter(other.Get(), Logger::kTrivia);
   EXPECT_THROW(output->AddLogWriter("text", otherLog.Get()), AlreadyExistsException);
   output->AddLogWriter("other", otherLog.Get());
   Ref<LogWriter> removed = otherLog;
   EXPECT_FALSE(output->RemoveLogWriter("absent", removed));
   EXPECT_EQ(removed, otherLog);
   ASSERT_TRUE(output->RemoveLogWriter("text", removed));
   EXPECT_EQ(removed->GetWriter(), log.writer);
   EXPECT_FALSE(log.writer->_closed);
   LogTo(log.logger.Get(), Logger::kInfo, "m");
   EXPECT_EQ(log.writer->_text, "");
   EXPECT_NE(other->_text, "");

   // A writer may take itself off while it is written to.
   other->_onWrite = [&](const std::string&) { output->RemoveLogWriter("other", removed); };
   LogTo(log.logger.Get(), Logger::kInfo, "m");
   // Back under a new name, so that the two Close calls have a writer to reach: the child's must
   // leave it open, the root's must close it.
   output->AddLogWriter("again", otherLog.Get());
   log.logger->CreateLogger("Child")->Close();
   EXPECT_FALSE(other->_closed);
   log.logger->Close();
   EXPECT_TRUE(other->_closed);
}

TEST(Logger, ALockKeepsOtherThreadsOut) {
   const Log log;
   LogOutput* const output = log.logger->GetLogOutput();
   output->Lock();
   output->Lock();
   std::thread other([&] { LogTo(log.logger.Get(), Logger::kInfo, "other"); });
   // Time for the other thread to reach the lock. If it is late the test still passes, so the
   // pause cannot cause a false failure.
   std::this_thread::sleep_for(std::chrono::milliseconds(20));
   output->WriteLocked(Logger::kInfo, "copied\n", 7);
   LogTo(log.logger.Get(), Logger::kInfo, "own");
   output->Unlock();
   std::this_thread::sleep_for(std::chrono::milliseconds(20));
   EXPECT_EQ(log.writer->_text.find("other"), std::string::npos);
   output->Unlock();
   other.join();
   EXPECT_TRUE(log.writer->_text.starts_with("copied\n"));
   EXPECT_LT(log.writer->_text.find("own"), log.writer->_text.find("other"));
}

namespace {

// Logs to a writer that fails, beside one that writes to standard error.
void LogToFailingWriter(LogFailureAction action) {
   const Ref<TextWriter> failing(new TextWriter);
   const Ref<TextWriter> sound(new TextWriter);
   sound->_onWrite = [](const std::string& text) { std::cerr << text; };
   const auto failingLog = CreateLogWriter(failing.Get(), Logger::kTrivia);
   failingLog->SetFailureAction(action);
   const Ref<Logger> logger = CreateLogger(
         {{"failing", failingLog}, {"sound", CreateLogWriter(sound.Get(), Logger::kTrivia)}}, "L");
   failing->_onWrite = [&](const std::string&) {
      // Parked, since the message is still being written. With kContinue it fails in turn and logs
      // once more, until the recursion limit ends that; with kAbort the failing writer has to send
      // it to "sound" before the process ends.
      LogTo(logger.Get(), Logger::kError, "the disk is gone");
      throw IOException();
   };
   LogTo(logger.Get(), Logger::kInfo, "message");
   std::cerr << "went on";
}

}  // namespace

TEST(LoggerDeathTest, AFailingWriterContinuesBreaksOrAborts) {
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   testing::internal::CaptureStderr();
   LogToFailingWriter(LogFailureAction::kContinue);
   EXPECT_TRUE(testing::internal::GetCapturedStderr().ends_with("went on"));
   EXPECT_EXIT(LogToFailingWriter(LogFailureAction::kBreak), testing::KilledBySignal(SIGTRAP), "");
   // Whoever has no other log learns it, too; the reason that the writer logged still reaches one.
   EXPECT_EXIT(LogToFailingWriter(LogFailureAction::kAbort), testing::ExitedWithCode(255),
               "the process ends.*the disk is gone");
}

TEST(LoggerDeathTest, APanicIsLoggedFromWithinAWriter) {
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   EXPECT_EXIT(
         {
            const Log log;
            log.writer->_onWrite = [&](const std::string& text) {
               // Keeps the hook out of the nested writes, whose text lacks "outer". The panic
               // record first brings out "parked", so both stand in the log when it is printed,
               // while "outer" itself has not yet been added.
               if (text.find("outer") != std::string::npos) {
                  LogTo(log.logger.Get(), Logger::kInfo, "parked");
                  MXUser_SetInPanic();
                  LogTo(log.logger.Get(), Logger::kPanic, "the end");
                  std::cerr << log.writer->_text;
                  _exit(3);
               }
            };
            LogTo(log.logger.Get(), Logger::kInfo, "outer");
         },
         testing::ExitedWithCode(3), "parked\r\n.*the end\r\n");
   // Another thread that holds the log for good does not silence the panic.
   EXPECT_EXIT(
         {
            const Log log;
            std::thread([&] { log.logger->GetLogOutput()->Lock(); }).join();
            MXUser_SetInPanic();
            LogTo(log.logger.Get(), Logger::kPanic, "the end");
            std::cerr << log.writer->_text;
            _exit(3);
         },
         testing::ExitedWithCode(3), "the end\r\n");
}

TEST(Logger, NothingIsLostBetweenTheEarlyRingAndTheRealWriters) {
   Logger* const logger = GetDefaultLoggerSafe();
   LogOutput* const output = logger->GetLogOutput();
   for (const int length : {40'000, 100'000}) {
      LogTo(logger, Logger::kInfo, "long %1", std::string(length, 'x'));
   }
   constexpr int kRecords = 200;  // few enough for the ring, if start-up is slow
   std::atomic<int> logged{0};
   std::jthread other([&] {
      for (int i = 0; i < kRecords; ++i) {
         LogTo(logger, Logger::kInfo, "early %1.", i);
         ++logged;
      }
   });
   // By then some records have been logged to the early ring, and others can arrive while the
   // writers change.
   while (logged < 50) {
      std::this_thread::yield();
   }
   // What a start-up does.
   const Ref<TextWriter> real(new TextWriter);
   // Added before the ring is removed: in the other order, a record logged between the two steps
   // would reach neither. The overlap may write a record twice, so the checks below ask only
   // whether it is there.
   output->AddLogWriter("file", CreateLogWriter(real.Get(), Logger::kTrivia).Get());
   Ref<LogWriter> early;
   ASSERT_TRUE(output->RemoveLogWriter("EarlyInit", early));
   const std::string kept = early->ToString();
   output->Lock();
   output->WriteLocked(Logger::kInfo, kept.data(), static_cast<int32_t>(kept.size()));
   output->Unlock();
   other.join();
   for (int i = 0; i < kRecords; ++i) {
      // The full stop keeps "early 1" from matching "early 10".
      EXPECT_NE(real->_text.find("early " + std::to_string(i) + "."), std::string::npos) << i;
   }
   // The oldest line gave way as a whole.
   EXPECT_TRUE(kept.starts_with("20")) << kept.substr(0, 100);
   EXPECT_NE(kept.find("long xxx"), std::string::npos);
   // Leaves the process as it was.
   output->AddLogWriter("EarlyInit", early.Get());
   output->RemoveLogWriter("file", early);
}

TEST(Logger, ADetachedThreadStillLogs) {
   const Log log;
   static Logger* logger;
   logger = log.logger.Get();
   // Runs as the thread ends. Release drops the context, so opId has no previous value although
   // the thread set it. Logging and SetLogContext make a state anew, and it must be gone again by
   // the last check, since nothing would release it later.
   const System::LogStateRelease usual = System::SetLogStateRelease([] {
      LogThreadState::Release();
      LogTo(logger, Logger::kInfo, "detached");
      EXPECT_EQ(SetLogContext("opId", "x"), "");
      EXPECT_EQ(LogThreadState::Find(), nullptr);
   });
   std::thread([] {
      SetLogContext("opId", "x");
      LogTo(logger, Logger::kInfo, "attached");
   }).join();
   System::SetLogStateRelease(usual);
   EXPECT_EQ(log.Messages(), Texts({"attached", "detached"}));
}

TEST(Logger, LevelNamesAreExact) {
   Logger::LogLevel level = Logger::kNone;
   EXPECT_TRUE(GetLogLevelByName("verbose", level));
   EXPECT_EQ(level, Logger::kVerbose);
   EXPECT_FALSE(GetLogLevelByName("Verbose", level));
   const Log log;
   // A refused name must leave the level alone, which for a new root is verbose.
   EXPECT_FALSE(log.logger->SetLevelByName("Info"));
   EXPECT_EQ(log.logger->GetLevelByName(), "verbose");

   LogOutput* const output = GetDefaultLoggerSafe()->GetLogOutput();
   // Complaints about a level go to the default logger, so the writer is added there. An empty
   // name, or a null place, yields the default silently; a bad name with a place is reported.
   const Ref<TextWriter> writer(new TextWriter);
   output->AddLogWriter("test", CreateLogWriter(writer.Get(), Logger::kTrivia).Get());
   EXPECT_EQ(ToLogLevel("", Logger::kInfo, "log/level"), Logger::kInfo);
   EXPECT_EQ(ToLogLevel("Info", Logger::kTrivia, nullptr), Logger::kTrivia);
   EXPECT_EQ(writer->_text, "");
   EXPECT_EQ(ToLogLevel("Info", Logger::kTrivia, "log/level"), Logger::kTrivia);
   EXPECT_NE(writer->_text.find("Invalid log level 'Info' in 'log/level', defaulting to 'trivia'"),
             std::string::npos);
   Ref<LogWriter> removed;
   output->RemoveLogWriter("test", removed);
}
