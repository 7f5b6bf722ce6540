/*
 * Expands printf-like formats, with arguments from a va_list or from a table of typed values.
 * Without a "$" in the format, one pass reads the list as it goes. With one, a first pass over the
 * format notes the type of each position, the list is then fetched in order, and a second pass
 * writes from the resulting table. Both passes parse with ReadConversion, so they ask for
 * arguments in the same order. The argument classes share one interface, which lets the parsing
 * and writing templates work with each of them.
 */
#include "tarvex/lib/string/format.h"

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstring>
#include <vector>

#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/format_conversion.h"
#include "tarvex/lib/string/format_output.h"

namespace {

using BsdFmt::ArgumentType;
using BsdFmt::Conversion;
using BsdFmt::Length;
using Type = BsdFmt_Type;

// Where conversions take their arguments from: Next, the value of the next position; At, the value
// of a given one; MoveTo, which makes a position the next.

// Straight from the argument list: for formats without numbered arguments.
class ListArguments {
public:
   // Works on a copy that the destructor must end, which is why the class cannot be copied.
   explicit ListArguments(va_list list) { va_copy(_list, list); }
   ~ListArguments() { va_end(_list); }
   ListArguments(const ListArguments&) = delete;
   ListArguments& operator=(const ListArguments&) = delete;

   BsdFmt_Argument Next(Type type) {
      BsdFmt_Argument value;
      value.type = type;
      switch (type) {
         // A position without a type is stepped over as an int, since va_arg cannot advance
         // without one.
         case Type::kNone:
         case Type::kInt:
            value.integer = va_arg(_list, int);
            break;
         case Type::kInt64:
            value.integer = va_arg(_list, int64_t);
            break;
         case Type::kDouble:
            value.real = va_arg(_list, double);
            break;
         default:
            value.pointer = va_arg(_list, const void*);
      }
      return value;
   }
   int NextInt() { return va_arg(_list, int); }
   const char* NextString() { return va_arg(_list, const char*); }

   // Needed only for the templates to compile: both are called just behind a "$", and formats with
   // one never get here.
   BsdFmt_Argument At(int, Type) { return {}; }
   void MoveTo(int) {}
   bool Ok() const { return true; }

private:
   va_list _list;
};

// Learns which type each position has, then fetches the values in order.
class ArgumentTypes {
public:
   BsdFmt_Argument Next(Type type) { return At(_next++, type); }
   BsdFmt_Argument At(int64_t position, Type type) {
      // The result is empty during this pass; only the position and the type count.
      if (position < 1 || position > kMostPositions) {
         _ok = false;
         return {};
      }
      if (position > _count) {
         _count = static_cast<int>(position);
         if (_count > kInline) {
            if (_more.empty()) {
               // Position 8 is the first to leave the inline array. Its seven entries move along,
               // because Table() uses the vector alone from then on; earlier pointers from Table()
               // are then stale.
               _more.assign(_inline, _inline + kInline);
            }
            _more.resize(_count);
         }
      }
      // When a position is used twice, the later type wins.
      Table()[position - 1].type = type;
      return {};
   }
   void MoveTo(int position) { _next = position; }
   bool Ok() const { return _ok; }

   // Call it after the whole format has been read: a va_list can only be read front to back, and
   // each step depends on the type.
   void Fetch(va_list list) {
      ListArguments arguments(list);
      for (int i = 0; i < _count; ++i) {
         Table()[i] = arguments.Next(Table()[i].type);
      }
   }

   BsdFmt_Argument* Table() { return _more.empty() ? _inline : _more.data(); }
   size_t Count() const { return _count; }

private:
   static constexpr int kInline = 7;
   static constexpr int kMostPositions = 4096;  // far beyond any call; stops a wild read

   BsdFmt_Argument _inline[kInline];
   std::vector<BsdFmt_Argument> _more;
   int _count = 0;
   // Wider than int, so that Next can count on after MoveTo(INT_MAX) without overflow.
   int64_t _next = 1;
   bool _ok = true;
};

class TableArguments {
public:
   // `checked` refuses an argument that holds another type than its conversion takes.
   TableArguments(const BsdFmt_Argument* table, size_t count, bool checked)
         : _table(table), _count(count), _checked(checked) {}

