/*
 * Checks the text that the formatter yields for positions, for kinds of values, for overlong
 * formats and for its targets. Single values are printed through a PrintFormatter, whole messages
 * through ASPrint, AppendToString and Print.
 */
#include "tarvex/core/print_formatter.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <filesystem>
#include <limits>

#include "tarvex/core/exception.h"
#include "tarvex/core/reader_writer.h"

using namespace Tarvex;

TEST(PrintFormatter, PlacesArgumentsByPosition) {
   EXPECT_EQ(ASPrint("%1 and %2, %1", "a", 2), "a and 2, a");
   EXPECT_EQ(ASPrint("100%% of %1", "it"), "100% of it");
   EXPECT_EQ(ASPrint("%", 1), "");
   EXPECT_EQ(ASPrint("%x %0 %3 %1", 1, 2), "%x %0 %3 1");
   EXPECT_EQ(ASPrint("%10", 7), "70");
   EXPECT_EQ(ASPrint("%%1%1", 7), "%17");
}

TEST(PrintFormatter, WritesEveryKind) {
   // Taking a PrintFormatter lets braces pass a value with its format. The temporaries live until
   // the full expression ends, so the text is made in time.
   const auto text = [](const PrintFormatter& formatter) { return formatter.ToString(); };
   EXPECT_EQ(text(true), "true");
   EXPECT_EQ(text({false, "%d"}), "false");
   EXPECT_EQ(text('c'), "c");
   EXPECT_EQ(text({'A', "%03d"}), "065");
   EXPECT_EQ(text(0), "0");
   EXPECT_EQ(text(-12), "-12");
   EXPECT_EQ(text(4000000000u), "4000000000");
   EXPECT_EQ(text({7, "%05d"}), "00007");
   EXPECT_EQ(text(std::numeric_limits<int64_t>::min()), "-9223372036854775808");
   EXPECT_EQ(text(std::numeric_limits<uint64_t>::max()), "18446744073709551615");
   // "I64" is no standard length prefix; the case needs Str_Snprintf to accept it.
   EXPECT_EQ(text({uint64_t{255}, "%016I64x"}), "00000000000000ff");
   EXPECT_EQ(text(static_cast<const char*>(nullptr)), "(null)");
   EXPECT_EQ(text(static_cast<const Object*>(nullptr)), "(null)");
   EXPECT_EQ(text(static_cast<const Throwable*>(nullptr)), "(null)");
   EXPECT_EQ(text(static_cast<const void*>(nullptr)), "0000000000000000");
   EXPECT_EQ(text(1.5f), "1.500000");
   EXPECT_EQ(text(0.1), "0.1");
   EXPECT_EQ(text({3.14159, "%.2f"}), "3.14");
   // The length is given because a bare literal would end at the null byte.
   const std::string binary("a\0b", 3);
   EXPECT_EQ(text(binary), binary);
   // The temporary view lives until ASPrint returns. Inside it is a const reference, which avoids
   // the deleted overload for temporaries.
   EXPECT_EQ(ASPrint("%1.", std::string_view(binary).substr(2)), "b.");
   EXPECT_EQ(text(ErrnoFormatter(2)), "No such file or directory");
}

// Would leave the formatter with a text that has gone.
static_assert(!std::is_constructible_v<PrintFormatter, const std::filesystem::path&>);

TEST(PrintFormatter, CutsWhatACallersFormatMakesTooLong) {
   const std::string text = PrintFormatter(5, "%0100d").ToString();
   // The limit for a 32-bit value is 24 bytes, one of them for the terminating null.
   EXPECT_EQ(text, std::string(23, '0'));
}

TEST(PrintFormatter, ReplacesOrAppends) {
   std::string target = "old";
   PrintFormatter(5).AppendToString(target);
   EXPECT_EQ(target, "old5");
   PrintFormatter(5).PrintToString(target);
   EXPECT_EQ(target, "5");
   AppendToString(target, "-%1", "x");
   EXPECT_EQ(target, "5-x");
}

TEST(PrintFormatter, WritesTheSameToAWriter) {
   Ref<StringWriter> writer = CreateStringWriter();
   const InvalidStateException exception("broken");
   // The writer is both target and first argument. Its own text is taken before anything is
   // written, so the result starts with "|". The cast selects the kind without a backtrace, which
   // keeps the expected text fixed.
   Print(writer.Get(), "%1|%2|%3", writer, static_cast<const std::exception*>(&exception), 0.5);
   EXPECT_EQ(writer->GetString(), "|Tarvex::InvalidStateException(broken)|0.5");
}
