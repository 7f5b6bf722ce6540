/*
 * Loads a dictionary from a file or standard input: the input is read into one buffer, cut into
 * lines, and each line is parsed and entered in turn. Values met before the encoding is known are
 * stored as raw bytes and marked, and the default encoding is tried only after the last line. The
 * dictionary's _path and _line carry the current position for messages, so they are set before
 * parsing and reset afterwards. Even a failed load leaves entries behind, which are made valid
 * text before the return.
 */
#include <algorithm>

#include "tarvex/lib/dict/dictionary_internal.h"
#include "tarvex/lib/dict/dictionary_line.h"
#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/memory/secret.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/unicode/escape.h"
#include "tarvex/platform/file.h"

using namespace Tarvex;

namespace {

constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
// The hundredth duplicate is still tolerated; the one after it ends the load.
constexpr int32_t kMostDuplicates = 100;

// After kDuplicate reading goes on, though the load will report failure in the end; kFatal stops
// it at that line.
enum class LineResult { kAccepted, kDuplicate, kFatal };

bool IsEncodingDeclaration(std::string_view name) {
   constexpr std::string_view kNames[] = {"config.encoding", "preferences.encoding",
                                          "unitlist.encoding", "snapshot.encoding", ".encoding"};
   return std::any_of(std::begin(kNames), std::end(kNames), [name](std::string_view other) {
      return Ascii_EqualIgnoringCase(name, other);
   });
}

LineResult DictionaryParseReadLine(Dictionary& dictionary, std::string_view line,
                                   MsgList** messages) {
   const DictionaryLine parsed = ParseDictionaryLine(line);
   if (parsed._kind == DictionaryLine::kComment) {
      return LineResult::kAccepted;
   }
   if (parsed._kind == DictionaryLine::kSyntaxError) {
      // The value may be a secret.
      const size_t sign = line.find('=');
      // Only the part up to the equals sign is logged: "password = open sesame" appears as
      // "password =". A line without the sign is shown whole.
      const auto shown = sign == line.npos ? line : line.substr(0, sign + 1);
      Log("%s: syntax error with line, \"%s\".\n", "DictionaryParseReadLine",
          EscapedText(shown).get());
      Report(dictionary, messages,
             "@&!*@*@(msg.dictionary.read.syntaxError)File \"%s\" line %d: Syntax error.\n",
             "@&!*@*@(msg.dictionary.read.syntaxErrorNoLine)File \"%s\": Syntax error.\n",
             "@&!*@*@(msg.dictionary.read.syntaxErrorNoFile)Syntax error.\n");
      return LineResult::kFatal;
   }
   const std::string name(parsed._name);
   DictionaryText value(Escape_Undo('|', parsed._value.data(), parsed._value.size()));
   // This has to come before the test for a leading dot, or ".encoding" would be passed over as an
   // unknown metavariable. A declaration is not stored as an entry. One that is refused counts as
   // a duplicate, so the following lines are still read.
   if (IsEncodingDeclaration(name)) {
      return SetDictionaryEncoding(dictionary, value.get(), messages) ? LineResult::kAccepted
                                                                      : LineResult::kDuplicate;
   }
   if (name.starts_with('.')) {
      Log("%s: \"%s\" line %d: unrecognized metavariable \"%s\"\n", "DictionaryParseReadLine",
          dictionary._path.c_str(), dictionary._line, name.c_str());
      return LineResult::kAccepted;
   }
   // The first value stays and the later one is dropped with the return, since value still owns
   // it.
   if (dictionary.Find(name) != nullptr) {
      Report(
            dictionary, messages,
            "@&!*@*@(msg.dictionary.alreadyDefined)File \"%s\" line %d: Variable \"%s\" is already "
            "defined.\n",
            "@&!*@*@(msg.dictionary.alreadyDefinedNoLine)File \"%s\": Variable \"%s\" is already "
            "defined.\n",
            "@&!*@*@(msg.dictionary.alreadyDefinedNoFile)Variable \"%s\" is already defined.\n",
            name.c_str());
      return LineResult::kDuplicate;
   }
   if (!Unicode_IsBufferValid(name.data(), name.size(), kEncodingAscii)) {
      MsgList_Append(messages,
                     "@&!*@*@(msg.dictionary.nameNotASCII)File \"%s\" line %d: Variable \"%s\" is "
                     "not valid ASCII.\n",
                     dictionary._path.c_str(), dictionary._line, EscapedText(name).get());
      return LineResult::kFatal;
   }
   // Without a known encoding the bytes cannot be decoded yet. The dictionary takes them over as
   // they are, and _encoded marks them for decoding later.
   if (dictionary._encoding == kEncodingUnknown) {
      dictionary.Add(name, value.release())._encoded = true;
      return LineResult::kAccepted;
   }
   // The decoded text is a new one that goes to the dictionary, while value frees the undecoded
   // bytes on every way out.
   char* text = DecodeDictionaryText(value.get(), dictionary._encoding);
   if (text == nullptr) {
      ReportBadText(dictionary, value.get(), name.c_str(), dictionary._encoding, messages);
      return LineResult::kFatal;
   }
   dictionary.Add(name, text);
   return LineResult::kAccepted;
}

// Reads to the end. A file gets all its room at once, so that the text outgrows none that it would
// leave unwiped.
bool ReadAll(int descriptor, std::string& text) {
   Platform::FileStatus status{};
   Platform::GetFileStatus(descriptor, status);
   // The extra byte lets the first read fall short of the room, which is how the loop sees the
   // end: 5000 bytes read into 5001 finish without growing. The minimum serves input whose size is
   // reported as zero, such as a pipe.
   text.resize(std::max<size_t>(status.size + 1, 4096));
   for (size_t length = 0;;) {
      size_t done = 0;
      const bool read =
            Platform::ReadFile(descriptor, text.data() + length, text.size() - length, done);
      length += done;
      // What arrived before a read error is kept, so the caller can still parse it.
      if (!read || length < text.size()) {
         text.resize(length);
         return read;
      }
      text.resize(2 * length);
   }
}

// A line ends at a line feed, a carriage return or both together.
std::string_view TakeLine(std::string_view& text) {
   const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
   text.remove_prefix(line.size());
   // Two characters go for a pair, none at the end of the text, otherwise one. Thus "a\r\n\r\nb"
   // gives "a", an empty line and "b", and the empty line still counts in the line numbers.
   text.remove_prefix(text.starts_with("\r\n") ? 2 : text.empty() ? 0 : 1);
   return line;
}

bool DictionaryReadLines(Dictionary& dictionary, std::string_view text, MsgList** messages) {
   int32_t duplicates = 0;
   while (!text.empty()) {
      dictionary._line++;
      const LineResult result = DictionaryParseReadLine(dictionary, TakeLine(text), messages);
      if (result == LineResult::kFatal) {
         return false;
      }
      duplicates += result == LineResult::kDuplicate ? 1 : 0;
      if (duplicates > kMostDuplicates) {
         Log("%s: \"%s\" line %d: too many duplicate entries in dictionary, quitting.\n",
             "DictionaryReadLines", dictionary._path.c_str(), dictionary._line);
         return false;
      }
   }
   // A single duplicate makes the result false although all the other lines have been entered.
   return duplicates == 0;
}

// A file that does not declare its encoding is in the default one, or in UTF-8 when it has the
// mark.
bool ApplyDefaultEncoding(Dictionary& dictionary, int32_t encoding, bool hasMark,
                          MsgList** messages) {
   encoding = Unicode_ResolveEncoding(encoding);
   // The try at UTF-8 passes no message list, so a mark on a file that turns out not to be UTF-8
   // goes unreported and the default gets its chance.
   if (hasMark && encoding != kEncodingUtf8 &&
       SetDictionaryEncoding(dictionary, kEncodingUtf8, nullptr)) {
      return true;
   }
   if (SetDictionaryEncoding(dictionary, encoding, messages)) {
      return true;
   }
   MsgList_Append(messages,
                  "@&!*@*@(msg.dictionary.badDefaultEncoding)An error occurred while decoding file "
                  "\"%s\" using the default character encoding.\n",
                  dictionary._path.c_str());
   return false;
}

// A load that failed may leave texts as the file has them. They are still handed out, so they must
// be UTF-8, escaped at worst.
void MakeTextsValid(Dictionary& dictionary, int32_t encoding) {
   for (DictionaryEntry& entry : dictionary._entries) {
      if (entry._encoded) {
         char* text = DecodeDictionaryText(entry._text.get(), encoding);
         // The new text is made in full before reset frees the old one, from which it is read. A
         // byte E9 that does not decode becomes the four characters \xE9.
         entry._text.reset(text != nullptr ? text : EscapedText(entry._text.get()).release());
         entry._encoded = false;
      }
   }
}

}  // namespace

