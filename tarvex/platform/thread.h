#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>

namespace Tarvex::Platform {

// The calling thread's id: unique in the system among living threads, never 0, asked of the system
// once a thread.
uint32_t ThreadId();

// Whether the calling thread runs main. When that returns, the process ends.
bool IsMainThread();

// Gives up the rest of the time slice.
void YieldThread();

// Sleeps at least this long; without a time it yields.
void Sleep(std::chrono::milliseconds time);

// Runs the function on a new thread that nobody needs to join. However small a stack is asked for,
// it has 512 KB. It is the process itself, also when its creator impersonates a user. The function
// must not be left by an exception. False when the system refuses.
bool StartThread(std::function<void()> function, size_t stackSize);

// Calls `function` when the calling thread ends, after the destructors of its thread_local objects.
// A thread has one such function; set again while it runs, it is called again, a few times at most.
// The thread that ends the process does not call it.
void CallAtThreadEnd(void (*function)());

// The calling thread's name for debuggers and system tools, which know its first 15 bytes.
void SetThreadName(const std::string& name);

// Tells the processor that the thread spins on a value which another thread is about to change.
inline void SpinPause() {
#if defined(__x86_64__) || defined(__i386__)
   __builtin_ia32_pause();
#elif defined(__aarch64__)
   asm volatile("yield");
#endif
}

}  // namespace Tarvex::Platform
