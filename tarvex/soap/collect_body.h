#pragma once

#include <cstdint>
#include <functional>

#include "tarvex/http/server/request.h"
#include "tarvex/http/server/response.h"
#include "tarvex/soap/body_spool.h"
#include "tarvex/soap/parse_queue.h"

namespace Tarvex::Soap {

// Takes in the body of a request, without holding a thread while it waits for the client or for
// others. `done` gets all of it, at once or on a pool thread. It is not called for a client that
// leaves, nor for one that has been refused: when there is no room, or its body is longer than
// `most`. The bodies that wait in the queue hold up those that will have to wait there, too.
void CollectBody(Http::Request* request, Http::Response* response, uint64_t most, BodySpool* spool,
                 ParseQueue* queue, const std::function<void(const Ref<SpooledBody>&)>& done);

}  // namespace Tarvex::Soap
