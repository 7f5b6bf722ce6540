/*
 * Starts the application over and over, each time in a child process, as a process can start it
 * only once, and judges it by exit code, console output and log files. A test usually writes a
 * configuration with ConfigFile, gives Run a body that calls InitApp and ends the process, and
 * then looks at Output or Log. The plugins defined here are found through the entry functions that
 * the test program exports, and they print what is done with them, so the order of calls can be
 * compared as text. Checks made inside a body reach the parent through the exit code or the
 * printed text.
 */
#include "tarvex/app/init_app.h"

#include <sys/resource.h>

#include <atomic>
#include <numeric>
#include <thread>

#include "tarvex/app/plugin.h"
#include "tarvex/channel/channel.h"
#include "tarvex/config/config_factory.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/crash/exit.h"
#include "tarvex/logging/log_output.h"
#include "tarvex/platform/socket.h"
#include "tarvex/session/session_pool.h"
#include "tarvex/stream/keep_alive.h"
#include "tarvex/testing/child_process.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

// Tells what is done with it.
class TellingPlugin : public ObjectImpl, public virtual Plugin {
public:
   explicit TellingPlugin(const char* name) : _name(name) { Tell("made"); }

   std::string GetName() override { return _name; }
   void Init() override { Tell("initialised"); }
   void Start() override { Tell("started"); }
   bool WaitForStop(int64_t) override {
      Tell("waited for");
      // The first call, which is the request to stop, answers false and the second true, so a
      // shutdown has to ask each such plugin twice.
      return ++_waits == 2;
   }

private:
   void Tell(const char* what) {
      printf("%s %s\n", _name, what);
      // Text still in the buffer is lost when a process ends without the C library's normal exit,
      // so each line is flushed at once.
      fflush(stdout);
   }

   // Only the pointer is kept, so the text must outlive the plugin. The names given here are
   // literals.
   const char* const _name;
   int _waits = 0;
};

// The log's name "server" is written by ConfigFile and is the default of Log, so the two must
// change together.
class AppTest : public ChildProcessTest {
protected:
   // A file with the elements, and with a log in the folder.
   std::string ConfigFile(const std::string& elements, const std::string& log = "") {
      const std::string path = _folder + "/config.xml";
      // The temporary stream closes at the end of this statement, so the file is complete when its
      // path is returned. `log` lands inside the log element and `elements` beside it. Another
      // call in the same test replaces the file.
      std::ofstream(path) << "<config><log><directory>" << _folder
                          << "/logs</directory><name>server</name>" << log << "</log>" << elements
                          << "</config>";
      return path;
   }

   static std::vector<int> LineNumbers(const std::string& log) {
      std::vector<int> numbers;
      for (size_t at = 0; (at = log.find("Line ", at)) != log.npos; ++at) {
         // 5 is the length of "Line ", and atoi stops at the first character that is no digit. At
         // the very end of the text it reads the terminating null and gives 0.
         numbers.push_back(atoi(&log[at + 5]));
      }
      return numbers;
   }

   std::string Log(const std::string& name = "server") const {
      return Read("logs/" + name + ".log");
   }
};

}  // namespace

// Default visibility and C linkage keep the plain name of the function in the program's exported
// symbols, where it is looked up by name.
#define PLUGIN_ENTRY(function, name)                                                   \
   extern "C" __attribute__((visibility("default"))) void function(void*, void*,       \
                                                                   Ref<Plugin>* out) { \
      *out = new TellingPlugin(name);                                                  \
   }

// "first" and "second" are found by the name built from the plugin's, such as FirstPluginEntry.
// MakeThird does not follow that rule, so the configuration has to give it as the entry.
PLUGIN_ENTRY(FirstPluginEntry, "first")
PLUGIN_ENTRY(SecondPluginEntry, "second")
PLUGIN_ENTRY(MakeThird, "third")
PLUGIN_ENTRY(TarvexPluginEntry, "common")

// Wants the end itself when it is asked to stop.
class EagerPlugin : public TellingPlugin {
public:
   EagerPlugin() : TellingPlugin("eager") {}
   bool WaitForStop(int64_t) override {
      // A plugin is asked to stop during a shutdown, so this calls Shutdown a second time from
      // within the first.
      GetApp()->Shutdown();
      return true;
   }
};

