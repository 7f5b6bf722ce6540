/*
 * Passes the static calls of the factory on to one manager, which maps ids to entries and makes
 * the journal of an entry when it is first needed. The registry's mutex guards the map alone; a
 * journal is made under the lock of its entry, so that slow file work holds up only callers with
 * the same id. Entries that nobody uses stay in the map until a sweep compares reference counts
 * and takes them out. Init has to come first, since the other calls go through GetManager, which
 * throws without it.
 */
#include "tarvex/journal/journal_manager.h"

#include <ctime>
#include <mutex>

#include "tarvex/core/functor.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/journal/file_persistence_provider.h"
#include "tarvex/journal/journal_factory.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/system/file.h"

namespace Tarvex::Service {

namespace {

StaticLogger journalLogger("journal");
// Set at compile time, so that a call from another file's static initializer finds null and gets
// the exception.
constinit std::atomic<BasicFileOpsJournal::Manager*> theManager{nullptr};

BasicFileOpsJournal::Manager& GetManager() {
   BasicFileOpsJournal::Manager* const manager = theManager;
   if (!manager) {
      throw JrnlException("The journal manager is not initialized");
   }
   return *manager;
}

// An id is a name in the journal directory, and must not lead out of it.
bool IsJournalId(const std::string& id) {
   // The length 3 is given because the NUL is one of the characters looked for, and would
   // otherwise end the list.
   return !id.empty() && id != "." && id != ".." &&
          id.find_first_of(std::string_view("/\\\0", 3)) == id.npos;
}

}  // namespace

void BasicFileOpsJournal::Manager::CountCall() {
   constexpr uint32_t kCallsBetweenSweeps = 11;
   // The count is taken before it is raised, so the sweeps follow calls 1, 12, 23 and so on.
   if (_callCount++ % kCallsBetweenSweeps == 0) {
      Sweep();
   }
}

std::string BasicFileOpsJournal::Manager::MakeId() {
   return ASPrint("%1.%2", static_cast<uint64_t>(time(nullptr)), _nextId++);
}

Ref<BasicFileOpsJournal> BasicFileOpsJournal::Manager::Create(uint32_t callerId, const void* data,
                                                              uint32_t size) {
   // Declared first and so run last, when the locks and the local references of this call are
   // gone. Otherwise the sweep would take this call's own entry for one in use.
   const ScopeGuard counted([this] { CountCall(); });
   for (;;) {
      const std::string id = MakeId();
      const auto made = MakeRef<Entry>();
      Entry* const entry = made.Get();
      // Taken before the entry can be found in the map. A Get with the same id then waits until
      // the journal is made or has failed. The entry is new, so nobody can hold this lock while
      // waiting for the mutex.
      const System::Synchronized hold(entry);
      {
         const Platform::MutexLock lock(_mutex);
         if (!_entries.emplace(id, made).second) {
            LogTo(_logger.Get(), Logger::kWarning, "Journal %1 already exists", id);
            throw JrnlException("Journal already exists");
         }
      }
      try {
         // When this throws, the entry stays in the map without a journal, and a later sweep
         // removes it.
         entry->journal =
               new BasicFileOpsJournal(id, _directory, _logger.Get(), callerId, data, size);
         return entry->journal;
      } catch (const JrnlFileExistsException&) {
         // Left by a process that ended within this second. The next number is free, or the one
         // after it.
      }
   }
}

Ref<BasicFileOpsJournal> BasicFileOpsJournal::Manager::Get(const std::string& id) {
   const ScopeGuard counted([this] { CountCall(); });
   if (!IsJournalId(id)) {
      throw JrnlException("Not a journal ID: " + id);
   }
   Ref<Entry> found;
   {
      const Platform::MutexLock lock(_mutex);
      // The first caller registers an empty entry, and later ones find the same one. Whoever gets
      // its lock first makes the journal; the others wait and then share it.
      Ref<Entry>& known = _entries[id];
      if (!known) {
         known = MakeRef<Entry>();
      }
      found = known;
   }
   Entry* const entry = found.Get();
   const System::Synchronized hold(entry);
   if (!entry->journal) {
      // If the file cannot be opened as a journal, the entry stays empty and the next Get tries
      // again.
      entry->journal = new BasicFileOpsJournal(id, _directory, _logger.Get());
   }
   return entry->journal;
}

void BasicFileOpsJournal::Manager::List(std::vector<Ref<BasicFileOpsJournal>>& out) {
   std::vector<std::string> names;
   if (System::File::ListDirectory(_directory, names) < 0) {
      LogTo(_logger.Get(), Logger::kError, "Could not list the journal directory %1", _directory);
      throw JrnlException("Could not list the journal directory");
   }
   for (const std::string& name : names) {
      Platform::FileStatus status;
      // A name whose status cannot be had is not skipped in silence: Get fails on it, and the
      // warning follows.
      if (Platform::GetFileStatus(Platform::JoinPath(_directory, name), status) &&
          status.type != Platform::FileType::kRegular) {
         continue;
      }
      try {
         out.push_back(Get(name));
      } catch (const JrnlException& exception) {
         LogTo(_logger.Get(), Logger::kWarning, "Journal %1 is left out: %2", name, &exception);
      }
   }
}

void BasicFileOpsJournal::Manager::Delete(Ref<BasicFileOpsJournal>& journal) {
   if (!journal) {
      return;
   }
   // Runs after the Reset below, when the registry may be the last holder, so that the entry can
   // go at once. It also runs when deleting throws; the caller then keeps the reference.
   const ScopeGuard sweep([this] { Sweep(); });
   constexpr int32_t kUsualHolders = 2;  // the caller and the registry
   if (const int32_t holders = journal->GetRefCount(); holders > kUsualHolders) {
      LogTo(_logger.Get(), Logger::kWarning,
            "Journal delete requested, multiple owners detected %1 %2", journal->GetJournalId(),
            holders);
   }
   journal->DeleteJournal();
   journal.Reset();
}

void BasicFileOpsJournal::Manager::Sweep() {
   if (_isSweeping.exchange(true)) {
      return;
   }
   // Released without the lock: a journal that goes closes its file.
   std::vector<Ref<Entry>> swept;
   {
      const Platform::MutexLock lock(_mutex);
      std::erase_if(_entries, [&](const auto& item) {
         const Ref<Entry>& entry = item.second;
         // Nobody else can reach an entry that only the registry holds, nor take its journal.
         const auto isUnused = [&]() TARVEX_UNCHECKED_LOCKS {
            // The order matters: the journal is read without the entry's lock, which is allowed
            // only once the count shows that no thread holds the entry. New holders would need the
            // mutex, which is held here.
            return entry->GetRefCount() == 1 &&
                   (!entry->journal || entry->journal->GetRefCount() == 1);
         };
         if (!isUnused()) {
            return false;
         }
         swept.push_back(entry);
         return true;
      });
   }
   swept.clear();
   _isSweeping = false;
}

void BasicFileOpsJournalFactory::Init(const std::string& directory) {
   const auto refuse = [] {
      LogTo(journalLogger, Logger::kError, "Journal Manager is already initialized.");
      throw AlreadyInitializedException();
   };
   if (directory.empty()) {
      throw InvalidArgumentException("The journal directory is empty");
   }
   // Refuses early, before a directory is made. Two threads that both pass are told apart by the
   // exchange below.
   if (theManager.load()) {
      refuse();
   }
   Ref<System::File> folder;
   System::GetSystemFactorySafe()->GetFile(directory, folder);
   std::vector<std::string> parents;  // of what is made here
   Platform::FileStatus status;
   // Must run before the directories are made, as it collects the parent of each missing one. For
   // /var/x/y with only /var present it gives /var/x and /var, the two directories that get a new
   // name.
   for (std::string path = folder->GetPath();
        !path.empty() && !Platform::GetFileStatus(path, status); path = parents.back()) {
      parents.emplace_back(Platform::ParentPath(path));
   }
   if (!folder->MakeDirectory(true)) {
      LogTo(journalLogger, Logger::kError, "Could not create directory %1", directory);
      throw JrnlException("Could not create journal directory");
   }
   for (const std::string& parent : parents) {
      Platform::SyncDirectory(parent);  // or a power cut takes it, and all journals with it
   }
   static std::once_flag areCreatorsRegistered;
   std::call_once(areCreatorsRegistered, BasicFileOpsJournal::Init);
   const auto manager = MakeRef<BasicFileOpsJournal::Manager>(directory, journalLogger);
   BasicFileOpsJournal::Manager* expected = nullptr;
   // The manager becomes visible only when the directory and the creators are ready. The thread
   // that loses throws, and its own manager goes with the local reference.
   if (!theManager.compare_exchange_strong(expected, manager.Get())) {
      refuse();
   }
   manager->IncRef();  // it lives until the process ends
}

Ref<BasicFileOpsJournal> BasicFileOpsJournalFactory::Create(uint32_t callerId,
                                                            const void* callerData,
                                                            uint32_t callerDataSize) {
   return GetManager().Create(callerId, callerData, callerDataSize);
}

Ref<BasicFileOpsJournal> BasicFileOpsJournalFactory::Create(uint32_t callerId,
                                                            const std::string& callerData) {
   // Counts the NUL that c_str ends with: "ab" is stored as 3 bytes.
   return Create(callerId, callerData.c_str(), static_cast<uint32_t>(callerData.size() + 1));
}

Ref<BasicFileOpsJournal> BasicFileOpsJournalFactory::Get(const std::string& id) {
   return GetManager().Get(id);
}

void BasicFileOpsJournalFactory::List(std::vector<Ref<BasicFileOpsJournal>>& out) {
   GetManager().List(out);
}

void BasicFileOpsJournalFactory::List(std::vector<std::string>& out) {
   std::vector<Ref<BasicFileOpsJournal>> journals;
   List(journals);
   for (const Ref<BasicFileOpsJournal>& journal : journals) {
      out.push_back(journal->GetJournalId());
   }
}

void BasicFileOpsJournalFactory::Delete(Ref<BasicFileOpsJournal>& journal) {
   GetManager().Delete(journal);
}

void BasicFileOpsJournalFactory::Delete(const std::string& id) {
   // Opens the journal first, so an id that leads elsewhere, or a file that is no journal, throws
   // before anything is removed.
   Ref<BasicFileOpsJournal> journal = Get(id);
   Delete(journal);
}

void BasicFileOpsJournalFactory::DeleteAll() {
   std::vector<Ref<BasicFileOpsJournal>> journals;
   List(journals);
   for (Ref<BasicFileOpsJournal>& journal : journals) {
      Delete(journal);
   }
}

std::string BasicFileOpsJournalFactory::Directory() {
   return GetManager().GetDirectory();
}

}  // namespace Tarvex::Service
