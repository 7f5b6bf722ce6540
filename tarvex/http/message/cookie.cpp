/*
 * Splits the values of "Cookie" and "Set-Cookie" fields into cookies and writes cookies as text.
 * `ParseCookies` walks the segments between semicolons from the back, gathers attributes until it
 * meets the segment that begins their cookie, and passes that stretch to `HandOver`, which builds
 * a `CookieImpl` and gives it to the sink. The origin decides which segments count as attributes
 * and, kept in the cookie, which form `ToString` writes.
 */
#include "tarvex/http/message/cookie.h"

#include <algorithm>

#include "tarvex/core/string_util.h"
#include "tarvex/http/message/cookie_impl.h"
#include "tarvex/http/message/exceptions.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

namespace {

constexpr std::string_view kPathAttribute = "Path=";

std::string_view Trim(std::string_view text) {
   constexpr std::string_view kSpaces = " \t\r\n\v\f";
   const size_t first = text.find_first_not_of(kSpaces);
   return first == std::string_view::npos
                ? std::string_view()
                : text.substr(first, text.find_last_not_of(kSpaces) + 1 - first);
}

// Removes the quotes around a text and tells whether there were any. A quote at one end alone is an
// error.
bool Unquote(std::string_view& text, const char* error) {
   // Too short for a pair, so a lone quote stays as it is: a=" has the value ".
   if (text.size() < 2) {
      return false;
   }
   const bool first = text.front() == '"';
   if (first != (text.back() == '"')) {
      throw MalformedHeaderException(error);
   }
   if (first) {
      text = text.substr(1, text.size() - 2);
   }
   return first;
}

bool IsFlag(std::string_view segment) {
   return Ascii_EqualIgnoringCase(segment, "secure") ||
          Ascii_EqualIgnoringCase(segment, "httponly");
}

// Whether a segment belongs to the cookie before it. Some servers put several cookies into one
// "Set-Cookie" field, so any other name begins a new one.
bool IsAttribute(std::string_view segment, CookieOrigin origin) {
   if (segment.empty() || segment[0] == '$' || IsFlag(segment)) {
      return true;
   }
   // In a "Cookie" field a plain Path=/x is a cookie named Path. Beside empty segments, only names
   // with $ and the two flags are attributes there.
   if (origin != CookieOrigin::kSetCookieField) {
      return false;
   }
   if (StringUtil::StartsWithIgnoringCase(segment, kPathAttribute)) {
      return true;
   }
   const std::string_view name = Trim(segment.substr(0, segment.find('=')));
   // `ParseAttribute` does nothing with these. They are known here so that Max-Age=5 does not
   // become a cookie of its own.
   constexpr std::string_view kIgnored[] = {"Expires", "Max-Age", "Domain", "SameSite"};
   return std::any_of(std::begin(kIgnored), std::end(kIgnored), [name](std::string_view ignored) {
      return Ascii_EqualIgnoringCase(name, ignored);
   });
}

void HandOver(std::string_view text, CookieOrigin origin, const CookieSink& sink) {
   Ref<Cookie> cookie;
   if (!text.empty()) {
      // Only the parsing is guarded; an exception from the sink goes on to the caller.
      try {
         cookie = new CookieImpl(text, origin);
      } catch (const MalformedHeaderException&) {
      }
   }
   // The local reference ends with this function, so a sink that keeps the cookie needs a `Ref` of
   // its own.
   sink(cookie.Get());
}

void ParseCookies(std::string_view text, CookieOrigin origin, const CookieSink& sink) {
   std::string_view cookie = text;  // up to the end of the one that is being collected
   size_t segmentEnd = text.size();
   while (segmentEnd > 0) {
      // Starting one before `segmentEnd` skips the separator found last. The loop's condition
      // keeps that from wrapping when the text begins with a semicolon.
      const size_t separator = text.rfind(';', segmentEnd - 1);
      if (separator == std::string_view::npos) {
         break;
      }
      const std::string_view segment = text.substr(separator + 1, segmentEnd - separator - 1);
      if (!IsAttribute(Trim(segment), origin)) {
         // `cookie` is a prefix of `text`, so positions in one hold in the other. In "a=1; b=2"
         // the separator is at 3: " b=2" is handed over and "a=1" is left.
         HandOver(cookie.substr(separator + 1), origin, sink);
         cookie = cookie.substr(0, separator);
      }
      segmentEnd = separator;
   }
   // The first segment begins a cookie even if it looks like an attribute: Expires=1 alone is a
   // cookie named Expires.
   HandOver(cookie, origin, sink);
}

}  // namespace

