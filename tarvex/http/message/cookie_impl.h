#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "tarvex/http/message/cookie.h"

namespace Tarvex::Http {

// Where a cookie comes from decides how it is written: one from "Set-Cookie" goes back in "Cookie".
enum class CookieOrigin {
   kCreated,
   kCookieField,
   kSetCookieField,
};

class CookieImpl : public ObjectImpl, public virtual Cookie {
public:
   CookieImpl() = default;
   // Reads a cookie with its attributes. Throws MalformedHeaderException.
   CookieImpl(std::string_view text, CookieOrigin origin);

   std::string ToString() const override;

   std::string GetName() override { return _name; }
   void SetName(const std::string& name) override { _name = name; }
   std::string GetValue() override { return _value; }
   void SetValue(const std::string& value) override { _value = value; }
   std::string GetPath() override { return _path.value_or("/"); }
   void SetPath(const std::string& path) override;
   bool IsHttpOnly() override { return _httpOnly; }
   void SetHttpOnly(bool httpOnly) override { _httpOnly = httpOnly; }
   bool IsSecure() override { return _secure; }
   void SetSecure(bool secure) override { _secure = secure; }

private:
   void ParseAttribute(std::string_view text);

   std::string _name;
   std::string _value;
   std::optional<std::string> _path;
   CookieOrigin _origin = CookieOrigin::kCreated;
   bool _quoted = true;
   bool _httpOnly = false;
   bool _secure = false;
};

}  // namespace Tarvex::Http
