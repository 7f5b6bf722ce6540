#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/journal/journal_entry.h"
#include "tarvex/journal/journal_header.h"
#include "tarvex/journal/persistence_provider.h"

namespace Tarvex::Service {

// Makes an entry from its payload.
using JrnlEntryCreator = Ref<BaseJrnlEntry> (*)(Logger* logger, std::string_view payload);
using JrnlEntryCreatorMap = std::map<int32_t, JrnlEntryCreator>;

// A journal of any kind: knows how records become entries, and writes the marks.
class TARVEX_API BaseJournal : public virtual Object {
public:
   virtual std::string GetJournalId() const = 0;
   virtual std::string GetJournalDir() const = 0;
   // Appends the entries in the order in which they were written. False, with the reason logged,
   // when the journal is damaged or cannot be read; those before the damage are there then. What a
   // crash has torn at the end is left out, and is no damage. After false, keep the journal.
   virtual bool GetEntries(std::vector<Ref<BaseJrnlEntry>>& out) const = 0;
   // Empty when it cannot be read.
   virtual Ref<JrnlHeader> GetHeader() = 0;
   virtual Logger* GetLogger() const = 0;
   virtual std::string GetJournalType() const = 0;
   virtual const JrnlEntryCreatorMap* GetEntryCreatorMap() const = 0;

   // Throw JrnlException.
   Ref<BaseJrnlEntry> PersistenceRecordToEntry(const std::string& payload) const;
   Ref<JrnlHeader> PersistenceRecordToHeader(const std::string& payload) const;

protected:
   virtual void DelJournal(JrnlPersistenceProvider* store);
   virtual void EndJournal(Logger* logger, JrnlPersistenceProvider* store, bool success);
   virtual void InsertUndo(Logger* logger, JrnlPersistenceProvider* store,
                           EntryInsertionResult former);

   // The framed record of an entry.
   static std::string BuildRecord(BaseJrnlEntry& entry);

   static void RegisterEntryCreator(JrnlEntryCreatorMap& creators, int32_t op,
                                    JrnlEntryCreator creator);
   static void UnregisterEntryCreator(JrnlEntryCreatorMap& creators, int32_t op);
   // Those of the marks.
   static void BaseJrnlRegisterEntryCreators(JrnlEntryCreatorMap& creators);
   static void BaseJrnlUnregisterEntryCreators(JrnlEntryCreatorMap& creators);

   template <typename Entry>
   static Ref<BaseJrnlEntry> CreateObject(Logger* logger, std::string_view payload) {
      return MakeRef<Entry>(logger, JournalPayload(payload));
   }
};

}  // namespace Tarvex::Service
