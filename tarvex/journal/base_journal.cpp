/*
 * Turns journal entries into records and back. A record's payload is a 32-bit operation number
 * followed by what the entry serialises. BuildRecord writes the number first, and
 * PersistenceRecordToEntry uses it to find the creator that rebuilds the entry, so a kind must be
 * registered before its records can be read.
 */
#include "tarvex/journal/base_journal.h"

#include <cstring>

#include "tarvex/journal/record_writer.h"

namespace Tarvex::Service {

Ref<BaseJrnlEntry> BaseJournal::PersistenceRecordToEntry(const std::string& payload) const {
   int32_t op;
   if (payload.size() < sizeof op) {
      throw JrnlException("Buffer size is too small to have an entry");
   }
   memcpy(&op, payload.data(), sizeof op);
   const JrnlEntryCreatorMap& creators = *GetEntryCreatorMap();
   const auto creator = creators.find(op);
   if (creator == creators.end()) {
      throw JrnlException("Unknown operation type encountered. Cannot create entry");
   }
   // The creator gets a view into the payload, starting at byte 4, behind the number. It is empty
   // for a record of just 4 bytes.
   return creator->second(GetLogger(), std::string_view(payload).substr(sizeof op));
}

Ref<JrnlHeader> BaseJournal::PersistenceRecordToHeader(const std::string& payload) const {
   return MakeRef<JrnlHeader>(payload);
}

void BaseJournal::DelJournal(JrnlPersistenceProvider* store) {
   // A null store is what a journal that is already deleted passes, so a second delete throws,
   // too.
   if (!store || !store->DeleteJournal()) {
      throw JrnlException("Failed to delete the journal");
   }
}

void BaseJournal::EndJournal(Logger* logger, JrnlPersistenceProvider* store, bool success) {
   store->WriteRecord(BuildRecord(*MakeRef<JrnlEndEntry>(logger, success)));
}

void BaseJournal::InsertUndo(Logger* logger, JrnlPersistenceProvider* store,
                             EntryInsertionResult former) {
   store->WriteRecord(BuildRecord(*MakeRef<JrnlUndoFormerEntry>(logger, former)));
}

std::string BaseJournal::BuildRecord(BaseJrnlEntry& entry) {
   constexpr uint64_t kUsualSize = 256;
   const auto writer = MakeRef<JournalRecordWriter>(kUsualSize);
   const int32_t op = entry.GetOp();
   writer->Write(reinterpret_cast<const char*>(&op), sizeof op);
   entry.Serialize(writer.Get());
   return writer->Finish();
}

void BaseJournal::RegisterEntryCreator(JrnlEntryCreatorMap& creators, int32_t op,
                                       JrnlEntryCreator creator) {
   // emplace does not overwrite: after the exception the first creator is still in place.
   if (!creators.emplace(op, creator).second) {
      throw JrnlException(ASPrint(
            "An object creator has already been registered for this operation (OP: %1 SIZE: %2)",
            op, creators.size()));
   }
}

void BaseJournal::UnregisterEntryCreator(JrnlEntryCreatorMap& creators, int32_t op) {
   if (creators.erase(op) == 0) {
      throw JrnlException("Trying to unregister an unexisting entry creator");
   }
}

void BaseJournal::BaseJrnlRegisterEntryCreators(JrnlEntryCreatorMap& creators) {
   // Each number must be the one that GetOp returns for the class, as BuildRecord writes that into
   // the file. Changing one makes existing journals unreadable.
   RegisterEntryCreator(creators, 3, CreateObject<JrnlUndoFormerEntry>);
   RegisterEntryCreator(creators, 1, CreateObject<JrnlBeginEntry>);
   RegisterEntryCreator(creators, 2, CreateObject<JrnlEndEntry>);
}

void BaseJournal::BaseJrnlUnregisterEntryCreators(JrnlEntryCreatorMap& creators) {
   for (const int32_t op : {3, 1, 2}) {
      UnregisterEntryCreator(creators, op);
   }
}

}  // namespace Tarvex::Service
