/*
 * Turns the target of a request into the path a server would find, and lists how other servers may
 * read it. ReadPath walks the target once: it copies runs of plain letters and decides about each
 * special one by the PathReading, while a PathWriter collects names and resolves "." and ".." at
 * each slash. GetOtherReadings builds no paths; it collects what is in doubt in a Doubts object
 * and multiplies the readings by each choice that matters. GetComparedPath and GetComparedTarget
 * use one fixed reading for targets already decoded.
 */
#include "tarvex/http/message/target_path.h"

#include <algorithm>
#include <bit>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

using Escapes = PathReading::Escapes;
using Parameters = PathReading::Parameters;

// Puts a path together name by name, and resolves "." and "..".
class PathWriter {
public:
   // A text to go on from counts as kept, so its last name is not resolved even if it is "..". A
   // later ".." in the target can still remove it.
   PathWriter(std::string begun, bool hasEmptyNames)
         : _path(std::move(begun)),
           _name(_path.rfind('/') + 1),
           _isKept(!_path.empty()),
           _hasEmptyNames(hasEmptyNames) {}

   void Add(std::string_view letters) { _path += letters; }
   // The current name is no "." or "..", whatever it looks like.
   void KeepName() { _isKept = true; }

   void EndName() {
      const bool isEmpty = _name == _path.size();
      // No slash after a resolved "." or "..", since what is left already ends in one or is empty.
      // An empty name gets its slash only at the very start, or when empty names count.
      if (!ResolveDots() && (!isEmpty || _hasEmptyNames || _isFirst)) {
         _path += '/';
      }
      _name = _path.size();
      _isFirst = _isKept = false;
   }

   std::string Finish() {
      ResolveDots();
      return std::move(_path);
   }

private:
   bool ResolveDots() {
      const std::string_view name = std::string_view(_path).substr(_name);
      const bool isParent = name == "..";
      if (_isKept || (!isParent && name != ".")) {
         return false;
      }
      _path.resize(_name);
      // The search starts before the slash that closes the parent: in "/a/b/" with the name at 5,
      // it goes from 3 back to 2 and leaves "/a/". At the root nothing is removed.
      if (isParent && _name > 1) {
         _path.resize(_path.rfind('/', _name - 2) + 1);
      }
      return true;
   }

   std::string _path;
   size_t _name;  // where the current one begins
   bool _isFirst = true;
   bool _isKept;
   const bool _hasEmptyNames;
};

struct Letter {
   char value;
   std::string_view text;  // as it stands in the target
   bool IsEscaped() const { return text.size() > 1; }
};

Letter ReadLetter(std::string_view text, Escapes escapes) {
   // An escape needs two hex digits; in "%4/" and "%zz" the percent sign is read alone.
   if (text[0] == '%' && text.size() > 2 && escapes != Escapes::kLetters) {
      const int high = Ascii_HexValue(text[1]);
      const int low = Ascii_HexValue(text[2]);
      if (high >= 0 && low >= 0) {
         return {static_cast<char>(high << 4 | low), text.substr(0, 3)};
      }
   }
   return {text[0], text.substr(0, 1)};
}

bool IsSlash(const Letter& letter, const PathReading& reading) {
   return (letter.value == '/' || (letter.value == '\\' && reading.isBackslashSlash)) &&
          (!letter.IsEscaped() || reading.escapes == Escapes::kAll);
}

// A host stands behind two slashes at the start.
std::string_view SkipHost(std::string_view target, const PathReading& reading) {
   // Removes letters as long as they are slashes, or are not, up to a raw "?" or "#", and counts
   // them. "//a/b" loses two slashes, then "a", and "/b" is left.
   const auto skip = [&](bool areSlashes) {
      int count = 0;
      for (; !target.empty(); ++count) {
         const Letter letter = ReadLetter(target, reading.escapes);
         if (IsSlash(letter, reading) != areSlashes || letter.text == "?" || letter.text == "#") {
            break;
         }
         target.remove_prefix(letter.text.size());
      }
      return count;
   };
   const std::string_view whole = target;
   if (skip(true) < 2) {
      return whole;
   }
   skip(false);
   return target;
}

