/*
 * Turns a message with numbered arguments into text. Each PrintFormatter constructor stores a
 * value, or the address of one, in a union and tags it with a Kind. FormatEngine::Run walks the
 * message, passes plain text to a sink and hands each argument to PutArgument, which reads the
 * union member that fits the kind. The two sinks let the same code append to a string or feed a
 * Writer; for a string, Reserve first sums the estimates of GetSize. Arguments are read only while
 * the text is being written, so what they refer to must live until then.
 */
#include "tarvex/core/print_formatter.h"

#include <charconv>
#include <cstring>

#include "tarvex/core/app.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/print_xml_node.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/core/type_name.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/str.h"

namespace Tarvex {

namespace {

// Says which union member is valid, so the constructors, PutArgument and GetSize must agree on it.
// A new kind needs a case in both functions, or it ends in NOT_REACHED. The kinds ending in Format
// carry a printf format from the caller.
enum Kind : uint8_t {
   kBool = 0,
   kChar = 1,
   kCharFormat = 2,
   kInt32 = 3,
   kInt32Format = 4,
   kUInt32 = 5,
   kUInt32Format = 6,
   kInt64 = 7,
   kInt64Format = 8,
   kUInt64 = 9,
   kUInt64Format = 10,
   kText = 11,
   kString = 12,
   kObject = 13,
   kPointer = 14,
   kPointerFormat = 15,
   kFloat = 16,
   kFloatFormat = 17,
   kDouble = 18,
   kDoubleFormat = 19,
   kXmlNode = 20,
   kStdException = 21,
   kThrowable = 22,
   kCustom = 23,
};

// Appends to a string that outlives it. Lives on the stack of one call, so references do not count.
class StackStringWriter : public virtual Writer {
public:
   explicit StackStringWriter(std::string& target) : _target(target) {}

   void IncRef() const override {}
   void DecRef() const override {}
   std::string ToString() const override { return _target; }
   int32_t GetRefCount() const override { return 1; }

   void Write(const char* data, int32_t length) override { _target.append(data, length); }
   void Close() override { _target.clear(); }

private:
   std::string& _target;
};

// Where the engine's text goes: straight into a string, or to a writer.
struct StringSink {
   std::string& target;

   void Put(const char* data, size_t length) { target.append(data, length); }
   template <typename Function>
   void WithWriter(Function function) {
      // Exists only during the callback, and its IncRef keeps nothing alive, so `function` must
      // not hold on to the writer.
      StackStringWriter writer(target);
      function(&writer);
   }
};

struct WriterSink {
   Writer* target;

   void Put(const char* data, size_t length) { target->Write(data, static_cast<int32_t>(length)); }
   template <typename Function>
   void WithWriter(Function function) {
      function(target);
   }
};

// The frames that every stack begins with because they belong to the capture itself.
int32_t CountCommonFrames(const System::Stacktrace& stack) {
   const auto& common = Service::GetDebugConfig().commonBacktraceFrames;
   int32_t first = 0;
   // A mismatch does not end the loop: the result lies one past the last match. Matches at 0, 1
   // and 3 give 4.
   for (int32_t i = 0; i < static_cast<int32_t>(common.size()); ++i) {
      if (stack.GetStackFrame(i) == common[i]) {
         first = i + 1;
      }
   }
   return first;
}

std::string DescribeException(const std::exception* exception) {
   // typeid of the dereferenced object yields its dynamic type, so an exception passed by its base
   // still prints its own class, as in "Tarvex::InvalidStateException(broken)". The pointer must
   // not be null; PutArgument checks that before it calls.
   return GetTypeName(typeid(*exception)) + "(" + exception->what() + ")";
}

}  // namespace

// Reads the private fields of PrintFormatter as its friend. It stays outside the unnamed
// namespaces because the friend declaration means Tarvex::FormatEngine, and one inside them would
// be another type.
struct FormatEngine {
   template <typename Sink, typename Value>
   static void PutFormatted(Sink& sink, const char* format, Value value, size_t size) {
      // `size` must not exceed these 50 bytes. It includes the terminating null, so a caller that
      // passes 24 gets at most 23 characters.
      char buffer[50];
      // What does not fit is cut.
      const int length = Str_Snprintf(buffer, size, format, value);
      // A negative length means the text was cut, so what did arrive is measured in the buffer:
      // "%0100d" with a size of 24 yields 23 zeros.
      sink.Put(buffer, length < 0 ? strnlen(buffer, size - 1) : length);
   }

