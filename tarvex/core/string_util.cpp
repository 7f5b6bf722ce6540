/*
 * Compares, matches, splits and rewrites strings byte by byte, without keeping state between
 * calls. Two glob dialects live here: MatchGlob compares directly and knows only "*" and "?",
 * while RegexFromGlob translates a richer one, with braces, brackets and backslashes, into a
 * regular expression. CanonicalizeHttpPath builds on Tokenize, which drops empty parts, and so
 * folds repeated slashes into one.
 */
#include "tarvex/core/string_util.h"

#include <algorithm>
#include <cstring>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::StringUtil {

namespace {

constexpr bool IsSpace(char c) {
   return c == ' ' || (c >= '\t' && c <= '\r');
}

// Remembers the latest "*" and, on a mismatch, lets it take one byte more.
template <typename Same>
bool MatchGlob(const char* pattern, const char* subject, Same same) {
   const char* afterStar = nullptr;
   const char* resume = nullptr;
   while (*subject) {
      // Asked before the plain comparison, or a "*" in the subject would use up the one in the
      // pattern as an ordinary character.
      if (*pattern == '*') {
         afterStar = ++pattern;
         resume = subject;
      } else if (*pattern && (*pattern == '?' || same(*pattern, *subject))) {
         ++pattern;
         ++subject;
      } else if (afterStar) {
         // With "a*bc" on "abbc" the star first takes nothing, and "c" fails at the second "b";
         // then the star takes the first "b" and the rest fits. Earlier stars need no second try,
         // as the latest one can take whatever they could.
         pattern = afterStar;
         subject = ++resume;
      } else {
         return false;
      }
   }
   while (*pattern == '*') {
      ++pattern;
   }
   return *pattern == '\0';
}

template <typename Fold>
std::string Mapped(const std::string& text, Fold fold) {
   std::string result(text);
   std::transform(result.begin(), result.end(), result.begin(), fold);
   return result;
}

}  // namespace

// Never deleted, so that the reference stays valid for destructors that run at exit.
static const std::string* const empty = new std::string;
const std::string& emptyString = *empty;

int32_t CompareIgnoringCase(std::string_view first, std::string_view second) {
   const size_t common = std::min(first.size(), second.size());
   for (size_t i = 0; i < common; ++i) {
      // Unsigned, so that bytes from 128 up sort behind ASCII also where char is signed.
      const int32_t difference = static_cast<uint8_t>(Ascii_ToLower(first[i])) -
                                 static_cast<uint8_t>(Ascii_ToLower(second[i]));
      if (difference != 0) {
         return difference;
      }
   }
   return first.size() == second.size() ? 0 : first.size() < second.size() ? -1 : 1;
}

bool StartsWith(std::string_view text, std::string_view prefix) {
   return text.starts_with(prefix);
}

bool StartsWith(std::string_view text, int32_t offset, std::string_view part) {
   // An offset at the very end is valid, though only an empty part matches there; past it substr
   // would throw.
   return offset >= 0 && static_cast<size_t>(offset) <= text.size() &&
          text.substr(offset).starts_with(part);
}

bool StartsWithIgnoringCase(std::string_view text, std::string_view prefix) {
   return text.size() >= prefix.size() &&
          Ascii_EqualIgnoringCase(text.substr(0, prefix.size()), prefix);
}

bool EndsWith(std::string_view text, std::string_view suffix) {
   return text.ends_with(suffix);
}

bool EndsWithIgnoringCase(std::string_view text, std::string_view suffix) {
   // Compared first, as the subtraction would wrap around for a longer suffix.
   return text.size() >= suffix.size() &&
          Ascii_EqualIgnoringCase(text.substr(text.size() - suffix.size()), suffix);
}

bool IsPrintableAscii(const std::string& text) {
   return std::all_of(text.begin(), text.end(), [](char c) { return c >= 32 && c <= 126; });
}

bool MatchesGlob(const char* pattern, const char* subject) {
   return MatchGlob(pattern, subject, [](char a, char b) { return a == b; });
}

bool MatchesGlobIgnoringCase(const char* pattern, const char* subject) {
   return MatchGlob(pattern, subject,
                    [](char a, char b) { return Ascii_ToLower(a) == Ascii_ToLower(b); });
}

uint64_t UTF8StringCharLength(const std::string& text) {
   const char* end = text.data() + strnlen(text.data(), text.size());
   // Bytes of the form 10xxxxxx continue a character and are not counted: C3 A9 makes one. Whether
   // the text is valid UTF-8 is not checked.
   return std::count_if(text.data(), end, [](char c) { return (c & 0xC0) != 0x80; });
}

std::string ToLower(const std::string& text) {
   return Mapped(text, Ascii_ToLower);
}

std::string ToUpper(const std::string& text) {
   return Mapped(text, Ascii_ToUpper);
}

std::string Trim(const std::string& text) {
   const auto first = std::find_if_not(text.begin(), text.end(), IsSpace);
   // The search from the back stops at the first position found, so a text of blanks gives an
   // empty range and not a reversed one.
   const auto last = std::find_if_not(text.rbegin(), std::make_reverse_iterator(first), IsSpace);
   return std::string(first, last.base());
}

// Takes off one pair of equal quotes; a lone quote character stays.
std::string Unquote(const std::string& text) {
   const bool quoted = text.size() >= 2 && text.front() == text.back() &&
                       (text.front() == '"' || text.front() == '\'');
   return quoted ? text.substr(1, text.size() - 2) : text;
}