// Of a name that has been decoded.
std::string_view WriteLetter(const Letter& letter) {
   // A slash or question mark that gets here came from an escape, as raw ones have parted names or
   // ended the path before. A raw percent sign becomes "%25" too, so that it can't be taken for
   // the start of an escape.
   switch (letter.value) {
      case '%':
         return "%25";
      case '/':
         return "%2F";
      case '?':
         return "%3F";
      case '#':
         return letter.IsEscaped() ? "%23" : "#";
      default:
         // The view points into letter, so it must be used while that lives.
         return {&letter.value, 1};
   }
}

// At the beginning of the text: those that mean the same to everybody.
size_t CountPlainLetters(std::string_view text) {
   return std::find_if(
                text.begin(), text.end(),
                [](char c) { return c == '/' || c == '%' || c == ';' || c == '\\' || c == '#'; }) -
          text.begin();
}

// What servers may read in different ways in a path.
class Doubts {
public:
   // Reads with all escapes decoded and takes each odd character except the dot as the end of a
   // name, so "..;x" and "%2e%2e/" both hide a parent. The last name has no end and is checked
   // after the loop.
   explicit Doubts(std::string_view path) {
      size_t nameLength = 0;
      bool isDots = true;
      while (!path.empty()) {
         const Letter letter = ReadLetter(path, Escapes::kAll);
         path.remove_prefix(letter.text.size());
         if (letter.IsEscaped() || kOdd.find(letter.value) < kFirstPlain) {
            _found |= GetBit(letter.value, letter.IsEscaped());
         }
         if (letter.value != '.' && kOdd.find(letter.value) != kOdd.npos) {
            _hidesParent |= isDots && nameLength == 2;
            nameLength = 0;
            isDots = true;
         } else {
            ++nameLength;
            isDots &= letter.value == '.';
         }
      }
      _hidesParent |= isDots && nameLength == 2;
   }

   bool Has(char letter) const { return HasRaw(letter) || HasEscaped(letter); }
   bool HasRaw(char letter) const { return (_found & GetBit(letter, false)) != 0; }
   bool HasEscaped(char letter) const { return (_found & GetBit(letter, true)) != 0; }
   int Count() const { return std::popcount(_found); }
   // Whether some of them take a name for "..".
   bool HidesParent() const { return _hidesParent; }

private:
   static constexpr std::string_view kOdd = ";\\#/?.";
   static constexpr size_t kFirstPlain = 3;  // from here on they are odd only when escaped

   static uint32_t GetBit(char letter, bool isEscaped) {
      const size_t place = kOdd.find(letter);
      // Two bits for each place, raw and escaped: an escaped "/" has place 3 and gets bit 7. A
      // letter that isn't odd gets none.
      return place == kOdd.npos ? 0 : 1u << (2 * place + (isEscaped ? 1 : 0));
   }

   uint32_t _found = 0;
   bool _hidesParent = false;
};

constexpr PathReading kOwnReading{.isBackslashSlash = true};

}  // namespace

std::string ReadPath(std::string_view target, const PathReading& reading, std::string begun) {
   std::string_view rest = reading.hasHost ? SkipHost(target, reading) : target;
   rest = rest.substr(0, rest.find_first_of(reading.isHashLetter ? "?" : "?#"));
   begun.reserve(begun.size() + rest.size());
   PathWriter path(std::move(begun), reading.hasEmptyNames);
   const bool isDecoded = reading.escapes != Escapes::kLetters;
   enum { kName, kParameter, kParameterToSlash } place = kName;
   while (true) {
      const size_t plain = CountPlainLetters(rest);
      if (place == kName) {
         path.Add(rest.substr(0, plain));
      }
      rest.remove_prefix(plain);
      if (rest.empty()) {
         return path.Finish();
      }
      const Letter letter = ReadLetter(rest, reading.escapes);
      rest.remove_prefix(letter.text.size());
      // A parameter cut before decoding ends only at a raw "/", so an escaped slash in it is
      // dropped as well.
      if (place == kParameterToSlash && letter.text != "/") {
         continue;
      }
      if (letter.IsEscaped() && reading.escapedEnds.find(letter.value) != std::string_view::npos) {
         return path.Finish();
      }
      if (IsSlash(letter, reading)) {
         path.EndName();
         place = kName;
      } else if (letter.value == ';' && !letter.IsEscaped() &&
                 reading.parameters >= Parameters::kCutFirst) {
         // Both kCutFirst and kCutTwice, which stand last in Parameters, come here. An escaped ";"
         // goes on: kCutTwice cuts it below, kCutFirst keeps it as a letter.
         place = kParameterToSlash;
      } else if (letter.value == ';' && (reading.parameters == Parameters::kCut ||
                                         reading.parameters == Parameters::kCutTwice)) {
         place = kParameter;
      } else if (place == kName) {
         path.Add(isDecoded ? WriteLetter(letter) : letter.text);
         // With kBehind the dots count as resolved before decoding, so a name with an escape
         // stays, even "%2e%2e".
         if (letter.IsEscaped() && reading.escapes == Escapes::kBehind) {
            path.KeepName();
         }
      }
   }
}

