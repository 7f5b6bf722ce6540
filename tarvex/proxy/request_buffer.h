#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "tarvex/http/message/head_scanner.h"
#include "tarvex/proxy/body_follower.h"

namespace Tarvex::Http {

// What one client has sent and no back end has received yet: requests, one behind the other. They
// are handed on from where they were read. A head may grow into the reserve before it, so the body
// behind it never moves.
//
//    read:     GetReadSpace, a read into it, EndRead
//    request:  ScanHead until kComplete, GetHead, ReplaceHead
//    write:    BeginWrite, a write of that run, EndWrite; until the body is complete
//
// A read and a write may be under way at the same time: the memory of both stays where it is. Has
// no lock; belongs to the handler of the client's connection.
class RequestBuffer {
public:
   struct Settings {
      size_t frontReserve;  // see GetMaxHeadGrowth
      size_t initialSize = 8192;
      size_t maxSize = 65536;  // of a head, too
      double growRatio = 2.75;
   };

   enum class HeadState {
      kIncomplete,
      kComplete,
      kTooLong,    // longer than the buffer can become
      kMalformed,  // a line that ends without CR
   };

   // Throws std::bad_alloc, as GetReadSpace does.
   explicit RequestBuffer(const Settings& settings);

   // Room for the next read; empty when there is none before a write has ended. `mayGrow` is for
   // heads that are not complete, and for who wants to read on in any case; the rest of a body
   // waits for the back end. No read may be under way.
   std::span<char> GetReadSpace(bool mayGrow);
   void EndRead(size_t count);

   // Looks for the end of the next request's head. Passes over empty lines before it.
   HeadState ScanHead();
   // Whether bytes of an unfinished head are there.
   bool HasPartOfHead() const { return !_isHeadComplete && !GetData().empty(); }

   // The complete head; valid until the next call that is not const.
   std::string_view GetHead() const { return GetData().substr(0, _headLength); }
   // False when the reserve is too small for what the head has grown by; nothing is changed then.
   // Once for each request, before its first run.
   [[nodiscard]] bool ReplaceHead(std::string_view head);

   // The next run of the current request: its head if that has not gone yet, and what is there of
   // the body. Empty when more has to be read first, or when the body is broken (see the follower).
   // The run stays where it is until EndWrite.
   std::string_view BeginWrite(BodyFollower& body);
   // When the run has completed the body, the next request begins behind it.
   void EndWrite();

   // Forgets all that has come, the current request included.
   void Drop();

   // All that has been received and not written: for a tunnel, which passes on everything. Begins
   // with the head, if that has not gone.
   std::string_view GetData() const { return {_memory.get() + _start, _end - _start}; }
   // The same without the head.
   std::string_view GetDataBehindHead() const { return GetData().substr(_headLength); }

private:
   size_t GetSize() const { return _capacity - _settings.frontReserve; }
   void Grow();
   // Moves to new memory of that size, which must hold the data.
   void Resize(size_t size);
   void MoveToFront();

   const Settings _settings;
   std::unique_ptr<char[]> _memory;
   size_t _capacity;  // with the reserve
   size_t _start;     // of what has not been written
   size_t _end;
   size_t _runLength = 0;  // of the write under way, if this memory holds it
   bool _isWriting = false;
   bool _isLastRun = false;
   std::unique_ptr<char[]> _written;  // holds the run when the buffer has grown meanwhile
   bool _isReadFull = false;          // the last read filled its space: more is waiting
   std::optional<HeadScanner> _scanner;
   size_t _scanned = 0;
   size_t _headLength = 0;  // 0 until it is complete, and once it has gone
   bool _isHeadComplete = false;
};

}  // namespace Tarvex::Http
