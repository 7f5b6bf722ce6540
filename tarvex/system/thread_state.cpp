#include "tarvex/system/thread_state.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <set>
#include <utility>
#include <vector>

#include "tarvex/core/weak_link.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/thread.h"
#include "tarvex/system/thread.h"

namespace Tarvex::System {

namespace {

// Finds the states of all threads without keeping them alive: they end with their threads.
class ThreadStateRegistry {
public:
   // By thread id. The id of a thread that has ended may come back before its entry has gone.
   using Entry = std::pair<int64_t, Ref<WeakLink>>;

   // Lives until the process ends.
   static ThreadStateRegistry& Instance() {
      static ThreadStateRegistry* const registry = new ThreadStateRegistry;
      return *registry;
   }

   void Add(const Entry& entry) {
      const Platform::MutexLock lock(_mutex);
      _entries.insert(entry);
   }

   void Remove(const Entry& entry) {
      const Platform::MutexLock lock(_mutex);
      _entries.erase(entry);
   }

   std::set<Entry> GetEntries() {
      const Platform::MutexLock lock(_mutex);
      return _entries;
   }

private:
   Platform::Mutex _mutex;
   std::set<Entry> _entries TARVEX_GUARDED_BY(_mutex);
};

// The states of one thread. Only that thread writes. Others read at any time: the data are atomic
// words, and two version numbers around each change tell a reader whether its copy is whole.
class ThreadState : public WeakLinkableImpl<ObjectImpl> {
public:
   static constexpr uint32_t kSlots = 16;

   uint64_t Add(const char* text) {
      const Change change(*this);
      if (_free == 0) {
         _overflow.store(_overflow.load(std::memory_order_relaxed) + 1, std::memory_order_release);
         return kSlots;
      }
      const auto index = static_cast<uint32_t>(std::countr_zero(_free));
      _free &= ~(1u << index);
      uint64_t words[kWords] = {};
      std::memcpy(words, text, strnlen(text, sizeof words - 1));
      Slot& slot = _slots[index];
      for (uint32_t i = 0; i < kWords; ++i) {
         slot.text[i].store(words[i], std::memory_order_release);
      }
      slot.sequence.store(++_lastSequence, std::memory_order_release);
      return index;
   }

   void Remove(uint64_t id) {
      const Change change(*this);
      const uint64_t overflow = _overflow.load(std::memory_order_relaxed);
      if (id < kSlots) {
         _slots[id].sequence.store(0, std::memory_order_release);
         _free |= 1u << id;
         if (_free == kAllFree) {
            _lastSequence = 0;
         }
      } else if (overflow > 0) {
         _overflow.store(overflow - 1, std::memory_order_release);
      }
   }

   bool Read(std::list<std::string>& out, unsigned int attempts) const {
      for (; attempts > 0; --attempts) {
         const uint32_t version = _endVersion.load(std::memory_order_acquire);
         std::vector<std::pair<uint64_t, std::string>> states;
         for (const Slot& slot : _slots) {
            if (const uint64_t sequence = slot.sequence.load(std::memory_order_acquire)) {
               uint64_t words[kWords];
               for (uint32_t i = 0; i < kWords; ++i) {
                  words[i] = slot.text[i].load(std::memory_order_acquire);
               }
               const char* text = reinterpret_cast<const char*>(words);
               states.emplace_back(sequence, std::string(text, strnlen(text, sizeof words)));
            }
         }
         const uint64_t overflow = _overflow.load(std::memory_order_acquire);
         if (_beginVersion.load(std::memory_order_relaxed) == version) {
            std::sort(states.begin(), states.end());
            for (auto& state : states) {
               out.push_back(std::move(state.second));
            }
            if (overflow > 0) {
               out.push_back(THREAD_STATE_OVERFLOW_TOKEN);
            }
            return true;
         }
         Platform::YieldThread();
      }
      return false;
   }

protected:
   void FirstIncRef() override {
      _entry.first = GetThreadId();
      GetLink(_entry.second);
      ThreadStateRegistry::Instance().Add(_entry);
   }
   void FinalDecRef() override { ThreadStateRegistry::Instance().Remove(_entry); }

private:
   static constexpr uint32_t kWords = 256 / sizeof(uint64_t);
   static constexpr uint32_t kAllFree = (1u << kSlots) - 1;

   struct Slot {
      std::atomic<uint64_t> sequence{0};  // 0 when the slot is free
      std::atomic<uint64_t> text[kWords]{};
   };

   // While one exists, the versions differ. The release order of the stores in between keeps them
   // from being seen before the first version, the acquire order of the loads does the same for a
   // reader.
   class Change {
   public:
      explicit Change(ThreadState& state)
            : _state(state), _version(state._endVersion.load(std::memory_order_relaxed) + 1) {
         _state._beginVersion.store(_version, std::memory_order_relaxed);
      }
      Change(const Change&) = delete;
      Change& operator=(const Change&) = delete;
      ~Change() { _state._endVersion.store(_version, std::memory_order_release); }

   private:
      ThreadState& _state;
      const uint32_t _version;
   };

   ThreadStateRegistry::Entry _entry;
   std::atomic<uint32_t> _beginVersion{0};
   std::atomic<uint32_t> _endVersion{0};
   Slot _slots[kSlots];
   std::atomic<uint64_t> _overflow{0};  // states that found no free slot
   uint64_t _lastSequence = 0;
   uint32_t _free = kAllFree;  // a bit for each slot
};

// The thread's values hold it.
ThreadState& OfThisThread() {
   static const int32_t key = ReserveTlsKey();
   Thread* thread = GetThisThread();
   if (auto* state = dynamic_cast<ThreadState*>(thread->GetTlsValue(key))) {
      return *state;
   }
   const auto state = MakeRef<ThreadState>();
   thread->SetTlsValue(key, state.Get());
   return *state;
}

}  // namespace

uint64_t AddThreadState(const char* text) {
   return OfThisThread().Add(text);
}

void RemoveThreadState(uint64_t id) {
   OfThisThread().Remove(id);
}

void CopyThreadStates(std::map<int64_t, std::list<std::string>>& out, unsigned int attempts) {
   for (const auto& entry : ThreadStateRegistry::Instance().GetEntries()) {
      Ref<Object> object;
      if (!entry.second->Resolve(object)) {
         continue;  // the thread has just ended
      }
      std::list<std::string>& states = out[entry.first];
      if (!dynamic_cast<ThreadState&>(*object).Read(states, attempts)) {
         states.push_back(THREAD_STATE_READFAILED_TOKEN);
      }
   }
}

}  // namespace Tarvex::System