extern "C" __attribute__((visibility("default"))) void EagerPluginEntry(void*, void*,
                                                                        Ref<Plugin>* out) {
   *out = new EagerPlugin;
}

// Does not come back from the call until the log complains of it.
class SlowPlugin : public TellingPlugin {
public:
   explicit SlowPlugin(const std::string& log) : TellingPlugin("slow"), _log(log) {}
   bool WaitForStop(int64_t) override {
      // Ignores the timeout and holds the calling thread, so the complaint has to come from
      // another one. The file is opened anew for each try to see what was added since.
      return WaitUntil([&] {
         std::ifstream log(_log);
         const std::string text{std::istreambuf_iterator<char>(log), {}};
         return text.find("Still waiting for the plugin slow to stop") != text.npos;
      });
   }

private:
   const std::string _log;
};

extern "C" __attribute__((visibility("default"))) void SlowPluginEntry(void*, void*,
                                                                       Ref<Plugin>* out) {
   // The entry gets null pointers, so the folder comes from the application's own configuration,
   // which must be there before plugins are loaded. "server.log" matches the name that ConfigFile
   // writes.
   Ref<Config::View> settings;
   GetApp()->GetConfig()->GetRootView(settings);
   std::string folder;
   settings->Get("log/directory", folder);
   *out = new SlowPlugin(folder + "/server.log");
}

TEST_F(AppTest, LogsEachLineOnceFromTheVeryFirstOn) {
   // Sets a second log for errors alone, a level of its own for Chatty and "warning" for the rest.
   // The size, the number of files and the compression level are out of range on purpose: each
   // must be reported once while the start goes on.
   const std::string config = ConfigFile(
         "<alternateLog><fileLevel>error</fileLevel></alternateLog>"
         "<level><logName>Chatty</logName><logLevel>verbose</logLevel></level>",
         "<level>warning</level><maxFileSize>0</maxFileSize><maxFileNum>1</maxFileNum>"
         "<compressionLevel>12</compressionLevel>");
   EXPECT_EQ(Run([&] {
                // Logged before there is a log file or a configured level, yet it must turn up
                // once in the file, although info is below "warning".
                LogDefault(Logger::kInfo, "Before the start");
                const Ref<Logger> chatty = CreateLogger("Chatty");
                const Ref<Logger> other = CreateLogger("Other");
                std::atomic<bool> isOver{false};
                std::thread logger([&] {
                   // At least two lines are written even if InitApp is done before this thread
                   // first runs, as the check below wants more than one.
                   for (int i = 0; i < 2 || !isOver; ++i) {
                      LogDefault(Logger::kError, "Line %1", i);
                      usleep(200);
                   }
                });
                InitApp(config);
                isOver = true;
                logger.join();
                LogTo(chatty.Get(), Logger::kVerbose, "Chat");
                LogTo(other.Get(), Logger::kInfo, "Info of others");
                LogTo(other.Get(), Logger::kWarning, "Warning of others");
                LogTo(other.Get(), Logger::kError, "Error of others");
                GetApp()->Shutdown();
             }),
             0);
   const std::string log = Log();
   for (const std::string& text : {log, Output()}) {
      EXPECT_EQ(CountOf(text, "Before the start"), 1);
      // The bracket before and the line end after keep the logger's name, Chatty, from being
      // counted as the message.
      EXPECT_EQ(CountOf(text, "] Chat\r\n"), 1);
      EXPECT_EQ(CountOf(text, "Info of others"), 0);
      EXPECT_EQ(CountOf(text, "Warning of others"), 1);
      EXPECT_EQ(CountOf(text, "Invalid value for maxFileSize: 0."), 1);
      EXPECT_EQ(CountOf(text, "Invalid value for log/maxFileNum: 1."), 1);
      EXPECT_EQ(CountOf(text, "Invalid value for log/compressionLevel: 12."), 1);
   }
   // Also those that were logged while the writers changed.
   const std::vector<int> lines = LineNumbers(log);
   EXPECT_GT(lines.size(), 1u);
   for (size_t i = 0; i < lines.size(); ++i) {
      EXPECT_EQ(lines[i], static_cast<int>(i));
   }
   EXPECT_EQ(LineNumbers(Output()), lines);
   const std::string errors = Log("server-error");
   EXPECT_EQ(CountOf(errors, "Warning of others"), 0);
   EXPECT_EQ(CountOf(errors, "Error of others"), 1);
}

