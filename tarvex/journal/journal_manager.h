#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/journal/basic_file_ops_journal.h"

namespace Tarvex::Service {

// Keeps one object for each journal file that is in use. Entries that nobody uses any more go with
// a sweep, which follows some of the calls.
class BasicFileOpsJournal::Manager : public ObjectImpl {
public:
   Manager(const std::string& directory, Logger* logger) : _directory(directory), _logger(logger) {}

   Ref<BasicFileOpsJournal> Create(uint32_t callerId, const void* data, uint32_t size);
   Ref<BasicFileOpsJournal> Get(const std::string& id);
   void List(std::vector<Ref<BasicFileOpsJournal>>& out);
   void Delete(Ref<BasicFileOpsJournal>& journal);
   const std::string& GetDirectory() const { return _directory; }

private:
   // Its lock guards the making of the journal.
   class Entry : public System::LockableObjectImpl {
   public:
      Ref<BasicFileOpsJournal> journal TARVEX_GUARDED_BY(this);
   };

   std::string MakeId();
   // Sweeps after every eleventh call, also after one that has thrown.
   void CountCall();
   void Sweep();

   std::atomic<uint32_t> _nextId{0};
   std::atomic<uint32_t> _callCount{0};
   std::atomic<bool> _isSweeping{false};
   const std::string _directory;
   const Ref<Logger> _logger;
   Platform::Mutex _mutex;
   std::map<std::string, Ref<Entry>> _entries TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Service
