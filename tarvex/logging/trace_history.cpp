#include "tarvex/logging/trace_history.h"

#include <algorithm>
#include <string>

#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Service {

namespace {

void AppendHex(std::string& out, uint64_t value) {
   for (int shift = 60; shift >= 0; shift -= 4) {
      out += kLowerHexDigits[value >> shift & 15];
   }
}

void AppendLine(std::string& out, uint64_t threadId, uint64_t address) {
   out += "Thread: ";
   AppendHex(out, threadId);
   out += " EIP : ";
   AppendHex(out, address);
   out += "\r\n";
}

void Put(Writer* out, const std::string& text) {
   out->Write(text.data(), static_cast<int32_t>(text.size()));
}

}  // namespace

TraceHistory::TraceHistory(int32_t capacity) : _entries(std::max(capacity, 1)) {}

void TraceHistory::Record(uint64_t threadId, uint64_t address) {
   if (address == 0) {
      return;
   }
   const System::Synchronized hold(this);
   const size_t next = (_current + 1) % _entries.size();
   _entries[_current] = {threadId, address};
   _entries[next] = {};
   _current = next;
}

void TraceHistory::DumpAll(Writer* out) {
   std::string text = "\n****** EIP HISTORY ******\n";
   {
      const System::Synchronized hold(this);
      for (const Entry& entry : _entries) {
         AppendLine(text, entry.threadId, entry.address);
      }
   }
   Put(out, text);
}

void TraceHistory::DumpRecent(Writer* out) {
   std::string text;
   {
      const System::Synchronized hold(this);
      const size_t size = _entries.size();
      for (size_t i = 1; i < size; ++i) {
         const Entry& entry = _entries[(_current + size - i) % size];
         if (entry.address == 0) {
            break;
         }
         AppendLine(text, entry.threadId, entry.address);
      }
   }
   Put(out, text);
}

}  // namespace Tarvex::Service