   template <typename Sink, typename Value>
   static void PutNumber(Sink& sink, Value value) {
      // The longest 64-bit texts, such as "-9223372036854775808", have 20 characters. to_chars
      // writes no terminating null, so the length comes from its end pointer.
      char buffer[24];
      sink.Put(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr - buffer);
   }

   template <typename Sink>
   static void PutPointer(Sink& sink, uint64_t value) {
      char digits[16];
      // Fills the digits from the right, four bits at a time, and does not stop at zero, so the
      // width is fixed: 255 becomes "00000000000000ff".
      for (int i = 15; i >= 0; --i, value >>= 4) {
         digits[i] = kLowerHexDigits[value & 15];
      }
      sink.Put(digits, sizeof digits);
   }

   template <typename Sink>
   static void PutText(Sink& sink, const std::string& text) {
      // Goes by size and not by a terminating null, so null bytes inside a string are kept.
      sink.Put(text.data(), text.size());
   }

   template <typename Sink>
   static void PutThrowable(Sink& sink, const Throwable* exception) {
      PutText(sink, DescribeException(exception));
      const int32_t count = Service::GetDebugConfig().exceptionBacktraceLogSize;
      const System::Backtrace* backtrace = exception->GetBacktrace();
      // With a limit of 0 or an exception without a backtrace, only the class and message are
      // written and no line break follows.
      if (count > 0 && backtrace) {
         std::string frames;
         backtrace->Format(frames, 2, CountCommonFrames(backtrace->GetStacktrace()), count, 2);
         sink.Put("\n", 1);
         PutText(sink, frames);
      }
   }

   // Works in two steps. The first switch returns for kinds that need no null check: plain values,
   // strings taken by reference, raw pointers, which print a null as 16 zeros, and custom values,
   // whose union may not hold a pointer at all. The kinds that remain hold a pointer that may be
   // null, so it is tested once before the second switch follows it.
   template <typename Sink>
   static void PutArgument(Sink& sink, const PrintFormatter& argument) {
      const PrintFormatter::FormatValue& value = argument._value;
      const char* format = argument._format;
      constexpr auto kNull = std::string_view("(null)");
      switch (argument._kind) {
         case kBool:
            return value.boolean ? sink.Put("true", 4) : sink.Put("false", 5);
         case kChar:
            return sink.Put(&value.character, 1);
         case kCharFormat:
            // The format gets an int, so 'A' with "%03d" prints "065". Five bytes hold "-128", the
            // longest plain decimal value of a signed char, and its null.
            return PutFormatted(sink, format, static_cast<int>(value.character), 5);
         case kInt32:
            return PutNumber(sink, value.int32);
         case kInt32Format:
            return PutFormatted(sink, format, value.int32, 24);
         case kUInt32:
            return PutNumber(sink, value.uint32);
         case kUInt32Format:
            return PutFormatted(sink, format, value.uint32, 24);
         case kInt64:
            return PutNumber(sink, value.int64);
         case kInt64Format:
            return PutFormatted(sink, format, value.int64, 50);
         case kUInt64:
            return PutNumber(sink, value.uint64);
         case kUInt64Format:
            return PutFormatted(sink, format, value.uint64, 50);
         case kPointer:
            return PutPointer(sink, value.uint64);
         case kPointerFormat:
            return PutFormatted(sink, format, value.uint64, 20);
         case kFloat:
            // A float passes through variable arguments as a double. The longest finite text, that
            // of the negative maximum, has a sign, 39 digits and ".000000": 47 characters, which
            // fit.
            return PutFormatted(sink, "%f", static_cast<double>(value.single), 50);
         case kFloatFormat:
            return PutFormatted(sink, format, static_cast<double>(value.single), 50);
         case kDouble:
            return PutFormatted(sink, "%g", value.real, 50);
         case kDoubleFormat:
            return PutFormatted(sink, format, value.real, 50);
         case kString:
            return PutText(sink, *static_cast<const std::string*>(value.pointer));
         case kCustom:
            // Custom functions know only Writer, so a string sink lends them a StackStringWriter
            // for the call. They receive the format too and may ignore it.
            return sink.WithWriter(
                  [&](Writer* writer) { argument._function(writer, argument._value, format); });
      }
      if (!value.pointer) {
         return sink.Put(kNull.data(), kNull.size());
      }
      switch (argument._kind) {
         case kText: {
            const auto* text = static_cast<const char*>(value.pointer);
            return sink.Put(text, strlen(text));
         }
         case kObject:
            return PutText(sink, static_cast<const Object*>(value.pointer)->ToString());
         case kXmlNode:
            return sink.WithWriter([&](Writer* writer) {
               Detail::PrintXmlNode(writer, static_cast<const Xml::Node*>(value.pointer));
            });
         case kStdException:
            return PutText(sink,
                           DescribeException(static_cast<const std::exception*>(value.pointer)));
         case kThrowable:
            // Separate from kStdException because only a Throwable brings a backtrace.
            return PutThrowable(sink, static_cast<const Throwable*>(value.pointer));
      }
      NOT_REACHED();
   }

