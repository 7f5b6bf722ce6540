#include "tarvex/logging/console_log_writer.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <vector>

using namespace Tarvex;
using namespace Tarvex::Service;

// Other programs may write to the same output, between any two writes.
TEST(ConsoleLogWriter, WritesWholeRecords) {
   const std::string record = std::string(1500, 'x') + "\r\n--> " + std::string(1500, 'x') + "\r\n";
   const std::string endless(5000, 'y');
   const std::string text = record + record + endless;
   int ends[2];
   ASSERT_EQ(socketpair(AF_UNIX, SOCK_SEQPACKET, 0, ends), 0);  // which tells writes apart
   fflush(stdout);
   const int usual = dup(1);
   dup2(ends[1], 1);
   MakeRef<ConsoleLogWriter>()->Write(text.data(), static_cast<int32_t>(text.size()));
   dup2(usual, 1);
   close(usual);
   close(ends[1]);

   std::vector<std::string> writes;
   std::string buffer(text.size(), 0);
   for (ssize_t length; (length = read(ends[0], buffer.data(), buffer.size())) > 0;) {
      writes.push_back(buffer.substr(0, length));
   }
   close(ends[0]);
   EXPECT_EQ(writes, (std::vector<std::string>{record, record, endless.substr(0, 4096),
                                               endless.substr(4096)}));
}
