#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "tarvex/http/message/head_scanner.h"
#include "tarvex/proxy/body_follower.h"

namespace Tarvex::Http {

// Follows the answers on one connection to a back end without changing a byte, so that the proxy
// knows between which bytes the client may hear from somebody else. Reads leniently, with lines
// that end with LF alone; an answer that cannot be followed runs until the connection ends.
class AnswerFollower {
public:
   enum class Request : uint8_t {
      kPlain,
      kHead,       // its answer has no body
      kWebSocket,  // may turn the connection into a tunnel
   };

   // Before the first byte of a request goes to the back end.
   void Expect(Request request) { _requests.push_back(request); }

   // Takes bytes in the order in which they came. Returns how many of them are for the client.
   // Fewer than given: the others answer no request, and the connection is no longer to be trusted.
   size_t Follow(std::string_view received);

   // Whether every request is answered to its last byte.
   bool IsIdle() const { return _requests.empty(); }
   // Requests without a whole answer. Let a client wait when it has sent too many.
   size_t GetPending() const { return _requests.size(); }

   // Whether the back end has accepted the web socket: all that follows the head in the same read
   // is the tunnel's and was counted by Follow.
   bool IsUpgraded() const { return _state == State::kUpgraded; }
   // Whether only the end of the connection ends the current answer. Then that end is no failure.
   bool EndsWithConnection() const { return _state == State::kUntilClose || IsLost(); }
   // Whether that is so because the answer cannot be followed. Its end may have come already.
   bool IsLost() const { return _state == State::kLost; }

private:
   enum class State : uint8_t { kHead, kBody, kUntilClose, kLost, kUpgraded };

   size_t FollowHead(std::string_view received);
   // Reads the complete head and starts what follows it.
   State ReadHead();
   State EndAnswer();

   std::deque<Request> _requests;  // oldest first
   State _state = State::kHead;
   std::optional<HeadScanner> _scanner;
   std::string _head;
   BodyFollower _body;
};

}  // namespace Tarvex::Http
