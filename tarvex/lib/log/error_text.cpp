/*
 * Turns system error codes into texts and such texts back into codes. The first request for a code
 * makes a record, which is then shared by two tables, one searched by code and one by the address
 * of the text. Err_Errno2String does the formatting for both the shared records and callers with
 * their own buffer.
 */
#include "tarvex/lib/log/error_text.h"

#include <atomic>
#include <cstring>
#include <string>
#include <string_view>

#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/memory/hash_table.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/error.h"

namespace {

struct ErrorRecord {
   int32_t code;
   char* text;
};

// Both tables only grow: texts stay valid for the life of the process.
std::atomic<HashTable*> codeTable;  // code to record
std::atomic<HashTable*> textTable;  // address of the text to record

HashTable* Table(std::atomic<HashTable*>& table) {
   return HashTable_AllocOnce(&table, 2048, kHashIntegerKey | kHashAtomic, nullptr);
}

const void* CodeKey(int32_t code) {
   // Goes through uint32_t so that a negative code is not sign-extended: -1 becomes 0xffffffff.
   return reinterpret_cast<const void*>(static_cast<uintptr_t>(static_cast<uint32_t>(code)));
}

ErrorRecord* NewRecord(int32_t code) {
   char text[2048];
   auto* record = static_cast<ErrorRecord*>(Util_MallocOrPanic(sizeof(ErrorRecord)));
   *record = {code, Util_StrdupOrPanic(Err_Errno2String(code, text, sizeof text))};
   return record;
}

std::string_view Trim(std::string_view text) {
   // Repeats until a pass removes nothing, as endings may be mixed: ".\n." loses its last stop in
   // the first pass and the rest in the second.
   for (size_t length = std::string_view::npos; length != text.size();) {
      length = text.size();
      for (std::string_view ending : {"\n", "\r", ".", "\u3002"}) {
         if (text.ends_with(ending)) {
            text.remove_suffix(ending.size());
         }
      }
   }
   return text;
}

}  // namespace

const char* Err_CodeToString(int32_t code) {
   const int32_t lastError = Tarvex::Platform::GetLastError();
   HashTable* codes = Table(codeTable);
   void* found;
   if (!HashTable_Lookup(codes, CodeKey(code), &found)) {
      ErrorRecord* record = NewRecord(code);
      // Another thread may have added the code since the lookup. Its record then wins and ours is
      // freed, so that a code keeps one address.
      found = HashTable_LookupOrInsert(codes, CodeKey(code), record);
      if (found != record) {
         free(record->text);
         free(record);
      }
   }
   auto* record = static_cast<ErrorRecord*>(found);
   // Done on a hit too: the thread that added the record may not have got this far, and the text
   // must be known before it is returned.
   HashTable_Insert(Table(textTable), record->text, record);
   Tarvex::Platform::SetLastError(lastError);
   return record->text;
}

const char* Err_LastErrorString() {
   return Err_CodeToString(Tarvex::Platform::GetLastError());
}

char* Err_Errno2String(int32_t code, char* buffer, size_t size) {
   std::string text = Tarvex::Platform::ErrorText(code);
   text.resize(Trim(text).size());
   if (text.empty()) {
      Str_Snprintf(buffer, size, "Unknown error %d (0x%x)", code, code);
   } else {
      Str_Snprintf(buffer, size, "%s", text.c_str());
   }
   return buffer;
}

int32_t Err_String2Errno(const char* text) {
   void* record;
   return HashTable_Lookup(Table(textTable), text, &record)
                ? static_cast<ErrorRecord*>(record)->code
                : -1;
}
