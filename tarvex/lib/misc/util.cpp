/*
 * Reads yes/no settings, sleeps for at least a given time and names threads for the log. The
 * three-way parser asks the yes/no parser first and looks at its own words only when that one
 * fails.
 */
#include <algorithm>
#include <chrono>
#include <cstring>
#include <initializer_list>

#include "tarvex/lib/misc/error_text.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/thread.h"

namespace {

bool IsOneOf(const char* text, std::initializer_list<const char*> words) {
   return std::any_of(words.begin(), words.end(),
                      [text](const char* word) { return strcasecmp(text, word) == 0; });
}

}  // namespace

bool Util_ParseBool(const char* text, bool* failed) {
   // An empty text means yes; null is in neither list, so it fails and gives false.
   const bool yes = text != nullptr && IsOneOf(text, {"", "true", "t", "yes", "y", "on", "1"});
   const bool no = text != nullptr && IsOneOf(text, {"false", "f", "no", "n", "off", "0"});
   if (failed != nullptr) {
      *failed = !yes && !no;
   }
   return yes;
}

int Util_ParseTriState(const char* text, bool* failed) {
   const bool value = Util_ParseBool(text, failed);
   if (*failed && text != nullptr && IsOneOf(text, {"default", "dontcare", "auto"})) {
      *failed = false;
      return -1;
   }
   return value ? 1 : 0;
}

void Util_SleepMicroseconds(int32_t count) {
   using namespace std::chrono;
   const microseconds duration(std::max(count, 0));
   const auto deadline = steady_clock::now() + duration;
   // Rounded up: 1500 microseconds become 2 milliseconds. A sleep that ends early is followed by
   // another for what is left.
   auto left = ceil<milliseconds>(duration);
   do {
      Tarvex::Platform::SleepMilliseconds(static_cast<uint32_t>(left.count()));
      left = ceil<milliseconds>(deadline - steady_clock::now());
   } while (left.count() > 0);
}

const char* Util_GetThreadName() {
   thread_local char name[32];
   // Thread-local storage starts as zeros, so an empty name marks the thread's first call.
   if (name[0] == '\0') {
      Str_Snprintf(name, sizeof name, "host-%u", Tarvex::Platform::ThreadId());
   }
   return name;
}
