/*
 * Tests the host, product and UUID functions, many of them from eight threads at once to show that
 * a value is made only once. The C library's name functions are replaced here, so the host is
 * "web1" with the domain "example.com" on every machine. Product state and host id last for the
 * whole process, so the order of the calls in a test matters. Child processes stand for other
 * users and for programs that end.
 */
#include <gtest/gtest.h>
#include <netdb.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "tarvex/lib/host/host_info.h"
#include "tarvex/lib/host/product_state.h"
#include "tarvex/lib/host/uuid.h"
#include "tarvex/lib/log/log.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/platform/host.h"

// They stand in for the C library's in this program.
extern "C" int gethostname(char* name, size_t size) noexcept {
   return snprintf(name, size, "web1") > 0 ? 0 : -1;
}
// Puts the domain behind whatever name is asked for. The answer lies in statics, so it stays valid
// after the call.
extern "C" int getaddrinfo(const char* name, const char*, const addrinfo*, addrinfo** found) {
   static char full[32];
   static addrinfo address{};
   snprintf(full, sizeof full, "%s.example.com", name);
   address.ai_canonname = full;
   *found = &address;
   return 0;
}
// The answer above was never allocated, so there is nothing to free.
extern "C" void freeaddrinfo(addrinfo*) noexcept {}