std::string StrCatPieces(std::initializer_list<Detail::StrBuf> pieces) {
   size_t size = 0;
   for (const auto& piece : pieces) {
      size += piece.size();
   }
   std::string result;
   result.reserve(size);
   for (const auto& piece : pieces) {
      result += piece;
   }
   return result;
}

uint64_t Tokenize(const std::string& text, std::vector<std::string>& out,
                  std::string_view delimiters) {
   std::vector<std::string> tokens;  // the text may be one of those in `out`
   size_t end = 0;
   while (true) {
      const size_t begin = text.find_first_not_of(delimiters, end);
      if (begin == std::string::npos) {
         out.swap(tokens);
         return out.size();
      }
      // The last token may have no delimiter behind it; the minimum turns npos into the end of the
      // text, from where the next search finds nothing.
      end = std::min(text.find_first_of(delimiters, begin), text.size());
      tokens.push_back(text.substr(begin, end - begin));
   }
}

std::string HexEncode(const std::vector<uint8_t>& bytes) {
   std::string result;
   result.reserve(bytes.size() * 2);
   for (const uint8_t byte : bytes) {
      result += kLowerHexDigits[byte >> 4];
      result += kLowerHexDigits[byte & 15];
   }
   return result;
}

void ParseBytesFromHexString(const std::string& text, std::vector<uint8_t>& out) {
   out.clear();
   out.reserve(text.size() / 2);
   // The first digit of a pair, or -1 between pairs. White space may also part the two digits: "4
   // 1" gives the byte 0x41.
   int high = -1;
   for (const char c : text) {
      if (IsSpace(c)) {
         continue;
      }
      const int value = Ascii_HexValue(c);
      if (value < 0) {
         throw NumberFormatException("Invalid hex digit");
      }
      if (high < 0) {
         high = value;
      } else {
         out.push_back(static_cast<uint8_t>(high << 4 | value));
         high = -1;
      }
   }
   if (high >= 0) {
      throw NumberFormatException("Odd number of hex digits");
   }
}

std::string EscapeBinaryString(const char* data, int32_t length) {
   std::string result;
   result.reserve(static_cast<size_t>(length) * 4);
   for (int32_t i = 0; i < length; ++i) {
      const char c = data[i];
      // The backslash is escaped too, as "\x5c", so that each one in the result starts an escape.
      const bool plain = (c >= ' ' && c <= '~' && c != '\\') || c == '\r' || c == '\n' || c == '\t';
      if (plain) {
         result += c;
      } else {
         const auto byte = static_cast<uint8_t>(c);
         result += {'\\', 'x', kLowerHexDigits[byte >> 4], kLowerHexDigits[byte & 15]};
      }
   }
   return result;
}

// The anchors make the expression cover the whole text: "*.{h,cpp}" becomes "^.*\.(h|cpp)$".
std::string RegexFromGlob(const std::string& pattern) {
   std::string result = "^";
   int depth = 0;
   bool escaped = false;
   for (const char c : pattern) {
      if (c == '\\' && !escaped) {
         escaped = true;
         continue;
      }
      switch (c) {
         case '$':
         case '%':
         case '(':
         case ')':
         case '+':
         case '.':
         case '@':
         case '^':
         case '|':
         case '\\':
            result += {'\\', c};
            break;
         case '*':
            result += escaped ? "\\*" : ".*";
            break;
         case '?':
            result += escaped ? "\\?" : ".";
            break;
         case '[':
         case ']':
            result += escaped ? std::string{'\\', c} : std::string{c};
            break;
         case '{':
            result += escaped ? "\\{" : "(";
            // Counts the open groups: only inside one does a comma separate alternatives or a
            // brace close.
            depth += escaped ? 0 : 1;
            break;
         case '}':
            if (depth > 0 && !escaped) {
               --depth;
               result += ')';
            } else {
               // A lone brace is no operator here, but some engines insist on the backslash.
               result += "\\}";
            }
            break;
         case ',':
            result += depth > 0 && !escaped ? '|' : ',';
            break;
         case '/':
            break;
         default:
            // A backslash before an ordinary character is dropped, so "\d" means the letter d and
            // no class of digits.
            result += c;
      }
      escaped = false;
   }
   return result + '$';
}

// Resolves "." and ".." in the path alone: "/a/./b//../c?x=/.." becomes "/a/c?x=/..", with the
// query as it was.
std::string CanonicalizeHttpPath(const std::string& target) {
   // Whichever comes first: no later reader of the target may find another path in it.
   const size_t end = std::min(target.find_first_of("?#"), target.size());
   std::vector<std::string> segments;
   Tokenize(target.substr(0, end), segments, "/");
   std::vector<std::string> kept;
   for (auto& segment : segments) {
      if (segment == "..") {
         // At the root ".." has nothing to remove and is ignored.
         if (!kept.empty()) {
            kept.pop_back();
         }
      } else if (segment != ".") {
         kept.push_back(std::move(segment));
      }
   }
   const bool absolute = end > 0 && target[0] == '/';
   const bool folder = end > 0 && target[end - 1] == '/';
   std::string path;
   for (const auto& segment : kept) {
      if (absolute || !path.empty()) {
         path += '/';
      }
      path += segment;
   }
   // With no segment left an absolute path is still "/", as for "/a/..". Otherwise a slash at the
   // end is kept if the target had one: "/a/b/" stays, but "/a/b/.." gives "/a".
   if (kept.empty() ? absolute || folder : folder) {
      path += '/';
   }
   return path + target.substr(end);
}

}  // namespace Tarvex::StringUtil