std::optional<std::vector<PathReading>> GetOtherReadings(std::string_view target) {
   constexpr size_t kLongestPath = 4096;
   constexpr size_t kMostReadings = 48;
   const std::string_view path = target.substr(0, target.find('?'));
   std::vector<PathReading> readings;
   if (path.find_first_of("#%;\\") == path.npos) {
      return readings;
   }
   const Doubts doubts(path);
   // Escapes of plain letters, as in "/%61", set no bit and add no reading.
   if (doubts.Count() == 0) {
      return readings;
   }
   // Where ".." leads depends on the order in which a server does the one and the other.
   if (path.size() > kLongestPath || (doubts.HidesParent() && doubts.Count() > 1)) {
      return std::nullopt;
   }
   readings.push_back({.escapes = Escapes::kInNames});
   const auto vary = [&](auto PathReading::*choice, auto... others) {
      // Fixed before the loop, so that only the old readings are combined: n readings and k other
      // choices give n * (k + 1).
      const size_t count = readings.size();
      for (const auto other : {others...}) {
         for (size_t i = 0; i < count; ++i) {
            readings.push_back(readings[i]);
            readings.back().*choice = other;
         }
      }
   };
   if (doubts.HasEscaped('/') || doubts.HasEscaped('\\')) {
      vary(&PathReading::escapes, Escapes::kAll);
   }
   if (doubts.HasEscaped('?') || doubts.HasEscaped('#')) {
      vary(&PathReading::escapedEnds, std::string_view("?"), std::string_view("?#"));
   }
   if (doubts.HasRaw(';') && doubts.HasEscaped(';')) {
      vary(&PathReading::parameters, Parameters::kCut, Parameters::kCutFirst,
           Parameters::kCutTwice);
   } else if (doubts.HasRaw(';')) {
      vary(&PathReading::parameters, Parameters::kCut, Parameters::kCutFirst);
   } else if (doubts.HasEscaped(';')) {
      vary(&PathReading::parameters, Parameters::kCut);
   }
   if (doubts.HasRaw('#')) {
      vary(&PathReading::isHashLetter, true);
   }
   if (doubts.Has('\\')) {
      vary(&PathReading::isBackslashSlash, true);
   }
   if (doubts.HidesParent()) {
      vary(&PathReading::hasEmptyNames, true);
   }
   if (path.size() > 1 && IsSlash(ReadLetter(path.substr(1), Escapes::kAll),
                                  {.escapes = Escapes::kAll, .isBackslashSlash = true})) {
      vary(&PathReading::hasHost, true);
   }
   // An escaped "/" (2), an escaped "?" (3), ";" raw and escaped (4) and a backslash (2) give 48,
   // which still passes; a raw "#" on top gives 96.
   if (readings.size() > kMostReadings) {
      return std::nullopt;
   }
   return readings;
}

std::string GetComparedPath(std::string_view decodedTarget) {
   return ReadPath(decodedTarget, kOwnReading);
}

std::string GetComparedTarget(std::string_view decodedTarget) {
   // The query goes back on unchanged: "/a//b?x=//" becomes "/a/b?x=//".
   const size_t end = std::min(decodedTarget.find_first_of("?#"), decodedTarget.size());
   return GetComparedPath(decodedTarget).append(decodedTarget.substr(end));
}

}  // namespace Tarvex::Http
