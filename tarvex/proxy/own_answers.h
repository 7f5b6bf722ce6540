#pragma once

#include <cstdint>
#include <string>

#include "tarvex/http/message/response_code.h"
#include "tarvex/proxy/proxied_head.h"
#include "tarvex/system/date_time.h"

// What the proxy answers by itself.
namespace Tarvex::Http {

enum class AnswerBody {
   kNone,       // Content-Length: 0
   kPage,       // names the status
   kAnnounced,  // the head of kPage alone, which answers a HEAD
};

// A whole answer, dated `now` in UTC. The reason may hold anything: it is escaped in the page, and
// its control bytes become blanks in the head.
std::string BuildResponse(const ResponseCode::Info& status, AnswerBody body, bool close,
                          const System::DateTime& now);

// Sent as 301 or, for every other code, as 302. The connection ends behind it. Throws
// InvalidArgumentException for a URL that would end its line.
std::string BuildRedirectResponse(int32_t code, const std::string& url, AnswerBody body,
                                  const System::DateTime& now);

// The port is -1 for none. Throws InvalidArgumentException without a host and for ports that are
// none; a client gets a 400 then.
std::string BuildRedirectUrl(bool https, const std::string& host, int32_t port,
                             const std::string& path);

// The host that the request names, in lower case and without port; empty when it names none. Throws
// InvalidArgumentException for a text that is none, which deserves a 400.
std::string HostFromHeader(const ProxiedHead& head);

}  // namespace Tarvex::Http