TEST_F(AppTest, SetsTheLevelOfLoggersThatAreMadeMeanwhile) {
   const std::string config = ConfigFile("", "<level>error</level>");
   // The outcome depends on how the threads interleave with the start, so one round would prove
   // little.
   for (int i = 0; i < 5; ++i) {
      ASSERT_EQ(Run([&] {
                   std::atomic<bool> isOver{false};
                   // One vector for each of the six threads, so none needs a lock. They are read
                   // only after the join of their thread.
                   std::vector<Ref<Logger>> loggers[6];
                   std::vector<std::thread> threads;
                   for (auto& own : loggers) {
                      threads.emplace_back([&] {
                         while (!isOver) {
                            // The names count up from "0" in every thread, so several threads ask
                            // for loggers of the same name at about the same time.
                            own.push_back(CreateLogger(std::to_string(own.size())));
                         }
                      });
                   }
                   InitApp(config);
                   isOver = true;
                   for (size_t t = 0; t < threads.size(); ++t) {
                      threads[t].join();
                      for (const Ref<Logger>& logger : loggers[t]) {
                         // Holds for loggers made before, during and after InitApp: none may slip
                         // between the setting of existing loggers and that of new ones. A failure
                         // leaves the body before QuickExit(0).
                         ASSERT_EQ(logger->GetLevel(), Logger::kError);
                      }
                   }
                   System::QuickExit(0);
                }),
                0)
            << "start " << i;
   }
}

TEST_F(AppTest, FailsWithTheReason) {
   // Builds a real library whose entry is static and thus not exported: it loads, but the lookup
   // of the entry fails. The test needs a C compiler named cc.
   const std::string hidden = _folder + "/hidden.so";
   const std::string compile =
         "echo 'static void LibPluginEntry(void) {}' |"
         "cc -shared -x c - -o " +
         hidden;
   ASSERT_EQ(system(compile.c_str()), 0);
   // The plugin twin uses the entry of first, so both call themselves "first" and clash. That
   // configuration stands here twice because each case looks for one text, here the cause and then
   // the plugin it struck.
   const struct {
      std::string elements;
      const char* log;
      const char* reason;
   } cases[] = {
         {"<plugins><a><requires>b</requires></a><b><requires>a</requires></b></plugins>", "",
          "Cyclic plugin dependency detected."},
         {"<plugins><a><requires>x</requires></a></plugins>", "", "Missing required plugin."},
         {"<plugins><nobody><enabled>true</enabled></nobody></plugins>", "",
          "plugin nobody: it has no path, and the program does not export NobodyPluginEntry"},
         {"<plugins><lib><path>/nowhere/lib.so</path></lib></plugins>", "",
          "plugin lib: there is no file /nowhere/lib.so"},
         {"<plugins><lib><path>" + hidden + "</path></lib></plugins>", "",
          "hidden.so exports neither LibPluginEntry nor TarvexPluginEntry"},
         {"<plugins><first><enabled>true</enabled></first><twin><entry>FirstPluginEntry</entry></"
          "twin>"
          "</plugins>",
          "", "Already Exists"},
         {"<plugins><first><enabled>true</enabled></first><twin><entry>FirstPluginEntry</entry></"
          "twin>"
          "</plugins>",
          "", "The plugin twin failed to load"},
         {"<open>", "", "config.xml:1: mismatched tag"},
   };
   for (const auto& item : cases) {
      const std::string config = ConfigFile(item.elements, item.log);
      EXPECT_EQ(Run([&] {
                   try {
                      InitApp(config);
                   } catch (const Exception& error) {
                      printf("%s\n", error.what());
                      // The failed start counts as the one start of the process, so even a call
                      // without a configuration must be refused.
                      EXPECT_THROW(InitApp(), AlreadyInitializedException);
                      // Reached only through the exception. A start that wrongly succeeds does not
                      // get here and so does not end with this 1.
                      System::QuickExit(1);
                   }
                }),
                1);
      EXPECT_NE(Output().find(item.reason), std::string::npos) << item.reason << "\n" << Output();
      // Clears the output so that the next case cannot find its reason in text of this one.
      std::filesystem::remove(_folder + "/output");
   }
}

