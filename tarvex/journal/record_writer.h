#pragma once

#include <cstdint>
#include <cstring>
#include <string>

#include "tarvex/core/reader_writer.h"

namespace Tarvex::Service {

// Builds one record in memory: room for its length, and behind that what is written.
class JournalRecordWriter : public ObjectImpl, public virtual Writer {
public:
   explicit JournalRecordWriter(uint64_t payloadSize) {
      _record.reserve(payloadSize + sizeof(uint32_t));
      _record.assign(sizeof(uint32_t), '\0');
   }

   void Write(const char* data, int32_t length) override {
      _record.append(data, static_cast<size_t>(length));
   }
   void Close() override {}

   // The whole record, with its length filled in.
   const std::string& Finish() {
      const auto length = static_cast<uint32_t>(_record.size() - sizeof(uint32_t));
      memcpy(_record.data(), &length, sizeof length);
      return _record;
   }

private:
   std::string _record;
};

}  // namespace Tarvex::Service
