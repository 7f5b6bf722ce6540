/*
 * Turns the text of a received head into fields, cookies and a body length, and tells from them
 * how a response's body ends and whether its connection can be used again. Parse splits off the
 * status line and hands the rest to ParseResponseFields; requests enter at ParseRequestFields.
 * Both first copy the text into _fields, since the fields refer to that copy, and let ReadFields
 * sort the lines into fields and cookies. Only then do they set _contentLength, from the collected
 * fields.
 */
#include "tarvex/http/message/header.h"

#include <algorithm>

#include "tarvex/http/message/exceptions.h"
#include "tarvex/http/message/field_reader.h"
#include "tarvex/http/message/header_text.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

constexpr std::string_view kContentLength = "Content-Length";
constexpr std::string_view kTransferEncoding = "Transfer-Encoding";

}  // namespace

void Header::Clear() {
   _contentLength = -1;
   _fields.Clear();
   _cookies.clear();
}

int64_t Header::GetContentLength() const {
   return std::max<int64_t>(_contentLength, -1);
}

bool Header::TryGetContentLength(int64_t& out) const {
   if (_contentLength < 0) {
      return false;
   }
   out = _contentLength;
   return true;
}

bool Header::GetContentType(std::string& out) const {
   return _fields.Get("Content-Type", out);
}

bool Header::GetField(std::string_view name, std::string& out) const {
   return _fields.Get(name, out);
}

void Header::GetFields(FieldMap& out) const {
   _fields.GetAll(out);
}

// Leaves _contentLength as the last parse set it, even for the name Content-Length.
void Header::SetField(const std::string& name, const std::string& value) {
   _fields.Set(name, value);
}

size_t Header::RemoveField(const std::string& name) {
   return _fields.Remove(name) ? 1 : 0;
}

void Header::AddCookie(Cookie* cookie) {
   if (cookie) {
      _cookies.emplace_back(cookie);
   }
}

void Header::RemoveCookies(const std::string& name) {
   std::erase_if(_cookies, [&](const Ref<Cookie>& cookie) { return cookie->GetName() == name; });
}

bool Header::IsConnectionKeepAlive() const {
   std::string value;
   return !_fields.Get("Connection", value) || value != "close";
}

// Only the whole value "identity", in any case, is excepted, so "gzip, chunked" counts as chunked
// too.
bool Header::IsChunked() const {
   std::string value;
   return _fields.Get(kTransferEncoding, value) && !Ascii_EqualIgnoringCase(value, "identity");
}

// Cookies go to _cookies and do not show among the fields; a cookie field without a value stays a
// plain field. This is a template because the two readers share no base class.
template <typename Reader>
void Header::ReadFields(Reader& reader, std::string_view cookieField,
                        void (*parseCookies)(const char*, int, CookieSink)) {
   for (FieldLine field; reader.Next(field);) {
      if (!field.value.empty() && Ascii_EqualIgnoringCase(field.name, cookieField)) {
         parseCookies(field.value.data(), static_cast<int>(field.value.size()),
                      [this](Cookie* cookie) { AddCookie(cookie); });
      } else {
         _fields.Add(field.name, field.value);
      }
   }
}

void Header::ParseRequestFields(const char* text, int32_t length) {
   RequestFieldReader reader(
         {_fields.Hold({text, static_cast<size_t>(length)}), static_cast<size_t>(length)});
   ReadFields(reader, "Cookie", ParseCookieHeader);

   // Also when all but one are empty: a proxy may have gone by another one.
   if (_fields.Count(kContentLength) > 1 || _fields.Count(kTransferEncoding) > 1) {
      throw MalformedHeaderException("Length of the body given twice");
   }
   _contentLength = -1;
   std::string value;
   // An empty value is refused as well, because ParseLength wants at least one digit.
   if (_fields.Get(kContentLength, value)) {
      const std::optional<int64_t> parsed = ParseLength(value);
      if (!parsed) {
         throw MalformedHeaderException("Content-Length is not a length");
      }
      _contentLength = *parsed;
   }
   if (_fields.Get(kTransferEncoding, value) && !Ascii_EqualIgnoringCase(value, "chunked")) {
      throw MalformedHeaderException("Unknown Transfer-Encoding");
   }
}

