// Usage: journal FOLDER: keeps journals in the folder and reads commands from standard input:
//
//    create               makes a journal, and prints its id
//    record KIND PATH     records an intent in it: file, file-delete, directory, directory-delete
//    list                 prints the ids of all journals, also of those that a crash has left
//    print ID             prints what a journal holds
//    undo ID              removes what it says was created, last first
//    delete ID            deletes the journal
//
// Each answers one line or more. An intent is on the disk when its number is printed.

#include <tarvex/tarvex.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <iostream>
#include <set>
#include <sstream>

using namespace Tarvex;
using namespace Tarvex::Service;
using Journals = BasicFileOpsJournalFactory;

namespace {

using Entries = std::vector<Ref<BaseJrnlEntry>>;

Entries ReadEntries(const std::string& id) {
   Entries entries;
   if (!Journals::Get(id)->GetEntries(entries)) {
      throw JrnlException("the journal is damaged: only its beginning can be read");
   }
   return entries;
}

void Print(const std::string& id) {
   for (const Ref<BaseJrnlEntry>& entry : ReadEntries(id)) {
      if (const auto* file = dynamic_cast<JrnlFileEntry*>(entry.Get())) {
         printf("%s file %s\n", file->IsCreate() ? "create" : "delete",
                file->GetFilepath().c_str());
      } else if (const auto* folder = dynamic_cast<JrnlDirEntry*>(entry.Get())) {
         printf("%s directory %s\n", folder->IsCreate() ? "create" : "delete",
                folder->GetDirpath().c_str());
      } else if (const auto* undo = dynamic_cast<JrnlUndoFormerEntry*>(entry.Get())) {
         printf("undone %d\n", undo->GetPos());
      }
   }
}

// A program that deletes things would have to restore them from what it had put aside.
void Undo(const std::string& id) {
   const Ref<BasicFileOpsJournal> journal = Journals::Get(id);
   const Entries entries = ReadEntries(id);
   std::set<uint32_t> undone;
   for (const Ref<BaseJrnlEntry>& entry : entries) {
      if (const auto* undo = dynamic_cast<JrnlUndoFormerEntry*>(entry.Get())) {
         undone.insert(static_cast<uint32_t>(undo->GetPos()));
      }
   }
   // Marks of an end have no number; this program writes none.
   for (auto number = static_cast<uint32_t>(entries.size()); number-- > 0;) {
      BaseJrnlEntry* const entry = entries[number].Get();
      const auto* file = dynamic_cast<JrnlFileEntry*>(entry);
      const auto* folder = dynamic_cast<JrnlDirEntry*>(entry);
      const std::string path = file && file->IsCreate()       ? file->GetFilepath()
                               : folder && folder->IsCreate() ? folder->GetDirpath()
                                                              : "";
      if (!path.empty() && !undone.contains(number)) {
         std::filesystem::remove(path);
         journal->UndoEntry(EntryInsertionResult(number));
         printf("removed %s\n", path.c_str());
      }
   }
}

EntryInsertionResult Record(BasicFileOpsJournal& journal, const std::string& kind,
                            const std::string& path) {
   if (kind == "file") {
      return journal.CreateRegularFile(path);
   }
   if (kind == "file-delete") {
      return journal.DeleteRegularFile(path);
   }
   if (kind == "directory") {
      return journal.CreateDirectory(path);
   }
   if (kind == "directory-delete") {
      return journal.DeleteDirectory(path);
   }
   throw InvalidArgumentException("unknown kind " + kind);
}

void Obey(const std::string& line, Ref<BasicFileOpsJournal>& current) {
   std::istringstream words(line);
   std::string command, argument, path;
   words >> command >> argument >> std::ws;
   std::getline(words, path);
   if (command == "create") {
      current = Journals::Create(1, "examples/journal");
      printf("%s\n", current->GetJournalId().c_str());
   } else if (command == "record" && current) {
      printf("%u\n", Record(*current, argument, path).GetNumber());
   } else if (command == "list") {
      std::vector<std::string> ids;
      Journals::List(ids);
      for (const std::string& id : ids) {
         printf("%s\n", id.c_str());
      }
   } else if (command == "print") {
      Print(argument);
   } else if (command == "undo") {
      Undo(argument);
   } else if (command == "delete") {
      if (current && current->GetJournalId() == argument) {
         current.Reset();
      }
      Journals::Delete(argument);
      printf("deleted\n");
   } else {
      throw InvalidArgumentException("create, record (after create), list, print, undo or delete?");
   }
}

}  // namespace

int main(int argc, char** argv) {
   if (argc != 2) {
      fprintf(stderr, "Usage: journal FOLDER\n");
      return 2;
   }
   try {
      Journals::Init(argv[1]);
   } catch (const Exception& exception) {
      fprintf(stderr, "%s\n", exception.what());
      return 1;
   }
   Ref<BasicFileOpsJournal> current;
   for (std::string line; std::getline(std::cin, line);) {
      try {
         Obey(line, current);
      } catch (const std::exception& exception) {
         printf("error: %s\n", exception.what());
      }
      fflush(stdout);
   }
}
