/*
 * Keeps a journal in one file: a header record first, then a record for each entry or mark. The
 * calls that record something build an entry and append it under the mutex, and an entry's number
 * is its place among the records, end marks left out. Reading goes through Decode, which also
 * copes with the older record layout. The shared registry must be filled before an existing
 * journal is read or continued, since both decode its records.
 */
#include "tarvex/journal/basic_file_ops_journal.h"

#include <algorithm>

#include "tarvex/journal/file_persistence_provider.h"
#include "tarvex/journal/record_writer.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Service {

namespace {

JrnlEntryCreatorMap& SharedCreators() {
   // Allocated and not freed, so that journals still in use while the process exits find their
   // creators.
   static JrnlEntryCreatorMap& creators = *new JrnlEntryCreatorMap;
   return creators;
}

// Journals of old had 32-bit times. The same payload as it is written today.
std::string Widen(const std::string& payload) {
   constexpr size_t kEndOfTime = 8;
   if (payload.size() < kEndOfTime) {
      throw JrnlException("Record is too small to contain journal entry");
   }
   // Bytes 0 to 3 hold the operation number, 4 to 7 the old time. Four zero bytes behind them
   // become the upper half of a little-endian 64-bit time: a record of 20 bytes grows to 24, and
   // what stood at byte 8 moves to 12.
   return payload.substr(0, kEndOfTime) + std::string(4, '\0') + payload.substr(kEndOfTime);
}

}  // namespace

// Starts a new journal. It has no entries, so numbering begins at 0 without a count.
BasicFileOpsJournal::BasicFileOpsJournal(const std::string& id, const std::string& directory,
                                         Logger* logger, uint32_t callerId, const void* callerData,
                                         uint32_t callerDataSize)
      : _id(id), _directory(directory), _logger(logger), _nextNumber(0) {
   const std::string path = ComputeFilepath();
   const JrnlHeader header(id, JrnlHeader::kVersion, JrnlHeader::kTag, callerId, callerData,
                           callerDataSize);
   const auto record = MakeRef<JournalRecordWriter>(header.GetSize());
   header.Serialize(record.Get());
   // Stands outside the try: when this fails, there is no journal of ours to delete. When the
   // reader fails afterwards, the new file is removed, as no object would be left to own it.
   const auto writer = MakeRef<JrnlFilePersistenceProvider>(path, logger, record->Finish());
   try {
      _reader = MakeRef<JrnlFilePersistenceProvider>(path, logger);
   } catch (...) {
      writer->DeleteJournal();
      throw;
   }
   _writer = writer;
}

// Opens an existing journal. _nextNumber stays empty, which makes NextNumber count the entries
// when one is first added.
BasicFileOpsJournal::BasicFileOpsJournal(const std::string& id, const std::string& directory,
                                         Logger* logger)
      : _id(id), _directory(directory), _logger(logger) {
   const std::string path = ComputeFilepath();
   _writer = MakeRef<JrnlFilePersistenceProvider>(path, logger);
   _reader = MakeRef<JrnlFilePersistenceProvider>(path, logger);
   const Platform::MutexLock lock(_mutex);
   const JrnlHeader header(ReadHeaderRecord());
   if (!header.IsValid(JrnlHeader::kVersion, JrnlHeader::kTag)) {
      throw JrnlException("Unrecognized journal file");
   }
   // The file is found by its name, but the header must carry the same id, so a renamed file is
   // refused.
   if (header.GetJournalId() != id) {
      throw JrnlException(ASPrint("Journal ID mismatch: %1 vs. %2", id, header.GetJournalId()));
   }
}

std::string BasicFileOpsJournal::ComputeFilepath() const {
   return Platform::JoinPath(_directory, _id);
}

JrnlPersistenceProvider* BasicFileOpsJournal::GetStore() const {
   if (!_writer) {
      throw JrnlException("The journal " + _id + " has been deleted");
   }
   return _writer.Get();
}

std::string BasicFileOpsJournal::ReadHeaderRecord() const {
   // Called for its exception: _reader is reset together with _writer, so this keeps a deleted
   // journal from using a null reader.
   GetStore();
   std::string payload;
   bool eof = false;
   _reader->RewindToStart();
   const bool found = _reader->ReadRecord(payload, eof);
   // A program may hold many journals, but only so many open files.
   _reader->Close();
   // No record and no end of file means that reading failed; the end of file without a record
   // means that there is no header.
   if (!found && !eof) {
      throw JrnlIOException("Invalid journal file");
   }
   if (!found) {
      throw JrnlException("Invalid journal file");
   }
   return payload;
}

