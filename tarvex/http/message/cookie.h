#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::Http {

// A cookie: a name, a value, a path and two flags. Its text form is the one for the direction in
// which it goes next: a cookie from a response is written for a request's "Cookie" field, any other
// for "Set-Cookie". Filled by one thread; after that any thread may read it.
class TARVEX_API Cookie : public virtual Object {
public:
   virtual std::string GetName() = 0;
   virtual void SetName(const std::string& name) = 0;
   virtual std::string GetValue() = 0;
   virtual void SetValue(const std::string& value) = 0;
   // "/" when it has none.
   virtual std::string GetPath() = 0;
   // A path that is there already stays.
   virtual void SetPath(const std::string& path) = 0;
   virtual bool IsHttpOnly() = 0;
   virtual void SetHttpOnly(bool httpOnly) = 0;
   virtual bool IsSecure() = 0;
   virtual void SetSecure(bool secure) = 0;
};

// The cookies of a client, by name. Any thread may use it.
class TARVEX_API CookieStore : public virtual Object {
public:
   // Replaces a cookie of the same name. Ignores null.
   virtual void AddCookie(Cookie* cookie) = 0;
   // False, with `out` unchanged, when there is none.
   virtual bool GetCookie(const std::string& name, Ref<Cookie>& out) = 0;
   // Appends all of them, in no order.
   virtual void GetAllCookies(std::list<Ref<Cookie>>& out) = 0;
   // The text of all cookies for a request's "Cookie" field.
   virtual std::string& FormatCookies(std::string& out) = 0;
};

TARVEX_API void CreateCookie(const std::string& name, const std::string& value, Ref<Cookie>& out);
// With the cookies of a text that has the form of a "Set-Cookie" field's value; it may be empty.
TARVEX_API void CreateCookieStore(const std::string& cookies, Ref<CookieStore>& out);

// Hand each cookie of a field's value to the sink, the last one first; null for one that is
// malformed.
using CookieSink = std::function<void(Cookie*)>;
TARVEX_API void ParseSetCookieHeader(const char* text, int length, CookieSink sink);
TARVEX_API void ParseCookieHeader(const char* text, int length, CookieSink sink);

}  // namespace Tarvex::Http