void Header::ParseResponseFields(const char* text, int32_t length) {
   // The reader writes blanks into the held copy, so the caller's text stays as it is.
   ResponseFieldReader reader(_fields.Hold({text, static_cast<size_t>(length)}), length);
   ReadFields(reader, "Set-Cookie", ParseSetCookieHeader);

   _contentLength = -1;
   std::string value;
   // An empty one says nothing, and the body ends with the connection.
   if (_fields.Get(kContentLength, value) && !value.empty()) {
      // Repeated fields come joined: 5 and 6 give "5,6", which ParseLong refuses with
      // NumberFormatException.
      const int64_t parsed = StringUtil::ParseLong(value);
      if (parsed < 0) {
         throw MalformedHeaderException("Content-Length is a negative value");
      }
      _contentLength = parsed;
   }
}

void ResponseHeader::Parse(const char* head, int32_t length) {
   const std::string_view text(head, length);
   const size_t lineEnd = text.find("\r\n");
   if (lineEnd == std::string_view::npos) {
      throw MalformedHeaderException("First CRLF not found");
   }
   ParseStatusLine(head, static_cast<int32_t>(lineEnd));
   const auto fields = static_cast<int32_t>(lineEnd + 2);
   // False when nothing stands behind the first CR LF; the fields are then left as they were.
   if (fields < length) {
      ParseResponseFields(head + fields, length - fields);
   }
}

void ResponseHeader::ParseStatusLine(const char* line, int32_t length) {
   constexpr size_t kVersionLength = 8;
   const std::string_view text(line, length);
   if (text.size() <= kVersionLength || text[kVersionLength] != ' ') {
      throw MalformedHeaderException("First SP not found");
   }
   const std::string_view version = text.substr(0, kVersionLength);
   if (version != "HTTP/1.1" && version != "HTTP/1.0") {
      throw MalformedHeaderException("Unknown HTTP-Version: " + std::string(version));
   }
   // Parse cuts at the first CR LF, so in "200 OK\nContent-Length: 5" the field would otherwise
   // vanish into the reason.
   if (text.find('\n') != std::string_view::npos) {
      throw MalformedHeaderException("Line feed without carriage return");
   }
   // Several blanks may precede the code: in "HTTP/1.0   451 For" it begins at 11. When only
   // blanks follow, min turns npos into the size, since substr would throw on npos.
   const size_t codeAt = std::min(text.find_first_not_of(' ', kVersionLength), text.size());
   const std::string_view rest = text.substr(codeAt);
   // The blank behind the code is needed even without a reason: "HTTP/1.1 204 " passes, "HTTP/1.1
   // 204" does not.
   if (rest.size() < 4 || rest[3] != ' ') {
      throw MalformedHeaderException("Second SP not found");
   }
   const std::optional<int64_t> code = ParseLength(rest.substr(0, 3));
   if (!code || *code < 100) {
      throw MalformedHeaderException("Invalid status code");
   }
   // The checks are all done by now, so a refused line leaves status and version alone.
   _version = version == "HTTP/1.0" ? 0x100 : 0x110;
   if (const ResponseCode::Info* const known = ResponseCode::FindInfo(static_cast<int>(*code))) {
      _status = *known;
      return;
   }
   _status = {static_cast<int32_t>(*code), std::string(rest.substr(4))};
   char* const end = _status.reason.data() + _status.reason.size();
   for (char* next = _status.reason.data(); (next += FindControl(next, end) - next) != end;) {
      *next = ' ';
   }
}

bool ResponseHeader::IsInterim() const {
   return _status.code < 200 && _status.code != ResponseCode::SwitchingProtocols.code;
}

BodyFraming ResponseHeader::GetBodyFraming(bool requestWasHead) const {
   using Kind = BodyFraming::Kind;
   // The order decides: a response to HEAD or a 304 may carry a Content-Length without a body, and
   // chunked goes before a length.
   if (requestWasHead || !ResponseCode::AllowsBody(_status.code)) {
      return {Kind::kNone, 0};
   }
   if (IsChunked()) {
      return {Kind::kChunked, 0};
   }
   return _contentLength >= 0 ? BodyFraming{Kind::kLength, _contentLength}
                              : BodyFraming{Kind::kUntilClose, 0};
}

bool ResponseHeader::AllowsReuse() const {
   std::string words;
   // An absent field leaves words empty; HTTP/1.1 then keeps the connection and HTTP/1.0 does not.
   // "close" wins over "keep-alive".
   _fields.Get("Connection", words);
   return !ListHasWord(words, "close") && (_version != 0x100 || ListHasWord(words, "keep-alive"));
}

}  // namespace Tarvex::Http
