/*
 * Turns configuration into the timeouts, response headers, client patterns and buffer size of a
 * server. A setting that is absent or refused leaves a default in force. HttpSvcConfig gathers the
 * values once, and ComputeClientTraits later reads the patterns for a request. The buffer size
 * lies apart, in one atomic for the whole process: making an HttpSvcConfig with a "buffersize"
 * setting changes it for all servers.
 */
#include "tarvex/http/server/server_settings.h"

#include <atomic>
#include <limits>

#include "tarvex/core/read_setting.h"
#include "tarvex/core/string_util.h"
#include "tarvex/http/message/header_text.h"

namespace Tarvex::Http {

using Service::FindSetting;
using Service::Logger;
using Service::LogTo;

namespace {

constexpr size_t kDefaultBufferSize = 16'344;

constinit std::atomic<size_t> bufferSize{kDefaultBufferSize};

template <typename... Texts>
std::function<bool(const std::string&)> OneOf(Texts... texts) {
   // The lambda copies the pointers, not the characters, so the texts must outlive it, as literals
   // do.
   return [=](const std::string& value) { return ((value == texts) || ...); };
}

std::function<bool(const std::string&)> BeginsWith(const char* text) {
   return [=](const std::string& value) { return value.starts_with(text); };
}

std::function<bool(const std::string&)> Either(std::function<bool(const std::string&)> first,
                                               std::function<bool(const std::string&)> second) {
   return [=](const std::string& value) { return first(value) || second(value); };
}

// Null for a key that is absent, empty or unparsable; ComputeClientTraits then uses its built-in
// names. A pattern that loads replaces those names altogether.
std::unique_ptr<const boost::regex> LoadAgentPattern(Service::Config::View* view, Logger* logger,
                                                     const char* key) {
   const std::optional<std::string> text = FindSetting<std::string>(view, key);
   if (!text) {
      LogTo(logger, Logger::kInfo, "Using default for %1", key);
      return nullptr;
   }
   if (text->empty()) {
      LogTo(logger, Logger::kInfo, "Parameter %1 is empty", key);
      return nullptr;
   }
   LogTo(logger, Logger::kInfo, "Loaded %1: '%2'", key, *text);
   try {
      return std::make_unique<const boost::regex>(*text, boost::regex::extended);
   } catch (const boost::regex_error&) {
      LogTo(logger, Logger::kWarning, "Unable to parse %1: '%2'. Using default", key, *text);
      return nullptr;
   }
}

// The text comes from outside, and some patterns take for ever on some texts.
bool Matches(const boost::regex& pattern, const std::string& agent) {
   constexpr size_t kLongestAgent = 1'024;
   try {
      // The length is tested first, so a longer text costs no matching. regex_match wants the
      // whole text: "abc" refuses "abc/1.0", "abc.*" takes it. Boost throws std::runtime_error
      // when a match grows too complex, which counts as no match.
      return agent.size() <= kLongestAgent && boost::regex_match(agent, pattern);
   } catch (const std::runtime_error&) {
      return false;
   }
}

// A long value stands over several lines of the configuration.
std::string JoinLines(const std::string& text) {
   std::vector<std::string> lines;
   StringUtil::Tokenize(text, lines, "\r\n");
   std::string joined;
   for (const std::string& line : lines) {
      // The added space keeps words of two lines apart: "max-age=60;" and "  preload" become
      // "max-age=60; preload". The last Trim drops the one left at the end.
      joined += StringUtil::Trim(line) + ' ';
   }
   return StringUtil::Trim(joined);
}

bool HasControl(const std::string& text) {
   const char* const end = text.data() + text.size();
   return FindControl(text.data(), end) != end;
}

}  // namespace

std::vector<ResponseHeaderDefinition> GetDefaultResponseHeadersDefinitions() {
   // The second text makes the setting names: "XFrameOptions" gives "EnableXFrameOptionsHeader"
   // and "XFrameOptionsHeader". Defaults go out without passing their validator, so a new one must
   // be valid as it stands. Validators see trimmed text: a bare "ALLOW-FROM " has lost its last
   // space and is refused.
   return {
         {"X-Frame-Options", "XFrameOptions", false, "DENY",
          Either(OneOf("DENY", "SAMEORIGIN"), BeginsWith("ALLOW-FROM "))},
         {"X-Content-Type-Options", "XContentTypeOptions", false, "nosniff", OneOf("nosniff")},
         {"Content-Security-Policy", "ContentSecurityPolicy", false, "upgrade-insecure-requests",
          BeginsWith("")},
         {"Strict-Transport-Security", "StrictTransportSecurity", false, "max-age=31536000",
          BeginsWith("max-age")},
         {"X-XSS-Protection", "XXSSProtection", false, "1",
          Either(OneOf("0", "1", "1; mode=block"), BeginsWith("1; report="))},
   };
}

std::vector<ResponseHeaderDefinition> EnableAllDefaultResponseHeadersDefinitions() {
   std::vector<ResponseHeaderDefinition> definitions = GetDefaultResponseHeadersDefinitions();
   for (ResponseHeaderDefinition& definition : definitions) {
      definition.enabled = true;
   }
   return definitions;
}

std::vector<std::pair<std::string, std::string>> ConfigureResponseHeaders(
      Service::Config::View* view, Logger* logger,
      const std::vector<ResponseHeaderDefinition>& definitions) {
   std::vector<std::pair<std::string, std::string>> lines;
   for (const ResponseHeaderDefinition& definition : definitions) {
      const auto enabled = FindSetting<bool>(view, "Enable" + definition.configName + "Header");
      std::string value = definition.defaultValue;
      // The configured value is read only when the Enable setting is present and true. A header
      // that is on through its definition alone keeps the default.
      if (enabled.value_or(false) && definition.validator) {
         auto configured = FindSetting<std::string>(view, definition.configName + "Header");
         if (configured) {
            configured = JoinLines(*configured);
         }
         // A control character must not get into a header line. A refused value costs the setting,
         // not the header, which is still sent with its default.
         if (configured && definition.validator(*configured) && !HasControl(*configured)) {
            value = *configured;
         } else if (configured) {
            LogTo(logger, Logger::kError,
                  "Invalid value provided for %1 response header: %2. Set to default value.",
                  definition.headerName, *configured);
         }
      }
      if (enabled.value_or(definition.enabled)) {
         lines.emplace_back(definition.headerName, value);
      }
   }
   return lines;
}

HttpSvcConfig::HttpSvcConfig(Service::Config::View* view, Logger* givenLogger,
                             const std::vector<ResponseHeaderDefinition>& headers)
      : logger(givenLogger) {
   responseHeaders = ConfigureResponseHeaders(view, givenLogger, headers);
   // Turns milliseconds into microseconds: 30'000 becomes 30'000'000. The value is widened first,
   // as the product can overflow 32 bits. Zero and negative values are stored unscaled, so -1
   // stays -1.
   const auto readTimeoutMs = [&](const char* key, int64_t& out) {
      if (const auto value = FindSetting<int32_t>(view, key)) {
         out = *value > 0 ? int64_t{*value} * 1'000 : *value;
         LogTo(givenLogger, Logger::kInfo, "Setting %1 to %2 %3", key, *value,
               *value < 0 ? "disabled" : "ms");
      }
   };
   readTimeoutMs("readTimeoutMs", readTimeout);
   readTimeoutMs("writeTimeoutMs", writeTimeout);
   readTimeoutMs("authenticatedWriteTimeoutMs", authenticatedWriteTimeout);
   readTimeoutMs("authenticatedReadTimeoutMs", authenticatedReadTimeout);
   if (const auto size = FindSetting<int32_t>(view, "buffersize")) {
      LogTo(givenLogger, Logger::kInfo, "Setting buffer size to %1", *size);
      // Clamped before the cast, which would turn -1 into a huge size. Zero makes SetBufferSize
      // take the default.
      SetBufferSize(static_cast<size_t>(std::max(*size, 0)));
   }
   if (const auto seconds = FindSetting<int64_t>(view, "delayAcceptHttpConnSec")) {
      // Tested before the product, which thus fits 64 bits. 5 seconds become 5'000'000
      // microseconds; 0 is allowed.
      if (*seconds < 0 || *seconds > std::numeric_limits<int32_t>::max()) {
         LogTo(givenLogger, Logger::kWarning,
               "\"delayAcceptHttpConnSec\" is out of range: %1. Using default", *seconds);
      } else {
         LogTo(givenLogger, Logger::kInfo,
               "In case of an error, the next AcceptHttpConn will be delaied with %1", *seconds);
         acceptRetryDelay = *seconds * 1'000'000;
      }
   }
   nonChunkingAgents = LoadAgentPattern(view, givenLogger, "nonChunkingAgents");
   agentsNeedingContentLength = LoadAgentPattern(view, givenLogger, "agentsNeedingContentLength");
   maxBufferedResponseBytes =
         Service::ReadSetting(view, "maxBufferedResponseBytes", maxBufferedResponseBytes);
   LogTo(givenLogger, Logger::kInfo, "Max buffered response size is %1 bytes",
         maxBufferedResponseBytes);
}

ClientTraits ComputeClientTraits(int32_t version, const std::string* connection,
                                 const std::string* userAgent, const HttpSvcConfig& config) {
   constexpr int32_t kHttp11 = 0x110;
   // Not freed, so that it can still be read while the process exits. A pattern can match this
   // name to reach clients that send no "User-Agent".
   static const std::string* const noAgent = new std::string("No-User-Agent");
   const std::string& agent = userAgent ? *userAgent : *noAgent;
   const bool avoidsChunks = config.nonChunkingAgents
                                   ? Matches(*config.nonChunkingAgents, agent)
                                   : agent == "Ostrel-client" || agent == "Ostrel Corvo Client" ||
                                           agent.starts_with("Ostrel-client/3");
   ClientTraits traits;
   // Below 0x110 the client must ask for an open connection; from 0x110 on it must ask for the
   // close. With no field, 0x100 gives false and 0x110 gives true.
   traits.CanKeepAlive = version < kHttp11 ? connection && *connection == "Keep-Alive"
                                           : !connection || *connection != "close";
   traits.UnderstandsChunking = version >= kHttp11 && !avoidsChunks;
   traits.NeedsContentLength = config.agentsNeedingContentLength
                                     ? Matches(*config.agentsNeedingContentLength, agent)
                                     : agent == "Ostrel-client";
   return traits;
}

void SetBufferSize(size_t size) {
   // A size equal to the reserve leaves no room for data: 2'064 becomes 16'344, while 2'065 stays.
   // So GetBufferSize() less the reserve is at least 1.
   if (size <= kBufferReserve) {
      Service::LogDefault(Logger::kWarning, "A buffer of %1 bytes is too small. Using %2",
                          static_cast<uint64_t>(size), static_cast<uint64_t>(kDefaultBufferSize));
      size = kDefaultBufferSize;
   }
   bufferSize = size;
}

size_t GetBufferSize() {
   return bufferSize;
}

}  // namespace Tarvex::Http
