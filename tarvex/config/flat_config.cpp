/*
 * Turns lines of text into a tree of settings, and a tree back into lines. ReadTree passes each
 * line through the comment check and the parser of the concrete format and stores the resulting
 * pair. One format keeps values raw between quotes and can be written; the other resolves
 * backslash escapes and refuses to write.
 */
#include "tarvex/config/flat_config.h"

#include <charconv>
#include <vector>

#include "tarvex/config/text_form.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/core/utf.h"

namespace Tarvex::Service {

void FlatConfigBase::ReadTree(Reader* reader, Node& tree) {
   // Some editors put it before the text; it is no part of the first key.
   constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";
   Ref<BufferedReader> lines;
   CreateBufferedReader(reader, 0, lines);
   std::string line, key, value;
   for (bool isFirst = true; lines->ReadLine(line); isFirst = false) {
      if (isFirst && line.starts_with(kUtf8Mark)) {
         line.erase(0, kUtf8Mark.size());
      }
      // A parser may have changed key before it returns false, so the pair counts only on true.
      if (!IsComment(line) && ParseLine(line, key, value)) {
         tree.Set(key, value);
      }
   }
}

bool FlatConfigImpl::ParseLine(const std::string& line, std::string& key, std::string& value) {
   const size_t equals = line.find('=');
   if (equals == std::string::npos || equals == 0) {
      return false;
   }
   const size_t first = line.find('"', equals);
   // Searched from the end, since quotes inside a value are not escaped: a = "x"y" gives x"y. A
   // lone quote is found by both searches and refused.
   const size_t last = line.rfind('"');
   if (first == std::string::npos || first == last) {
      return false;
   }
   key = TrimBlanks(std::string_view(line).substr(0, equals));
   value = line.substr(first + 1, last - first - 1);
   return true;
}

void FlatConfigImpl::WriteNode(Writer* writer, const std::string& prefix, const Node& node) {
   // The nodes on the way to the current one, each with the length of its key.
   struct Level {
      Node::Range children;
      size_t keyLength;
   };
   // A stack in place of recursion, so a deep tree does not use up the call stack. With separator
   // "/" and no prefix, b[1] below a is written as /a/b[1] = "v".
   std::vector<Level> levels;
   std::string key = prefix;
   const Node* current = &node;
   const NodeName* name = node.Name();
   while (true) {
      if (name && !name->name.empty()) {
         key += _separator + name->name;
      }
      if (name && name->index) {
         key += "[" + *name->index + "]";
      }
      if (current->Value()) {
         const std::string line = StringUtil::StrCat(key, " = \"", *current->Value(), "\"\n");
         writer->Write(line.data(), static_cast<int32_t>(line.size()));
      }
      levels.push_back({current->AllChildren(), key.size()});
      while (levels.back().children.first == levels.back().children.second) {
         levels.pop_back();
         if (levels.empty()) {
            return;
         }
      }
      // Cuts the key back to the parent's, say from /a/b[1] to /a, before the next sibling adds
      // its name.
      key.resize(levels.back().keyLength);
      const auto& next = *levels.back().children.first++;
      name = &next.first;
      current = &next.second;
   }
}

bool FlatConfigImpl::ReadsBack(const Node& tree) {
   // Another separator is not read back, so the check runs on a temporary instance with the
   // default "/", which goes straight to the base class.
   return _separator == "/" ? FlatConfigBase::ReadsBack(tree)
                            : MakeRef<FlatConfigImpl>(nullptr)->ReadsBack(tree);
}

namespace {

// Appends a value with its escapes resolved. False for an escape that does not exist.
bool Unescape(std::string_view text, std::string& out) {
   // Matched by position with kMeanings, so a new escape must be added at the same place in both.
   static constexpr std::string_view kNames = "tfnr !#:=\\";
   static constexpr std::string_view kMeanings = "\t\f\n\r !#:=\\";
   std::u16string units;  // of escapes in a row: two may make one character
   for (size_t i = 0; i < text.size(); ++i) {
      const bool isEscape = text[i] == '\\';
      if (isEscape && text.substr(i + 1, 1) == "u") {
         uint16_t unit = 0;
         const std::string_view digits = text.substr(i + 2, 4);
         const char* end = digits.data() + digits.size();
         if (digits.size() < 4 || std::from_chars(digits.data(), end, unit, 16).ptr != end) {
            return false;
         }
         units += static_cast<char16_t>(unit);
         // Together with the loop's own step this passes the six characters of the escape.
         i += 5;
         continue;
      }
      out += System::UTF16ToUTF8(units);
      units.clear();
      if (isEscape) {
         const size_t which = ++i < text.size() ? kNames.find(text[i]) : std::string_view::npos;
         if (which == std::string_view::npos) {
            return false;
         }
         out += kMeanings[which];
      } else {
         out += text[i];
      }
   }
   out += System::UTF16ToUTF8(units);
   return true;
}

}  // namespace

bool PropertiesConfigImpl::ParseLine(const std::string& line, std::string& key,
                                     std::string& value) {
   // The first sign splits the line: a=b=c gives the key a and the value b=c.
   const size_t equals = line.find('=');
   if (equals == std::string::npos || equals == 0) {
      return false;
   }
   key = TrimBlanks(std::string_view(line).substr(0, equals));
   std::string text;
   // Escapes are resolved in values only; a key that contains one makes the line no setting.
   if (key.find('\\') != std::string::npos ||
       !Unescape(std::string_view(line).substr(equals + 1), text)) {
      return false;
   }
   value = TrimBlanks(text);
   return true;
}

void PropertiesConfigImpl::WriteNode(Writer*, const std::string&, const Node&) {
   throw NotSupportedException();
}

}  // namespace Tarvex::Service
