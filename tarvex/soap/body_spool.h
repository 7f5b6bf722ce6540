#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "tarvex/core/stream.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/fork.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/soap/body_queue.h"

namespace Tarvex::Soap {

class SpooledBody;

// One file for what is large of all bodies, in blocks of which each body takes as many as have come
// of it. Without a disk that has room it is in memory, and smaller. What adds to it runs in the
// queue for bodies; for all else any thread will do, and none waits for the disk.
class BodySpool : public ObjectImpl {
public:
   static constexpr uint64_t kBlockSize = 65'536;
   static constexpr uint64_t kMostInMemory = 16'384;  // of each body, its beginning

   enum class Room { kTaken, kLater, kNone };

   BodySpool(const std::string& folder, uint64_t mostOnDisk);

   uint64_t GetLongestBody() const { return std::max(_limit * kBlockSize / 2, kMostInMemory); }
   uint64_t CountTaken() const {
      const Platform::MutexLock lock(_mutex);
      return _end - _free.size();
   }

private:
   friend class SpooledBody;

   Room AddBlock(SpooledBody& body, const std::function<void()>& retry);
   void Extend();
   // All of it is free, and more than is kept for the next bodies.
   bool IsTooLong() const TARVEX_REQUIRES(_mutex) {
      return _free.size() == _end && _end * kBlockSize > 16 << 20;
   }
   void EmptyFile();
   // A body is known by the number of its last block; 0 has none.
   void AddSilent(uint64_t number, System::Stream* client);
   // Its client is silent no more, and these blocks are free.
   void Release(uint64_t number, const std::vector<uint32_t>& blocks);
   // In a child that was forked and runs no other program: the file is the parent's.
   bool IsForeign() const { return _forks != Platform::CountForks(); }

   Platform::FileDescriptor _file;
   uint64_t _limit = 0;  // in blocks
   const int32_t _forks = Platform::CountForks();

   mutable Platform::Mutex _mutex;
   std::vector<uint32_t> _free TARVEX_GUARDED_BY(_mutex);
   uint64_t _end TARVEX_GUARDED_BY(_mutex) = 0;  // of the file, in blocks
   uint64_t _lastNumber TARVEX_GUARDED_BY(_mutex) = 0;
   // Clients for whom we wait, those first whose last block is the oldest, and those of them whose
   // connections have been closed, but whose blocks are not free yet.
   std::map<uint64_t, Ref<System::Stream>> _silent TARVEX_GUARDED_BY(_mutex);
   std::set<uint64_t> _leaving TARVEX_GUARDED_BY(_mutex);
   std::vector<std::function<void()>> _waiting TARVEX_GUARDED_BY(_mutex);  // for blocks
};

// That of the process.
BodySpool* GetBodySpool();

// One body: its beginning in memory, the rest in the spool. For one thread at a time, and what goes
// into the spool is added in the queue for bodies.
class SpooledBody : public ObjectImpl {
public:
   explicit SpooledBody(BodySpool* spool) : _spool(spool) {}

   uint64_t GetLength() const { return _length; }
   // How much can be added without a further block.
   uint64_t GetRoom() const {
      return BodySpool::kMostInMemory + _blocks.size() * BodySpool::kBlockSize - _length;
   }
   // When the spool is full, the connection ends of a client for whom we wait, and `retry` runs
   // once there may be room.
   BodySpool::Room AddBlock(const std::function<void()>& retry) {
      return _spool->AddBlock(*this, retry);
   }
   // At most as much as there is room for.
   void Add(const char* data, size_t count);
   // Something could not be written.
   bool IsDamaged() const { return _isDamaged; }
   // Around the time in which its client has to send more.
   void BeginSilence(System::Stream* client) { _spool->AddSilent(_number, client); }
   void EndSilence() { _spool->Release(_number, {}); }
   // About how much memory a document takes that is made of it.
   int64_t EstimateDocument() const { return 2 * static_cast<int64_t>(_length) + _markup; }

   // As a Reader does. What has been read to its end is gone.
   int32_t Read(char* buffer, int32_t length);
   bool IsRead() const { return _taken == _length; }

protected:
   ~SpooledBody() override { _spool->Release(_number, _blocks); }

private:
   friend class BodySpool;

   // Moves bytes at a place of the body, as many as lie in one block, and returns their number; 0
   // when the file fails.
   template <typename Data, typename Transfer>
   size_t InBlock(uint64_t place, Data* data, size_t count, Transfer transfer) const;

   const Ref<BodySpool> _spool;
   std::string _start;
   std::vector<uint32_t> _blocks;
   uint64_t _number = 0;  // of its last block, among all that were ever taken
   uint64_t _length = 0;
   uint64_t _taken = 0;
   int64_t _markup = 0;
   bool _isDamaged = false;
};

}  // namespace Tarvex::Soap
