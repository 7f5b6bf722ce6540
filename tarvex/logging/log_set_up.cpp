/*
 * Replaces the early in-memory log of the default logger by the logs that the configuration asks
 * for. LogSetUp first reads settings and collects writers and error texts, and then installs the
 * writers in one step under the output's lock, copying the early text into them. Levels are set
 * and errors reported after that, so these messages reach the new logs. LogToErrorOutput makes the
 * same exchange without a configuration, with the error output as the one new log.
 */
#include "tarvex/logging/log_set_up.h"

#include <algorithm>

#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/core/type_name.h"
#include "tarvex/logging/console_log_writer.h"
#include "tarvex/logging/log_manager_impl.h"
#include "tarvex/logging/log_output.h"
#include "tarvex/logging/log_settings.h"
#include "tarvex/logging/log_writer.h"
#include "tarvex/system/file.h"
#include "tarvex/system/file_stream.h"
#include "tarvex/system/process_info.h"

namespace Tarvex::Service {

namespace {

constexpr int32_t kDefaultFileSize = 10'485'760;

// Of the default logger, for what is logged before there are others.
constexpr char kEarlyWriter[] = "EarlyInit";

// What is known of one log before it is opened. An empty directory or name means that there will
// be none; levelKey is the path of the setting that `level` comes from.
struct FileLog {
   std::string directory = {};
   std::string name = {};
   int32_t maxFileSize = kDefaultFileSize;
   int32_t maxFileNum = 10;
   std::string level = {};
   std::string levelKey = {};
   std::string fileMode = {};
};

// Asked for each file log that is opened, so a bad text is warned of once per log. It then counts
// as "continue", like no setting.
LogFailureAction ReadFailureAction(Config::View* root) {
   constexpr char kKey[] = "log/rolloverFailureAction";
   const std::string text = ReadSetting(root, kKey, "continue");
   if (text == "break") {
      return LogFailureAction::kBreak;
   }
   if (text == "abort") {
      return LogFailureAction::kAbort;
   }
   if (text != "continue") {
      WarnOfBadSetting(root, kKey);
   }
   return LogFailureAction::kContinue;
}

class LogSetUp {
public:
   explicit LogSetUp(Config* config) : _config(config), _logger(GetDefaultLoggerSafe()) {
      config->GetRootView(_root);
   }

   // The order matters. The prefix settings give directory and name to the file logs, and
   // compression must be known before a file is opened. SetLevels comes after the writers, so its
   // warning gets into them, and Configure comes last because SetLevelOfAll would overwrite the
   // levels of single loggers.
   void Run() {
      ReadPrefix();
      ReadCompression();
      AddMainLog();
      AddConsole();
      AddAlternateLogs();
      InstallWriters();
      SetLevels();
      SetFastPath();
      if (!_errors.empty()) {
         ReportErrors();
      }
      LogManager::sInstance->Configure(_config);
   }

private:
   void ReportErrors() {
      constexpr char kText[] = "Encountered errors while reading log parameters: %1";
      LogTo(_logger, Logger::kWarning, kText, _errors);
      if (_writers.empty()) {
         // The only log is the one that these errors are about.
         Ref<Writer> output;
         System::GetSystemFactorySafe()->CreateErrorWriter(output);
         Print(output.Get(), kText, _errors + "\n");
      }
   }

   void AddError(const Exception& error) {
      _errors += "\nException: " + GetTypeName(typeid(error)) + error.what();
   }

   // Leaves `value` alone when the setting is absent, so callers put the default in first. The
   // result tells whether it was found.
   template <typename T>
   bool Read(const std::string& key, T& value) {
      const auto found = FindSetting<T>(_root.Get(), key);
      if (found) {
         value = *found;
      }
      return found.has_value();
   }

   void ReadFileMode(const std::string& key, std::string& mode) {
      if (Read(key, mode)) {
         try {
            // Parsed just to check it; the text itself is passed on later. A bad mode is cleared
            // and then counts as not set.
            System::ParseFileMode(mode, 0);
         } catch (const Exception&) {
            WarnOfBadSetting(_root.Get(), key);
            mode.clear();
         }
      }
   }

   void ReadPrefix() {
      bool useOldPrefix = false;
      Read("log/level", _level);
      Read("log/directory", _directory);
      const bool isNamed = Read("log/name", _name);
      Read("log/useOldLogPrefix", useOldPrefix);
      // A configured name also becomes the component name, unless the old prefix is wanted.
      if (isNamed && !useOldPrefix) {
         SetComponentName();
      }
      SetUseOldLogPrefix(useOldPrefix);
   }

   void SetComponentName() {
      try {
         SetLogComponentName(_name);
      } catch (const Exception&) {
         LogTo(_logger, Logger::kError, "The setting log/name is '%1'", _name);
         // Goes on to the caller of SetUpLogging. No writer has been exchanged yet, so the early
         // log is still in place and has the message.
         throw;
      }
   }

