/*
 * Runs the document handler behind a real server on a local port and compares what clients get
 * over the socket, mostly as a status with the body behind it. The fixture lays out a small tree,
 * in which "site" serves "/" and "docs" serves "/docs", and starts the server before the body of a
 * test. Two of the tests then start a second service, because they need routes of their own beside
 * the document handler. Others try files that change while they are sent, slow readers, functions
 * for single paths and a request with a body.
 */
#include "tarvex/http/server/document_handler.h"

#include <filesystem>

#include "tarvex/testing/folder.h"
#include "tarvex/testing/http_server.h"

using namespace HttpTesting;

namespace {

class DocumentHandlerTest : public HttpServerTest {
protected:
   // FolderTest is itself a fixture; the empty TestBody makes it a class that can be created, so
   // that it can live here as a member, and the using lines open what the tests need of it.
   struct Folder : FolderTest {
      using FolderTest::_folder;
      using FolderTest::Path;
      using FolderTest::Put;
      void TestBody() override {}
   };

   DocumentHandlerTest() {
      std::filesystem::create_directories(_root.Path("site/sub"));
      std::filesystem::create_directories(_root.Path("docs"));
      // Lies beside the served directories, so a body "secret" shows that a path has led out of
      // them; the link made below is the one wanted way to it.
      _root.Put("secret.txt", "secret");
      _root.Put("site/index.html", "home");
      _root.Put("site/a.txt", "a");
      // Two dots inside a name do not make it a step to the parent, so this file has to stay
      // reachable.
      _root.Put("site/a..b.txt", "dots");
      _root.Put("site/B.TXT", "b");
      _root.Put("site/empty", "");
      _root.Put("docs/index.html", "docs");
      _root.Put("docs/a.txt", "docs a");
      std::filesystem::create_symlink("../secret.txt", _root.Path("site/link"));
      CreateHTTPDocRequestHandler(
            std::unordered_map<std::string, std::string>{{"/", _root.Path("site/")},
                                                         {"/docs", _root.Path("docs")}},
            {{"txt", "text/x-note"}}, _documents);
      Start(nullptr, _documents.Get());
   }

   // Status and body, or where a redirect leads.
   std::string Get(const std::string& target, const char* method = "GET") {
      const std::string answer =
            Exchange(method + (" " + target) + " HTTP/1.1\r\nConnection: close\r\n\r\n");
      const std::string location = "\r\nLocation: ";
      const size_t at = answer.find(location);
      // In "HTTP/1.1 200 OK" the status begins at offset 9, and four characters take its space
      // along: "200 " and the body "a" make "200 a". A redirect is told by its Location field,
      // whose value ends at the next line break; the search starts at `at + 2` to get past the
      // break that the field's own pattern begins with.
      return answer.substr(9, 4) +
             (at == answer.npos ? answer.substr(answer.find("\r\n\r\n") + 4)
                                : answer.substr(at + location.size(), answer.find("\r\n", at + 2) -
                                                                            at - location.size()));
   }

