/*
 * Splits the head of a request into method, target, version and fields, and refuses with a status
 * what it can't read in one way alone. Parse copies the text and then runs three steps, each of
 * which needs the one before: the request line sets the views, the fields give the body's framing,
 * and the target is brought into its canonical form and compared with Host. The first refusal ends
 * the run. The object is reused for one head after another, so each step must reset what it fills
 * in.
 */
#include "tarvex/proxy/proxied_head.h"

#include <algorithm>
#include <iterator>

#include "tarvex/core/print_formatter.h"
#include "tarvex/core/string_util.h"
#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/message/method.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

Refusal BadRequest(std::string reason) {
   return {ResponseCode::BadRequest, std::move(reason), ""};
}

// The comparison is exact, so "get" is refused with 501 as unknown.
std::optional<Refusal> CheckMethod(const std::string& method) {
   if (method == "TRACE") {
      return Refusal{ResponseCode::NotImplemented,
                     ASPrint("Method %1 in HTTP request header not implemented", method),
                     ASPrint("Currently, the wendmoor does not support method %1", method)};
   }
   if (std::count(std::begin(httpMethodNames), std::end(httpMethodNames), method) == 0) {
      return Refusal{ResponseCode::NotImplemented,
                     ASPrint("Method %1 in HTTP request header is unrecognized", method),
                     "wendmoor: unknown method requested"};
   }
   return std::nullopt;
}

// With ":80", "a:80" becomes "a" and "a:81" stays as it is.
std::string_view WithoutPort(std::string_view host, std::string_view port) {
   return host.ends_with(port) ? host.substr(0, host.size() - port.size()) : host;
}

}  // namespace

std::optional<Refusal> ProxiedHead::Parse(std::string_view head) {
   _text = head;
   // The old views would point into text that has just been replaced, and IsHead may be asked even
   // when the line end below is missing.
   _method = _rawTarget = _versionPart = {};
   const std::string_view text(_text);
   const size_t lineEnd = text.find("\r\n");
   if (lineEnd == text.npos) {
      return BadRequest("First line of request is ill formed");
   }
   if (auto refusal = ParseRequestLine(text.substr(0, lineEnd))) {
      return refusal;
   }
   _fields = text.substr(lineEnd + 2);
   if (auto refusal = ParseFields()) {
      return refusal;
   }
   return ReadTarget();
}

std::optional<Refusal> ProxiedHead::ParseRequestLine(std::string_view line) {
   const size_t methodEnd = line.find(' ');
   if (methodEnd == line.npos) {
      return BadRequest("First line of request is ill formed");
   }
   _method = line.substr(0, methodEnd);
   if (auto refusal = CheckMethod(std::string(_method))) {
      return refusal;
   }
   // The last blank is taken, so that blanks inside the target stay in it and are refused below.
   // With a single blank, as in "GET HTTP/1.1", both searches find the same place and the target
   // is missing.
   const size_t targetEnd = line.rfind(' ');
   if (targetEnd <= methodEnd + 1) {
      return BadRequest("First line of request is ill formed");
   }
   _rawTarget = line.substr(methodEnd + 1, targetEnd - methodEnd - 1);
   _versionPart = line.substr(targetEnd);
   if (_versionPart != " HTTP/1.1" && _versionPart != " HTTP/1.0") {
      return BadRequest("Unknown HTTP-Version in request");
   }
   // Without the cast, bytes above 127 would count as negative where char is signed, and be
   // refused.
   if (std::any_of(_rawTarget.begin(), _rawTarget.end(),
                   [](char c) { return static_cast<unsigned char>(c) <= ' ' || c == 127; })) {
      return BadRequest("Blank or control character in the target of a request");
   }
   return std::nullopt;
}

