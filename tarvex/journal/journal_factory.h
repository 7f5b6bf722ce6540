#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tarvex/journal/basic_file_ops_journal.h"

namespace Tarvex::Service {

// Makes, finds and deletes the journals of the process, which all lie in one directory. Any thread
// may call it. Before Init, everything else throws JrnlException.
//
// The directory belongs to one process at a time. Two would spare the records, but each numbers its
// entries by itself, and the second to start would undo what the first is doing.
//
// At its start a program lists the journals that an earlier run has left, undoes what their entries
// say, and deletes them.
class TARVEX_API BasicFileOpsJournalFactory {
public:
   // Once in a process. Makes the directory when it is missing.
   static void Init(const std::string& directory);

   // A new journal, whose header carries the caller's id and data; of a text, its final NUL too.
   static Ref<BasicFileOpsJournal> Create(uint32_t callerId, const void* callerData,
                                          uint32_t callerDataSize);
   static Ref<BasicFileOpsJournal> Create(uint32_t callerId, const std::string& callerData);
   // The same object for as long as somebody holds it.
   static Ref<BasicFileOpsJournal> Get(const std::string& id);

   // Append all journals in the directory, or their ids. What is no journal, or cannot be read as
   // one, is left out with a warning.
   static void List(std::vector<Ref<BasicFileOpsJournal>>& out);
   static void List(std::vector<std::string>& out);

   // Deletes the file and empties the reference; with an empty one it does nothing. Whoever else
   // holds the journal gets exceptions from it.
   static void Delete(Ref<BasicFileOpsJournal>& journal);
   static void Delete(const std::string& id);
   static void DeleteAll();

   static std::string Directory();
};

}  // namespace Tarvex::Service