   Folder _root;
   Ref<RequestHandler> _documents;
};

TEST_F(DocumentHandlerTest, ServesWhatLiesBelowItsDirectories) {
   // The targets are sent as they stand, so decoding is left to the server. "/sub" has no
   // "index.html": without the slash it is redirected, with it the answer is 403. "/docsa.txt" is
   // looked for in "site", since the prefix "/docs" ends where a name ends.
   const std::pair<const char*, const char*> cases[] = {
         {"/a.txt", "200 a"},
         {"/a.txt/", "200 a"},
         {"/a.txt%5C?x=/../y", "200 a"},
         {"/a..b.txt", "200 dots"},
         {"/link", "200 secret"},  // the owner wants it so
         {"/", "200 home"},
         {"/docs", "200 docs"},
         {"/docs/a.txt", "200 docs a"},
         {"/docsa.txt", "404 "},
         {"/sub", "303 /sub/"},
         {"/sub?a=1#/", "303 /sub/?a=1#/"},
         {"/sub%3fx", "303 /sub/%3fx"},
         {"/sub/%3fx", "403 "},
         {"/docs/../sub", "404 "},
         {"//sub", "303 /sub/"},
         {"/%5C/sub", "404 "},
         {"/sub/", "403 "},
         {"/none", "404 "},
         // Ways out.
         {"/../secret.txt", "404 "},
         {"/..", "404 "},
         {"/docs../secret.txt", "404 "},
         {"/sub/../../secret.txt", "404 "},
         {"/sub/.../a.txt", "404 "},
         {"/%2e%2E/secret.txt", "404 "},
         {"/..%2fsecret.txt", "404 "},
         {"/..%5csecret.txt", "404 "},
         {"/sub\\..\\..\\secret.txt", "404 "},
         {"/%252e%252e/secret.txt", "404 "},
         {"/a.txt%00.html", "404 "},
         {"//etc/passwd", "404 "},
   };
   for (const auto& [target, answer] : cases) {
      EXPECT_EQ(answer, Get(target)) << target;
   }
   EXPECT_EQ("400 ", Get("/a.txt", "POST"));
   // What one root hides from another.
   _root.Put("site/docs", "hidden");
   for (const char* target : {"/docs/", "//docs", "/./docs", "/%2fdocs", "/%5Cdocs"}) {
      EXPECT_EQ(std::string::npos, Get(target).find("hidden")) << target;
   }
}

TEST_F(DocumentHandlerTest, NobodyGetsPastTheHandlerOfAFolder) {
   // To a folder in this form, a backslash is a slash.
   CreateHTTPDocRequestHandler("C:" + _root.Path(""), {}, _documents);
   // The fixture's port and service are replaced, so that the requests below go to a server that
   // has a route for "/./docs" beside the document handler.
   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
   _port = FindFreePort();
   socket->Bind("127.0.0.1", _port);
   CreateHttpSvc(socket.Get(), nullptr, {}, _service);
   _service->SetDefaultRequestHandler(_documents.Get());
   _service->SetRequestHandler("/./docs", MakeRef<TestHandler>().Get());
   _service->Start();
   EXPECT_EQ("200 a", Get("//site\\a.txt"));
   for (const char* target :
        {"/docs/a.txt", "//docs/a.txt", "/./docs/a.txt", "/%2e/docs/a.txt", "/%2fdocs/a.txt",
         "/docs%5Ca.txt", "/%5Cdocs/a.txt", "/.%5cdocs/a.txt", "/site/../docs/a.txt"}) {
      const std::string answer =
            Exchange(std::string("GET ") + target + " HTTP/1.1\r\nConnection: close\r\n\r\n");
      // The status is left open: it is enough that the file's own text does not come, whoever has
      // answered.
      EXPECT_EQ(answer.npos, answer.find("docs a")) << target;
   }
}

TEST_F(DocumentHandlerTest, AGuardedPathHasNoOtherName) {
   _root.Put("site/c++.txt", "plus");
   _root.Put("site/docs.txt", "beside");
   // Its path is that of the directory "docs" with "secrets.txt" put directly behind it. If the
   // prefix "/docs" took "/docssecrets.txt", joining directory and rest could end up at this file.
   _root.Put("docssecrets.txt", "secret");
   const auto answer = [](const char* text) {
      return [text](Request*, Response* response) {
         Write(response, text);
         response->Complete();
      };
   };
   _documents->AddUrlHandler("/admin/stop", answer("stopped"));
   _documents->AddUrlHandler("/status", answer("fine"));
   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
   _port = FindFreePort();
   socket->Bind("127.0.0.1", _port);
   CreateHttpSvc(socket.Get(), nullptr, {}, _service);
   _service->SetDefaultRequestHandler(_documents.Get());
   struct Guard : TestHandler {
      void HandleGet(Request*, Response* response) override {
         response->SendStatus(ResponseCode::Forbidden);
      }
   };
   const Ref<Guard> guard(new Guard);
   _documents->AddUrlHandler("/tools/stop", answer("stopped"));
   // "/Tools" is written with a capital and must still guard "/tools/stop", so routes have to be
   // compared without regard to case.
   for (const char* path : {"/admin", "/docs", "/sub", "/Tools"}) {
      _service->SetRequestHandler(path, guard.Get());
   }
   _service->Start();
   // A guard comes before a function registered below its path, so "/admin/stop" gives 403 in the
   // spellings tried here, while "/status" has no guard and answers. File names keep their case:
   // "/A.TXT" finds nothing. A plus sign stays one, escaped or not; it is not read as a space.
   const std::pair<const char*, const char*> cases[] = {
         {"/docs/a.txt", "403 "},     {"/docssecrets.txt", "404 "},
         {"/docs.txt", "200 beside"}, {"/admin/stop", "403 "},
         {"/ADMIN/stop?x", "403 "},   {"/Admin%2fSTOP", "403 "},
         {"/STATUS", "200 fine"},     {"/tools/stop", "403 "},
         {"/TOOLS/stop", "403 "},     {"/A.TXT", "404 "},
         {"sub/a", "403 "},           {"docs/index.html", "403 "},
         {"./docs", "403 "},          {"/c%2b%2B.txt", "200 plus"},
         {"/c++.txt", "200 plus"},
   };
   for (const auto& [target, expected] : cases) {
      EXPECT_EQ(expected, Get(target)) << target;
   }
}

TEST_F(DocumentHandlerTest, TellsTypeAndLength) {
   _root.Put("site/large.bin", std::string(100'000, 'l'));
   // HEAD leaves out the body but still tells the file's size. "B.TXT" gets the type given for
   // "txt", so the case of an extension does not matter.
   const struct {
      std::string request, answer;
   } cases[] = {
         {"HEAD /B.TXT", "text/x-note\r\nContent-Length: 1\r\n\r\n"},
         {"HEAD /large.bin", "application/octet-stream\r\nContent-Length: 100000\r\n\r\n"},
         {"GET /large.bin",
          "application/octet-stream\r\nContent-Length: 100000\r\n\r\n" + std::string(100'000, 'l')},
         {"GET /empty", "application/octet-stream\r\nContent-Length: 0\r\n\r\n"},
         {"GET /", "text/html\r\nContent-Length: 4\r\n\r\nhome"},
   };
   for (const auto& item : cases) {
      const std::string answer = Exchange(item.request + " HTTP/1.1\r\nConnection: close\r\n\r\n");
      std::string expected = "HTTP/1.1 200 OK\r\nContent-Type: " + item.answer;
      // The whole answer is compared, so this field has to stand exactly between type and length.
      expected.insert(expected.find("Content-Length"), "Connection: close\r\n");
      EXPECT_TRUE(answer == expected) << item.request << "\n" << answer.substr(0, 300);
   }
}

// A log that is written to, or cut, while a client reads it.
TEST_F(DocumentHandlerTest, NeverSendsMoreThanItAnnounced) {
   // Far more than socket buffers usually take, so much of the body is still unsent when the
   // file's size changes.
   constexpr size_t kLength = 30'000'000;
   _root.Put("site/log", std::string(kLength, 'l'));
   // Grown to 31,000,000 bytes, the file must still yield the 30,000,000 announced, with the
   // second answer right behind them. Cut to 15,000,000, it cannot fill that length: the
   // connection ends after what exists, since a further answer would be taken for the missing part
   // of the body.
   for (const size_t length : {kLength + 1'000'000, kLength / 2}) {
      std::filesystem::resize_file(_root.Path("site/log"), kLength);
      Client client(_port);
      client.Send("GET /log HTTP/1.1\r\n\r\nGET /a.txt HTTP/1.1\r\nConnection: close\r\n\r\n");
      client.ReadUntil("\r\n\r\n");
      std::filesystem::resize_file(_root.Path("site/log"), length);
      const std::string rest = client.ReadAll();
      if (length > kLength) {
         EXPECT_EQ("HTTP/1.1 200 OK", rest.substr(kLength, 15));
      } else {
         EXPECT_EQ(length, rest.size());
      }
   }
}

TEST_F(DocumentHandlerTest, SlowClientsHoldNoWorker) {
   std::string large;
   // Running numbers instead of one repeated letter, so that a block sent twice or left out shows
   // in the comparison at the end.
   for (int i = 0; large.size() < 10'000'000; ++i) {
      large += std::to_string(i);
   }
   _root.Put("site/large", large);
   std::vector<std::unique_ptr<Client>> clients;
   // None of these clients reads yet. If an unfinished answer kept its thread, 60 of them could
   // use up the pool and the small request below would have to wait.
   for (int i = 0; i < 60; ++i) {
      clients.push_back(std::make_unique<Client>(_port));
      clients.back()->Send("GET /large HTTP/1.1\r\nConnection: close\r\n\r\n");
   }
   EXPECT_EQ("200 a", Get("/a.txt"));
   clients[0]->ReadUntil("\r\n\r\n");
   EXPECT_TRUE(clients[0]->ReadAll() == large);
}

TEST_F(DocumentHandlerTest, AFunctionMayAnswerAPath) {
   const auto answer = [](const char* text) {
      return [text](Request*, Response* response) {
         Write(response, text);
         response->Complete();
      };
   };
   _documents->AddUrlHandler("/status", answer("first"));
   // The first function registered for a path stays; this one changes nothing.
   _documents->AddUrlHandler("/status", answer("second"));
   // Requests are looked up in lower case, so a function under a name with a capital is not found,
   // not even by exactly that name.
   _documents->AddUrlHandler("/Upper", answer("never"));
   // Registered paths are cleaned up like requested ones: this becomes "/a.txt" and hides the file
   // of that name.
   _documents->AddUrlHandler("/./a.txt", answer("instead"));
   for (const char* target :
        {"/a.txt", "//a.txt", "/./A.txt", "/%2e%5Ca.txt", "/a.txt/", "/a.txt%23"}) {
      EXPECT_EQ("200 instead", Get(target)) << target;
   }
   EXPECT_EQ("200 first", Get("/STATUS?x=1"));
   EXPECT_EQ("404 ", Get("/Upper"));
   // Removing does not lower the case of its path, so this call has no effect. The next one
   // removes the function, and the path falls back to the files, where there is none.
   _documents->RemoveUrlHandler("/STATUS");
   EXPECT_EQ("200 first", Get("/status"));
   _documents->RemoveUrlHandler("/status");
   EXPECT_EQ("404 ", Get("/status"));
}

TEST_F(DocumentHandlerTest, ReadsTheBodyFirst) {
   // GET has no use for the body, but its 5 bytes must be taken off the stream all the same: left
   // there, they would make the next request line begin with "12345GET".
   Client client(_port);
   client.Send("GET /a.txt HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 5\r\n\r\n");
   EXPECT_EQ("HTTP/1.1 100 Continue\r\n\r\n", client.ReadUntil("\r\n\r\n"));
   client.Send("12345GET /B.TXT HTTP/1.1\r\nConnection: close\r\n\r\n");
   const std::string answers = client.ReadAll();
   EXPECT_NE(answers.npos, answers.find("\r\n\r\naHTTP/1.1 200 OK\r\n"));
   EXPECT_TRUE(answers.ends_with("\r\n\r\nb"));
}

}  // namespace
