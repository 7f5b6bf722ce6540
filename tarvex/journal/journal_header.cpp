/*
 * Turns the payload of a journal's first record into a header object and back. The decoding
 * constructor checks the lengths it finds against what is left of the payload, and copies the
 * parts out, so that the object does not depend on the caller's buffer. An object made from values
 * goes to a Writer through Serialize, in the same layout.
 */
#include "tarvex/journal/journal_header.h"

#include <cstring>

#include "tarvex/journal/jrnl_exception.h"

namespace Tarvex::Service {

namespace {

// What a header begins with, little-endian. The data follow, then the id's length with its NUL,
// then the id.
struct Start {
   uint32_t version;
   uint32_t tag;
   uint32_t callerId;
   uint32_t dataSize;
};

}  // namespace

JrnlHeader::JrnlHeader(std::string_view payload) {
   const auto require = [](bool isWhole) {
      if (!isWhole) {
         throw JrnlException("Buffer is too small to have a full record. Journal might be corrupt");
      }
   };
   // The least payload: no data, and an id that is nothing but its NUL.
   constexpr size_t kSmallest = sizeof(Start) + sizeof(uint32_t) + 1;
   require(payload.size() >= kSmallest);
   Start start;
   memcpy(&start, payload.data(), sizeof start);
   // The check above keeps this subtraction from wrapping. With 25 bytes and a dataSize of 88 it
   // compares 4 with 88 and throws.
   require(payload.size() - kSmallest >= start.dataSize);
   _version = start.version;
   _tag = start.tag;
   _callerId = start.callerId;
   _callerData = payload.substr(sizeof start, start.dataSize);

   payload.remove_prefix(sizeof start + start.dataSize);
   uint32_t count;
   memcpy(&count, payload.data(), sizeof count);
   payload.remove_prefix(sizeof count);
   require(payload.size() >= count);
   // The first NUL must be the last counted byte: "1.0" has the count 4 and its NUL at index 3. A
   // count of 1 passes and gives an empty id, which CheckIntegrity refuses later.
   if (count == 0 || payload.find('\0') != count - 1) {
      throw JrnlException("Unexpected character found in the header. Perhaps corrupt journal");
   }
   _journalId = payload.substr(0, count - 1);
}

JrnlHeader::JrnlHeader(const std::string& journalId, uint32_t version, uint32_t tag,
                       uint32_t callerId, const void* callerData, uint32_t callerDataSize)
      : _version(version), _tag(tag), _callerId(callerId), _journalId(journalId) {
   if (callerData) {
      _callerData.assign(static_cast<const char*>(callerData), callerDataSize);
   }
}

uint64_t JrnlHeader::Serialize(Writer* writer) const {
   if (!CheckIntegrity()) {
      throw JrnlException("Serializing Invalid Header");
   }
   const Start start{_version, _tag, _callerId, static_cast<uint32_t>(_callerData.size())};
   const auto count = static_cast<uint32_t>(_journalId.size() + 1);
   writer->Write(reinterpret_cast<const char*>(&start), sizeof start);
   writer->Write(_callerData.data(), static_cast<int32_t>(_callerData.size()));
   writer->Write(reinterpret_cast<const char*>(&count), sizeof count);
   writer->Write(_journalId.c_str(), static_cast<int32_t>(count));
   return GetSize();
}

bool JrnlHeader::IsValid(uint32_t version, uint32_t tag) const {
   return CheckIntegrity() && _version == version && _tag == tag;
}

}  // namespace Tarvex::Service