uint32_t& BasicFileOpsJournal::NextNumber() {
   if (!_nextNumber) {
      std::vector<std::string> payloads;
      if (!_reader->GetRecords(payloads)) {
         throw JrnlIOException("Failed to read the journal " + _id);
      }
      std::vector<Ref<BaseJrnlEntry>> entries;
      try {
         Decode(payloads, entries);
      } catch (const JrnlException& exception) {
         throw JrnlException("The journal " + _id + " is damaged: " + exception.what());
      }
      // Undo marks count, end marks do not, just as they were numbered when written. Two entries,
      // an undo mark and an end mark give 3, as 0 to 2 are taken. After an exception the number
      // stays unset, and the next call counts again.
      _nextNumber = std::count_if(entries.begin(), entries.end(), [](const auto& entry) {
         return !dynamic_cast<JrnlEndEntry*>(entry.Get());
      });
   }
   return *_nextNumber;
}

EntryInsertionResult BasicFileOpsJournal::Insert(BaseJrnlEntry& entry) {
   const std::string record = BuildRecord(entry);
   const Platform::MutexLock lock(_mutex);
   JrnlPersistenceProvider* const store = GetStore();
   // Must come before the write: a later count would include the new record, and a damaged journal
   // has to throw before anything is added.
   uint32_t& next = NextNumber();
   store->WriteRecord(record);
   // Raised after the write, so a record that could not be written uses up no number. The lock
   // covers both steps, which keeps the numbers in file order.
   return EntryInsertionResult(next++);
}

EntryInsertionResult BasicFileOpsJournal::FileOp(JrnlFileType type, const std::string& path,
                                                 bool isCreate) {
   return Insert(*MakeRef<JrnlFileEntry>(_logger.Get(), type, path, isCreate));
}

EntryInsertionResult BasicFileOpsJournal::DirectoryOp(const std::string& path, bool isCreate) {
   return Insert(*MakeRef<JrnlDirEntry>(_logger.Get(), path, isCreate));
}

EntryInsertionResult BasicFileOpsJournal::CreateRegularFile(const std::string& path) {
   return FileOp(JrnlFileType::kRegularFile, path, true);
}

EntryInsertionResult BasicFileOpsJournal::DeleteRegularFile(const std::string& path) {
   return FileOp(JrnlFileType::kRegularFile, path, false);
}

EntryInsertionResult BasicFileOpsJournal::CreateDiskFile(const std::string& path) {
   return FileOp(JrnlFileType::kDiskFile, path, true);
}

EntryInsertionResult BasicFileOpsJournal::DeleteDiskFile(const std::string& path) {
   return FileOp(JrnlFileType::kDiskFile, path, false);
}

EntryInsertionResult BasicFileOpsJournal::CreateDirectory(const std::string& path) {
   return DirectoryOp(path, true);
}

EntryInsertionResult BasicFileOpsJournal::DeleteDirectory(const std::string& path) {
   return DirectoryOp(path, false);
}

EntryInsertionResult BasicFileOpsJournal::AddIntFieldEntry(const std::string& name,
                                                           uint32_t value) {
   return Insert(*MakeRef<JrnlIntFieldEntry>(_logger.Get(), value, name));
}

EntryInsertionResult BasicFileOpsJournal::AddLongFieldEntry(const std::string& name,
                                                            int64_t value) {
   return Insert(*MakeRef<JrnlLongFieldEntry>(_logger.Get(), value, name));
}

EntryInsertionResult BasicFileOpsJournal::AddStringFieldEntry(const std::string& name,
                                                              const std::string& value) {
   // The entry gets the address of the caller's string. Insert serialises it before returning, so
   // the string need not live longer than this call.
   return Insert(*MakeRef<JrnlStringRefFieldEntry>(_logger.Get(), &value, name));
}

EntryInsertionResult BasicFileOpsJournal::UndoEntry(EntryInsertionResult former) {
   const Platform::MutexLock lock(_mutex);
   JrnlPersistenceProvider* const store = GetStore();
   uint32_t& next = NextNumber();
   // InsertUndo builds and writes the record itself, so this repeats the steps of Insert, in the
   // same order and for the same reasons.
   InsertUndo(_logger.Get(), store, former);
   return EntryInsertionResult(next++);
}