   // `run` marks the start of the text not yet written. With 7 as the argument, "%%1%1" goes like
   // this: the first percent sign is written and the second skipped, then "1" is written as plain
   // text, then the argument, which gives "%17".
   template <typename Sink>
   static void Run(Sink sink, const char* format, const PrintFormatter* arguments, size_t count) {
      const char* run = format;
      while (true) {
         const char* percent = strchr(run, '%');
         if (!percent) {
            const size_t rest = strlen(run);
            if (rest > 0) {
               sink.Put(run, rest);
            }
            return;
         }
         const char next = percent[1];
         // A character below '1' wraps to a huge index, which the range check on `next` rejects.
         // With two arguments, "%3" has index 2 and stays as text. Only one digit is read, so
         // "%10" is the first argument followed by "0".
         const size_t index = static_cast<size_t>(next - '1');
         const bool isArgument = next >= '1' && next <= '9' && index < count;
         // "%%" and what is no argument keep one percent sign in the plain run.
         const size_t plain = percent - run + (next != '\0' && !isArgument ? 1 : 0);
         if (plain > 0) {
            sink.Put(run, plain);
         }
         // A percent sign that ends the message is dropped; the text before it has been written by
         // now.
         if (next == '\0') {
            return;
         }
         // For "%x" the percent sign has already gone out with the plain run, so the next run
         // starts at "x". An argument's digit or a second percent sign is skipped as well.
         run = percent + 1;
         if (isArgument) {
            PutArgument(sink, arguments[index]);
            ++run;
         } else if (next == '%') {
            ++run;
         }
      }
   }

