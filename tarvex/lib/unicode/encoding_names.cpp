/*
 * Translates between names of encodings, rows of the encoding table and encoding values. Lookups
 * by name, and the way back from a value to its preferred name, go through one index that is built
 * from the table on first use. A name leads to a row, and the row gives up its value only if it is
 * supported. The current encoding comes from sending the locale's character set through the same
 * lookup, and it replaces kEncodingDefault.
 */
#include <array>
#include <atomic>
#include <string>
#include <unordered_map>

#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/unicode/encoding_table.h"
#include "tarvex/lib/unicode/unicode.h"

namespace {

// "iso_8859-1:1987" becomes "iso885911987", so spellings that differ only in case or punctuation
// meet in one key.
std::string LettersAndDigits(std::string_view name) {
   std::string reduced;
   for (const char c : name) {
      if (Ascii_IsLetter(c) || Ascii_IsDigit(c)) {
         reduced += Ascii_ToLower(c);
      }
   }
   return reduced;
}

// Every way to find a row, the first row winning. Never changes once it is made.
struct Index {
   std::unordered_map<std::string, int32_t> _exact;
   std::unordered_map<std::string, int32_t> _reduced;
   std::unordered_map<std::string, int32_t> _codePages;
   std::array<std::string, kEncodingCount> _preferred;

   Index() {
      for (int32_t row = 0; row < kEncodingRowCount; row++) {
         const EncodingRow& entry = kEncodingTable[row];
         // emplace leaves an existing key alone, which is what lets the first row win. Answering
         // false makes AnyName go on through all names.
         entry.AnyName([this, row](std::string_view name) {
            _exact.emplace(name, row);
            _reduced.emplace(LettersAndDigits(name), row);
            return false;
         });
         if (entry._codePage >= 0) {
            _codePages.emplace(std::to_string(entry._codePage), row);
         }
         // The value is used as an array index, so the table may hold only values from 0 to
         // kEncodingCount - 1.
         std::string& preferred = _preferred[entry._value];
         if (preferred.empty()) {
            preferred = entry.PreferredName();
         }
      }
   }

   int32_t Find(const std::string& name) const {
      // "windows-1252" leaves "1252" after its first 8 characters. A number that no row has falls
      // through to the ordinary names.
      if (name.starts_with("windows-") || name.starts_with("Windows-")) {
         const auto found = _codePages.find(name.substr(8));
         if (found != _codePages.end()) {
            return found->second;
         }
      }
      // The exact name goes first, because two names may reduce to the same key and the reduced
      // map knows only the first of them.
      const auto exact = _exact.find(name);
      if (exact != _exact.end()) {
         return exact->second;
      }
      const auto reduced = _reduced.find(LettersAndDigits(name));
      return reduced == _reduced.end() ? -1 : reduced->second;
   }
};

const Index& GetIndex() {
   // The index is never deleted, so the name pointers handed out from it stay valid until the
   // process ends.
   static const Index& index = *new Index;
   return index;
}

}  // namespace

const EncodingRow* FindEncodingRow(int32_t value) {
   for (const EncodingRow& row : kEncodingTable) {
      if (row._value == value) {
         return &row;
      }
   }
   return nullptr;
}

int32_t UnicodeIANALookup(const char* name) {
   const int32_t row = GetIndex().Find(name);
   if (row < 0) {
      Log("%s: Did not find an IANA match for encoding \"%s\"\n", "UnicodeIANALookup", name);
   }
   return row;
}

int32_t Unicode_EncodingNameToEnum(const char* name) {
   const int32_t row = UnicodeIANALookup(name);
   return row >= 0 && kEncodingTable[row]._supported ? kEncodingTable[row]._value
                                                     : kEncodingUnknown;
}

const char* Unicode_EncodingEnumToName(int32_t encoding) {
   encoding = Unicode_ResolveEncoding(encoding);
   // A default that resolves to kEncodingUnknown fails here too, so callers must deal with that
   // value before they ask for a name.
   if (!Unicode_IsEncodingValid(encoding)) {
      Log("%s: Unknown encoding %d.\n", "Unicode_EncodingEnumToName", encoding);
      NOT_REACHED();
   }
   return GetIndex()._preferred[encoding].c_str();
}

int32_t Unicode_GetCurrentEncoding() {
   static std::atomic<int32_t> current = kEncodingUnknown;
   int32_t encoding = current.load(std::memory_order_relaxed);
   // kEncodingUnknown also means "not looked up yet", so a locale without a supported encoding is
   // looked up again on each call. Relaxed order is enough because no other data depends on the
   // stored number.
   if (encoding == kEncodingUnknown) {
      encoding = Unicode_EncodingNameToEnum(CodeSet_GetCurrentCodeSet());
      current.store(encoding, std::memory_order_relaxed);
   }
   return encoding;
}

int32_t Unicode_ResolveEncoding(int32_t encoding) {
   return encoding == kEncodingDefault ? Unicode_GetCurrentEncoding() : encoding;
}

bool Unicode_IsEncodingValid(int32_t encoding) {
   return encoding >= 0 && encoding < kEncodingCount;
}
