#include "tarvex/http/message/target_path.h"

#include <algorithm>
#include <initializer_list>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

using Escapes = PathReading::Escapes;
using Parameters = PathReading::Parameters;

// Puts a path together name by name, and resolves "." and "..".
class PathWriter {
public:
   PathWriter(std::string begun, bool hasEmptyNames)
         : _path(std::move(begun)), _name(_path.rfind('/') + 1), _hasEmptyNames(hasEmptyNames) {}

   void Add(std::string_view letters) { _path += letters; }

   void EndName() {
      const bool isEmpty = _name == _path.size();
      if (!ResolveDots() && (!isEmpty || _hasEmptyNames || _path.empty())) {
         _path += '/';
      }
      _name = _path.size();
   }

   std::string Finish() {
      ResolveDots();
      return std::move(_path);
   }

private:
   bool ResolveDots() {
      const std::string_view name = std::string_view(_path).substr(_name);
      const bool isParent = name == "..";
      if (!isParent && name != ".") {
         return false;
      }
      _path.resize(_name);
      if (isParent && _name > 1) {
         _path.resize(_path.rfind('/', _name - 2) + 1);
      }
      return true;
   }

   std::string _path;
   size_t _name;  // where the current one begins
   const bool _hasEmptyNames;
};

struct Letter {
   char value;
   std::string_view text;  // as it stands in the target
   bool IsEscaped() const { return text.size() > 1; }
};

Letter ReadLetter(std::string_view text, Escapes escapes) {
   if (text[0] == '%' && text.size() > 2 && escapes != Escapes::kLetters) {
      const int high = Ascii_HexValue(text[1]);
      const int low = Ascii_HexValue(text[2]);
      if (high >= 0 && low >= 0) {
         return {static_cast<char>(high << 4 | low), text.substr(0, 3)};
      }
   }
   return {text[0], text.substr(0, 1)};
}

// At the beginning of the text: those that mean the same to everybody.
size_t CountPlainLetters(std::string_view text) {
   return std::find_if(
                text.begin(), text.end(),
                [](char c) { return c == '/' || c == '%' || c == ';' || c == '\\' || c == '#'; }) -
          text.begin();
}

bool HasAny(std::string_view path, std::initializer_list<std::string_view> texts) {
   return std::any_of(texts.begin(), texts.end(),
                      [&](std::string_view text) { return path.find(text) != path.npos; });
}

constexpr PathReading kOwnReading{.isBackslashSlash = true};

}  // namespace

std::string ReadPath(std::string_view target, const PathReading& reading, std::string begun) {
   std::string_view rest =
         target.substr(0, target.find_first_of(reading.isHashLetter ? "?" : "?#"));
   begun.reserve(begun.size() + rest.size());
   PathWriter path(std::move(begun), reading.hasEmptyNames);
   bool isInParameter = false;
   while (true) {
      const size_t plain = CountPlainLetters(rest);
      if (!isInParameter) {
         path.Add(rest.substr(0, plain));
      }
      rest.remove_prefix(plain);
      if (rest.empty()) {
         return path.Finish();
      }
      const Letter letter = ReadLetter(rest, reading.escapes);
      rest.remove_prefix(letter.text.size());
      if (isInParameter && reading.parameters == Parameters::kCutFirst && letter.text != "/") {
         continue;
      }
      const bool isEnd = letter.IsEscaped() && (letter.value == '?' || letter.value == '#');
      if (isEnd && reading.hasEscapedEnd) {
         return path.Finish();
      }
      const bool isSlash =
            letter.value == '/' || (letter.value == '\\' && reading.isBackslashSlash);
      if (isSlash && (!letter.IsEscaped() || reading.escapes == Escapes::kAll)) {
         path.EndName();
         isInParameter = false;
      } else if (letter.value == ';' &&
                 (reading.parameters == Parameters::kCut ||
                  (reading.parameters == Parameters::kCutFirst && !letter.IsEscaped()))) {
         isInParameter = true;
      } else if (!isInParameter) {
         path.Add(isEnd || letter.value == '/' ? letter.text : std::string_view(&letter.value, 1));
      }
   }
}

std::vector<PathReading> GetOtherReadings(std::string_view target) {
   const std::string_view path = target.substr(0, target.find('?'));
   std::vector<PathReading> readings;
   if (path.find_first_of("#%;\\") == path.npos) {
      return readings;
   }
   readings.emplace_back();
   const auto vary = [&](auto PathReading::*choice, auto... others) {
      const size_t count = readings.size();
      for (const auto other : {others...}) {
         for (size_t i = 0; i < count; ++i) {
            readings.push_back(readings[i]);
            readings.back().*choice = other;
         }
      }
   };
   vary(&PathReading::hasEmptyNames, true);
   if (HasAny(path, {"%"})) {
      vary(&PathReading::escapes, Escapes::kInNames, Escapes::kAll);
   }
   if (HasAny(path, {"%3f", "%3F", "%23"})) {
      vary(&PathReading::hasEscapedEnd, true);
   }
   if (HasAny(path, {";", "%3b", "%3B"})) {
      vary(&PathReading::parameters, Parameters::kCut, Parameters::kCutFirst);
   }
   if (HasAny(path, {"#"})) {
      vary(&PathReading::isHashLetter, true);
   }
   if (HasAny(path, {"\\", "%5c", "%5C"})) {
      vary(&PathReading::isBackslashSlash, true);
   }
   return readings;
}

std::string GetComparedPath(std::string_view decodedTarget) {
   return ReadPath(decodedTarget, kOwnReading);
}

std::string GetComparedTarget(std::string_view decodedTarget) {
   const size_t end = std::min(decodedTarget.find_first_of("?#"), decodedTarget.size());
   return GetComparedPath(decodedTarget).append(decodedTarget.substr(end));
}

}  // namespace Tarvex::Http
