#include "tarvex/xml/entity_references.h"

#include <algorithm>

namespace Tarvex::Xml {

namespace {

// The text in ASCII, whatever it is encoded in: other characters in a row become one "?". Enough to
// tell names apart that a document is likely to have.
std::string ToAscii(std::string_view text) {
   std::string ascii;
   for (const char c : text) {
      if (c == '\0') {
         continue;  // half a character of UTF-16
      }
      if (static_cast<unsigned char>(c) < 0x80) {
         ascii += c;
      } else if (!ascii.ends_with('?')) {
         ascii += '?';
      }
   }
   return ascii;
}

// Calls `visit` with the name in each reference to an entity until it answers true, and returns
// whether it has.
template <typename Visit>
bool AnyReference(std::string_view text, Visit visit) {
   for (size_t at = 0; (at = text.find('&', at)) != text.npos;) {
      const size_t end = text.find(';', ++at);
      const std::string_view name = text.substr(at, end - at);
      constexpr std::string_view kKnown[] = {"amp", "lt", "gt", "quot", "apos"};
      if (end != text.npos && !name.starts_with('#') &&
          std::find(std::begin(kKnown), std::end(kKnown), name) == std::end(kKnown) &&
          visit(std::string(name))) {
         return true;
      }
   }
   return false;
}

}  // namespace

void EntityReferences::Clear() {
   *this = EntityReferences();
}

void EntityReferences::Declare(std::string_view name, std::string_view text) {
   _names.insert(ToAscii(name));
   _texts.push_back(ToAscii(text));
}

void EntityReferences::AddDefault(std::string_view markup) {
   _texts.push_back(ToAscii(markup));
   _defaultsRefer |= AnyReference(_texts.back(), [](const std::string&) { return true; });
}

bool EntityReferences::TextsLackEntity() {
   if (_textsLackEntity == Answer::kNotAsked) {
      const bool lacks = std::any_of(_texts.begin(), _texts.end(), [this](const std::string& text) {
         return AnyReference(text,
                             [this](const std::string& name) { return !_names.contains(name); });
      });
      _textsLackEntity = lacks ? Answer::kYes : Answer::kNo;
   }
   return _textsLackEntity == Answer::kYes;
}

bool EntityReferences::LacksEntityFor(std::string_view markup) {
   return (_defaultsRefer && TextsLackEntity()) ||
          AnyReference(ToAscii(markup), [this](const std::string& name) {
             return !_names.contains(name) || TextsLackEntity();
          });
}

}  // namespace Tarvex::Xml