   void AddMainLog() {
      bool toFiles = true;
      FileLog log{.directory = _directory, .name = _name, .levelKey = "log/fileLevel"};
      Read("log/outputToFiles", toFiles);
      Read("log/maxFileSize", log.maxFileSize);
      Read("log/maxFileNum", log.maxFileNum);
      Read("log/fileLevel", log.level);
      ReadFileMode("log/fileMode", log.fileMode);
      // The limits are checked even if no files are wanted, so bad values are reported in any
      // case.
      CheckFileSize("maxFileSize", log.maxFileSize);
      CheckFileNum("log/maxFileNum", log.maxFileNum);
      // If both are empty, the message names just the directory.
      if (toFiles && (_directory.empty() || _name.empty())) {
         AppendToString(_errors, "\n%1 is not set: there will be no log files",
                        _directory.empty() ? "log/directory" : "log/name");
      } else if (toFiles) {
         AddFileLog("file", log);
      }
   }

   void AddConsole() {
      // The default when log/outputToConsole is absent; the setting overrides it either way.
      bool toConsole = !System::IsStdoutDiscarded();
      std::string level;
      Read("log/outputToConsole", toConsole);
      Read("log/consoleLevel", level);
      if (!toConsole) {
         return;
      }
      Ref<Writer> console;
      try {
         System::GetSystemFactorySafe()->CreateConsoleWriter(console);
      } catch (const Exception&) {
         return;  // a process without a console
      }
      // The standard one waits for its reader.
      if (dynamic_cast<System::ConsoleWriterWin32*>(console.Get())) {
         console = new ConsoleLogWriter;
      }
      Add("console", console.Get(), ToLogLevel(level, Logger::kTrivia, "log/consoleLevel"));
   }

   void AddAlternateLogs() {
      std::vector<std::string> keys;
      _root->GetChildren("", "alternateLog", keys);
      for (const std::string& key : keys) {
         // A failure is noted and the loop goes on, so one bad node does not cost the others their
         // logs.
         try {
            AddAlternateLog(key);
         } catch (const Exception& error) {
            AddError(error);
         }
      }
   }

   void AddAlternateLog(const std::string& key) {
      FileLog log{.directory = _directory, .level = "trivia", .levelKey = key + "/fileLevel"};
      Read(key + "/directory", log.directory);
      Read(key + "/maxFileSize", log.maxFileSize);
      CheckFileSize("altMaxFileSize", log.maxFileSize);
      Read(key + "/maxFileNum", log.maxFileNum);
      CheckFileNum(key + "/maxFileNum", log.maxFileNum);
      Read(key + "/fileLevel", log.level);
      // The level serves as the name if none is given. With log/name "Server" and level "error",
      // the writer is called "error" and the file log "Server-error". Names must differ between
      // alternate logs, as the output refuses one that is taken.
      std::string name = log.level;
      Read(key + "/name", name);
      ReadFileMode(key + "/fileMode", log.fileMode);
      log.name = _name + "-" + name;
      AddFileLog(name, log);
   }

   void CheckFileSize(const char* setting, int32_t& size) {
      // Zero and negative sizes are replaced: -5 becomes 10485760, and the message shows both.
      if (size < 1) {
         AppendToString(_errors,
                        "\nInvalid value for %1: %2.\nMax log file size set to the default value "
                        "of %3",
                        setting, size, kDefaultFileSize);
         size = kDefaultFileSize;
      }
   }

   void CheckFileNum(const std::string& setting, int32_t& number) {
      constexpr int32_t kFewest = 2;
      // -1 is let through unchanged. Of the other values, 0, 1 and -7 become 2, while 2 and more
      // stay.
      if (number < kFewest && number != -1) {
         AppendToString(_errors, "\nInvalid value for %1: %2.\nNumber of log files set to %3",
                        setting, number, kFewest);
         number = kFewest;
      }
   }

   void ReadCompression() {
      Read("log/compressOnRoll", _compress);
      int32_t level = _compressionLevel;
      Read("log/compressionLevel", level);
      // Brought into -1 to 9: 12 becomes 9 and -3 becomes -1. The value read is kept in `level`,
      // so a difference shows that it was out of range and the message can give both.
      _compressionLevel = std::clamp(level, -1, 9);
      if (level != _compressionLevel) {
         AppendToString(_errors, "\nInvalid value for %1: %2.\nCompression level set to %3",
                        "log/compressionLevel", level, _compressionLevel);
      }
   }

   void AddFileLog(const std::string& writerName, const FileLog& log) {
      // AddMainLog has reported this for the main log. An alternate log without a directory is
      // left out without a message.
      if (log.directory.empty() || log.name.empty()) {
         return;
      }
      Ref<Writer> file;
      try {
         OpenFileLog(log, file);
      } catch (const Exception& error) {
         // Two entries: the cause, and which log will be absent because of it. The set-up goes on
         // with the other logs.
         AddError(error);
         AppendToString(_errors, "\nThere will be no log %1 in %2", log.name, log.directory);
         return;
      }
      Add(writerName, file.Get(), ToLogLevel(log.level, Logger::kTrivia, log.levelKey.c_str()))
            ->SetFailureAction(ReadFailureAction(_root.Get()));
   }

