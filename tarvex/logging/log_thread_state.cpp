/*
 * Holds a thread's unfinished records and decides when a finished one reaches its output. Begin
 * opens a record on a stack, Append adds escaped text to the innermost one, and End passes it to
 * Submit, which writes it, parks it or drops it. Parked records wait in one queue until Settle
 * finds the thread idle. The state is thread-local and takes no lock, so Begin, Append, End and
 * Settle of one record have to run on the same thread.
 */
#include "tarvex/logging/log_thread_state.h"

#include <algorithm>
#include <utility>

#include "tarvex/logging/log_output_impl.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/system/thread_record.h"

namespace Tarvex::Service {

using System::threadRecord;

namespace {

// A destination that logs whenever it is written to would go on for ever. A panic that starts that
// deep still has its say.
constexpr int32_t kMaxNumber = 8;
constexpr int32_t kMaxNumberInPanic = 16;

// Memory that a thread keeps for its next record.
constexpr size_t kUsualCapacity = 2048;
constexpr size_t kMaxKeptCapacity = 64 * 1024;

// Made by the first record or context item of the thread.
constinit thread_local LogThreadState* ownState __attribute__((tls_model("initial-exec"))) =
      nullptr;

}  // namespace

LogThreadState& LogThreadState::Get() {
   if (!ownState) [[unlikely]] {
      ownState = new LogThreadState;
      if (!threadRecord.detached) {
         System::DetachAtThreadEnd();
      }
   }
   return *ownState;
}

LogThreadState* LogThreadState::Find() {
   return ownState;
}

void LogThreadState::Settle() {
   LogThreadState* const state = ownState;
   // After a nested record this returns at once; the call that follows the outermost record does
   // the work for all of them.
   if (!state || state->IsBusy()) {
      return;
   }
   if (!state->_parked.empty()) [[unlikely]] {
      state->WriteParked();
   }
   if (threadRecord.detached) [[unlikely]] {
      Release();
   }
}

void LogThreadState::Release() {
   delete std::exchange(ownState, nullptr);
}

namespace {

[[maybe_unused]] const auto releaseBefore = System::SetLogStateRelease(LogThreadState::Release);

}  // namespace

// One above whatever caused the record, be it an open record or a destination at work. While a
// destination writes number 1, its writer's record gets 2, and one logged by an argument of that
// record gets 3.
int32_t LogThreadState::NextNumber() const {
   return 1 + std::max(_numberInUse, _openCount > 0 ? _open[_openCount - 1].number : 0);
}

void LogThreadState::Begin(Logger::LogLevel level, const std::string& subsystem) {
   const int32_t number = NextNumber();
   if (_openCount == _open.size()) {
      _open.emplace_back().text.reserve(kUsualCapacity);
   }
   // The count rises only once the slot exists: if memory runs out before that, no record is open
   // and the outer ones are untouched.
   OpenRecord& record = _open[_openCount++];
   record.level = level;
   record.number = number;
   try {
      _prefix.Append(record.text, level, subsystem, context);
      if (number > 1) {
         record.text += "(Log recursion level " + std::to_string(number) + ") ";
      }
   } catch (...) {
      // The message matters more than a whole prefix.
   }
}

void LogThreadState::Append(const char* text, size_t length) {
   if (_openCount > 0) {
      AppendEscaped(_open[_openCount - 1].text, text, length);
   }
}

void LogThreadState::End(LogOutputImpl* output) {
   if (_openCount == 0) {
      return;
   }
   OpenRecord& record = _open[_openCount - 1];
   // Stays open until it is written: what is logged meanwhile needs a place of its own.
   struct Close {
      ~Close() {
         record.text.clear();
         if (record.text.capacity() > kMaxKeptCapacity) {
            record.text.shrink_to_fit();
         }
         --state->_openCount;
      }
      LogThreadState* state;
      OpenRecord& record;
   };
   // Its destructor also runs when the output throws, so the record is closed either way.
   const Close close{this, record};
   record.text += "\r\n";
   // IsBusy would be true here, since this record itself still counts as open; so a second open
   // one is looked for instead.
   Submit(output, {record.level, record.number, record.text},
          _openCount > 1 || _numberInUse > 0 || _writesParked);
}

void LogThreadState::Write(LogOutputImpl* output, Logger::LogLevel level, std::string_view text) {
   Submit(output, {level, NextNumber(), text}, IsBusy());
}

void LogThreadState::Submit(LogOutputImpl* output, const LogRecord& record, bool park) {
   if (Platform::IsPanicking()) [[unlikely]] {
      if (record.number <= kMaxNumberInPanic) {
         WriteParked();
         output->WriteInPanic(record);
      }
   } else if (record.number > kMaxNumber) {
      // Number 8 is still written, 9 is dropped.
      return;
   } else if (park) {
      _parked.push_back({output, record.level, record.number, std::string(record.text)});
   } else {
      output->WriteRecord(record);
   }
}

void LogThreadState::WriteParked() {
   const bool outer = std::exchange(_writesParked, true);
   while (!_parked.empty()) {
      const ParkedRecord parked = std::move(_parked.front());
      // Taken out before it is written: a panic raised by the writer comes back into this function
      // and must go on with the next one.
      _parked.pop_front();
      const LogRecord record{parked.level, parked.number, parked.text};
      if (Platform::IsPanicking()) {
         parked.output->WriteInPanic(record);
      } else {
         parked.output->WriteRecord(record);
      }
   }
   _writesParked = outer;
}

LogThreadState::DestinationInUse::DestinationInUse(int32_t number)
      : _state(Get()), _outerNumber(std::exchange(_state._numberInUse, number)) {}

LogThreadState::DestinationInUse::~DestinationInUse() {
   _state._numberInUse = _outerNumber;
}

}  // namespace Tarvex::Service
