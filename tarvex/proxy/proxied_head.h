#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "tarvex/http/message/field_reader.h"
#include "tarvex/http/message/header.h"
#include "tarvex/http/message/response_code.h"

namespace Tarvex::Http {

// Why the proxy answers a request itself. The connection ends behind that answer, so that nothing
// is read that the refused request may have meant otherwise.
struct Refusal {
   const ResponseCode::Info& status;
   std::string reason;   // for the log, at info
   std::string warning;  // the same, at warning; may be empty
};

// The head of a request on its way through the proxy, with a copy of its text. Read strictly: what
// servers read in different ways is refused, since a request that the back end frames otherwise
// smuggles another one past the proxy.
class ProxiedHead {
public:
   ProxiedHead() = default;
   ProxiedHead(const ProxiedHead&) = delete;  // its views lead into its text
   ProxiedHead& operator=(const ProxiedHead&) = delete;

   // The whole head up to and with its empty line, without empty lines before it. Takes the place
   // of an earlier head; behind a refusal only IsHead may be asked. Never throws for what a client
   // sends.
   std::optional<Refusal> Parse(std::string_view head);

   const std::string& GetText() const { return _text; }
   std::string_view GetMethod() const { return _method; }
   std::string_view GetRawTarget() const { return _rawTarget; }
   bool IsHead() const { return _method == "HEAD"; }
   bool IsConnect() const { return _method == "CONNECT"; }

   // The target in its canonical form: path and query, without "." and ".." segments. Of
   // "http://host/path" the path; of a CONNECT "host:port". Never empty.
   const std::string& GetTarget() const { return _target; }
   // kNone, kLength or kChunked; HEAD is framed like the rest.
   const BodyFraming& GetBodyFraming() const { return _framing; }

   // Whether it asks for a web socket and for nothing else.
   bool IsWebSocketUpgrade() const { return _isWebSocketUpgrade; }

   // The value of the first field of that name, in any case.
   std::optional<std::string_view> FindField(std::string_view name) const;
   // Goes through all fields. They are not kept, since a head may hold thousands.
   RequestFieldReader GetFields() const { return RequestFieldReader(_fields); }
   // From the blank before the version to the line's end.
   std::string_view GetVersionPart() const { return _versionPart; }

private:
   std::optional<Refusal> ParseRequestLine(std::string_view line);
   std::optional<Refusal> ParseFields();
   std::optional<Refusal> ReadTarget();

   std::string _text;
   std::string_view _method;
   std::string_view _rawTarget;
   std::string_view _versionPart;
   std::string_view _fields;  // with the empty line behind them
   std::string _target;
   BodyFraming _framing{BodyFraming::Kind::kNone, 0};
   bool _isWebSocketUpgrade = false;
};

}  // namespace Tarvex::Http
