#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

#include "tarvex/http/message/header.h"
#include "tarvex/http/message/response_code.h"
#include "tarvex/http/server/server_settings.h"

namespace Tarvex::Http {

// How the body of a response goes to its client. Knows no connection: it takes body bytes and the
// end, and gives what is to be written. A body that fits into one block goes with its length.
// Longer ones go in chunks if the client understands them, else they end with the connection,
// unless their length was announced.
class ResponseFraming {
public:
   // A body in answer to HEAD is counted, but not sent; nor is one behind a status that has none.
   ResponseFraming(const ClientTraits& client, bool isHead, size_t blockSize)
         : _client(client), _isDropped(isHead), _blockSize(blockSize) {}

   // Before the head is built, also when a part of the body has been taken: what is there counts. A
   // negative length is none.
   void Announce(int64_t length) { _announced = length < 0 ? -1 : std::max(length, _taken); }
   // Forgets length and body.
   void Reset();

   // Takes body bytes into the block, as many as fit; at most what was announced.
   int64_t Take(const char* data, int64_t length);
   // How many of these bytes may go as they are, behind all that Next has given: those of a body
   // that is neither held nor cut into chunks. Skip counts what went.
   int64_t GetDirectLength(int64_t length) const;
   void Skip(int64_t count) { _taken += count; }
   // No more body comes.
   void End() { _isOver = true; }

   int64_t GetTaken() const { return _taken; }
   int64_t GetAnnounced() const { return _announced; }
   bool IsAnnouncedReached() const { return _announced >= 0 && _taken >= _announced; }
   // Whether the client needs a length that is known only at the end.
   bool IsHeld() const { return _client.NeedsContentLength && _announced < 0 && !_isDropped; }
   // Whether there are body bytes that could be sent now.
   bool CanFlush() const { return !IsHeld() && (!_held.empty() || !_block.empty()); }

   // Once, before Next: decides the framing, and adds what follows from it to the fields. `date` is
   // a line. Unless `canGoOn`, the connection ends with this response.
   void BuildHead(const ResponseCode::Info& status, std::string_view date, Header& fields,
                  bool canGoOn);
   // What is to be written next, with all that stands around it; empty when there is nothing. Valid
   // until the next call. Behind the end, call it until it gives nothing.
   std::string_view Next();

   // Of a response that has ended: whether another one can follow.
   bool CanGoOn() const { return _canGoOn && (_isDropped || _taken >= _announced); }

private:
   enum class Kind { kUndecided, kChunked, kPlain };

   void Decide(Header& fields, bool canGoOn);
   void Hold(const char* data, int64_t length);

   const ClientTraits _client;
   bool _isDropped;  // counted, but not sent
   const size_t _blockSize;
   int64_t _announced = -1;
   int64_t _taken = 0;
   Kind _kind = Kind::kUndecided;
   bool _isHeadNext = false;
   bool _isOver = false;
   bool _canGoOn = false;
   // What a held body has in front of the block. In pieces, since a text that grows takes twice its
   // memory.
   std::deque<std::string> _held;
   std::string _block;  // body bytes
   std::string _wire;
};

}  // namespace Tarvex::Http