void BasicFileOpsJournal::Finish(bool success) {
   const Platform::MutexLock lock(_mutex);
   JrnlPersistenceProvider* const store = GetStore();
   NextNumber();  // the mark takes none, but must be found again, too
   EndJournal(_logger.Get(), store, success);
}

void BasicFileOpsJournal::Decode(const std::vector<std::string>& payloads,
                                 std::vector<Ref<BaseJrnlEntry>>& out) const {
   if (!payloads.empty()) {
      // The first record is the header. It is parsed for the exception that a bad one throws, and
      // the result is dropped.
      PersistenceRecordToHeader(payloads[0]);
   }
   bool isOld = false;  // some records have 32-bit times; what was added since has not
   for (size_t i = 1; i < payloads.size(); ++i) {
      try {
         out.push_back(PersistenceRecordToEntry(payloads[i]));
      } catch (const JrnlException&) {
         // The first entry decides: if it fails as written, the journal may be old. A later
         // failure in a journal not known to be old is damage.
         if (i > 1 && !isOld) {
            throw;
         }
         // Each record is tried as written first, since new ones may follow old ones. With two old
         // records and one new, the first two are widened and the third is read directly. If the
         // widened form fails as well, the exception ends the decoding.
         out.push_back(PersistenceRecordToEntry(Widen(payloads[i])));
         if (!isOld) {
            LogTo(_logger.Get(), Logger::kWarning, "Compensating for a change in timestamp size.");
         }
         isOld = true;
      }
   }
}

bool BasicFileOpsJournal::GetEntries(std::vector<Ref<BaseJrnlEntry>>& out) const {
   try {
      std::vector<std::string> payloads;
      bool isWhole = false;
      {
         // The lock covers the reading alone; the payloads are copies, so decoding them does not
         // hold up writers.
         const Platform::MutexLock lock(_mutex);
         GetStore();
         isWhole = _reader->GetRecords(payloads);
      }
      // Decoded before isWhole is looked at, so that the caller gets the entries in front of the
      // damage even when the answer is false.
      Decode(payloads, out);
      if (!isWhole) {
         throw JrnlException("Failed to read the journal " + _id);
      }
      return true;
   } catch (const JrnlException& exception) {
      LogTo(_logger.Get(), Logger::kError, "Journal failure: %1", &exception);
      return false;
   }
}

Ref<JrnlHeader> BasicFileOpsJournal::GetHeader() {
   try {
      const Platform::MutexLock lock(_mutex);
      // A deleted journal throws in ReadHeaderRecord and so gives null as well.
      return PersistenceRecordToHeader(ReadHeaderRecord());
   } catch (const JrnlException&) {
      return nullptr;
   }
}

void BasicFileOpsJournal::DeleteJournal() {
   const Platform::MutexLock lock(_mutex);
   // A journal whose file is still there goes on as before.
   DelJournal(_writer.Get());
   // From here on GetStore throws, which is how the other methods learn that the journal is gone.
   _writer.Reset();
   _reader.Reset();
}

const JrnlEntryCreatorMap* BasicFileOpsJournal::GetEntryCreatorMap() const {
   return &SharedCreators();
}

void BasicFileOpsJournal::JrnlRegisterEntryCreators(JrnlEntryCreatorMap* creators) {
   // Filling the same map twice throws at the first mark, before anything in it has changed.
   JrnlEntryCreatorMap& map = creators ? *creators : SharedCreators();
   BaseJrnlRegisterEntryCreators(map);
   RegisterEntryCreator(map, 4, CreateObject<JrnlDirEntry>);
   RegisterEntryCreator(map, 5, CreateObject<JrnlFileEntry>);
   RegisterEntryCreator(map, 6, CreateObject<JrnlIntFieldEntry>);
   RegisterEntryCreator(map, 8, CreateObject<JrnlLongFieldEntry>);
   RegisterEntryCreator(map, 7, CreateObject<JrnlStringFieldEntry>);
}

void BasicFileOpsJournal::JrnlUnregisterEntryCreators(JrnlEntryCreatorMap* creators) {
   JrnlEntryCreatorMap& map = creators ? *creators : SharedCreators();
   BaseJrnlUnregisterEntryCreators(map);
   // Relies on the numbers 4 to 8 having no gap. A new kind needs its number here, in the
   // registration above and in IS_VALID_OP.
   for (int32_t op = 4; op <= 8; ++op) {
      UnregisterEntryCreator(map, op);
   }
}

}  // namespace Tarvex::Service
