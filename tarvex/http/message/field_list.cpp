/*
 * Keeps fields as spans into one shared text. `Hold` copies a raw text in, `Add` records where a
 * name and a value lie within it, and lookups compare names without regard to case. `Set` and
 * `Remove` change entries but never shrink the text, so the spans of the other entries stay valid
 * until `Clear`.
 */
#include "tarvex/http/message/field_list.h"

#include <algorithm>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

void Join(std::string& joined, std::string_view value) {
   // An empty value adds no comma: a, nothing and b give "a,b".
   if (!joined.empty() && !value.empty()) {
      joined += ',';
   }
   joined += value;
}

}  // namespace

void FieldList::Clear() {
   _text.clear();
   _entries.clear();
}

char* FieldList::Hold(std::string_view text) {
   constexpr size_t kUsualFields = 16;
   _entries.reserve(_entries.size() + kUsualFields);
   const Span span = Append(text);
   // Views for `Add` must lie in the text behind this pointer. Growth of the text, as in `Set`,
   // may move it and end the pointer's use.
   return _text.data() + span.begin;
}

void FieldList::Add(std::string_view name, std::string_view value) {
   const auto toSpan = [this](std::string_view text) {
      // An empty view may point anywhere, so no offset is computed for it. In a held "Host: a" the
      // name becomes {0, 4} and the value {6, 1}.
      return Span{text.empty() ? 0 : static_cast<uint32_t>(text.data() - _text.data()),
                  static_cast<uint32_t>(text.size())};
   };
   _entries.push_back({toSpan(name), toSpan(value)});
}

bool FieldList::Get(std::string_view name, std::string& out) const {
   const auto named = [&](const Entry& entry) { return IsNamed(entry, name); };
   auto entry = std::find_if(_entries.begin(), _entries.end(), named);
   if (entry == _entries.end()) {
      return false;
   }
   out = Text(entry->value);
   while ((entry = std::find_if(entry + 1, _entries.end(), named)) != _entries.end()) {
      Join(out, Text(entry->value));
   }
   return true;
}

size_t FieldList::Count(std::string_view name) const {
   return std::count_if(_entries.begin(), _entries.end(),
                        [&](const Entry& entry) { return IsNamed(entry, name); });
}

void FieldList::GetAll(FieldMap& out) const {
   out.clear();
   for (const Entry& entry : _entries) {
      // `try_emplace` makes an empty value for a new name and finds the present one otherwise, so
      // values join in the order of the entries.
      Join(out.try_emplace(std::string(Text(entry.name))).first->second, Text(entry.value));
   }
}

void FieldList::Set(std::string_view name, std::string_view value) {
   const auto named = [&](const Entry& entry) { return IsNamed(entry, name); };
   const auto first = std::find_if(_entries.begin(), _entries.end(), named);
   if (first == _entries.end()) {
      const Span nameSpan = Append(name);
      _entries.push_back({nameSpan, Append(value)});
      return;
   }
   // A value that fits overwrites the old one: "close" takes 5 of the 10 bytes of "keep-alive" and
   // the rest lies unused. A longer one goes to the end of the text, while the entry keeps its
   // place in the list.
   if (value.size() <= first->value.length) {
      _text.replace(first->value.begin, value.size(), value);
      first->value.length = static_cast<uint32_t>(value.size());
   } else {
      first->value = Append(value);
   }
   _entries.erase(std::remove_if(first + 1, _entries.end(), named), _entries.end());
}

bool FieldList::Remove(std::string_view name) {
   return std::erase_if(_entries, [&](const Entry& entry) { return IsNamed(entry, name); }) > 0;
}

FieldList::Span FieldList::Append(std::string_view text) {
   // Taken before the text grows, so `begin` is where the new part starts. Offsets have 32 bits,
   // which the size of the text must not exceed.
   const Span span{static_cast<uint32_t>(_text.size()), static_cast<uint32_t>(text.size())};
   _text += text;
   return span;
}

bool FieldList::IsNamed(const Entry& entry, std::string_view name) const {
   return entry.name.length == name.size() && Ascii_EqualIgnoringCase(Text(entry.name), name);
}

// Writes the fields in the order of the entries, with no empty line after the last.
void FieldList::AppendLines(std::string& out) const {
   for (const Entry& entry : _entries) {
      out += Text(entry.name);
      out += ": ";
      out += Text(entry.value);
      out += "\r\n";
   }
}

}  // namespace Tarvex::Http
