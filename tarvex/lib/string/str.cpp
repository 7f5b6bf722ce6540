/*
 * Copies, joins, measures, searches and formats C texts under an explicit bound. Copying and
 * appending measure first and write only once the text and its NUL are known to fit. Formatting
 * ends in bsd_vsnprintf: calls with a caller's buffer go through Str_Vsnprintf, which mends a cut
 * ending with Str_CharacterCut, and allocating calls go through Str_Vasprintf.
 */
#include "tarvex/lib/string/str.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/string/format.h"

#define CHECK_FITS(condition)                                        \
   do {                                                              \
      if (!(condition)) [[unlikely]] {                               \
         Panic("%s:%d Buffer too small\n", __FILE_NAME__, __LINE__); \
      }                                                              \
   } while (0)

char* Str_Strcpy(char* destination, const char* source, size_t size) {
   size_t length = strlen(source);
   CHECK_FITS(length < size);
   return static_cast<char*>(memcpy(destination, source, length + 1));
}

char* Str_Strcat(char* destination, const char* source, size_t size) {
   size_t used = Str_Strlen(destination, size);
   size_t length = strlen(source);
   // An unterminated destination gives used == size, so even an empty source panics. With "123" in
   // 8 bytes 5 are left: room for 4 characters and the NUL.
   CHECK_FITS(length < size - used);
   memcpy(destination + used, source, length + 1);
   return destination;
}

void Str_Strncat(char* destination, size_t size, const char* source, size_t n) {
   size_t used = Str_Strlen(destination, size);
   // The source may lack a NUL within its first n bytes, so the terminator is written separately
   // below.
   size_t length = Str_Strlen(source, n);
   CHECK_FITS(length < size - used);
   memcpy(destination + used, source, length);
   destination[used + length] = '\0';
}

size_t Str_Strlen(const char* text, size_t maximum) {
   return strnlen(text, maximum);
}

const char* Str_Strnstr(const char* text, const char* needle, size_t n) {
   // The view ends at the bound, so the text may lack a NUL, but the needle may not.
   size_t place = std::string_view(text, Str_Strlen(text, n)).find(needle);
   return place == std::string_view::npos ? nullptr : text + place;
}

int Str_Vsnprintf(char* buffer, size_t size, const char* format, va_list arguments) {
   if (size == 0) {
      return -1;
   }
   int length = bsd_vsnprintf(&buffer, size, format, arguments);
   if (length >= 0 && static_cast<size_t>(length) < size) [[likely]] {
      return length;
   }
   // Reached on a cut and on a formatting error alike.
   size_t stored = Str_Strlen(buffer, size - 1);
   buffer[Str_CharacterCut(buffer, stored)] = '\0';
   return -1;
}

int Str_Snprintf(char* buffer, size_t size, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   int length = Str_Vsnprintf(buffer, size, format, arguments);
   va_end(arguments);
   return length;
}

int Str_Sprintf(char* buffer, size_t size, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   int length = Str_Vsnprintf(buffer, size, format, arguments);
   va_end(arguments);
   CHECK_FITS(length >= 0);
   return length;
}

char* Str_Vasprintf(size_t* length, const char* format, va_list arguments) {
   char* text = nullptr;
   // The null pointer with size 0 makes the formatter allocate the text and leave its address
   // here.
   int result = bsd_vsnprintf(&text, 0, format, arguments);
   if (result < 0) {
      return nullptr;
   }
   if (length != nullptr) {
      *length = result;
   }
   return text;
}

char* Str_Asprintf(size_t* length, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   char* text = Str_Vasprintf(length, format, arguments);
   va_end(arguments);
   return text;
}

char* Str_SafeVasprintf(size_t* length, const char* format, va_list arguments) {
   char* text = Str_Vasprintf(length, format, arguments);
   VERIFY(text != nullptr);
   return text;
}

char* Str_SafeAsprintf(size_t* length, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   char* text = Str_SafeVasprintf(length, format, arguments);
   va_end(arguments);
   return text;
}

size_t Str_CharacterCut(const char* text, size_t end) {
   if (end == 0) {
      return 0;
   }
   size_t start = end - 1;
   while (start > 0 && (text[start] & 0xC0) == 0x80) {
      --start;
   }
   auto lead = static_cast<uint8_t>(text[start]);
   if (lead < 0x80) {
      return end;
   }
   // A character of n bytes begins with n ones and a zero.
   size_t length = end - start;
   // Compares the top length + 1 bits of the lead byte with the pattern. For E2 82, two bytes of a
   // three-byte character, 0xE2 >> 5 is 7 but the pattern is 6, so the cut moves to the start;
   // with the third byte both are 14. Length 8 is excluded first because it would make a shift
   // count negative.
   bool complete = length < 8 && (lead >> (7 - length)) == (0xFF >> (8 - length)) << 1;
   return complete ? end : start;
}