   BsdFmt_Argument Next(Type type) { return At(_next++, type); }
   BsdFmt_Argument At(int64_t position, Type type) {
      if (position < 1 || static_cast<size_t>(position) > _count ||
          (_checked && _table[position - 1].type != type)) {
         // Stays false from here on, so callers may go on and ask Ok() later.
         _ok = false;
         return {};
      }
      return _table[position - 1];
   }
   int NextInt() { return static_cast<int>(Next(Type::kInt).integer); }
   const char* NextString() { return static_cast<const char*>(Next(Type::kString).pointer); }
   void MoveTo(int position) { _next = position; }
   bool Ok() const { return _ok; }

private:
   const BsdFmt_Argument* _table;
   size_t _count;
   bool _checked;
   int64_t _next = 1;
   bool _ok = true;
};

// Numbers too large for any text stop at INT_MAX, which then fails as a text too long.
int ReadNumber(const char*& p) {
   int number = 0;
   for (; Ascii_IsDigit(*p); ++p) {
      if (__builtin_mul_overflow(number, 10, &number) ||
          __builtin_add_overflow(number, *p - '0', &number)) {
         // Stays there, as each further digit overflows again, while the loop still consumes the
         // digits.
         number = INT_MAX;
      }
   }
   return number;
}

// The value of a "*", with or without a position behind it.
template <class Arguments>
int ReadStar(const char*& p, Arguments& arguments) {
   // Looks ahead without moving p, since digits without a "$" are no position. In "%1$*2$d" the
   // width comes from argument 2 and the value from argument 1, because At does not change the
   // next position.
   const char* end = p;
   int position = ReadNumber(end);
   if (end > p && *end == '$') {
      p = end + 1;
      return static_cast<int>(arguments.At(position, Type::kInt).integer);
   }
   return static_cast<int>(arguments.Next(Type::kInt).integer);
}

// Reads one conversion, from behind its "%" to behind its letter. False at the end of the format.
template <class Arguments>
bool ReadConversion(const char*& p, Conversion& c, Arguments& arguments) {
   for (;;) {
      char letter = *p++;
      switch (letter) {
         case '\0':
            // p is now behind the NUL, so callers must stop reading.
            return false;
         case '-':
            c.left = true;
            break;
         case '+':
            c.sign = '+';
            break;
         case ' ':
            c.sign = c.sign == '\0' ? ' ' : c.sign;
            break;
         case '#':
            c.alternate = true;
            break;
         case '0':
            c.zeros = true;
            break;
         case '\'':
            c.grouping = true;
            break;
         case '*':
            c.width = ReadStar(p, arguments);
            if (c.width < 0) {
               c.left = true;
               // -INT_MIN does not fit in an int.
               c.width = c.width == INT_MIN ? INT_MAX : -c.width;
            }
            break;
         case '1' ... '9': {
            // Steps back so that ReadNumber sees the first digit too. A leading 0 never comes
            // here; it is a flag.
            --p;
            int number = ReadNumber(p);
            if (*p == '$') {
               ++p;
               arguments.MoveTo(number);
            } else {
               c.width = number;
            }
            break;
         }
         case '.':
            if (*p == '*') {
               ++p;
               // As in C, a negative precision from an argument means none was given.
               c.precision = std::max(ReadStar(p, arguments), -1);
            } else {
               c.precision = ReadNumber(p);
            }
            break;
         case 'h':
            c.length = c.length == Length::kShort ? Length::kChar : Length::kShort;
            break;
         case 'l':
            c.length = c.length == Length::kLong ? Length::kQuad : Length::kLong;
            break;
         case 'q':
         case 'L':
         case 'j':
            c.length = Length::kQuad;
            break;
         case 'z':
         case 'Z':
         case 't':
            c.length = Length::kSize;
            break;
         case 'I':
            // p[1] is read only after p[0] matched, so this never looks past the NUL.
            if (p[0] == '6' && p[1] == '4') {
               p += 2;
               c.length = Length::kQuad;
            } else if (p[0] == '3' && p[1] == '2') {
               p += 2;
               c.length = Length::kNone;
            } else {
               c.length = Length::kSize;
            }
            break;
         default:
            c.letter = letter;
            return true;
      }
   }
}

template <class Integer>
void WritePlain(BsdFmt_Output& out, Integer value) {
   constexpr size_t kLongest = 20;
   // 20 characters hold any 64-bit integer, and the int and uint32_t used here need at most 11, so
   // to_chars cannot fail. Without direct room, the digits take a detour through a local buffer.
   if (char* next = out.Direct(kLongest)) [[likely]] {
      out.Advance(std::to_chars(next, next + kLongest, value).ptr);
   } else {
      char digits[kLongest];
      out.Write(digits, std::to_chars(digits, digits + kLongest, value).ptr - digits);
   }
}

template <class Arguments>
bool Format(BsdFmt_Output& out, const char* p, Arguments& arguments) {
   for (;;) {
      const char* percent = strchr(p, '%');
      if (percent == nullptr) {
         out.Write(p, strlen(p));
         return arguments.Ok();
      }
      out.Write(p, percent - p);
      p = percent + 1;
      switch (*p) {  // most conversions are one bare letter
         case 'd':
            WritePlain(out, arguments.NextInt());
            ++p;
            continue;
         case 'u':
            WritePlain(out, static_cast<uint32_t>(arguments.NextInt()));
            ++p;
            continue;
         case 's':
            if (const char* text = arguments.NextString()) {
               out.Write(text, strlen(text));
            } else {
               out.Write("(null)", 6);
            }
            ++p;
            continue;
      }
      Conversion c;
      // An unfinished conversion at the end writes nothing and is no error: "100%" gives "100".
      if (!ReadConversion(p, c, arguments)) {
         return arguments.Ok();
      }
      Type type = ArgumentType(c);
      BsdFmt_Argument argument;
      if (type != Type::kNone) {
         argument = arguments.Next(type);
      }
      // Also catches a "*" whose argument was missing, before its width is used.
      if (!arguments.Ok() || !BsdFmt::WriteConversion(out, c, type, argument)) {
         return false;
      }
   }
}

bool FindArguments(const char* p, ArgumentTypes& types) {
   while ((p = strchr(p, '%')) != nullptr) {
      ++p;
      Conversion c;
      if (!ReadConversion(p, c, types)) {
         break;
      }
      // Asked after ReadConversion has requested the stars, just as Format does; another order
      // would give positions the wrong types.
      if (Type type = ArgumentType(c); type != Type::kNone) {
         types.Next(type);
      }
   }
   return types.Ok();
}

template <class Arguments>
int FormatTo(char** output, size_t size, const char* format, Arguments& arguments) {
   if (*output != nullptr) {
      BsdFmt_Output out(*output, size);
      return out.Finish(Format(out, format, arguments), output);
   }
   // Without a buffer from the caller, size is ignored and the first room is guessed from the
   // format: 10 characters make 11 with the NUL, rounded up to 64.
   size_t start = strlen(format) + 1;
   BsdFmt_Output out(start > 1 ? (start + 63) & ~size_t{63} : start);
   return out.Finish(Format(out, format, arguments), output);
}

}  // namespace

int bsd_vsnprintf(char** output, size_t size, const char* format, va_list list) noexcept {
   if (strchr(format, '$') == nullptr) {
      ListArguments arguments(list);
      return FormatTo(output, size, format, arguments);
   }
   ArgumentTypes types;
   // A position outside 1 to 4096 fails before anything is read from the list. A buffer of the
   // caller is left as an empty string if it has room.
   if (!FindArguments(format, types)) {
      if (*output != nullptr && size > 0) {
         **output = '\0';
      }
      return -1;
   }
   types.Fetch(list);
   TableArguments arguments(types.Table(), types.Count(), false);
   return FormatTo(output, size, format, arguments);
}

int BsdFmt_FormatArguments(char** output, size_t size, const char* format,
                           const BsdFmt_Argument* arguments, size_t count) noexcept {
   // The table is only pointed to and must outlive the call. Checking is on, so a position beyond
   // count or an entry of another type makes the format fail.
   TableArguments table(arguments, count, true);
   return FormatTo(output, size, format, table);
}
