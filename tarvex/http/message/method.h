#pragma once

#include <cstdint>
#include <string_view>

namespace Tarvex::Http {

enum HttpMethod : int32_t {
   HTTP_METHOD_OPTIONS = 0,
   HTTP_METHOD_GET = 1,
   HTTP_METHOD_HEAD = 2,
   HTTP_METHOD_POST = 3,
   HTTP_METHOD_PUT = 4,
   HTTP_METHOD_DELETE = 5,
   HTTP_METHOD_TRACE = 6,
   HTTP_METHOD_CONNECT = 7,
   HTTP_METHOD_PATCH = 8,
};

// As they stand in a request, in the order of the values above.
inline constexpr std::string_view httpMethodNames[] = {"OPTIONS", "GET",   "HEAD",    "POST", "PUT",
                                                       "DELETE",  "TRACE", "CONNECT", "PATCH"};

}  // namespace Tarvex::Http