TEST_F(AppTest, NamesSettingsThatDoNotWork) {
   // Written by hand because ConfigFile sets a log directory, and this test needs one to be
   // absent. Both faulty settings are reported, and the application still ends with 0.
   const std::string config = _folder + "/config.xml";
   std::ofstream(config) << "<config><log><name>server</name></log><level><logName>Chatty</logName>"
                            "<logLevel>loud</logLevel></level></config>";
   EXPECT_EQ(Run([&] {
                InitApp(config);
                GetApp()->Shutdown();
             }),
             0);
   EXPECT_EQ(CountOf(Output(), "log/directory is not set"), 1) << Output();
   EXPECT_EQ(CountOf(Output(), "level/logLevel of 'Chatty' is no log level: 'loud'"), 1);
}

TEST_F(AppTest, SettingsHoldForWhatComesLaterAndLeaveTheRestAsItIs) {
   const std::string config = ConfigFile(
         "<level><logName>Net</logName><logLevel>warning</logLevel><prefix>true</prefix></level>"
         "<tarvex><tcpKeepAlive><clientSocket><isEnabled>true</isEnabled><probeCount>3</probeCount>"
         "</clientSocket></tcpKeepAlive></tarvex>");
   EXPECT_EQ(Run([&] {
                // Made before the start, so its level has to be set afterwards, whereas the logger
                // `late` must get its level when it is made.
                const Ref<Logger> early = CreateLogger("Net");
                InitApp(config);
                const Ref<Logger> late = CreateLogger("Net");
                // The configuration gives only isEnabled and probeCount, so both times must be the
                // platform's. Those are in seconds and the settings in microseconds: 7200 s would
                // be 7,200,000,000, too much for 32 bits, hence the int64_t factor.
                const Platform::KeepAlive usual = Platform::GetUsualKeepAlive();
                const TcpKeepAliveSettings& settings = GetClientKeepAliveSettings();
                const bool isRight =
                      early->GetLevel() == Logger::kWarning &&
                      late->GetLevel() == Logger::kWarning && settings.isEnabled &&
                      settings.idleTime == usual.idleSeconds * int64_t{1'000'000} &&
                      settings.probeTime == usual.probeSeconds * int64_t{1'000'000} &&
                      settings.probeCount == 3;
                System::QuickExit(isRight ? 0 : 1);
             }),
             0);
}

TEST_F(AppTest, SaysWhyThereIsNoLog) {
   const std::string config = ConfigFile("", "<outputToConsole>false</outputToConsole>");
   // A plain file takes the name of the log directory, so the directory cannot be made.
   std::ofstream(_folder + "/logs") << "a file";
   EXPECT_EQ(Run([&] {
                InitApp(config);
                GetApp()->Shutdown();
             }),
             0);
   // The reason must reach the console although the configuration turns console output off, as
   // there is no log file to hold it.
   EXPECT_EQ(CountOf(Output(), "There will be no log server in " + _folder + "/logs"), 1);
}

TEST_F(AppTest, RunsPluginsInTheOrderOfTheirNeeds) {
   // The plugins stand in the reverse of the order they need, and "off" must not appear at all.
   // Log lines are kept off the console so that the output can be compared as a whole.
   const std::string config = ConfigFile(
         "<plugins><third><entry>MakeThird</entry><requires>second first</requires></third>"
         "<off><enabled>false</enabled></off><second><requires>first</requires></second>"
         "<first><static>true</static></first></plugins>",
         "<outputToConsole>false</outputToConsole>");
   EXPECT_EQ(
         Run([&] {
            // Prints "early" if it is called before the application counts as initialised, which
            // would spoil the comparison below.
            SetPellumPostInitAppCallback([] { puts(IsAppInitialized() ? "callback" : "early"); });
            InitApp(config);
            GetApp()->SetExitCode(3);
            GetApp()->Shutdown();
         }),
         3);
   // Each step is done for all plugins before the next step begins: all are made, then
   // initialised, then started. The stop goes through them in the same order and asks one until it
   // answers true before it turns to the next.
   EXPECT_EQ(Output(),
             "callback\nfirst made\nsecond made\nthird made\n"
             "first initialised\nsecond initialised\nthird initialised\n"
             "first started\nsecond started\nthird started\n"
             "first waited for\nfirst waited for\nsecond waited for\nsecond waited for\n"
             "third waited for\nthird waited for\n");
}

