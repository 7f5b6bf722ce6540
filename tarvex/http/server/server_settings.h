#pragma once

#include <boost/regex.hpp>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "tarvex/core/config.h"
#include "tarvex/core/logger.h"
#include "tarvex/http/server/http_svc.h"

namespace Tarvex::Http {

// What a server was set up with. Never changes.
struct HttpSvcConfig {
   // Reads the view, which may be null.
   HttpSvcConfig(Service::Config::View* view, Service::Logger* logger,
                 const std::vector<ResponseHeaderDefinition>& headers);

   // Microseconds, as streams take them.
   int64_t readTimeout = 45'000'000;
   int64_t writeTimeout = 45'000'000;
   int64_t authenticatedReadTimeout = 1'200'000'000;
   int64_t authenticatedWriteTimeout = 1'800'000'000;
   int64_t acceptRetryDelay = 1'000'000;
   // Of a body that must be sent as a whole.
   int64_t maxBufferedResponseBytes = 104'857'600;
   // Of the field "User-Agent"; null: the built-in tests.
   std::unique_ptr<const boost::regex> nonChunkingAgents;
   std::unique_ptr<const boost::regex> agentsNeedingContentLength;
   Ref<Service::Logger> logger;
   std::vector<std::pair<std::string, std::string>> responseHeaders;
};

std::vector<std::pair<std::string, std::string>> ConfigureResponseHeaders(
      Service::Config::View* view, Service::Logger* logger,
      const std::vector<ResponseHeaderDefinition>& definitions);

// What the client of a request can take.
struct ClientTraits {
   bool CanKeepAlive = false;
   bool UnderstandsChunking = false;
   bool NeedsContentLength = false;
};

// `version` as Request has it; the fields are null when the request lacks them.
ClientTraits ComputeClientTraits(int32_t version, const std::string* connection,
                                 const std::string* userAgent, const HttpSvcConfig& config);

// Of a response's buffer, what stands in front of a block's data and behind it.
inline constexpr size_t kBufferReserve = 2'064;
// The size that SetBufferSize has set; always more than the reserve.
size_t GetBufferSize();

}  // namespace Tarvex::Http
