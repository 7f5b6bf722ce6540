#include "tarvex/process/command_line.h"

#include <utility>

#include "tarvex/process/sys_command.h"

namespace Tarvex {

namespace {

class Splitter {
public:
   explicit Splitter(std::vector<std::string>& words) : _words(words) {}

   void Add(char byte) {
      if (byte == '^' && _state != State::kInQuotes && !_afterCaret) {
         _afterCaret = true;
         return;
      }
      switch (byte) {
         case ' ':
         case '\t':
            AddBlank(byte);
            break;
         case '\r':
            if (_state != State::kBetween) {
               EndWord();
            }
            break;
         case '"':
            AddQuote();
            break;
         default:
            AddToWord(byte);
      }
      _afterCaret = false;
   }

   void Finish() {
      if (_quoteClosed || !_word.empty() || _state == State::kInQuotes) {
         EndWord();
      }
   }

private:
   enum class State { kBetween, kInWord, kInQuotes };

   void AddToWord(char byte) {
      if (_state == State::kBetween) {
         _state = State::kInWord;
      }
      _word += byte;
   }

   void AddBlank(char byte) {
      if (_state == State::kInQuotes) {
         _word += byte;
      } else if (_state == State::kInWord || _quoteClosed) {
         EndWord();
      }
   }

   // Only the last quote of a word turns out to be no part of it, so each is put back when another
   // follows.
   void AddQuote() {
      if (_state == State::kInQuotes) {
         _quoteClosed = true;
         _closedAt = _word.size();
         _state = State::kBetween;
         return;
      }
      if (std::exchange(_quoteClosed, false)) {
         _word.insert(_closedAt, 1, '"');
         _word += '"';
      }
      _state = State::kInQuotes;
   }

   void EndWord() {
      _words.push_back(std::exchange(_word, {}));
      _quoteClosed = false;
      _state = State::kBetween;
   }

   std::vector<std::string>& _words;
   State _state = State::kBetween;
   std::string _word;
   bool _afterCaret = false;
   bool _quoteClosed = false;  // the word has had quotes, and may go on
   size_t _closedAt = 0;
};

// Backslashes count only before a quote, where they are doubled.
std::string Quote(const std::string& word, bool wrap) {
   std::string text(wrap ? "\"" : "");
   size_t backslashes = 0;
   for (const char byte : word) {
      if (byte == '"') {
         text.append(backslashes + 1, '\\');
      }
      backslashes = byte == '\\' ? backslashes + 1 : 0;
      text += byte;
   }
   if (wrap) {
      text.append(backslashes, '\\');
      text += '"';
   }
   return text;
}

}  // namespace

void StringUtil::ParseShellCommand(const std::string& text, std::vector<std::string>& words) {
   std::vector<std::string> found;
   Splitter splitter(found);
   for (const char byte : text) {
      splitter.Add(byte);
   }
   splitter.Finish();
   words.swap(found);
}

std::string System::FormatCommandLine(const std::string& command,
                                      const std::vector<std::string>& args) {
   std::string line = Quote(command, true);
   for (const std::string& arg : args) {
      line += ' ' + Quote(arg, arg.empty() || arg.find(' ') != arg.npos);
   }
   return line;
}

}  // namespace Tarvex
