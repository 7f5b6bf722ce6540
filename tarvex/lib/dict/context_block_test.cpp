#include "tarvex/lib/dict/context_block.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <string>
#include <vector>

#include "tarvex/lib/dict/platform_functions.h"
#include "tarvex/lib/string/base64.h"
#include "tarvex/platform/module.h"

namespace {

struct Frame {
   std::string _module;
   uint32_t _offset;
};

struct Record {
   uint32_t _count = 0;
   std::string _text;
   std::vector<Frame> _frames;
   size_t _names = 0;
};

// Reads a block as whoever gets the log would.
Record Decode(const std::string& block) {
   EXPECT_EQ(block.substr(0, 9), "[context]");
   EXPECT_EQ(block.substr(block.size() - 10), "[/context]");
   std::string bytes(1024, '\0');
   size_t size = 0;
   EXPECT_TRUE(Base64_Decode(block.substr(9, block.size() - 19).c_str(),
                             reinterpret_cast<uint8_t*>(bytes.data()), bytes.size(), &size));
   EXPECT_LE(size, 640U);
   EXPECT_EQ(bytes.substr(0, 6), "\xCC\xAA\xBB\x01S\x04");
   Record record;
   record._count = static_cast<uint8_t>(bytes[14]);
   record._text = bytes.c_str() + 15;
   std::map<int, std::string> modules;
   for (size_t at = 15 + record._text.size() + 1; at < size;) {
      const auto first = static_cast<uint8_t>(bytes[at++]);
      Frame frame{"", 0};
      const int length = first & 0x80 ? 4 : 3;
      for (int i = 0; i < length; i++) {
         frame._offset |= uint32_t{static_cast<uint8_t>(bytes[at++])} << (8 * i);
      }
      const int index = first & 0x7F;
      if (!modules.contains(index)) {
         EXPECT_EQ(index, static_cast<int>(modules.size()));
         modules[index] = bytes.c_str() + at;
         at += modules[index].size() + 1;
      }
      frame._module = modules[index];
      record._frames.push_back(frame);
   }
   record._names = modules.size();
   return record;
}

std::string Encode(const std::vector<void*>& frames, const char* text) {
   std::string buffer(1024, '#');
   EXPECT_EQ(Util_BacktraceContextBlock(static_cast<int32_t>(frames.size()), frames.data(),
                                        buffer.data(), 1024, text),
             1);
   return buffer.c_str();
}

}  // namespace

TEST(ContextBlock, TellsTheFramesThatWentIn) {
   const std::vector<void*> frames = {
         reinterpret_cast<void*>(&Encode), reinterpret_cast<void*>(&qsort),
         reinterpret_cast<void*>(&Decode), reinterpret_cast<void*>(16)};
   const Record record = Decode(Encode(frames, "component"));
   EXPECT_EQ(record._count, 4U);
   EXPECT_EQ(record._text, "component");
   EXPECT_EQ(record._names, 3U);
   ASSERT_EQ(record._frames.size(), frames.size());
   for (size_t i = 0; i < 3; i++) {
      Tarvex::Platform::Module module;
      ASSERT_TRUE(Tarvex::Platform::FindModule(frames[i], module));
      EXPECT_TRUE(module.path.ends_with("/" + record._frames[i]._module)) << module.path;
      EXPECT_EQ(module.base + record._frames[i]._offset, reinterpret_cast<uintptr_t>(frames[i]));
   }
   EXPECT_EQ(record._frames[3]._module, "");
   EXPECT_EQ(record._frames[3]._offset, 16U);
}

TEST(ContextBlock, StaysWithinItsRecord) {
   const std::vector<void*> many(100, reinterpret_cast<void*>(&Encode));
   const Record record = Decode(Encode(many, "x"));
   EXPECT_EQ(record._count, 64U);
   EXPECT_EQ(record._frames.size(), 64U);
   EXPECT_EQ(Decode(Encode(many, std::string(5000, 'x').c_str()))._text, std::string(624, 'x'));
   char small[1023];
   EXPECT_EQ(Util_BacktraceContextBlock(0, nullptr, small, sizeof small, "x"), 0);
}

TEST(PlatformFunctions, EndsWhereTheTableEnds) {
   EXPECT_STREQ(Win32Dyn_LookupEntry(43), "CheckTokenMembership");
   EXPECT_EQ(Win32Dyn_LookupEntry(51), nullptr);
   EXPECT_EQ(Win32Dyn_LookupEntry(-1), nullptr);
}
