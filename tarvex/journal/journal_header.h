/*
 * Holds the decoded first record of a journal and gives read access to its parts. Neither
 * constructor compares the version or the tag with the constants here, so whoever decodes a
 * payload has to ask IsValid before relying on it.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tarvex/core/object.h"
#include "tarvex/core/reader_writer.h"

namespace Tarvex::Service {

// The first record of a journal: whose it is, and data of its creator's. Does not change.
class TARVEX_API JrnlHeader : public ObjectImpl {
public:
   static constexpr uint32_t kVersion = 2;
   static constexpr uint32_t kTag = 0xFAB5D00D;

   // Decodes a payload. Throws JrnlException.
   explicit JrnlHeader(std::string_view payload);
   JrnlHeader(const std::string& journalId, uint32_t version, uint32_t tag, uint32_t callerId,
              const void* callerData, uint32_t callerDataSize);

   uint64_t Serialize(Writer* writer) const;
   bool IsValid(uint32_t version, uint32_t tag) const;
   // Both constructors let an empty id through; Serialize and IsValid are where it is refused.
   bool CheckIntegrity() const { return !_journalId.empty(); }

   uint32_t GetVersion() const { return _version; }
   uint32_t GetTag() const { return _tag; }
   uint32_t GetCallerId() const { return _callerId; }
   const std::string& GetCallerData() const { return _callerData; }
   const std::string& GetJournalId() const { return _journalId; }
   // 16 bytes of fixed numbers, 4 for the id's length and 1 for its NUL make 21. Without data, the
   // id "1.0" gives 24.
   uint64_t GetSize() const { return uint64_t{21} + _callerData.size() + _journalId.size(); }

private:
   uint32_t _version;
   uint32_t _tag;
   uint32_t _callerId;
   std::string _callerData;
   std::string _journalId;
};

}  // namespace Tarvex::Service