TEST_F(AppTest, LoadsPluginsFromLibraries) {
   // It exports the common entry only, and makes no plugin.
   const std::string compile =
         "echo 'int puts(const char*); void TarvexPluginEntry(void) { puts(\"called\"); }' |"
         "cc -shared -fPIC -x c - -o " +
         _folder + "/silent.so";
   ASSERT_EQ(system(compile.c_str()), 0);
   // The path is relative, so the library is found only if pluginBaseDir is put before it. With no
   // SilentPluginEntry in it, the common entry must be taken.
   const std::string config =
         ConfigFile("<tarvex><pluginBaseDir>" + _folder +
                          "</pluginBaseDir></tarvex>"
                          "<plugins><silent><path>silent.so</path></silent></plugins>",
                    "<outputToConsole>false</outputToConsole>");
   EXPECT_EQ(Run([&] {
                InitApp(config);
                GetApp()->Shutdown();
             }),
             0);
   // The entry has run once and stored no plugin, which is no error.
   EXPECT_EQ(Output(), "called\n");
}

TEST_F(AppTest, EndsWithTheCodeOfItsPolicy) {
   // By default exit(7) ends with 0 and a warning. Without quickExitInAtExit the 7 stays and the
   // warning remains; without the alert the warning goes but the code is still 0.
   const struct {
      const char* elements;
      int code;
      int warnings;
   } cases[] = {
         {"", 0, 1},
         {"<tarvex><quickExitInAtExit>false</quickExitInAtExit></tarvex>", 7, 1},
         {"<tarvex><alertOnMissingQuickExit>false</alertOnMissingQuickExit></tarvex>", 0, 0},
   };
   for (const auto& item : cases) {
      const std::string config = ConfigFile(item.elements);
      EXPECT_EQ(Run([&] {
                   InitApp(config);
                   exit(7);
                }),
                item.code);
      // The count is for this run alone: the second case expects 1 although the first has logged
      // the same warning.
      EXPECT_EQ(CountOf(Log(), "This application is not using QuickExit()"), item.warnings);
   }
}

// A sanitizer's own allocator may leave its lock taken in the child, and it reports faults itself,
// among them one of the C library when threads exit at once.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST_F(AppTest, DestroysNothingWhenThreadsExitAtOnce) {
   const std::string config = ConfigFile("", "<outputToConsole>false</outputToConsole>");
   for (int round = 0; round < 20; ++round) {
      EXPECT_EQ(Run([&] {
                   // What was there before the application is destroyed after it.
                   atexit([] { _Exit(98); });
                   // Exit handlers run in reverse order of registration. What InitApp registers
                   // comes before the handler above and must end the process there, or the code
                   // would be 98.
                   InitApp(config);
                   std::atomic<bool> go{false};
                   for (int i = 0; i < 8; ++i) {
                      std::thread([&] {
                         // Spins rather than sleeps, so that the eight threads call exit as close
                         // together as possible.
                         while (!go) {
                         }
                         exit(7);
                      }).detach();
                   }
                   go = true;
                   // Keeps this frame alive, as the detached threads read `go` in it, and leaves
                   // the end of the process to them.
                   pause();
                }),
                0);
   }
}

TEST_F(AppTest, ACrashStaysOneWhenTheExitHandlerExits) {
   const std::string config = ConfigFile("", "<outputToConsole>false</outputToConsole>");
   for (int round = 0; round < 8; ++round) {
      EXPECT_EQ(Run([&] {
                   InitApp(config);
                   // The exit handler itself calls exit. The result must be the 255 of the crash,
                   // neither this 6 nor the 0 that a plain exit is turned into.
                   System::SetExitHandler([] { exit(6); });
                   raise(SIGSEGV);
                }),
                255);
   }
}