namespace {

std::string Take(char* text) {
   // The owner frees the text only after the returned string has been built from it.
   const Util_Owned<> owner(text);
   return text != nullptr ? text : "(null)";
}

// Calls the function on eight threads at once and returns the different results.
template <class Function>
auto AtOnce(Function function) {
   std::vector<decltype(function())> results(8);
   std::atomic<int> started{0};
   {
      // The inner scope ends the threads: each jthread joins when it is destroyed, so all results
      // are written before the set is made from them.
      std::vector<std::jthread> threads;
      for (auto& result : results) {
         threads.emplace_back([&] {
            ++started;
            // Holds each thread until all eight have started, so that the calls really overlap.
            while (started < 8) {
            }
            result = function();
         });
      }
   }
   return std::set(results.begin(), results.end());
}

std::atomic<int> warnings{0};

// The state can be set once in a process, so all checks of built-in values must come before the
// first set.
TEST(ProductState, BuiltInValuesStandUntilTheFirstSet) {
   Log_RegisterCustomOutput(
         0,
         [](int32_t, char* line) {
            // Adds one for exactly this line and zero for any other.
            warnings += std::string(line) == "Ignoring subsequent product state set\n";
         },
         kLogInfo);
   // The set compares pointers, not letters: one entry means that all threads got the same text.
   EXPECT_EQ(AtOnce(ProductState_GetRegistryPath).size(), 1u);
   EXPECT_STREQ(ProductState_GetName(), "Ostrel Harborline");
   // The built-in product code is 0 and shares no bit with any mask.
   EXPECT_FALSE(ProductState_IsProduct(0xFFFFFFFF));

   ProductState_Set(6, "Quay", "2.5", 42);
   ProductState_Set(1, "Other", "9", 9);
   EXPECT_EQ(warnings, 1);
   EXPECT_STREQ(ProductState_GetName(), "Quay");
   EXPECT_STREQ(ProductState_GetVersion(), "2.5");
   EXPECT_EQ(ProductState_GetBuildNumber(), 42u);
   // First asked for after the set, so it holds the new number, filled up to five digits.
   EXPECT_STREQ(ProductState_GetBuildNumberString(), "build-00042");
   // 6 has the bits 4 and 2, so mask 2 matches and mask 1 does not.
   EXPECT_TRUE(ProductState_IsProduct(2));
   EXPECT_FALSE(ProductState_IsProduct(1));
   // This path was made before the set and keeps the built-in name.
   EXPECT_STREQ(ProductState_GetRegistryPath(), "SOFTWARE\\Ostrel, Inc.\\Ostrel Harborline");
   EXPECT_EQ(Take(ProductState_GetRegistryPathForName("Quay")), "SOFTWARE\\Ostrel, Inc.\\Quay");
}

TEST(HostInfo, IdentityIsTheSameForEveryUser) {
   const auto identity = [] {
      std::string id;
      const bool known = Tarvex::Platform::GetMachineId(id);
      return std::tuple(known, id, Tarvex::Platform::GetHostName(),
                        Tarvex::Platform::GetHardwareAddress());
   };
   const auto mine = identity();
   const pid_t child = fork();
   if (child == 0) {
      // Only root can change its user. Without root the test fails here, in the child, unless the
      // change succeeds.
      const bool changed = geteuid() != 0 || setuid(65534) == 0;
      _exit(changed && identity() == mine ? 0 : 1);
   }
   int status = -1;
   ASSERT_EQ(waitpid(child, &status, 0), child);
   EXPECT_EQ(status, 0);
}

TEST(HostInfo, TheNameHasItsDomainButNotInTheMachineId) {
   EXPECT_EQ(AtOnce([] { return Take(Hostinfo_HostName()); }),
             std::set<std::string>{"web1.example.com"});
   // The same hash worked out by hand from the short name; with the domain it would differ.
   uint32_t expected = 5381;
   for (const unsigned char byte : std::string("web1")) {
      expected = expected * 33 + byte;
   }
   const auto ids = AtOnce([] {
      std::pair<uint32_t, uint64_t> id;
      Hostinfo_MachineID(&id.first, &id.second);
      return id;
   });
   ASSERT_EQ(ids.size(), 1u);
   EXPECT_EQ(ids.begin()->first, expected);
}

TEST(HostInfo, KnowsLivingProcesses) {
   EXPECT_EQ(Hostinfo_QueryProcessExistence(getpid()), 1);
   EXPECT_EQ(Hostinfo_QueryProcessExistence(1), 1) << "another user's process";
   const pid_t child = fork();
   if (child == 0) {
      pause();
   }
   EXPECT_EQ(Hostinfo_QueryProcessExistence(child), 1);
   kill(child, SIGKILL);
   siginfo_t info;
   // WNOWAIT waits for the end but leaves the child uncollected, which is the state to be tested.
   // The waitpid below collects it.
   ASSERT_EQ(waitid(P_PID, child, &info, WEXITED | WNOWAIT), 0);
   EXPECT_EQ(Hostinfo_QueryProcessExistence(child), 0) << "ended, but not collected";
   waitpid(child, nullptr, 0);
   EXPECT_EQ(Hostinfo_QueryProcessExistence(child), 0);
}

TEST(HostInfo, ModulePathIsThisProgram) {
   EXPECT_NE(Take(Hostinfo_GetModulePath(0)).find("lib_host_test"), std::string::npos);
   EXPECT_EQ(Take(Hostinfo_GetModulePath(2)), "(null)");
}

TEST(Uuid, TextForms) {
   const uint8_t bytes[] = {0x33, 0x22, 0x11, 0x00, 0x55, 0x44, 0x77, 0x66,
                            0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
   const std::string spaced = Take(UUID_FormatSpaced(bytes));
   EXPECT_EQ(spaced, "33 22 11 00 55 44 77 66-88 99 aa bb cc dd ee ff");
   const std::string refused = "(null)";
   // The refused texts have a last number of ff0, which is above 255, something behind the
   // sixteenth number, only fifteen numbers, a first number of 100 (256), or a negative one, which
   // wraps to a huge value.
   const std::pair<std::string, std::string> cases[] = {
         {spaced, "33221100-5544-7766-8899-aabbccddeeff"},
         {spaced + "0", refused},
         {spaced + " x", refused},
         {spaced.substr(0, 44), refused},
         {"100" + spaced.substr(2), refused},
         {"-1" + spaced.substr(2), refused},
         {"33221100-5544-7766-8899-aabbccddeeff", refused},
         {"", refused},
   };
   for (const auto& [text, joined] : cases) {
      char buffer[64];
      strcpy(buffer, text.c_str());
      // Text and result share one buffer, which works because the text is read completely before
      // anything is written.
      const char* const result = UUID_FormatRfc4122(buffer, buffer, sizeof buffer);
      EXPECT_EQ(result != nullptr ? result : refused, joined) << text;
   }
   // Room for eight characters and the closing zero, so the result is cut after the first field.
   char small[9];
   EXPECT_STREQ(UUID_FormatRfc4122(spaced.c_str(), small, sizeof small), "33221100");
}

TEST(Uuid, RandomOnesDiffer) {
   std::set<std::string> made;
   for (int i = 0; i < 1000; ++i) {
      made.insert(Take(UUID_CreateRandom()));
   }
   EXPECT_EQ(made.size(), 1000u);
   // The set is sorted, so if its first and last texts start with "52 ", all those between do too.
   EXPECT_EQ(made.begin()->substr(0, 3), "52 ");
   EXPECT_EQ(made.rbegin()->substr(0, 3), "52 ");
}

TEST(Uuid, HostIdHasBothForms) {
   // Pairs of pointers again: a single one means that both texts were made once and are shared.
   const auto texts =
         AtOnce([] { return std::pair(UUID_GetMachineGuid(), UUID_GetHardwareUuid()); });
   ASSERT_EQ(texts.size(), 1u) << "made once";
   const std::string guid = texts.begin()->first;
   const std::string hardware = texts.begin()->second;
   // 32 digits with 4 dashes make 36 characters; with 15 separators they make 47.
   ASSERT_EQ(guid.size(), 36u);
   ASSERT_EQ(hardware.size(), 47u);
   // The first field is turned round, the last is not.
   EXPECT_EQ(hardware.substr(0, 2), guid.substr(6, 2));
   // A byte takes three characters in the spaced form, so its fourth byte starts at 9. In the
   // joined form that byte comes first.
   EXPECT_EQ(hardware.substr(9, 2), guid.substr(0, 2));
   EXPECT_EQ(hardware.substr(45), guid.substr(34));
   std::string id;
   ASSERT_TRUE(Tarvex::Platform::GetMachineId(id));
   // An empty id means that the digest was used, which cannot be compared with it.
   if (!id.empty()) {
      std::string digits = guid;
      std::erase(digits, '-');
      EXPECT_EQ(digits, id);
   }
}

}  // namespace
