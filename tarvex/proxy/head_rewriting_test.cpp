#include "tarvex/proxy/head_rewriting.h"

#include <gtest/gtest.h>

#include <string>

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

std::string Rewrite(const std::string& fields, HeadEdits edits) {
   ProxiedHead head;
   EXPECT_FALSE(head.Parse("GET /a HTTP/1.1\r\n" + fields + "\r\n"));
   edits.target = "/b";
   edits.peerAddress = "9.9.9.9";
   return RewriteHead(head, edits);
}

}  // namespace

TEST(HeadRewriting, PutsTheRemoteNamespaceInPlaceOfTheServers) {
   const struct {
      std::string own;
      std::string remote;
      std::string target;
      std::string rewritten;
   } cases[] = {
         {"/a", "/", "/a/b", "/b"},
         {"/a/", "/", "/a/b", "/b"},
         {"/a", "/", "/a", "/"},
         {"/a/", "/", "/a?x=/a", "/?x=/a"},
         {"/a", "", "/a/", "/"},
         {"/a", "/x/y", "/a/b", "/x/y/b"},
         {"/a/", "/x/y/", "/a/b", "/x/y/b"},
         {"/a/", "/x/y", "/a?q", "/x/y?q"},
         {"/a", "x", "/a/b", "/x/b"},
         {"/", "/x", "/b", "/x/b"},
         {"/", "/", "/b/", "/b/"},
         {"//b%C3%BCro/", "/x", "/b%c3%bcro/s?/", "/x/s?/"},
   };
   for (const auto& test : cases) {
      const auto spec =
            MakeRef<RemoteServiceSpec>(test.own, EndpointSpec::Allow, "h", 1, test.remote, true);
      EXPECT_EQ(RewriteTarget(test.target, *spec), test.rewritten) << test.own << test.remote;
   }
   const auto plain = MakeRef<RemoteServiceSpec>("/a", EndpointSpec::Allow, "h", 1, "/x", false);
   EXPECT_EQ(RewriteTarget("/a/b", *plain), "/a/b");
}

TEST(HeadRewriting, NamesTheClientWhereServersLook) {
   const struct {
      std::string fields;
      HeadEdits edits;
      std::string rewritten;
   } cases[] = {
         {"Host: h\r\n", {}, "Host: h\r\nX-Forwarded-For: 9.9.9.9\r\nX-Forwarded-Proto: http\r\n"},
         {"X-Forwarded-For: 1.1.1.1\r\nx-forwarded-for:2.2.2.2,3.3.3.3\r\nA:  b \r\n",
          {.isSecure = true},
          "X-Forwarded-For: 1.1.1.1\r\nx-forwarded-for:2.2.2.2,3.3.3.3, 9.9.9.9\r\nA:  b \r\n"
          "X-Forwarded-Proto: https\r\n"},
         {"X-Forwarded-For:\r\nx-forwarded-proto: ftp\r\n",
          {.isSecure = true},
          "X-Forwarded-For: 9.9.9.9\r\nx-forwarded-proto: ftp\r\n"},
   };
   for (const auto& test : cases) {
      EXPECT_EQ(Rewrite(test.fields, test.edits), "GET /b HTTP/1.1\r\n" + test.rewritten + "\r\n");
   }
}

TEST(HeadRewriting, PassesNothingByWhichAClientForgesWhoItIs) {
   const std::string forged =
         "x-ssl-client-certificate: evil\r\nX_SSL_Client-Certificate:evil\r\n"
         "X-SSL-Client-Certificate: evil\r\nX.SSL.Client.Certificate: evil\r\n"
         "X_Forwarded_For: evil\r\nx!forwarded-for: evil\r\n";
   const std::string rest = "X-Forwarded-For: 9.9.9.9\r\nX-Forwarded-Proto: http\r\n";
   EXPECT_EQ(Rewrite(forged, {}), "GET /b HTTP/1.1\r\n" + rest + "\r\n");
   EXPECT_EQ(Rewrite(forged, {.certificate = "MIIB"}),
             "GET /b HTTP/1.1\r\n" + rest + "X-SSL-Client-Certificate: MIIB\r\n\r\n");
}

// The next proxy drops what "Connection" names.
TEST(HeadRewriting, LetsNobodyDropWhatItSays) {
   const std::string rest = "X-Forwarded-For: 9.9.9.9\r\nX-Forwarded-Proto: http\r\n\r\n";
   const std::pair<const char*, const char*> cases[] = {
         {"Connection: close, X-Forwarded-For\r\n", "Connection: close\r\n"},
         {"connection:x-forwarded-proto ,\tX-SSL-Client-Certificate,keep-alive,TE\r\n",
          "connection:keep-alive,TE\r\n"},
         {"Connection: host,Content-Length,transfer-encoding\r\nConnection:close\r\n",
          "Connection:close\r\n"},
   };
   for (const auto& [fields, kept] : cases) {
      EXPECT_EQ(Rewrite(fields, {}), std::string("GET /b HTTP/1.1\r\n") + kept + rest);
   }
}

TEST(HeadRewriting, RemovesTheWishForAnotherProtocol) {
   EXPECT_EQ(Rewrite("upgrade: h2c\r\nA: b\r\nUpgrade: x\r\nX-Forwarded-Proto: p\r\n",
                     {.removeUpgrade = true}),
             "GET /b HTTP/1.1\r\nA: b\r\nX-Forwarded-Proto: p\r\nX-Forwarded-For: 9.9.9.9\r\n\r\n");
}

// The reserve of every buffer is made for this growth.
TEST(HeadRewriting, GrowsByWhatItAnnounces) {
   const std::string text = "GET /a HTTP/1.1\r\n\r\n";
   const std::string target = "/a" + std::string(512, 'x');
   const std::string certificate(4096, 'M');
   const std::string address(45, '1');
   ProxiedHead head;
   ASSERT_FALSE(head.Parse(text));
   const std::string rewritten = RewriteHead(
         head,
         {.target = target, .peerAddress = address, .isSecure = true, .certificate = certificate});
   EXPECT_EQ(rewritten.size() - text.size(), GetMaxHeadGrowth(512, 4096));
}