TEST_F(AppTest, AForkedChildEndsWithItsOwnCode) {
   const std::string config = ConfigFile("", "<outputToConsole>false</outputToConsole>");
   EXPECT_EQ(Run([&] {
                InitApp(config);
                const pid_t child = fork();
                if (child == 0) {
                   // In the parent an exit without QuickExit would become 0. The child inherits
                   // the handlers by the fork but must keep its 127.
                   exit(127);  // as after an exec that has failed
                }
                int status = 0;
                waitpid(child, &status, 0);
                // Turns the child's status into the code that the test sees: 0 if it was 127,
                // otherwise 1.
                System::QuickExit(WEXITSTATUS(status) == 127 ? 0 : 1);
             }),
             0);
}

#endif

TEST_F(AppTest, EndsInTimeAlthoughWorkGoesOn) {
   const std::string config =
         ConfigFile("<app><shutdownWaitTimeInSecs>1</shutdownWaitTimeInSecs></app>");
   EXPECT_EQ(Run([&] {
                InitApp(config);
                std::atomic<bool> runs{false};
                GetApp()->GetThreadPool()->PostLongTask([&] {
                   // Sets `runs` once and then sleeps without end, so the shutdown can only give
                   // up on this task, here after the one second that is configured.
                   for (runs = true;; sleep(1)) {
                   }
                });
                // Waits until the task has really begun, so that Shutdown meets running work and
                // not merely a queued item.
                while (!runs) {
                }
                GetApp()->Shutdown();
             }),
             0);
   EXPECT_EQ(CountOf(Log(), "Work is still running after 1 s"), 1);
}

TEST_F(AppTest, NamesThePluginThatHoldsUpItsEnd) {
   // An empty element is enough: the plugin is enabled by default and its entry is
   // SlowPluginEntry. It holds up its stop until the log names it, so an orderly end shows that
   // the complaint was written.
   const std::string config = ConfigFile("<plugins><slow/></plugins>");
   EXPECT_EQ(Run([&] {
                InitApp(config);
                // SIGALRM ends the process by default, so a shutdown that hangs becomes a failed
                // test.
                alarm(50);  // it would be waited for without end
                GetApp()->Shutdown();
             }),
             0);
}

