/*
 * Feeds field values to the two parsers and compares the text forms of the cookies they hand over,
 * then checks created cookies and the store. `Parse` turns each call of the sink into a piece of
 * one string, so a single comparison covers the number of cookies, their order and the malformed
 * ones.
 */
#include "tarvex/http/message/cookie.h"

#include <gtest/gtest.h>

#include <string>

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

// The text forms in the order of their arrival, each in angle brackets.
std::string Parse(void (*parse)(const char*, int, CookieSink), const std::string& text) {
   std::string result;
   parse(text.data(), static_cast<int>(text.size()), [&result](Cookie* cookie) {
      result += "<" + (cookie ? cookie->ToString() : "null") + ">";
   });
   return result;
}

}  // namespace

TEST(Cookie, ReadsWhatServersSetAndSendsItBack) {
   // A malformed cookie does not stop the others: "novalue; b=1" still gives b. Flags and Max-Age
   // are accepted but not sent back.
   const struct {
      const char* field;
      const char* sentBack;
   } cases[] = {
         {"sid=abc; Path=/app; Secure; HttpOnly", "<sid=abc; $Path=/app>"},
         {"sid=\"abc\"", "<sid=\"abc\"; $Path=/>"},
         {"a=1; b=2", "<b=2; $Path=/><a=1; $Path=/>"},
         {"sid=a=b==; Expires=Wed, 09 Jun 2021 10:18:14 GMT; max-age=5; Domain=x; Path=/p; "
          "samesite=Lax; secure",
          "<sid=a=b==; $Path=/p>"},
         {"Expires=1", "<Expires=1; $Path=/>"},
         {"a=\"x y\"; Path=", "<a=\"x y\"; $Path=>"},
         {"a=\"x", "<null>"},
         {"a=x\"", "<null>"},
         {"a=\"", "<a=\"; $Path=/>"},
         {"novalue; b=1", "<b=1; $Path=/><null>"},
         {"=1;;", "<null>"},
         {"", "<null>"},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(Parse(ParseSetCookieHeader, test.field), test.sentBack) << test.field;
   }
}

TEST(Cookie, ReadsWhatClientsSend) {
   // $PATH matches without regard to case but comes after $Path=/one, so /one stays. Path=/x has
   // no $ and is a cookie here.
   EXPECT_EQ(Parse(ParseCookieHeader, "a=1; $Path=/one; $PATH=/two; b=2; Path=/x"),
             "<Path=\"/x\"; Path=/><b=\"2\"; Path=/><a=\"1\"; Path=/one>");
}

TEST(Cookie, CreatedOnesAreQuoted) {
   Ref<Cookie> cookie;
   CreateCookie("n", "", cookie);
   EXPECT_EQ(cookie->ToString(), "n=\"\"; Path=/");
   cookie->SetHttpOnly(true);
   cookie->SetSecure(true);
   cookie->SetPath("/p");
   cookie->SetPath("/q");
   EXPECT_EQ(cookie->ToString(), "n=\"\"; Path=/p; HttpOnly; Secure");
}

TEST(CookieStore, KeepsTheLastOfEachName) {
   Ref<CookieStore> store;
   CreateCookieStore("x=1; Path=/app", store);
   Ref<Cookie> cookie;
   // The store tells names apart by case, so X does not find x.
   EXPECT_FALSE(store->GetCookie("X", cookie));
   CreateCookie("x", "2", cookie);
   store->AddCookie(cookie.Get());
   store->AddCookie(nullptr);
   std::string text = "old";
   // The old text is replaced, and the value has quotes now because the created cookie took the
   // place of the parsed one.
   EXPECT_EQ(store->FormatCookies(text), "x=\"2\"; Path=/");
   CreateCookie("X", "3", cookie);
   store->AddCookie(cookie.Get());
   std::list<Ref<Cookie>> all;
   store->GetAllCookies(all);
   EXPECT_EQ(all.size(), 2u);
}
