#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <string>

#include "tarvex/api.h"

// What the threads of the process are doing, in their own words: for reports about a busy or hung
// process.
namespace Tarvex::System {

// Stand in a snapshot for states that did not fit, and for a thread that changed its states all the
// time.
inline constexpr char THREAD_STATE_OVERFLOW_TOKEN[] = "Overflow";
inline constexpr char THREAD_STATE_READFAILED_TOKEN[] = "Failed to read thread state";

// Adds a state of the calling thread, at most 255 bytes of text. Returns its id, with which the
// same thread removes it. Takes no lock: cheap enough for every task.
TARVEX_API uint64_t AddThreadState(const char* text);
TARVEX_API void RemoveThreadState(uint64_t id);

// Adds an entry for each living thread that ever had a state: its id and its states, oldest first.
// Each thread is read at most `attempts` times.
TARVEX_API void CopyThreadStates(std::map<int64_t, std::list<std::string>>& out,
                                 unsigned int attempts);

}  // namespace Tarvex::System