   void OpenFileLog(const FileLog& log, Ref<Writer>& out) {
      System::SystemFactory* const factory = System::GetSystemFactorySafe();
      Ref<System::File> directory;
      factory->GetFile(log.directory, directory);
      // Creation is tried only for a directory that does not exist. If it fails, AddFileLog
      // catches the exception and turns it into an error text.
      if (!directory->Exists() && !directory->MakeDirectory(true)) {
         throw Exception("Failed to create safe logging directory");
      }
      // By its full path: start-up may change the working directory.
      factory->CreateRolloverLogWriter(directory->GetPath(), log.name, log.maxFileSize,
                                       log.maxFileNum, log.fileMode, _compress, _compressionLevel,
                                       out);
   }

   // Just collects. The writer gets no records until InstallWriters hands it to the output. The
   // result lets the caller adjust it before that.
   Ref<PlainLogWriter> Add(const std::string& name, Writer* writer, Logger::LogLevel level) {
      const Ref<PlainLogWriter> added = CreateLogWriter(writer, level);
      _writers.emplace_back(name, added);
      return added;
   }

   // In one step, so that each line stands once in the new logs: as one of those kept until now, or
   // as a new one.
   void InstallWriters() {
      LogOutput* const output = _logger->GetLogOutput();
      // Other threads' records wait until the early text is in the new logs, so it stands before
      // them. The guard unlocks even if something below throws.
      output->Lock();
      const ScopeGuard unlock([output] { output->Unlock(); });
      Ref<LogWriter> early;
      // Taken out before the new ones go in, so that the text copied below is not written back
      // into the log it comes from.
      const bool hasEarly = output->RemoveLogWriter(kEarlyWriter, early);
      for (const auto& [name, writer] : _writers) {
         try {
            // A refused writer becomes an error text; the rest are still added.
            output->AddLogWriter(name, writer.Get());
         } catch (const Exception& error) {
            AddError(error);
         }
      }
      if (hasEarly) {
         LogTo(_logger, Logger::kVerbose, "-- BEGIN -- Dumping early logs");
         const std::string text = early->ToString();
         if (!text.empty()) {
            // The whole early text goes out as one record of level info, whatever levels its lines
            // had. A writer that does not take info does not get it.
            output->WriteLocked(Logger::kInfo, text.data(), static_cast<int32_t>(text.size()));
         }
         LogTo(_logger, Logger::kVerbose, "-- FINISH -- Dumping early logs");
      }
   }

   void SetLevels() {
      if (!_logger->SetLevelByName(_level)) {
         _logger->SetLevel(Logger::kInfo);
         // An empty log/level is no mistake: info is used without a warning.
         if (!_level.empty()) {
            LogTo(_logger, Logger::kWarning, "Unrecognized log/level '%1' using 'info'", _level);
         }
      }
      // Covers the loggers made before the configuration was read; quiet ones keep their level.
      LogManagerImpl::Get().SetLevelOfAll(_logger->GetLevel());
   }

   void SetFastPath() {
      // The default depends on the level that SetLevels has just chosen, so this must run after
      // it. log/useFastPath overrides it. Without the fast path, a writing thread does not take
      // the records of waiting threads along.
      bool use = _logger->GetLevel() < Logger::kVerbose;
      Read("log/useFastPath", use);
      SetUsingLogFastPath(use);
      LogTo(_logger, Logger::kInfo, "Logging uses fast path: %1", use);
   }

   Config* const _config;
   Logger* const _logger;
   Ref<Config::View> _root;
   std::string _level;
   std::string _directory;
   std::string _name;
   // Each entry begins with a line break, so the report lists them below its heading. Empty means
   // that nothing went wrong.
   std::string _errors;
   bool _compress = true;
   int32_t _compressionLevel = -1;
   // In the order of creation: main log, console, alternate logs. On a clash of names the earlier
   // one stays.
   std::vector<std::pair<std::string, Ref<LogWriter>>> _writers;
};

}  // namespace

void SetUpLogging(Config* config) {
   LogSetUp(config).Run();
}

// Does nothing once the early log is gone, so a second call, or one after SetUpLogging, changes
// nothing. The lock is held from the removal to the copy, so no other thread's record gets in
// between.
void LogToErrorOutput() {
   LogOutput* const output = GetDefaultLoggerSafe()->GetLogOutput();
   output->Lock();
   const ScopeGuard unlock([output] { output->Unlock(); });
   Ref<LogWriter> early;
   if (output->RemoveLogWriter(kEarlyWriter, early)) {
      Ref<Writer> errors;
      System::GetSystemFactorySafe()->CreateErrorWriter(errors);
      output->AddLogWriter("errors", CreateLogWriter(errors.Get(), Logger::kTrivia).Get());
      const std::string text = early->ToString();
      // An empty text needs no check, as WriteLocked ignores a length of zero.
      output->WriteLocked(Logger::kInfo, text.data(), static_cast<int32_t>(text.size()));
   }
}

}  // namespace Tarvex::Service
