/*
 * Tests the service from outside: handlers are registered with On, Start opens the port, and
 * Exchange or a Client sends raw requests, whose answers are compared byte by byte or by their
 * beginning and end. On comes before Start, as a started service takes no more handlers. Handlers
 * run on other threads and often use the locals of a test by reference, so such a test has to wait
 * for them before it returns. Route lookup and the settings are tested directly, without a
 * connection.
 */
#include "tarvex/http/server/http_svc.h"

#include <unistd.h>

#include <thread>

#include "tarvex/config/config_factory.h"
#include "tarvex/http/server/request_body.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/descriptors.h"
#include "tarvex/testing/http_server.h"
#include "tarvex/testing/wait_until.h"

using namespace HttpTesting;

namespace {

using HttpSvcTest = HttpServerTest;

constexpr char kOk[] = "HTTP/1.1 200 OK\r\n";

// The same body goes out in different frames: with its length when the whole of it is known in
// time, in chunks, or ended by the close of the connection. The handlers do not choose; version,
// method and user agent of the request do.
TEST_F(HttpSvcTest, FramesTheBodyAsTheClientCanTakeIt) {
   // The first body just fills what a response holds before it writes, so its length is still
   // known at Complete. The second is 5,720 bytes longer.
   const std::string small(14'280, 's'), large(20'000, 'l');
   On("/small", [&](Request*, Response* response) {
      Write(response, small);
      response->Complete();
   });
   On("/large", [&](Request*, Response* response) {
      Write(response, large);
      response->Complete();
   });
   // Complete is not called here: the announced length has been reached, and one byte more is
   // refused.
   On("/announced", [&](Request*, Response* response) {
      response->SetContentLength(20'000);
      Write(response, large);
      EXPECT_THROW(Write(response, "x"), IOException);
   });
   On("/later", [&](Request*, Response* response) {
      // The handler returns before the write has ended, so the callback holds the response. The
      // text is a local of the test and outlives the exchange.
      const Ref<Response> kept(response);
      response->AsyncWrite(large.data(), 20'000, [kept](Response* done, Exception* exception) {
         EXPECT_EQ(nullptr, exception);
         done->Complete();
      });
   });
   Start();
   const std::string last = "Connection: close\r\n";
   const std::string with = "Connection: close\r\n\r\n";
   // The sizes are hexadecimal: 37C8 is 14,280 and 1658 is 5,720, together the 20,000 bytes of the
   // large body. The chunk of size 0 ends it.
   const std::string chunks = kOk + last + "Transfer-Encoding: chunked\r\n\r\n37C8\r\n" +
                              large.substr(0, 14'280) + "\r\n1658\r\n" + large.substr(0, 5'720) +
                              "\r\n0\r\n\r\n";
   // HTTP/1.0 knows no chunks, so there the close ends the body. The agent in the seventh case
   // gets a length instead of chunks. HEAD gives the length of a body that is not sent, even where
   // GET would have used chunks.
   const struct {
      std::string request, response;
   } cases[] = {
         {"GET /small HTTP/1.1\r\n" + with, kOk + last + "Content-Length: 14280\r\n\r\n" + small},
         {"GET /large HTTP/1.1\r\n" + with, chunks},
         {"GET /later HTTP/1.1\r\n" + with, chunks},
         {"GET /large HTTP/1.0\r\n\r\n", kOk + last + "\r\n" + large},
         {"GET /announced HTTP/1.1\r\n" + with,
          kOk + last + "Content-Length: 20000\r\n\r\n" + large},
         {"GET /large HTTP/1.1\r\nUser-Agent: Ostrel-client\r\n" + with,
          kOk + last + "Content-Length: 20000\r\n\r\n" + large},
         {"HEAD /large HTTP/1.1\r\n" + with, kOk + last + "Content-Length: 20000\r\n\r\n"},
         {"HEAD /announced HTTP/1.1\r\n" + with, kOk + last + "Content-Length: 20000\r\n\r\n"},
   };
   for (const auto& item : cases) {
      const std::string response = Exchange(item.request);
      // Compared within EXPECT_TRUE, as EXPECT_EQ would print both long texts on a failure. The
      // message shows the first 300 bytes and the size.
      EXPECT_TRUE(response == item.response)
            << item.request << response.substr(0, 300) << " ... " << response.size();
   }
}

// Also one whose length is announced when more than that has been held already.
TEST_F(HttpSvcTest, ALongBodyIsHeldForAClientThatNeedsItsLength) {
   // Each number tells its own offset: 0 to 9, then 10 at offset 10, 12 at offset 12 and so on. A
   // piece that is lost, doubled or out of place therefore changes the text.
   std::string text;
   while (text.size() < 1'000'000) {
      text += std::to_string(text.size());
   }
   On("/", [text](Request* request, Response* response) {
      const bool isLate = request->GetRawURI() == "/?late";
      for (size_t at = 0; at < text.size(); at += 10'000) {
         Write(response, text.substr(at, 10'000));
         // By now 610,000 bytes have been written without a length. They must still be unsent, or
         // the field could not be in the head any more.
         if (isLate && at == 600'000) {
            response->SetContentLength(static_cast<int64_t>(text.size()));
         }
      }
      response->Complete();
   });
   Start();
   for (const char* target : {"/", "/?late"}) {
      const std::string answer =
            Exchange(std::string("GET ") + target +
                     " HTTP/1.1\r\nUser-Agent: Ostrel-client\r\nConnection: close\r\n\r\n");
      EXPECT_TRUE(answer == kOk + std::string("Connection: close\r\nContent-Length: ") +
                                  std::to_string(text.size()) + "\r\n\r\n" + text)
            << answer.substr(0, 200);
   }
}

// Keep-alive needs the exact end of each body, read or unread. One byte too many or too few, and
// the rest of a body would be taken for a request, or a request for a body.
TEST_F(HttpSvcTest, TheNextRequestBeginsWhereThisOneEnds) {
   On("/ignore", [](Request*, Response* response) {
      Write(response, "i");
      response->Complete();
   });
   On("/echo", [](Request* request, Response* response) {
      std::string body(100'000, '\0');
      // One call has to gather both chunks of the third request, abc and de, even when they arrive
      // byte by byte. The result may be negative, hence the max below.
      const int32_t length = request->Read(body.data(), 100'000);
      Write(response, body.substr(0, std::max(length, 0)));
      response->Complete();
   });
   Start();
   // Bodies that look like requests, unread, and all in one packet or cut at every byte.
   const std::string inner = "GET /x HTTP/1.1\r\n\r\n";
   // The inner request has 19 bytes, which is 13 in hexadecimal. The sequence also holds an empty
   // line between two requests, a chunk extension (;a=b) and a trailer (T: t), none of which may
   // shift the start of the next request.
   const std::string requests =
         "POST /ignore HTTP/1.1\r\nContent-Length: 19\r\n\r\n" + inner +
         "\r\nPOST /ignore HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n13;a=b\r\n" + inner +
         "\r\n0\r\nT: t\r\n\r\nPOST /echo HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n"
         "3\r\nabc\r\n2\r\nde\r\n0\r\n\r\nPOST /echo HTTP/1.1\r\nContent-Length: 2\r\n"
         "Connection: close\r\n\r\nfg";
   // The answers differ in the Connection field: the last request asks for close, and this also
   // lets ReadAll come to an end.
   const std::string keep = std::string(kOk) + "Connection: Keep-Alive\r\nContent-Length: ";
   const std::string responses = keep + "1\r\n\r\ni" + keep + "1\r\n\r\ni" + keep +
                                 "5\r\n\r\nabcde" + kOk +
                                 "Connection: close\r\nContent-Length: 2\r\n\r\nfg";
   EXPECT_EQ(responses, Exchange(requests));
   // The same bytes again with a pause after each, so that the parser has to stop and go on at
   // every position. The answers must not change.
   Client slow(_port);
   for (const char c : requests) {
      slow.Send({&c, 1});
      std::this_thread::sleep_for(std::chrono::microseconds(50));
   }
   EXPECT_EQ(responses, Undated(slow.ReadAll()));
   // The most that is read away, so that the connection goes on as the answer says.
   const std::string most(RequestBody::kMostDiscarded, 'm');
   EXPECT_EQ(keep + "1\r\n\r\ni" + kOk + "Connection: close\r\nContent-Length: 1\r\n\r\ni",
             Exchange("POST /ignore HTTP/1.1\r\nContent-Length: " + std::to_string(most.size()) +
                      "\r\n\r\n" + most + "GET /ignore HTTP/1.1\r\nConnection: close\r\n\r\n"));
   // Too much to read away: said in the answer, which arrives all the same.
   const std::string upload(10'000'000, 'u');
   Client client(_port);
   client.Send("POST /ignore HTTP/1.1\r\nContent-Length: 10000000\r\n\r\n");
   // Sends on a thread of its own, as send blocks once the buffers are full and the server has
   // stopped reading. MSG_NOSIGNAL turns the signal for a broken connection, which would end the
   // process, into an error code.
   std::thread sender(
         [&] { (void)!send(client.GetSocket(), upload.data(), upload.size(), MSG_NOSIGNAL); });
   const std::string answer = client.ReadUntil("\r\n\r\ni");
   EXPECT_EQ(std::string(kOk) + "Connection: close\r\nContent-Length: 1\r\n\r\ni", Undated(answer));
   // Wakes the sender if it still blocks in send; without this the join could wait for good.
   shutdown(client.GetSocket(), SHUT_RDWR);
   sender.join();
}

// Two programs on the way of a request must agree where it ends. What could be read in two ways is
// refused, or at least ends the connection, so that no later bytes are taken for a request.
TEST_F(HttpSvcTest, RefusesWhatOthersMayHaveReadInAnotherWay) {
   On("/", [](Request* request, Response* response) {
      char body[100];
      Write(response, request->Read(body, sizeof body) > 0 ? "body" : "none");
      response->Complete();
   });
   Start();
   const std::string get = "GET / HTTP/1.1\r\n";
   const std::string post = "POST / HTTP/1.1\r\n";
   // The head itself is at fault, so the answer is 400. Among the cases are a sign or nothing as
   // length, a blank before the colon, a continued line, a bare CR or LF, and a first line that
   // outgrows the limit. The text with the zero byte needs its length of 9, as it would otherwise
   // end at that byte.
   for (const std::string& request :
        {post + "Transfer-Encoding: gzip, chunked\r\n\r\n",
         post + "Content-Length: +5\r\n\r\nabcde", post + "Content-Length: \r\n\r\n",
         post + "Content-Length : 5\r\n\r\nabcde", get + "A: b\r\n c\r\n\r\n",
         get + "A: b\nB: c\r\n\r\n", get + "A: b\rB: c\r\n\r\n",
         get + std::string("A: \0b\r\n\r\n", 9), std::string("G") + std::string(21'000, 'e'),
         std::string("GET /\tx HTTP/1.1\r\n\r\n")}) {
      EXPECT_TRUE(Exchange(request).starts_with("HTTP/1.1 400 Bad Request\r\n"))
            << request.substr(0, 60);
   }
   // These heads are in order and the fault is in the chunks, which show up when the handler
   // reads: a prefix before the size, no size, a huge size, and more data than the size says. The
   // connection ends without a byte of answer.
   for (const std::string& request :
        {post + "Transfer-Encoding: chunked\r\n\r\n0x5\r\nabcde\r\n0\r\n\r\n",
         post + "Transfer-Encoding: chunked\r\n\r\n;\r\n\r\n",
         post + "Transfer-Encoding: chunked\r\n\r\nfffffffffffffffff\r\nabcde",
         post + "Transfer-Encoding: chunked\r\n\r\n5\r\nabcdefg\r\n0\r\n\r\n"}) {
      EXPECT_EQ("", Exchange(request)) << request;
   }
   // With both fields the chunks count: the handler gets a body, and the length of 3 is ignored.
   // The connection is closed although the client did not ask for it, so the GET behind gets no
   // answer.
   const std::string both =
         post + "Content-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n1\r\na\r\n0\r\n\r\n" + get +
         "\r\n";
   EXPECT_EQ(std::string(kOk) + "Connection: close\r\nContent-Length: 4\r\n\r\nbody",
             Exchange(both));
   EXPECT_TRUE(Exchange("BREW / HTTP/1.1\r\n\r\n").starts_with("HTTP/1.1 501 Not Implemented"));
   EXPECT_TRUE(Exchange("PATCH / HTTP/1.1\r\n\r\n").starts_with("HTTP/1.1 501 Not Implemented"));
   EXPECT_TRUE(Exchange("GET /%ff HTTP/1.1\r\n\r\n").ends_with("Invalid UTF-8"));
   // A head of exactly 20,480 bytes is still accepted. 7 stands for "A: " and two line ends, 19
   // for the Connection line with its own, so the filler makes up the rest.
   const std::string longest = get + "A: " + std::string(20'480 - get.size() - 7 - 19, 'a') +
                               "\r\nConnection: close\r\n\r\n";
   EXPECT_TRUE(Exchange(longest).starts_with(kOk)) << longest.size();
}

TEST_F(HttpSvcTest, AnAnswerMayComeLaterOrNever) {
   std::thread answering;
   On("/later", [&](Request* request, Response* response) {
      // References that outlive the handler: the response stays open as long as someone holds it,
      // and the thread answers through it.
      const Ref<Request> kept(request);
      const Ref<Response> other(response);
      answering = std::thread([kept, other] {
         JoinPool();
         std::this_thread::sleep_for(std::chrono::milliseconds(20));
         other->SendStatus(ResponseCode::Forbidden);
         other->Close();  // hits nobody
      });
   });
   // Lets go of the response without an answer. The client sees the connection end, and the log
   // says so once.
   On("/never", [](Request*, Response*) {});
   // Completes 5,000 bytes short of the announced length. The connection then has to close, so the
   // second request in the exchange below is not answered.
   On("/half", [](Request*, Response* response) {
      response->SetContentLength(20'000);
      Write(response, std::string(15'000, 'h'));
      response->Complete();
   });
   Start();
   EXPECT_TRUE(Exchange("GET /later HTTP/1.1\r\n\r\n").starts_with("HTTP/1.1 403 Forbidden\r\n"));
   answering.join();
   const CapturedLog log;
   EXPECT_EQ("", Exchange("GET /never?a=secret HTTP/1.1\r\n\r\n"));
   const std::vector<std::string> lines = log.Lines();
   // The colon right after the path shows that the query, with its secret, is not in the line.
   EXPECT_EQ(1, std::count_if(lines.begin(), lines.end(), [](const std::string& line) {
                return line.find("answered GET /never:") != line.npos;
             }));
   // Less than was announced: only the end of the connection can tell.
   EXPECT_TRUE(Exchange("GET /half HTTP/1.1\r\n\r\nGET /never HTTP/1.1\r\n\r\n").ends_with("hhh"));
}

// The host hears of it once, by the callback, however late it completes the answer. The connection
// ends also when the host keeps the response.
TEST_F(HttpSvcTest, AnAnswerWhoseClientHasLeftCanBeCompleted) {
   // More than the socket buffers are likely to take, so that the write is still under way when
   // the client leaves.
   const std::string data(50'000'000, 'd');
   std::atomic<bool> isDone{false};
   Ref<Response> kept;
   On("/", [&](Request*, Response* response) {
      kept = response;
      response->AsyncWrite(data.data(), data.size(), [&](Response* written, Exception* error) {
         EXPECT_TRUE(error);
         // After the failed write Complete is quiet, as the callback has already told the host,
         // while a new write throws.
         EXPECT_NO_THROW(written->Complete());
         EXPECT_THROW(written->AsyncWrite(data.data(), 1, nullptr), IOException);
         isDone = true;
      });
   });
   Start();
   const size_t before = CountDescriptors();
   // The temporary client closes its socket at the end of this statement, without reading.
   Client(_port).Send("GET / HTTP/1.1\r\n\r\n");
   // The count of descriptors falls back to what it was before the client came, although kept
   // still holds the response: the socket does not wait for the host to let go.
   EXPECT_TRUE(WaitUntil([&] { return isDone && CountDescriptors() == before; }));
}

// A client chooses how its bytes arrive, and so where a host's function runs.
TEST_F(HttpSvcTest, WhatAHostThrowsEndsItsConnectionOnly) {
   // An exception of the library, one of the standard library, and something that is no exception
   // class at all. A catch of Exception alone would let the last two through.
   const std::function<void()> faults[] = {[] { throw InvalidStateException("a fault"); },
                                           [] { throw std::runtime_error("a fault"); },
                                           [] { throw 42; }};
   // Static, so that reads and writes still under way have valid memory even after the test has
   // returned.
   static char body[100];
   static const std::string text(30'000'000, 't');
   std::function<void()> fail;
   Ref<Response> kept;  // so that nothing else closes the connection
   // Makes a handler that starts a read and returns. The callback first runs then and after it
   // throws. It copies then, because the reference would dangle by the time the handler is called.
   const auto reading = [&](const std::function<void(Response*)>& then) {
      return [&, then](Request* request, Response* response) {
         kept = response;
         request->AsyncRead(body, sizeof body, [&, then](Request*, Exception*, uint64_t) {
            then(kept.Get());
            fail();
         });
      };
   };
   On("/handler", [&](Request*, Response* response) {
      kept = response;
      fail();
   });
   On("/reader", reading([](Response*) {}));
   On("/writer", [&](Request*, Response* response) {
      kept = response;
      response->AsyncWrite("t", 1, [&](Response*, Exception*) { fail(); });
   });
   // Starts its answer before the callback throws. The fault must not cut that answer short.
   On("/answered", reading([](Response* response) {
         response->AsyncWrite(text.data(), static_cast<int64_t>(text.size()),
                              [](Response* written, Exception*) { written->Complete(); });
      }));
   On("/fine", [](Request*, Response* response) { Write(response, "f"), response->Complete(); });
   Start();
   const std::string sized = "Content-Length: 3\r\n\r\n",
                     chunked = "Transfer-Encoding: chunked\r\n\r\n";
   // The body comes with the head, 5 milliseconds later, or behind another request on the same
   // connection. Depending on this, a callback may run within the handler's call or later on
   // another thread, and the fault must be caught in either place.
   const struct {
      std::string before, fields, first, later;
   } ways[] = {{"", sized, "abc", ""},
               {"", sized, "", "abc"},
               {"", chunked, "3\r\nabc\r\n0\r\n\r\n", ""},
               {"", chunked, "", "3\r\nabc\r\n0\r\n\r\n"},
               {"GET /fine HTTP/1.1\r\n\r\n", sized, "abc", ""}};
   // Three paths, five ways and three faults make 45 rounds. In each the connection has to end,
   // with exactly one line of level error or panic in the log.
   for (const char* path : {"/handler", "/reader", "/writer"}) {
      for (const auto& way : ways) {
         for (const auto& fault : faults) {
            fail = fault;
            const CapturedLog log;
            Client client(_port);
            client.Send(way.before + "POST " + path + " HTTP/1.1\r\n" + way.fields + way.first);
            if (!way.later.empty()) {
               std::this_thread::sleep_for(std::chrono::milliseconds(5));
               client.Send(way.later);
            }
            const std::string answer = client.ReadAll();
            // Only the request to /fine, where it goes first, gets an answer; the failed one gets
            // none.
            EXPECT_EQ(way.before.empty(), answer.empty()) << path << way.fields;
            int errors = 0;
            for (const std::string& line : log.Lines()) {
               errors += line.starts_with("error ") || line.starts_with("panic ");
            }
            EXPECT_EQ(1, errors) << path << way.fields;
            // Lets go of the response before the next round, which stores its own.
            kept.Reset();
         }
      }
   }
   // Who has answered before still gets his answer through.
   Client client(_port);
   // fail still holds the last fault of the loops, the thrown 42. The answer has to arrive up to
   // its last chunk nevertheless.
   client.Send("POST /answered HTTP/1.1\r\nConnection: close\r\n" + sized + "abc");
   EXPECT_TRUE(client.ReadAll().ends_with("\r\n0\r\n\r\n"));
   kept.Reset();
}

// Both clients announce 100 bytes, send 4 and leave. The server notices it in one case while
// reading, in the other while writing, and logs either at verbose, as a client may leave when it
// likes.
TEST_F(HttpSvcTest, AClientThatLeavesIsNoErrorOfTheServer) {
   On("/read", [](Request* request, Response*) {
      char body[100];
      request->Read(body, sizeof body);
   });
   On("/write", [](Request*, Response* response) {
      const std::string piece(1'000'000, 'p');
      // 100 million bytes, so that the writes run into the closed connection instead of vanishing
      // in buffers.
      for (int i = 0; i < 100; ++i) {
         Write(response, piece);
      }
   });
   const CapturedLog log;  // loggers that are made from here on tell all
   Start();
   for (const char* path : {"/read", "/write"}) {
      Client(_port).Send(std::string("POST ") + path +
                         " HTTP/1.1\r\nContent-Length: 100\r\n\r\nhalf");
   }
   std::vector<std::string> lines;
   // The lines appear some time after the clients have gone, so the log is read again until there
   // is one for each path.
   EXPECT_TRUE(WaitUntil([&] {
      lines = log.Lines();
      std::erase_if(lines, [](const auto& line) { return line.find("Ill-formed") == line.npos; });
      return lines.size() == 2;
   }));
   for (const std::string& line : lines) {
      EXPECT_TRUE(line.starts_with("verbose ")) << line;
   }
}

TEST_F(HttpSvcTest, AHeadNobodyCanAddLinesTo) {
   On("/", [](Request*, Response* response) {
      // A line break in a name, a value, a realm or a target would begin a new field or end the
      // head. Each is refused with an exception, before anything is sent, and the response can
      // still be used.
      EXPECT_THROW(response->SetField("A", "b\r\nC: d"), InvalidArgumentException);
      EXPECT_THROW(response->SetField("A\n", "b"), InvalidArgumentException);
      EXPECT_THROW(response->AddCookie(nullptr), InvalidArgumentException);
      EXPECT_THROW(response->SendUnauthorized("a\nb"), InvalidArgumentException);
      EXPECT_THROW(response->Redirect("/\r\n"), InvalidArgumentException);
      // The length given as a field binds like SetContentLength: of the three bytes written below,
      // the client gets two. Transfer-Encoding does not appear in the answer, as the server
      // decides on the framing itself.
      response->SetField("Content-Length", "2");
      response->SetField("Transfer-Encoding", "chunked");
      // Two cookies have to give two Set-Cookie lines; the second must not replace the first.
      for (const char* name : {"a", "b"}) {
         Ref<Cookie> cookie;
         CreateCookie(name, "1", cookie);
         response->AddCookie(cookie.Get());
      }
      Write(response, "abc");
      // Write has fixed the head, so fields and an interim answer come too late.
      EXPECT_THROW(response->SetField("A", "b"), IOException);
      EXPECT_THROW(response->SendContinue(), IOException);
   });
   // Quotation marks and backslashes in the realm have to be escaped, or the quoted value would
   // end early. The three special characters here come out as six.
   On("/login", [](Request*, Response* response) { response->SendUnauthorized("the \"\\\""); });
   Start();
   EXPECT_NE(std::string::npos,
             Exchange("GET /login HTTP/1.0\r\n\r\n")
                   .find("\r\nWWW-Authenticate: Basic realm=\"the \\\"\\\\\\\"\"\r\n"));
   EXPECT_EQ(std::string(kOk) +
                   "Set-Cookie: a=\"1\"; Path=/\r\nSet-Cookie: b=\"1\"; Path=/\r\n"
                   "Connection: close\r\nContent-Length: 2\r\n\r\nab",
             Exchange("GET / HTTP/1.0\r\n\r\n"));
}

// Data are sent from where they are: what is freed too early goes to the client.
TEST_F(HttpSvcTest, AWriteEndsBeforeTheNextOneAndBeforeTheEnd) {
   constexpr int32_t kLength = 30'000'000;
   std::atomic<int> callbacks{0};
   On("/complete", [&](Request*, Response* response) {
      auto text = std::make_unique<std::string>(kLength, 'z');
      // Taken before the call, since the text moves into the callback there and the order in which
      // arguments are evaluated is not fixed.
      const char* const data = text->data();
      response->AsyncWrite(data, kLength,
                           [&, held = std::shared_ptr<std::string>(std::move(text))](
                                 Response*, Exception*) mutable {
                              // Overwrites the text before it is freed. If the callback ran while
                              // data were still being sent, the client would get X instead of z
                              // and the count below would fall short.
                              held->assign(held->size(), 'X');
                              held.reset();
                              ++callbacks;
                           });
      // The client does not read yet, so the large write is still under way, and whatever else
      // would write has to be refused.
      EXPECT_THROW(Write(response, "x"), InProgressException);
      EXPECT_THROW(response->Flush(), InProgressException);
      EXPECT_THROW(response->AsyncWrite("x", 1, nullptr), InProgressException);
      // Two threads complete at once while the write runs. Neither may throw, and the answer must
      // end once, after the data.
      std::thread other([&] { response->Complete(); });  // a time-out, say
      response->Complete();
      other.join();
      EXPECT_TRUE(response->IsResponseComplete());
      // Once completed, the response refuses with IOException rather than InProgressException,
      // although its data may still be on their way.
      EXPECT_THROW(Write(response, "x"), IOException);
   });
   On("/short", [&](Request*, Response* response) {
      for (int i = 0; i < 5; ++i) {
         // Writes this short have to be over when the call returns, or the next one would throw
         // InProgressException. Their callbacks still come, five in all.
         response->AsyncWrite("short", 5, [&](Response*, Exception*) { ++callbacks; });
      }
      response->Complete();
   });
   Start();
   for (const char* version : {"1.0", "1.1"}) {
      callbacks = 0;
      Client client(_port);
      client.Send(std::string("GET /complete HTTP/") + version + "\r\nConnection: close\r\n\r\n");
      // Gives the handler time to run through its checks while the write is held up by a client
      // that does not read.
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      const std::string answer = client.ReadAll();
      // Counted rather than compared, as the HTTP/1.1 answer has chunk sizes between the data.
      EXPECT_EQ(kLength, std::count(answer.begin(), answer.end(), 'z')) << version;
      EXPECT_TRUE(WaitUntil([&] { return callbacks == 1; }));
   }
   callbacks = 0;
   EXPECT_TRUE(
         Exchange("GET /short HTTP/1.0\r\n\r\n").ends_with("\r\n\r\nshortshortshortshortshort"));
   EXPECT_TRUE(WaitUntil([&] { return callbacks == 5; }));
}

// A handler and a time-out thread answer the same request at once. Either answer is right, but it
// must arrive complete and unmixed. Which one wins changes from run to run, hence the 300 rounds.
TEST_F(HttpSvcTest, OfTwoAnswersOneArrivesWhole) {
   const std::string text(20'000, 't');
   std::atomic<int> ended{0};
   // Swallows the two exceptions that the loser of the race may get; others would still come
   // through.
   const auto answer = [](const std::function<void()>& function) {
      try {
         function();
      } catch (const IOException&) {
      } catch (const InProgressException&) {
      }
   };
   On("/", [&](Request*, Response* response) {
      std::thread timeout([&] {
         answer([&] { response->SendError(ResponseCode::ServiceUnavailable, "too late"); });
      });
      answer([&] {
         Write(response, text);
         response->Complete();
      });
      timeout.join();
      // Completes once more after both are done, in case the first attempt was broken off by an
      // exception.
      answer([&] { response->Complete(); });
      ++ended;
   });
   Start();
   const std::string whole = kOk + std::string("Connection: close\r\n\r\n") + text;
   for (int i = 0; i < 300; ++i) {
      const std::string response = Exchange("GET / HTTP/1.0\r\n\r\n");
      EXPECT_TRUE(response == whole || (response.starts_with("HTTP/1.1 503 ") &&
                                        response.ends_with("Length: 8\r\n\r\ntoo late")))
            << response.substr(0, 300);
   }
   // A client may have its answer before the handler has returned. The handler uses locals of the
   // test, which therefore have to last until the last one has counted.
   EXPECT_TRUE(WaitUntil([&] { return ended == 300; }));
}

// Behind a proxy, one connection carries the requests of many.
TEST_F(HttpSvcTest, NobodyWorksAsTheUserOfTheRequestBefore) {
   constexpr uint32_t kNobody = 65534;
   // Only a privileged process can take on another user, so without root the test uses its own
   // identity. IsImpersonating tells the difference even then.
   const Platform::Identity user{getuid() == 0 ? kNobody : getuid(), getgid(), {}};
   for (const bool fails : {false, true}) {
      On(fails ? "/fail" : "/", [fails, user](Request*, Response* response) {
         EXPECT_TRUE(Platform::Impersonate(user));
         if (fails) {
            // Leaves by an exception, without having gone back to the process's own identity. That
            // must be undone for the thread all the same.
            throw Exception("after all");
         }
         response->Complete();
      });
   }
   On("/who", [](Request*, Response* response) {
      Write(response, Platform::IsImpersonating() ? "somebody" : "the process");
      response->Complete();
   });
   Start();
   for (int i = 0; i < 20; ++i) {
      // Both requests go over one connection, so the second may run on the thread that has just
      // worked as the user.
      const std::string answers =
            Exchange("GET / HTTP/1.1\r\n\r\nGET /who HTTP/1.1\r\nConnection: close\r\n\r\n");
      EXPECT_TRUE(answers.ends_with("the process")) << answers;
      Exchange("GET /fail HTTP/1.0\r\n\r\n");
   }
   // New connections in great number, to meet as many pool threads as possible, among them one
   // that might have kept the identity.
   for (int i = 0; i < 200; ++i) {
      EXPECT_TRUE(Exchange("GET /who HTTP/1.0\r\n\r\n").ends_with("the process"));
   }
}

// Slow clients must cost memory and a socket, not a thread. With 60 of them waiting, a small
// request still has to be answered.
TEST_F(HttpSvcTest, SlowClientsHoldNoWorker) {
   constexpr size_t kLength = 30'000'000;
   // The writes to clients that never read end after the test.
   On("/large",
      [large = std::make_shared<const std::string>(kLength, 'l')](Request*, Response* response) {
         // The callback holds response and data, which both have to last as long as the write.
         const Ref<Response> kept(response);
         response->SetContentLength(kLength);
         response->AsyncWrite(large->data(), kLength, [kept, large](Response*, Exception*) {});
      });
   On("/small", [](Request*, Response* response) { response->SendStatus(ResponseCode::Ok); });
   Start();
   std::vector<std::unique_ptr<Client>> clients;
   for (int i = 0; i < 60; ++i) {
      clients.push_back(std::make_unique<Client>(_port));
      // Never reads, or never ends its head.
      clients.back()->Send(i % 2 ? "GET /large HTTP/1.1\r\n\r\n" : "GET /large HTTP/1.1\r\nA: ");
   }
   EXPECT_TRUE(Exchange("GET /small HTTP/1.1\r\n\r\n").starts_with(kOk));
   // Client 1 is one of those that asked for the large body. It begins to read late and still gets
   // all 30,000,000 bytes after the head.
   EXPECT_EQ(
         kLength, clients[1]->ReadUntil("\r\n\r\n").empty() ? 0 : [&] {
            size_t total = 0;
            char buffer[65536];
            while (total < kLength) {
               total += static_cast<size_t>(read(clients[1]->GetSocket(), buffer, sizeof buffer));
            }
            return total;
         }());
}

// The write time-out has to measure a standstill, not the whole duration. Eight ticks pass where
// three would be the limit, but before each of them the client has taken 5,000,000 bytes.
TEST_F(HttpSvcTest, ALongAnswerLastsAsLongAsTheClientReads) {
   constexpr size_t kPiece = 5'000'000;
   constexpr size_t kPieces = 8;
   On("/", [text = std::make_shared<const std::string>(kPieces * kPiece, 'l')](Request*,
                                                                               Response* response) {
      response->SetContentLength(kPieces * kPiece);
      response->AsyncWrite(text->data(), kPieces * kPiece,
                           [kept = Ref<Response>(response), text](Response*, Exception*) {});
   });
   Ref<Service::Config> config;
   Ref<Service::Config::View> view;
   Service::CreateScratchConfig(config);
   config->GetRootView(view);
   view->Set("writeTimeoutMs", 12'000);  // three ticks
   Start(view.Get());
   Client client(_port);
   client.Send("GET / HTTP/1.1\r\n\r\n");
   client.ReadUntil("\r\n\r\n");
   for (size_t i = 0; i < kPieces; ++i) {
      ASSERT_EQ(kPiece, client.Read(kPiece).size()) << i;
      // The ticker is moved by hand, so the test does not depend on real time.
      System::GetTimeoutTicker().Tick();
   }
}

TEST_F(HttpSvcTest, AnswersArriveWhileTheClientStillSends) {
   Start();
   // As much as a head may have, then more while the answer is on its way.
   Client client(_port);
   // 20,480 bytes without a line end fill the head completely, so the refusal is decided here.
   // What follows reaches a server that has already answered.
   client.Send("G" + std::string(20'479, 'e'));
   for (int i = 0; i < 3; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      // Closing a TCP socket with unread input can send a reset, which may destroy an answer still
      // on its way. The server therefore has to go on taking these bytes for a while.
      client.Send("eee");  // refused after a reset
   }
   shutdown(client.GetSocket(), SHUT_WR);
   EXPECT_TRUE(client.ReadAll().starts_with("HTTP/1.1 400"));
}

TEST_F(HttpSvcTest, AHandlerReadsOnAfterItsAnswer) {
   char body[8] = {};
   std::atomic<uint64_t> received{0};
   On("/", [&](Request* request, Response* response) {
      // The read is started before the answer, but the body is sent after it. The answer must not
      // cancel the read.
      request->AsyncRead(body, sizeof body,
                         [&](Request*, Exception*, uint64_t count) { received = count; });
      response->SendStatus(ResponseCode::Ok);
   });
   Start();
   Client client(_port);
   client.Send("POST / HTTP/1.1\r\nContent-Length: 3\r\n\r\n");
   // ReadAll returns although the body has not been sent: the server has ended its own direction
   // and still listens in the other.
   EXPECT_TRUE(client.ReadAll().starts_with(kOk));
   client.Send("abc");
   EXPECT_TRUE(WaitUntil([&] { return received == 3; }));
   // The array is zeroed and longer than the body, so the three bytes form a terminated string.
   EXPECT_STREQ("abc", body);
}

// A byte now and then must not renew the time-out. First the head stays without its empty line;
// then the head is complete and the body, which the handler ignores, comes in drops.
TEST_F(HttpSvcTest, AHeadAndAnUnwantedBodyHaveOneTimeoutForAllOfIt) {
   On("/", [](Request*, Response* response) {
      Write(response, "i");
      response->Complete();
   });
   Ref<Service::Config> config;
   Ref<Service::Config::View> view;
   Service::CreateScratchConfig(config);
   config->GetRootView(view);
   view->Set("readTimeoutMs", 200);
   Start(view.Get());
   for (const bool isBody : {false, true}) {
      Client client(_port);
      client.Send(std::string("POST / HTTP/1.1\r\nContent-Length: 1000\r\n") +
                  (isBody ? "\r\n" : ""));
      if (isBody) {
         client.ReadUntil("\r\n\r\ni");
      }
      char end;
      int sent = 0;
      // Goes on while the connection is open and silent, which recv reports as EAGAIN. A close, an
      // error or an answer ends it. With 20 milliseconds per byte, 100 bytes take 2 seconds, ten
      // times the limit, and still do not fill the announced 1,000.
      for (; sent < 100 && recv(client.GetSocket(), &end, 1, MSG_DONTWAIT) < 0 && errno == EAGAIN;
           ++sent) {
         client.Send("b");
         std::this_thread::sleep_for(std::chrono::milliseconds(20));
      }
      EXPECT_LT(sent, 100) << isBody;
   }
}

// Fails in each way that an accept can fail, then works.
class FailingSocket : public WeakLinkableImpl<ObjectImpl>, public virtual System::ServerSocket {
public:
   explicit FailingSocket(System::ServerSocket* socket) : _socket(socket) {}

   void Accept(Ref<System::Stream>&) override {}
   void AsyncAccept(const System::AcceptCallback&) override {}
   // The first accept throws from the call itself, the second reports its failure later through
   // both callbacks, and from the third on the real socket does the work.
   void AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                    const Functor<void, System::Stream*, Exception*>& ready) override {
      switch (++accepts) {
         case 1:
            throw SystemException();
         case 2:
            // The callbacks are copied into the function, as it runs on the pool after this call
            // has returned.
            System::GetThreadPoolOrApps()->PostCompletion(new SystemException, 0,
                                                          [=, this](Exception* exception, int32_t) {
                                                             accepted(this, exception);
                                                             ready(nullptr, exception);
                                                          });
            break;
         default:
            _socket->AsyncAccept(accepted, ready);
      }
   }
   void Close() override { _socket->Close(); }

   std::atomic<int> accepts{0};

private:
   const Ref<System::ServerSocket> _socket;
};

TEST_F(HttpSvcTest, GoesOnAcceptingAfterFailuresUntilItsSocketIsClosed) {
   On("/", [](Request*, Response* response) { response->SendStatus(ResponseCode::Ok); });
   Ref<Service::Config> config;
   Ref<Service::Config::View> view;
   Service::CreateScratchConfig(config);
   config->GetRootView(view);
   // Tries again without a pause, so the test need not wait between the failures.
   view->Set("delayAcceptHttpConnSec", 0);
   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
   _port = FindFreePort();
   socket->Bind("127.0.0.1", _port);
   Ref<FailingSocket> failing(new FailingSocket(socket.Get()));
   // Built directly rather than by CreateHttpSvc, which would read the application's settings
   // instead of this view.
   _service = MakeRef<HttpSvcImpl>(failing.Get(), nullptr, view.Get(),
                                   std::vector<ResponseHeaderDefinition>());
   _service->SetDefaultRequestHandler(_handler.Get());
   _service->Start();
   EXPECT_TRUE(Exchange("GET / HTTP/1.1\r\n\r\n").starts_with(kOk));

   // By the host, not by Stop. A service that went on trying would hold itself and the socket.
   Ref<WeakLink> link;
   // The link does not keep the socket alive; it tells when the last reference to it is gone.
   failing->GetLink(link);
   failing.Reset();
   // The test gives up its references without a Stop. Service and socket now live by the pending
   // accept alone, until the host closes the real socket.
   _service.Reset();
   socket->Close();
   EXPECT_TRUE(WaitUntil([&] { return link->IsExpired(); }));
}

// Asks the table directly. The keys are written as they compare, since no registration converts
// them here.
TEST_F(HttpSvcTest, HandlersServeWhatLiesBelowTheirPath) {
   HttpRoutes routes;
   const Ref<RequestHandler> sdk(new TestHandler), slash(new TestHandler), root(new TestHandler);
   routes.handlers = {{"/sdk", sdk}, {"/sdk/", slash}, {"/", root}};
   routes.defaultHandler = _handler;
   // /sdkx has no separator behind /sdk and so goes to the default handler, as does /a, because /
   // serves only itself. /?q loses its query first and then is /. Dots behind the question mark
   // belong to the query and lead nowhere.
   const std::pair<const char*, Ref<RequestHandler>> cases[] = {{"/sdk", sdk},
                                                                {"/sdk/", slash},
                                                                {"/sdk//", slash},
                                                                {"/sdk?wsdl", sdk},
                                                                {"/sdk/x/y?z#", sdk},
                                                                {"/sdkx", _handler},
                                                                {"/SDK", _handler},
                                                                {"/", root},
                                                                {"/?q", root},
                                                                {"/a", _handler},
                                                                {"", _handler},
                                                                // Other ways to the same files.
                                                                {"//sdk/x", sdk},
                                                                {"/./sdk/x", sdk},
                                                                {"/a/../sdk", sdk},
                                                                {"/\\sdk\\x", sdk},
                                                                {"/sdk/x?y=/../..", sdk}};
   for (const auto& [target, handler] : cases) {
      EXPECT_EQ(handler, routes.Find(target)) << target;
   }
}

TEST_F(HttpSvcTest, TheLastAnswersOfAStoppedServiceEndTheirConnections) {
   On("/stop", [this](Request*, Response* response) {
      // Stop comes while its own request is being answered. The answer still goes out, and says
      // close although an HTTP/1.1 client would expect to go on.
      _service->Stop();
      response->Complete();
   });
   Start();
   EXPECT_EQ(std::string(kOk) + "Connection: close\r\nContent-Length: 0\r\n\r\n",
             Exchange("GET /stop HTTP/1.1\r\n\r\n"));
}

TEST_F(HttpSvcTest, EachRequestBeginsWithoutAnOperation) {
   On("/", [](Request*, Response* response) {
      Write(response, "<" + Service::GetLogContext("opId") + ">");
      // Complete runs under another operation. The next request on this connection must not
      // inherit it from whatever Complete sets off.
      const std::string outer = Service::SetLogContext("opId", "of a request");
      response->Complete();
      Service::SetLogContext("opId", outer);
   });
   // Set while the service starts, then cleared: what the start leaves running must not pass this
   // value on to requests either.
   Service::SetLogContext("opId", "of the start");
   Start();
   Service::SetLogContext("opId", "");
   Client client(_port);
   // Three requests on one connection: the first could inherit from the start, the others from the
   // request before.
   for (int i = 0; i < 3; ++i) {
      client.Send("GET / HTTP/1.1\r\n\r\n");
      EXPECT_TRUE(client.ReadUntil(">").ends_with("\r\n\r\n<>"));
   }
}

TEST_F(HttpSvcTest, StartsOnceWithASocketAndAHandler) {
   CreateHttpSvc(nullptr, nullptr, {}, _service);
   // There is no socket, and registering handlers would not help.
   EXPECT_THROW(_service->Start(), Exception);
   Start();
   // The second start is ignored and logged, while a handler that comes too late throws. After
   // Stop the socket is gone, so another start throws as well.
   _service->Start();
   EXPECT_THROW(_service->SetRequestHandler("/a", nullptr), AlreadyInitializedException);
   _service->Stop();
   EXPECT_THROW(_service->Start(), Exception);
}

TEST(HttpServerSettings, ClassifyClientsAndConfigureFields) {
   Ref<Service::Config> config;
   Service::CreateScratchConfig(config);
   Ref<Service::Config::View> view;
   config->GetRootView(view);
   // Gives the traits as letters: k for keep-alive, c for chunks, l for a length that is needed.
   // The settings are made anew at each call, so that changes to the view take effect. A null
   // argument stands for a field that is absent.
   const auto traits = [&](int32_t version, const char* connection, const char* agent) {
      const HttpSvcConfig settings(view.Get(), Service::GetDefaultLoggerSafe(), {});
      const std::string field = connection ? connection : "", name = agent ? agent : "";
      const ClientTraits result = ComputeClientTraits(version, connection ? &field : nullptr,
                                                      agent ? &name : nullptr, settings);
      return std::string(result.CanKeepAlive ? "k" : "") + (result.UnderstandsChunking ? "c" : "") +
             (result.NeedsContentLength ? "l" : "");
   };
   EXPECT_EQ("k", traits(0x100, "Keep-Alive", nullptr));
   // The spelling counts: keep-alive in small letters is not recognised here, nor is Close with a
   // capital below, which leaves the connection open.
   EXPECT_EQ("", traits(0x100, "keep-alive", nullptr));
   EXPECT_EQ("kc", traits(0x110, "Close", nullptr));
   EXPECT_EQ("c", traits(0x110, "close", "Ostrel-client/2"));
   EXPECT_EQ("k", traits(0x110, nullptr, "Ostrel-client/3.5"));
   EXPECT_EQ("kl", traits(0x110, nullptr, "Ostrel-client"));
   // A repeated group within a repetition can keep a backtracking matcher busy almost for ever on
   // many a without a b. The 1,000 letters below have to be dealt with quickly, as no match.
   view->Set("nonChunkingAgents", "(a*)*b");
   EXPECT_EQ("k", traits(0x110, nullptr, "aab"));
   EXPECT_EQ("kc", traits(0x110, nullptr, std::string(1'000, 'a').c_str()));
   // A pattern that cannot be parsed gives the same result as the default did above.
   view->Set("nonChunkingAgents", "(");
   EXPECT_EQ("kl", traits(0x110, nullptr, "Ostrel-client"));

   const auto lines = [&] {
      std::string text;
      for (const auto& [name, value] :
           ConfigureResponseHeaders(view.Get(), Service::GetDefaultLoggerSafe(),
                                    GetDefaultResponseHeadersDefinitions())) {
         text += name + ": " + value + "\n";
      }
      return text;
   };
   // A value alone switches nothing on; the field appears once it is enabled.
   view->Set("XFrameOptionsHeader", "SAMEORIGIN");
   EXPECT_EQ("", lines());
   view->Set("EnableXFrameOptionsHeader", true);
   EXPECT_EQ("X-Frame-Options: SAMEORIGIN\n", lines());
   // The validator refuses the small letters, so the default takes the place of the value. The
   // field is not dropped.
   view->Set("XFrameOptionsHeader", "sameorigin");
   EXPECT_EQ("X-Frame-Options: DENY\n", lines());
   view->Set("EnableXFrameOptionsHeader", false);
   view->Set("EnableContentSecurityPolicyHeader", true);
   // A value may be spread over lines in the configuration. Breaks and indentation become single
   // blanks, and those at the ends go, as a field must stay on one line.
   view->Set("ContentSecurityPolicyHeader", "\n  default-src 'self';\r\n  img-src *\n");
   EXPECT_EQ("Content-Security-Policy: default-src 'self'; img-src *\n", lines());
   // Other control characters are not mended: the whole value is refused and the default is sent.
   view->Set("ContentSecurityPolicyHeader", "default-src \x01");
   EXPECT_EQ("Content-Security-Policy: upgrade-insecure-requests\n", lines());
}

}  // namespace
