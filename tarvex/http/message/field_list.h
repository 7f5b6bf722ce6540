#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/core/string_util.h"

namespace Tarvex::Http {

// Names are compared without regard to case; a name keeps the spelling in which it came first.
struct FieldNameLess {
   using is_transparent = void;
   bool operator()(std::string_view first, std::string_view second) const {
      return StringUtil::CompareIgnoringCase(first, second) < 0;
   }
};
using FieldMap = std::map<std::string, std::string, FieldNameLess>;

// Fields in the order in which they came, over one text that holds them all: reading a head takes
// one copy of it and no search. Repeated fields are joined, as in "a,b", when they are asked for.
class TARVEX_API FieldList {
public:
   void Clear();
   // Keeps a copy of a head's text and returns it, for Add.
   char* Hold(std::string_view text);
   // Both texts stand in what `Hold` returned.
   void Add(std::string_view name, std::string_view value);

   bool Get(std::string_view name, std::string& out) const;
   // How often it came, empty ones included.
   size_t Count(std::string_view name) const;
   void GetAll(FieldMap& out) const;
   void Set(std::string_view name, std::string_view value);
   bool Remove(std::string_view name);
   // Each as "name: value" with CR LF.
   void AppendLines(std::string& out) const;

private:
   struct Span {
      uint32_t begin;
      uint32_t length;
   };
   struct Entry {
      Span name;
      Span value;
   };

   std::string_view Text(Span span) const { return {_text.data() + span.begin, span.length}; }
   Span Append(std::string_view text);
   bool IsNamed(const Entry& entry, std::string_view name) const;

   std::string _text;
   std::vector<Entry> _entries;
};

}  // namespace Tarvex::Http
