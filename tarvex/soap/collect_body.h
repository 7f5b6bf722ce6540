#pragma once

#include <functional>
#include <string>

#include "tarvex/http/server/request.h"

namespace Tarvex::Soap {

// As much of a body is read before anything is done for its client.
inline constexpr size_t kMostCollected = 262'144;

struct CollectedBody {
   std::string data;
   bool isWhole = false;
};

// Reads a request's body, without holding a thread, to its end or until there is as much as is
// collected of one. The callback runs once, with an exception if the body could not be read: on a
// pool thread, or at once when there is nothing to read.
void CollectBody(Http::Request* request,
                 const std::function<void(Exception*, CollectedBody)>& callback);

}  // namespace Tarvex::Soap