TEST_F(AppTest, EndsInOrderAlthoughMainReturns) {
   const std::string config = ConfigFile("<plugins><eager/></plugins>");
   EXPECT_EQ(Run([&] {
                InitApp(config);
                GetApp()->SetExitCode(3);
                std::atomic<bool> runs{false};
                GetApp()->GetThreadPool()->PostLongTask([&] {
                   runs = true;
                   // Long enough for the shutdown to begin while the task runs. That its line is
                   // in the log shows that the task was waited for.
                   usleep(300'000);
                   LogDefault(Logger::kInfo, "Work is done");
                });
                while (!runs) {
                }
                std::thread([] { GetApp()->Shutdown(); }).detach();
                // Until the pool stops.
                GetApp()->RunMainThreadQueue();
                // Main leaves while the other thread may still be shutting down. The code must
                // stay the 3 set above, neither 7 nor 0, and without the warning, since Shutdown
                // was called.
                exit(7);
             }),
             3);
   EXPECT_EQ(CountOf(Log(), "Work is done"), 1);
   EXPECT_EQ(CountOf(Log(), "not using QuickExit()"), 0);
}

TEST_F(AppTest, GoesOnInTheNextFileWhenNoneMayGrowAsLongAsItIsToBe) {
   // The limit set below holds for each regular file the process writes, so console output is off.
   // Without compression the rolled files can be read as text.
   const std::string config = ConfigFile("",
                                         "<outputToConsole>false</outputToConsole>"
                                         "<compressOnRoll>false</compressOnRoll>");
   EXPECT_EQ(Run([&] {
                // A write beyond the limit fails and raises SIGXFSZ, which by default ends the
                // process. The application has to survive that and go on in another file.
                const rlimit limit{100'000, 100'000};  // of 10 MB
                setrlimit(RLIMIT_FSIZE, &limit);
                InitApp(config);
                for (int i = 0; i < 3000; ++i) {
                   LogDefault(Logger::kInfo, "Line %1", i);
                }
                System::QuickExit(0);
             }),
             0);
   std::string log;
   // The lower number is the older file, so joined in this order the files must give 0 to 2999
   // without a gap or a repetition, also where one file ends and the next begins.
   for (int i = 1; i <= 9; ++i) {
      log += Read("logs/server-" + std::to_string(i) + ".log");
   }
   std::vector<int> all(3000);
   std::iota(all.begin(), all.end(), 0);
   EXPECT_EQ(LineNumbers(log), all);
}

// What nobody reads must neither end the process nor keep it from going on.
TEST_F(AppTest, GoesOnWithoutReaderOfItsConsole) {
   enum Console { kClosed, kAbandoned, kStuck };
   const std::string config = ConfigFile("");
   for (const Console console : {kClosed, kAbandoned, kStuck}) {
      EXPECT_EQ(Run([&] {
                   int ends[2];
                   EXPECT_EQ(pipe(ends), 0);
                   // Standard output becomes the pipe. When kAbandoned, nobody can read it, so a
                   // write fails with EPIPE and raises SIGPIPE. When kStuck, the reading end stays
                   // open but unread, so writes block once the pipe is full.
                   dup2(ends[1], 1);
                   if (console != kStuck) {
                      close(ends[0]);
                   }
                   if (console == kClosed) {
                      // Writes to descriptor 1 now fail, and a file opened later may be given this
                      // number.
                      close(1);
                   }
                   InitApp(config);
                   const std::string text(1000, 'x');
                   // 200 lines of over 1000 characters make more than 200,000 bytes, which a pipe
                   // of the usual 64 KiB on Linux cannot take.
                   for (int i = 0; i < 200; ++i) {
                      LogDefault(Logger::kInfo, "Line %1 %2", i, text);
                   }
                   GetApp()->Shutdown();
                }),
                0)
            << console;
      // Whatever becomes of the console, the file must hold each line.
      EXPECT_EQ(LineNumbers(Log()).size(), 200u) << console;
   }
}

TEST_F(AppTest, StopsWhileWorkIsPosted) {
   const std::string config = ConfigFile("", "<outputToConsole>false</outputToConsole>");
   for (int i = 0; i < 200; ++i) {
      ASSERT_EQ(Run([&] {
                   alarm(60);
                   InitApp(config);
                   System::ThreadPool* const pool = GetApp()->GetThreadPool();
                   for (int poster = 0; poster < 3; ++poster) {
                      // The threads take the pool's pointer by value and post without pause or
                      // end, so work still arrives in every phase of the shutdown.
                      std::thread([pool, poster] {
                         for (int count = 0;; ++count) {
                            Ref<System::ScheduledItem> item;
                            pool->PostLongTask([count] {
                               // Only each hundredth item logs, so that the log is in use during
                               // the stop without slowing the flood of items.
                               if (count % 100 == 0) {
                                  LogDefault(Logger::kInfo, "Item %1", count);
                               }
                            });
                            pool->ScheduleIoAfter([](System::ScheduledItem*) {}, poster * 100,
                                                  item);
                         }
                      }).detach();
                   }
                   // Moves the shutdown a little later in each round, from 0 to 3980 microseconds
                   // after the posters were started, to meet different moments of their work.
                   std::this_thread::sleep_for(std::chrono::microseconds(i * 20));
                   GetApp()->Shutdown();
                }),
                0)
            << "start " << i;
   }
}

// Threads of the host's own that never joined the pool.
TEST_F(AppTest, ServesThreadsOfTheHost) {
   // "soon" is no number. The setting must be reported and ignored, and tickets must work all the
   // same.
   const std::string config = ConfigFile(
         "<tarvex><sessionTicketTimeoutSeconds>soon</sessionTicketTimeoutSeconds></tarvex>");
   EXPECT_EQ(Run([&] {
                InitApp(config);
                std::thread([] {
                   App& app = *GetApp();
                   std::atomic<bool> isDelivered{false};
                   Ref<ChannelReader> reader;
                   Ref<ChannelWriter> writer;
                   app.CreateChannelReader(
                         "/events", [&](ChannelReader*, Object*) { isDelivered = true; }, false,
                         reader);
                   app.CreateChannelWriter("/events", writer);
                   writer->Write(reader.Get(), false);

                   Ref<Session> session;
                   const std::string id = CreateSession(3600'000'000, session);
                   session->UpdateLastActive();
                   std::string ticket;
                   Ref<Session> found;
                   // The ticket stands for the session's id: whoever redeems it must get the same
                   // session object, not a copy.
                   EXPECT_TRUE(app.GetSessionPool()->AcquireSessionTicket(id, ticket));
                   EXPECT_TRUE(app.GetSessionPool()->UseSessionTicket(ticket, found));
                   EXPECT_EQ(found, session);
                   Ref<Session> idle;
                   // Its timeout is far shorter than that of the first session. Nothing here
                   // closes it, so it must be closed by the application.
                   CreateSession(50'000, idle);
                   idle->UpdateLastActive();
                   // Both results come from other threads. The wait also keeps `isDelivered`
                   // alive, which the reader's callback holds by reference.
                   EXPECT_TRUE(WaitUntil([&] { return isDelivered && idle->IsClosed(); }));
                }).join();
                // Failed checks in this process are unknown to the parent, so they are passed on
                // as exit code 1.
                System::QuickExit(testing::Test::HasFailure());
             }),
             0)
         << Output();
   EXPECT_EQ(CountOf(Log(),
                     "Ignoring the value 'soon' of the setting tarvex/sessionTicketTimeoutSeconds"),
             1);
}

TEST_F(AppTest, GoesOnCompressingLogsWhenAnotherPoolHasStopped) {
   const std::string config =
         ConfigFile("", "<maxFileSize>20000</maxFileSize><outputToConsole>false</outputToConsole>");
   // Counts the numbered log files that are not compressed yet. The file still being written is
   // one of them.
   const auto countPlain = [this] {
      const std::vector<std::string> names = List("logs");
      return std::count_if(names.begin(), names.end(), [](const std::string& name) {
         return name.starts_with("server-") && name.ends_with(".log");
      });
   };
   EXPECT_EQ(Run([&] {
                InitApp(config);
                // One message has 15,000 characters, so two of them exceed the 20,000 allowed and
                // a further call makes the log go on in a new file.
                const auto roll = [] { LogDefault(Logger::kInfo, "%1", std::string(15'000, 'x')); };
                std::thread([&] {
                   Ref<System::ThreadPool> own;
                   System::GetSystemFactorySafe()->CreateThreadPool(nullptr, own);
                   // The thread joins a pool of its own, which is then stopped. The logging that
                   // follows must not leave its compression to that pool, where it would never be
                   // done.
                   own->EnlistThread();
                   own->Stop();
                   roll();
                   roll();
                }).join();
                roll();
                // Compression goes on in the background, so the end has to wait until at most the
                // current file is left plain.
                System::QuickExit(WaitUntil([&] { return countPlain() <= 1; }) ? 0 : 1);
             }),
             0);
   EXPECT_EQ(countPlain(), 1) << testing::PrintToString(List("logs"));
}

TEST_F(AppTest, HoldsNamedObjects) {
   EXPECT_EQ(Run([] {
                InitApp();
                App& app = *GetApp();
                const Ref<StringWriter> object = CreateStringWriter();
                app.RegisterObject("writer", object.Get());
                // The name alone decides: even the same object is refused a second time.
                EXPECT_THROW(app.RegisterObject("writer", object.Get()), AlreadyExistsException);
                Ref<Object> found;
                EXPECT_TRUE(app.LookupObject("writer", found));
                EXPECT_EQ(found.Get(), object.Get());
                EXPECT_TRUE(app.UnregisterObject("writer"));
                EXPECT_FALSE(app.UnregisterObject("writer"));
                EXPECT_FALSE(app.LookupObject("writer", found));
                // `found` still held the object from the lookup above, so a lookup that fails must
                // also clear it.
                EXPECT_EQ(found.Get(), nullptr);
                // Shutdown ends the process with this code, so failed checks have to be put into
                // it beforehand.
                app.SetExitCode(testing::Test::HasFailure());
                app.Shutdown();
             }),
             0)
         << Output();
}
