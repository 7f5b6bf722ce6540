/*
 * Spools request bodies: the first part of each stays in memory, and the rest goes to blocks of
 * one file that all bodies share. AddBlock gives a body its next block before Add writes there,
 * and Read returns the blocks through Release once all is read. When blocks run short, AddBlock
 * closes the stream of a silent client and keeps the retry of a body that must wait, which Release
 * posts later.
 */
#include "tarvex/soap/body_spool.h"

#include <algorithm>
#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/platform/folders.h"
#include "tarvex/platform/unnamed_file.h"

namespace Tarvex::Soap {

using Platform::MutexLock;

BodySpool::BodySpool(const std::string& folder, uint64_t mostOnDisk) {
   constexpr uint64_t kLeastFree = 1 << 30;
   constexpr uint64_t kMostOfMemory = 256 << 20;
   uint64_t total = 0, free = 0, most = kMostOfMemory;
   if (!Platform::IsInMemory(folder) && Platform::GetVolumeSpace(folder, total, free) &&
       free >= kLeastFree) {
      _file = Platform::CreateScratchFile(folder);
      most = _file ? free / 4 : most;
   }
   if (!_file) {
      _file = Platform::CreateMemoryFile();
   }
   // With 8 GiB free on the disk the limit is a quarter, 2 GiB; with 40 GiB it is the 4 GiB that
   // GetBodySpool allows. A file in memory gets 256 MiB at most. Without a file the limit is 0,
   // and Extend adds nothing.
   _limit = _file ? std::min(most, mostOnDisk) / kBlockSize : 0;
}

BodySpool::Room BodySpool::AddBlock(SpooledBody& body, const std::function<void()>& retry) {
   if (IsForeign()) {
      return Room::kNone;
   }
   Extend();
   Ref<System::Stream> dropped;
   Room room = Room::kTaken;
   {
      const MutexLock lock(_mutex);
      const bool hasBlock = !_free.empty();
      // Blocks in use are _end less the free ones. With a limit of 100, a client has to leave once
      // 100 are in use, while Extend still provides up to 125. No other is chosen until that one
      // has left.
      const bool isFull = !hasBlock || _end - _free.size() >= _limit;
      if (isFull && _leaving.empty() && !_silent.empty()) {
         const auto oldest = _silent.begin();
         _leaving.insert(oldest->first);
         dropped = std::move(oldest->second);
         _silent.erase(oldest);
      }
      if (hasBlock) {
         // Added to the body first: if that throws, the block is still in _free.
         body._blocks.push_back(_free.back());
         // Rises with each block handed out, so a lower number means that a body got its last
         // block longer ago.
         body._number = ++_lastNumber;
         _free.pop_back();
      } else if (_leaving.empty()) {
         room = Room::kNone;
      } else {
         room = Room::kLater;
         _waiting.push_back(MakeWaiting(GetBodyQueue(), retry));
      }
   }
   if (dropped) {
      dropped->Close();
   }
   return room;
}

// When no block is free, adds some that have room on the disk: a write never finds it full. Those
// beyond the limit serve until others have left.
void BodySpool::Extend() {
   constexpr uint64_t kStep = 16;
   // The file is extended without the lock, so _end must not change between the two locked parts:
   // no other Extend and no EmptyFile may run beside this one. EmptyFile goes through the serial
   // body queue.
   uint64_t begin = 0;
   {
      const MutexLock lock(_mutex);
      if (!_free.empty()) {
         return;
      }
      begin = _end;
   }
   uint64_t end = std::min(begin + kStep, _limit + _limit / 4);
   if (begin < end && Platform::ReserveFile(_file.Get(), static_cast<int64_t>(begin * kBlockSize),
                                            static_cast<int64_t>((end - begin) * kBlockSize))) {
      const MutexLock lock(_mutex);
      // Makes room for every block there is, so that the insert in Release needs no memory.
      _free.reserve(end);
      // Goes backwards, so the lowest block ends up at the back and is handed out first.
      for (_end = end; end > begin;) {
         _free.push_back(static_cast<uint32_t>(--end));
      }
   }
}

void BodySpool::EmptyFile() {
   {
      const MutexLock lock(_mutex);
      // Asked again, since blocks may have been handed out after Release posted this.
      if (!IsTooLong()) {
         return;
      }
      _free.clear();
      _end = 0;
   }
   Platform::TruncateFile(_file.Get(), 0);
}

void BodySpool::AddSilent(uint64_t number, System::Stream* client) {
   if (number > 0) {
      const MutexLock lock(_mutex);
      _silent.emplace(number, client);
   }
}

void BodySpool::Release(uint64_t number, const std::vector<uint32_t>& blocks) {
   if (number == 0 || IsForeign()) {
      return;
   }
   decltype(_silent)::node_type client;  // released without the lock
   std::vector<std::function<void()>> next;
   {
      const MutexLock lock(_mutex);
      client = _silent.extract(number);
      // Who has sent something at the last moment keeps its blocks: others have to look further.
      if (_leaving.erase(number) > 0 || !blocks.empty()) {
         // Wakes all who wait; whoever finds no room again is put back by AddBlock.
         next.swap(_waiting);
      }
      _free.insert(_free.end(), blocks.begin(), blocks.end());
      if (IsTooLong()) {
         next.push_back(
               MakeWaiting(GetBodyQueue(), [self = Ref<BodySpool>(this)] { self->EmptyFile(); }));
      }
   }
   for (const auto& work : next) {
      work();
   }
}

BodySpool* GetBodySpool() {
   // Never released: requests may run until the process ends.
   static BodySpool* const spool = [] {
      constexpr uint64_t kMostOnDisk = uint64_t{4} << 30;
      auto* const created = new BodySpool(Platform::GetTemporaryFolder("/var/tmp"), kMostOnDisk);
      created->IncRef();
      return created;
   }();
   return spool;
}

template <typename Data, typename Transfer>
size_t SpooledBody::InBlock(uint64_t place, Data* data, size_t count, Transfer transfer) const {
   // A place kBlockSize + 5 past the part in memory gives entry 1 of _blocks and offset 5; if that
   // entry is 7, the transfer starts at 7 * kBlockSize + 5. It stops at the end of the block, so
   // callers loop. The body must already have the block.
   place -= BodySpool::kMostInMemory;
   const uint64_t offset = place % BodySpool::kBlockSize;
   const uint64_t begin = _blocks[place / BodySpool::kBlockSize] * BodySpool::kBlockSize;
   count = std::min<size_t>(count, BodySpool::kBlockSize - offset);
   size_t done = 0;
   const bool isMoved = !_spool->IsForeign() && transfer(_spool->_file.Get(), data, count, done,
                                                         static_cast<int64_t>(begin + offset));
   return isMoved && done == count ? count : 0;
}

void SpooledBody::Add(const char* data, size_t count) {
   constexpr int64_t kElement = 200;
   constexpr int64_t kAttribute = 64;
   // One '<' and one '=' together add 264.
   _markup += kElement * std::count(data, data + count, '<') +
              kAttribute * std::count(data, data + count, '=');
   while (count > 0 && !_isDamaged) {
      size_t added = 0;
      if (_length < BodySpool::kMostInMemory) {
         added = std::min<size_t>(count, BodySpool::kMostInMemory - _length);
         _start.append(data, added);
      } else {
         added = InBlock(_length, data, count, Platform::WriteFile);
         // After a failed write the rest of the data is dropped, and later calls add nothing to
         // the body.
         _isDamaged = added == 0;
      }
      data += added;
      count -= added;
      _length += added;
   }
}

int32_t SpooledBody::Read(char* buffer, int32_t length) {
   const auto wanted = static_cast<size_t>(
         std::min<uint64_t>(static_cast<uint64_t>(std::max(length, 0)), _length - _taken));
   for (size_t done = 0, count = 0; done < wanted; done += count) {
      count = _taken < _start.size()
                    ? _start.copy(buffer + done, wanted - done, _taken)
                    : InBlock(_taken, buffer + done, wanted - done, Platform::ReadFile);
      if (count == 0) {
         throw IOException("The body of the request can't be read from its file");
      }
      _taken += count;
   }
   if (IsRead()) {
      // The number becomes 0, so another call at the end makes Release return at once.
      _spool->Release(std::exchange(_number, 0), std::exchange(_blocks, {}));
      _start = std::string();
   }
   // The answer is -1 at the end, and also for a length of 0 or less.
   return wanted > 0 ? static_cast<int32_t>(wanted) : -1;
}

}  // namespace Tarvex::Soap
