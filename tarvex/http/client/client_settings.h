#pragma once

#include <cstdint>

#include "tarvex/api.h"

// What all requests of the process's HTTP clients share. Any thread may call; meant for start-up.
namespace Tarvex::Http {

// The version in request lines, "HTTP/1.1" at first and for null.
TARVEX_API void SetHttpVersion(const char* version);
// The whole line "User-Agent: ..." with its CR LF; null brings the default back, an empty text
// leaves the line out.
TARVEX_API void SetUserAgentHeader(const char* header);
// How long a client waits for more of an answer, in microseconds; a negative time is no limit. -2
// has the next user agent read the setting "tarvex/http/defaultClientReadTimeoutSeconds".
TARVEX_API void SetClientReadTimeout(int64_t timeoutMicros);

}  // namespace Tarvex::Http