   static void Reserve(std::string& out, const char* format, const PrintFormatter* arguments,
                       size_t count) {
      // Takes two characters off for each argument's "%" and digit, guarded because the unsigned
      // difference would wrap for a short message. "%1 read %2 bytes in %3 ms" has 25 characters,
      // so 19 remain; with "connection 17", 5 and "12" the arguments add 13 + 2 + 2, for an
      // estimate of 36 where the text needs 35. An argument used twice or not at all makes it less
      // exact.
      const size_t plain = strlen(format);
      size_t size = out.size() + (plain > 2 * count ? plain - 2 * count : 0);
      for (size_t i = 0; i < count; ++i) {
         size += arguments[i].GetSize();
      }
      if (out.capacity() < size) {
         out.reserve(size);
      }
   }
};

namespace {

// Lets constructors fill the union in their initializer lists; plain braces would set its first
// member, the bool.
PrintFormatter::FormatValue PointerValue(const void* pointer) {
   PrintFormatter::FormatValue value;
   value.pointer = pointer;
   return value;
}

}  // namespace

// There is no format kind for bool: a format is stored but not used, so false with "%d" still
// prints "false".
PrintFormatter::PrintFormatter(bool value, const char* format) : _kind(kBool), _format(format) {
   _value.boolean = value;
}

// Whether a format is given picks the kind. Without one the value is written directly; with one it
// goes through PutFormatted. The integer, raw pointer and floating-point constructors choose the
// same way.
PrintFormatter::PrintFormatter(char value, const char* format)
      : _kind(format ? kCharFormat : kChar), _format(format) {
   _value.character = value;
}

// Printed as a character and not as a number: 65 gives "A".
PrintFormatter::PrintFormatter(signed char value, const char* format)
      : PrintFormatter(static_cast<char>(value), format) {}

PrintFormatter::PrintFormatter(int value, const char* format)
      : _kind(format ? kInt32Format : kInt32), _format(format) {
   _value.int32 = value;
}

PrintFormatter::PrintFormatter(unsigned int value, const char* format)
      : _kind(format ? kUInt32Format : kUInt32), _format(format) {
   _value.uint32 = value;
}

PrintFormatter::PrintFormatter(long value, const char* format)
      : _kind(format ? kInt64Format : kInt64), _format(format) {
   _value.int64 = value;
}

PrintFormatter::PrintFormatter(unsigned long value, const char* format)
      : _kind(format ? kUInt64Format : kUInt64), _format(format) {
   _value.uint64 = value;
}

// Relies on long being as wide as long long, as on 64-bit Linux; a narrower long would lose the
// upper bits.
PrintFormatter::PrintFormatter(long long value, const char* format)
      : PrintFormatter(static_cast<long>(value), format) {}

PrintFormatter::PrintFormatter(unsigned long long value, const char* format)
      : PrintFormatter(static_cast<unsigned long>(value), format) {}

// Keeps the bare pointer. Null is allowed and prints "(null)"; other text must end with a null
// byte, because its length is measured only when needed.
PrintFormatter::PrintFormatter(const char* value, const char* format)
      : _kind(kText), _value(PointerValue(value)), _format(format) {}

PrintFormatter::PrintFormatter(const std::string& value, const char* format)
      : _kind(kString), _value(PointerValue(&value)), _format(format) {}

// Has no kind of its own and prints as a custom value. The union holds the address of the view
// object, not of its characters, so both have to live until printing. The lambda captures nothing
// and can therefore become a plain function pointer.
PrintFormatter::PrintFormatter(const std::string_view& value, const char* format)
      : PrintFormatter(
              [](Writer* writer, const FormatValue& text, const char*) {
                 const auto& view = *static_cast<const std::string_view*>(text.pointer);
                 writer->Write(view.data(), static_cast<int32_t>(view.size()));
              },
              PointerValue(&value), format) {}

PrintFormatter::PrintFormatter(const Object* value, const char* format)
      : _kind(kObject), _value(PointerValue(value)), _format(format) {}

PrintFormatter::PrintFormatter(const void* value, const char* format)
      : _kind(format ? kPointerFormat : kPointer), _value(PointerValue(value)), _format(format) {}

PrintFormatter::PrintFormatter(float value, const char* format)
      : _kind(format ? kFloatFormat : kFloat), _format(format) {
   _value.single = value;
}

PrintFormatter::PrintFormatter(double value, const char* format)
      : _kind(format ? kDoubleFormat : kDouble), _format(format) {
   _value.real = value;
}

PrintFormatter::PrintFormatter(const Xml::Node* value, const char* format)
      : _kind(kXmlNode), _value(PointerValue(value)), _format(format) {}

PrintFormatter::PrintFormatter(const std::exception* value, const char* format)
      : _kind(kStdException), _value(PointerValue(value)), _format(format) {}

PrintFormatter::PrintFormatter(const Throwable* value, const char* format)
      : _kind(kThrowable), _value(PointerValue(value)), _format(format) {}

// The one constructor that sets `_function`, which PutArgument calls for kCustom alone.
PrintFormatter::PrintFormatter(FormatFunction function, FormatValue value, const char* format)
      : _kind(kCustom), _value(value), _function(function), _format(format) {}

void PrintFormatter::Print(Writer* writer) const {
   WriterSink sink{writer};
   FormatEngine::PutArgument(sink, *this);
}

void PrintFormatter::PrintToString(std::string& out) const {
   // Empties the target first, so `out` must not be the string this formatter refers to: it would
   // be gone before it is read.
   out.clear();
   AppendToString(out);
}

void PrintFormatter::AppendToString(std::string& out) const {
   StringSink sink{out};
   FormatEngine::PutArgument(sink, *this);
}

std::string PrintFormatter::ToString() const {
   std::string text;
   AppendToString(text);
   return text;
}

// Feeds only Reserve, so a wrong estimate costs memory or another growth but never cuts the text.
// A null text counts 6, the length of "(null)".
size_t PrintFormatter::GetSize() const {
   switch (_kind) {
      case kBool:
         return _value.boolean ? 4 : 5;
      case kChar:
      case kCharFormat:
         return 1;
      case kInt32:
      case kInt32Format:
      case kUInt32:
      case kUInt32Format:
         // Signed values are judged by their unsigned bits: -12 reads as 4294967284 and gets 11,
         // the length of "-2147483648". The 64-bit kinds do likewise with 20.
         return _value.uint32 < 100 ? 2 : _value.uint32 < 10000 ? 4 : 11;
      case kInt64:
      case kInt64Format:
      case kUInt64:
      case kUInt64Format:
         return _value.uint64 < 1000000 ? 6 : 20;
      case kText:
         return _value.pointer ? strlen(static_cast<const char*>(_value.pointer)) : 6;
      case kString:
         return static_cast<const std::string*>(_value.pointer)->size();
      case kObject:
      case kStdException:
      case kThrowable:
         // A fixed guess, since the real length would mean building the text twice.
         return 200;
      case kPointer:
      case kPointerFormat:
         return 16;
      case kFloat:
      case kFloatFormat:
      case kDouble:
      case kDoubleFormat:
         return 22;
      case kXmlNode:
         return 100;
      case kCustom:
         return 50;
   }
   NOT_REACHED();
}

namespace {

PrintFormatter::FormatValue IntValue(int32_t code) {
   PrintFormatter::FormatValue value;
   value.int32 = code;
   return value;
}

void WriteErrnoText(Writer* writer, const PrintFormatter::FormatValue& value, const char*) {
   char buffer[128];
   // This form of strerror_r returns the text, which need not lie in `buffer`, so only the
   // returned pointer is read.
   const char* text = strerror_r(value.int32, buffer, sizeof buffer);
   writer->Write(text, static_cast<int32_t>(strnlen(text, sizeof buffer - 1)));
}

}  // namespace

ErrnoFormatter::ErrnoFormatter(int32_t code) : PrintFormatter(WriteErrnoText, IntValue(code)) {}

std::string Detail::ASPrintInternal(const char* format, const PrintFormatter* arguments,
                                    size_t count) {
   std::string out;
   AppendToStringInternal(out, format, arguments, count);
   return out;
}

void Detail::AppendToStringInternal(std::string& out, const char* format,
                                    const PrintFormatter* arguments, size_t count) {
   // Runs before anything is written, so a good estimate means one growth at most. It may move the
   // characters of `out`, so no argument may be a char pointer into them.
   FormatEngine::Reserve(out, format, arguments, count);
   FormatEngine::Run(StringSink{out}, format, arguments, count);
}

void Detail::PrintInternal(Writer* writer, const char* format, const PrintFormatter* arguments,
                           size_t count) {
   // Has no string to reserve; the writer receives each plain run and argument as it comes.
   FormatEngine::Run(WriterSink{writer}, format, arguments, count);
}

}  // namespace Tarvex