CookieImpl::CookieImpl(std::string_view text, CookieOrigin origin) : _origin(origin) {
   size_t end = std::min(text.find(';'), text.size());
   const std::string_view pair = text.substr(0, end);
   // The first one splits, so sid=a=b== has the value a=b==.
   const size_t equals = pair.find('=');
   if (equals == std::string_view::npos) {
      throw MalformedHeaderException("Cookie name-value pair not found");
   }
   _name = Trim(pair.substr(0, equals));
   if (_name.empty()) {
      throw MalformedHeaderException("Empty cookie name");
   }
   std::string_view value = Trim(pair.substr(equals + 1));
   _quoted = Unquote(value, "Malformed cookie value");
   _value = value;
   while (end < text.size()) {
      const size_t begin = end + 1;
      end = std::min(text.find(';', begin), text.size());
      ParseAttribute(Trim(text.substr(begin, end - begin)));
   }
}

void CookieImpl::ParseAttribute(std::string_view text) {
   constexpr const char* kMalformedValue = "Malformed cookie attribute value";
   if (text.starts_with('$')) {
      const size_t equals = text.find('=');
      if (equals == std::string_view::npos) {
         // Spoils the whole cookie, not just this attribute, as the exception leaves the
         // constructor.
         throw MalformedHeaderException("Malformed cookie attribute");
      }
      std::string_view value = Trim(text.substr(equals + 1));
      Unquote(value, kMalformedValue);
      if (Ascii_EqualIgnoringCase(Trim(text.substr(0, equals)), "$Path")) {
         SetPath(std::string(value));
      }
   } else if (_origin != CookieOrigin::kSetCookieField) {
      return;
   } else if (StringUtil::StartsWithIgnoringCase(text, kPathAttribute)) {
      std::string_view value = Trim(text.substr(kPathAttribute.size()));
      Unquote(value, kMalformedValue);
      SetPath(std::string(value));
   } else if (Ascii_EqualIgnoringCase(text, "secure")) {
      _secure = true;
   } else if (Ascii_EqualIgnoringCase(text, "httponly")) {
      _httpOnly = true;
   }
}

void CookieImpl::SetPath(const std::string& path) {
   // The first path wins, even an empty one, since only the presence of a value is tested.
   if (!_path) {
      _path = path;
   }
}

std::string CookieImpl::ToString() const {
   const std::string_view path = _path ? std::string_view(*_path) : "/";
   if (_origin == CookieOrigin::kSetCookieField) {
      // Servers compare the value with the one they sent, and some do not remove quotes.
      const std::string_view quote = _quoted ? "\"" : "";
      return StringUtil::StrCat(_name, "=", quote, _value, quote, "; $Path=", path);
   }
   return StringUtil::StrCat(_name, "=\"", _value, "\"; Path=", path, _httpOnly ? "; HttpOnly" : "",
                             _secure ? "; Secure" : "");
}

void CreateCookie(const std::string& name, const std::string& value, Ref<Cookie>& out) {
   const Ref<Cookie> cookie(new CookieImpl);
   cookie->SetName(name);
   cookie->SetValue(value);
   out = cookie;
}

// `length` must not be negative, as it becomes an unsigned size. The text needs no closing zero.
void ParseSetCookieHeader(const char* text, int length, CookieSink sink) {
   ParseCookies({text, static_cast<size_t>(length)}, CookieOrigin::kSetCookieField, sink);
}

void ParseCookieHeader(const char* text, int length, CookieSink sink) {
   ParseCookies({text, static_cast<size_t>(length)}, CookieOrigin::kCookieField, sink);
}

}  // namespace Tarvex::Http
