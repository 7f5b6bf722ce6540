#pragma once

#include <string>
#include <vector>

#include "tarvex/core/object.h"

namespace Tarvex::Service {

// Where a journal keeps its records. A record is a 32-bit little-endian length and as many bytes of
// payload: it is written as its caller framed it, and read without its length. One thread at a
// time.
class TARVEX_API JrnlPersistenceProvider : public virtual Object {
public:
   // What identifies the store.
   virtual std::string GetJournalID() = 0;
   // Appends a record, and returns when it is on the disk. Throws JrnlException, with only whole
   // records left in the store.
   virtual void WriteRecord(const std::string& record) = 0;
   // Reads the next record after RewindToStart. False, with `eof` set, when there is none; false
   // alone after an error.
   virtual bool ReadRecord(std::string& payload, bool& eof) = 0;
   virtual void RewindToStart() = 0;
   virtual bool DeleteJournal() = 0;
   // Appends the payloads of all records. False when an error, not their end, ended the reading.
   virtual bool GetRecords(std::vector<std::string>& payloads) = 0;
   // Gives up what reading keeps open.
   virtual void Close() = 0;
};

}  // namespace Tarvex::Service
