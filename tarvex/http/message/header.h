#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/http/message/cookie.h"
#include "tarvex/http/message/field_list.h"
#include "tarvex/http/message/response_code.h"

namespace Tarvex::Http {

// The fields of a message's head. Belongs to its message; one thread at a time.
class TARVEX_API Header {
public:
   void Clear();

   // -1 when there is none.
   int64_t GetContentLength() const;
   bool TryGetContentLength(int64_t& out) const;
   bool GetContentType(std::string& out) const;
   bool GetField(std::string_view name, std::string& out) const;
   void GetFields(FieldMap& out) const;
   void SetField(const std::string& name, const std::string& value);
   size_t RemoveField(const std::string& name);
   // Ignores null.
   void AddCookie(Cookie* cookie);
   const std::vector<Ref<Cookie>>& GetCookies() const { return _cookies; }
   void RemoveCookies(const std::string& name);
   // The fields as lines of a head.
   void AppendFields(std::string& out) const { _fields.AppendLines(out); }

   // False only when the field "Connection" is exactly "close".
   bool IsConnectionKeepAlive() const;
   // Whether a field "Transfer-Encoding" names anything but "identity".
   bool IsChunked() const;

   // Read the fields of a received head, from behind its first line up to and with the blank line.
   // Requests are read strictly, since whoever forwarded them may have read them otherwise: every
   // fault, a Content-Length that is not made of digits and a Transfer-Encoding other than
   // "chunked" throw MalformedHeaderException. Responses are read leniently; a Content-Length that
   // is no number throws NumberFormatException.
   void ParseRequestFields(const char* text, int32_t length);
   void ParseResponseFields(const char* text, int32_t length);

protected:
   int64_t _contentLength = 0;
   FieldList _fields;
   std::vector<Ref<Cookie>> _cookies;

private:
   template <typename Reader>
   void ReadFields(Reader& reader, std::string_view cookieField,
                   void (*parseCookies)(const char*, int, CookieSink));
};

// How the body of a response ends.
struct BodyFraming {
   enum class Kind {
      kNone,  // there is no body
      kLength,
      kChunked,
      kUntilClose,
   };

   Kind kind;
   int64_t length;  // for kLength
};

// The head of a received response.
class TARVEX_API ResponseHeader : public Header {
public:
   // The whole head, up to and with the blank line. Throws as ParseResponseFields does.
   void Parse(const char* head, int32_t length);
   // The first line without its end. Takes any code from 100 to 999.
   void ParseStatusLine(const char* line, int32_t length);

   // With the library's reason if it knows the code, else with the one received.
   const ResponseCode::Info& GetStatus() const { return _status; }
   // 0x100 for HTTP/1.0, 0x110 for HTTP/1.1.
   int32_t GetVersion() const { return _version; }

   // Whether another answer comes before the one that counts: 100, 103 and their like, but not 101,
   // which ends HTTP on the connection.
   bool IsInterim() const;
   BodyFraming GetBodyFraming(bool requestWasHead) const;
   // Whether the server keeps the connection open behind this response.
   bool AllowsReuse() const;

private:
   ResponseCode::Info _status{0, ""};
   int32_t _version = 0x110;
};

}  // namespace Tarvex::Http
