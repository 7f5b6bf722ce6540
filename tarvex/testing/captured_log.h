/*
 * Helps tests to show or collect what is logged: one writer passes text on to standard output,
 * another gathers it in memory. CapturedLog adds the gathering writer to the default logger's
 * output, removes it when destroyed, and reduces the text to level, logger and message on request.
 */
#pragma once

#include <cstdio>
#include <mutex>
#include <sstream>
#include <string>
#include <vector>

#include "tarvex/logging/log_output.h"

// Writes text to standard output at once, as a console does.
class OutputWriter : public Tarvex::ObjectImpl, public virtual Tarvex::Writer {
public:
   void Write(const char* data, int32_t length) override {
      fwrite(data, 1, length, stdout);
      // Without this, text still in the buffer would be lost if the process ended abnormally.
      fflush(stdout);
   }
   void Close() override {}
};

// What the default logger and its children write while this exists.
class CapturedLog {
public:
   CapturedLog() {
      using namespace Tarvex::Service;
      Output()->AddLogWriter("captured", CreateLogWriter(_text.Get(), Logger::kTrivia).Get());
      GetDefaultLoggerSafe()->SetLevel(Logger::kTrivia);
   }
   ~CapturedLog() {
      Tarvex::Ref<Tarvex::Service::LogWriter> removed;
      Output()->RemoveLogWriter("captured", removed);
   }

   // Each as "level logger: message".
   std::vector<std::string> Lines() const {
      std::vector<std::string> lines;
      std::istringstream text(_text->GetText());
      for (std::string line; std::getline(text, line);) {
         // "T info [sub=Net op] up" plus one closing character becomes "info Net: up". The level
         // is the second word, the logger ends at a space or bracket, and the count drops the
         // line's last character.
         const size_t level = line.find(' ') + 1;
         const size_t logger = line.find("sub=") + 4;
         const size_t end = line.find("] ", logger);
         lines.push_back(line.substr(level, line.find(' ', level) - level) + " " +
                         line.substr(logger, line.find_first_of(" ]", logger) - logger) + ": " +
                         line.substr(end + 2, line.size() - end - 3));
      }
      return lines;
   }

private:
   // Threads may log while Lines() reads, hence the lock and the copy that GetText returns.
   struct TextWriter : public Tarvex::ObjectImpl, public virtual Tarvex::Writer {
      void Write(const char* data, int32_t length) override {
         const std::lock_guard lock(_mutex);
         _text.append(data, length);
      }
      void Close() override {}
      std::string GetText() {
         const std::lock_guard lock(_mutex);
         return _text;
      }

   private:
      std::mutex _mutex;
      std::string _text;
   };

   static Tarvex::Service::LogOutput* Output() {
      return Tarvex::Service::GetDefaultLoggerSafe()->GetLogOutput();
   }

   Tarvex::Ref<TextWriter> _text{new TextWriter};
};
