#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tarvex/journal/base_journal.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Service {

// A record of the file operations that a program is about to do. Each call that records something
// returns when that is on the disk, so that after a crash the next start finds it and can undo what
// was left half done. Made, found and deleted by BasicFileOpsJournalFactory. Any thread may use it.
//
//    auto journal = BasicFileOpsJournalFactory::Create(kMyService, "import 17");
//    journal->CreateRegularFile(path);   // then create the file
//    journal->Finish(true);
//    BasicFileOpsJournalFactory::Delete(journal);
class TARVEX_API BasicFileOpsJournal : public ObjectImpl, public BaseJournal {
public:
   using JrnlFileType = Service::JrnlFileType;
   class Manager;

   // Record what is about to happen. Throw JrnlException when that could not be written; do not go
   // on then. The answer names the entry for UndoEntry.
   EntryInsertionResult CreateRegularFile(const std::string& path);
   EntryInsertionResult DeleteRegularFile(const std::string& path);
   EntryInsertionResult CreateDiskFile(const std::string& path);
   EntryInsertionResult DeleteDiskFile(const std::string& path);
   EntryInsertionResult CreateDirectory(const std::string& path);
   EntryInsertionResult DeleteDirectory(const std::string& path);
   EntryInsertionResult AddIntFieldEntry(const std::string& name, uint32_t value);
   EntryInsertionResult AddLongFieldEntry(const std::string& name, int64_t value);
   EntryInsertionResult AddStringFieldEntry(const std::string& name, const std::string& value);

   // Takes an entry back: nothing is to be undone for it. The mark has a number of its own.
   EntryInsertionResult UndoEntry(EntryInsertionResult former);
   // Says that all is done, or that it has failed. The mark has no number.
   void Finish(bool success);

   bool GetEntries(std::vector<Ref<BaseJrnlEntry>>& out) const override;
   Ref<JrnlHeader> GetHeader() override;
   std::string GetJournalId() const override { return _id; }
   std::string GetJournalDir() const override { return _directory; }
   Logger* GetLogger() const override { return _logger.Get(); }
   std::string GetJournalType() const override { return "BasicFileOpsJournal"; }
   const JrnlEntryCreatorMap* GetEntryCreatorMap() const override;

   // Fill or empty a registry of entry kinds; null for the one that all these journals share. That
   // one has no lock: it is filled before the first journal is made.
   static void Init() { JrnlRegisterEntryCreators(nullptr); }
   static void JrnlRegisterEntryCreators(JrnlEntryCreatorMap* creators);
   static void JrnlUnregisterEntryCreators(JrnlEntryCreatorMap* creators);

   static bool IS_VALID_FILE_TYPE(JrnlFileType type) {
      return type == JrnlFileType::kRegularFile || type == JrnlFileType::kDiskFile;
   }
   static bool IS_VALID_OP(int32_t op) { return op >= 1 && op <= 8; }

private:
   BasicFileOpsJournal(const std::string& id, const std::string& directory, Logger* logger,
                       uint32_t callerId, const void* callerData, uint32_t callerDataSize);
   BasicFileOpsJournal(const std::string& id, const std::string& directory, Logger* logger);

   std::string ComputeFilepath() const;
   void DeleteJournal();
   EntryInsertionResult FileOp(JrnlFileType type, const std::string& path, bool isCreate);
   EntryInsertionResult DirectoryOp(const std::string& path, bool isCreate);
   EntryInsertionResult Insert(BaseJrnlEntry& entry);
   std::string ReadHeaderRecord() const TARVEX_REQUIRES(_mutex);
   // Appends the entries. Throws JrnlException at the first that is damaged.
   void Decode(const std::vector<std::string>& payloads,
               std::vector<Ref<BaseJrnlEntry>>& out) const;
   // Throws when the journal has been deleted.
   JrnlPersistenceProvider* GetStore() const TARVEX_REQUIRES(_mutex);
   // The number of the next entry. Of a journal that was there before, it is counted when it is
   // first needed: no two entries may have one number. Throws for a damaged journal: nobody would
   // read what is written behind the damage.
   uint32_t& NextNumber() TARVEX_REQUIRES(_mutex);

   const std::string _id;
   const std::string _directory;
   const Ref<Logger> _logger;
   mutable Platform::Mutex _mutex;
   // Writing and reading have one each, so that neither disturbs the other's place in the file.
   Ref<JrnlPersistenceProvider> _writer TARVEX_GUARDED_BY(_mutex);
   Ref<JrnlPersistenceProvider> _reader TARVEX_GUARDED_BY(_mutex);
   std::optional<uint32_t> _nextNumber TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Service