bool DictionaryLoad(Dictionary* dictionary, const char* path, bool clear, int32_t defaultEncoding,
                    MsgList** messages) {
   const bool isInput = strcmp(path, "-") == 0;
   Platform::FileDescriptor file;
   std::string text;
   // Declared after the text, so it is destroyed first, while the buffer it wipes still exists.
   const SecretWiper wiper(text);
   if (!isInput) {
      Platform::FileStatus status;
      file = Platform::OpenFile(path, Platform::kOpenRead, Platform::OpenAction::kOpen);
      // Fetched right after the open, because the status call below may replace the last error.
      const char* const error = Err_LastErrorString();
      // On POSIX systems a directory can be opened for reading, so this is asked before looking at
      // the descriptor.
      if (Platform::GetFileStatus(path, status) && status.type == Platform::FileType::kDirectory) {
         Log("%s: \"%s\" is a directory.\n", "DictionaryLoad", path);
         MsgList_Append(messages,
                        "@&!*@*@(msg.dictionary.load.isDirectory)\"%s\" is a directory.\n", path);
         return false;
      }
      if (!file) {
         Log("%s: Cannot open file \"%s\": %s.\n", "DictionaryLoad", path, error);
         MsgList_Append(messages,
                        "@&!*@*@(msg.dictionary.load.openFailed)Cannot open file \"%s\": %s.\n",
                        path, error);
         return false;
      }
   }
   // Clearing waits until the file is open: a path that cannot be opened leaves the earlier
   // entries as they were.
   if (clear) {
      dictionary->Clear();
   }
   dictionary->_path = isInput ? "<stdin>" : path;
   dictionary->_line = 0;
   bool loaded = ReadAll(isInput ? 0 : file.Get(), text);
   const char* const readError = loaded ? nullptr : Err_LastErrorString();
   std::string_view rest = text;
   // On standard input a mark is not looked for, so it would stay part of the first line.
   const bool hasMark = !isInput && rest.starts_with(kUtf8Mark);
   rest.remove_prefix(hasMark ? kUtf8Mark.size() : 0);
   // The lines are parsed even after a failed read. If one of them is faulty too, that is what
   // gets reported, and the read error is not added.
   if (!DictionaryReadLines(*dictionary, rest, messages)) {
      loaded = false;
   } else if (readError != nullptr) {
      MsgList_Append(messages, "@&!*@*@(msg.dictionary.read.readError)File \"%s\" line %d: %s.\n",
                     dictionary->_path.c_str(), dictionary->_line, readError);
   }
   // With the line back at zero, messages about the default encoding name the file alone, since by
   // then no single line is at fault.
   dictionary->_line = 0;
   // Skipped when the file declared its encoding, and also after a failure such as a duplicate;
   // the raw values are then left to MakeTextsValid.
   if (loaded && dictionary->_encoding == kEncodingUnknown) {
      loaded = ApplyDefaultEncoding(*dictionary, defaultEncoding, hasMark, messages);
   }
   MakeTextsValid(*dictionary, Unicode_ResolveEncoding(defaultEncoding));
   dictionary->_path.clear();
   return loaded;
}

bool Dictionary_Load(Dictionary* dictionary, const char* path, MsgList** messages) {
   return DictionaryLoad(dictionary, path, true, kEncodingDefault, messages);
}
