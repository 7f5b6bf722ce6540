#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// One encoding that the library knows by name. Several rows may share a value.
struct EncodingRow {
   int32_t _value;
   int32_t _mib;             // the number in the IANA registry, or -1
   int32_t _codePage;        // or -1
   bool _supported;          // an unsupported row is known by name but never yields its value
   std::string_view _names;  // separated by "|", the preferred one first

   std::string_view PreferredName() const { return _names.substr(0, _names.find('|')); }

   // Calls `visit` with each name until it answers true; says whether it did.
   template <class Visit>
   bool AnyName(Visit visit) const {
      for (std::string_view rest = _names;;) {
         const size_t end = rest.find('|');
         if (visit(rest.substr(0, end))) {
            return true;
         }
         if (end == std::string_view::npos) {
            return false;
         }
         rest.remove_prefix(end + 1);
      }
   }
};

inline constexpr int32_t kEncodingRowCount = 325;
extern const std::array<EncodingRow, kEncodingRowCount> kEncodingTable;

// The first row with this value; null when there is none.
const EncodingRow* FindEncodingRow(int32_t value);