std::optional<Refusal> ProxiedHead::ParseFields() {
   std::optional<std::string_view> length;
   bool isChunked = false;
   int upgrades = 0;
   _isWebSocketUpgrade = false;
   _framing = {BodyFraming::Kind::kNone, 0};
   try {
      RequestFieldReader reader = GetFields();
      for (FieldLine field; reader.Next(field);) {
         if (Ascii_EqualIgnoringCase(field.name, "Content-Length")) {
            if (length) {
               return BadRequest("Invalid Header: Content-Length comes twice");
            }
            length = field.value;
         } else if (Ascii_EqualIgnoringCase(field.name, "Transfer-Encoding")) {
            if (isChunked || !Ascii_EqualIgnoringCase(field.value, "chunked") ||
                _versionPart == " HTTP/1.0") {
               return BadRequest("Invalid Header: Transfer-Encoding is not one \"chunked\"");
            }
            isChunked = true;
         } else if (Ascii_EqualIgnoringCase(field.name, "Upgrade")) {
            // A second Upgrade field takes the answer back, whatever it asks for.
            _isWebSocketUpgrade =
                  ++upgrades == 1 && Ascii_EqualIgnoringCase(field.value, "websocket");
         }
      }
   } catch (const MalformedHeaderException& exception) {
      // The reader throws at a malformed line; Parse promises its caller not to.
      return BadRequest(ASPrint("Invalid Header: %1", exception.what()));
   }
   // Judged behind the loop, so that the order of the two fields makes no difference.
   if (length) {
      const std::optional<int64_t> parsed = ParseLength(*length);
      if (!parsed) {
         return BadRequest(
               ASPrint("Invalid Header: Invalid content length: %1", std::string(*length)));
      }
      if (isChunked) {
         return BadRequest("Invalid Header: Content-Length with Transfer-Encoding");
      }
      _framing = {BodyFraming::Kind::kLength, *parsed};
   } else if (isChunked) {
      _framing = {BodyFraming::Kind::kChunked, 0};
   }
   return std::nullopt;
}

std::optional<Refusal> ProxiedHead::ReadTarget() {
   if (_rawTarget == "*" && _method == "OPTIONS") {
      return BadRequest("Asterisk (\"*\") OPTIONS request is not supported");
   }
   std::string_view target = _rawTarget;
   const bool isHttps = StringUtil::StartsWithIgnoringCase(target, "https://");
   if (!IsConnect() && (isHttps || StringUtil::StartsWithIgnoringCase(target, "http://"))) {
      target.remove_prefix(target.find("//") + 2);
      const std::string_view authority = target.substr(0, target.find_first_of("/?#"));
      target.remove_prefix(authority.size());
      // A back end may choose by either, so they must not name two hosts.
      const std::string_view port = isHttps ? ":443" : ":80";
      // ParseFields has been through the same fields, so a malformed line can't throw here. Each
      // Host is compared, and a request without one passes.
      RequestFieldReader reader = GetFields();
      for (FieldLine field; reader.Next(field);) {
         if (Ascii_EqualIgnoringCase(field.name, "Host") &&
             !Ascii_EqualIgnoringCase(WithoutPort(field.value, port),
                                      WithoutPort(authority, port))) {
            return BadRequest("The target of a request names another host than its Host");
         }
      }
      _target = StringUtil::CanonicalizeHttpPath(
            StringUtil::StrCat(target.starts_with('/') ? "" : "/", target));
      return std::nullopt;
   }
   _target = StringUtil::CanonicalizeHttpPath(std::string(target));
   if (_target.find_first_of("?#") == 0 || _target.empty()) {
      return BadRequest("First line of request is ill formed");
   }
   return std::nullopt;
}

// The view leads into the text of this head and ends with the next Parse.
std::optional<std::string_view> ProxiedHead::FindField(std::string_view name) const {
   RequestFieldReader reader = GetFields();
   for (FieldLine field; reader.Next(field);) {
      if (Ascii_EqualIgnoringCase(field.name, name)) {
         return field.value;
      }
   }
   return std::nullopt;
}

}  // namespace Tarvex::Http
