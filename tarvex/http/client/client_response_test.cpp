/*
 * Feeds raw HTTP texts through a fake stream into a client response and compares what comes out.
 * ReadResponse puts a text into a TextStream, makes a response on it, reads the body to its end or
 * to an exception and gathers the outcome in a Result. The main test runs a table of texts through
 * it with many cuts and read sizes; the others look at bytes behind the answer, at endless interim
 * answers and at reading on after a fault.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "tarvex/http/client/client_response_impl.h"
#include "tarvex/http/message/exceptions.h"

namespace Tarvex::Http {
namespace {

using System::BindingInfo;
using System::Stream;

// Gives a text in two pieces, then its end.
class TextStream : public ObjectImpl, public virtual Stream {
public:
   // The cut must not lie behind the end of the text, as Read would then copy from beyond it. A
   // cut at 0 or at the very end gives the text in one piece.
   TextStream(std::string text, size_t cut) : _text(std::move(text)), _cut(cut) {}

   // Stops at the cut and then at the end of the text, whatever the length asked for. With
   // "hello", a cut at 2 and a length of 9000 the calls give 2, 3 and then 0 bytes.
   int32_t Read(char* buffer, int32_t length) override {
      const size_t end = _position < _cut ? _cut : _text.size();
      const size_t count = std::min<size_t>(length, end - _position);
      memcpy(buffer, _text.data() + _position, count);
      _position += count;
      return static_cast<int32_t>(count);
   }
   void Close() override { isClosed = true; }
   std::string ToString() const override { return "test"; }

   void Write(const char*, int32_t) override {}
   void AsyncWrite(const char*, int32_t, const System::WriteCallback&) override {}
   void AsyncRead(char*, int32_t, const System::ReadCallback&) override {}
   void SetWriteTimeout(int64_t, int32_t, const char*) override {}
   void SetReadTimeout(int64_t, int32_t, const char*) override {}
   bool GetNativeObject(const std::type_info&, Ref<BindingInfo>&, Ref<BindingInfo>&) override {
      return false;
   }

   bool isClosed = false;

private:
   const std::string _text;
   const size_t _cut;
   size_t _position = 0;
};

// What one run has come to. Status and body keep what was read before an exception, so a fault in
// the middle shows the text so far beside the error.
struct Result {
   int32_t code = 0;
   std::string body;
   std::string error;  // up to the first ";"
   bool isReusable = false;

   bool operator==(const Result&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Result& result) {
   return out << result.code << " '" << result.body << "' '" << result.error << "' "
              << result.isReusable;
}

// readSize may be at most 9000, the size of the buffer. The stream is also held here, so isClosed
// can still be read after the response is closed.
Result ReadResponse(const std::string& text, size_t cut, int32_t readSize) {
   const Ref<TextStream> stream(new TextStream(text, cut));
   Result result;
   try {
      Ref<ClientResponse> response;
      CreateClientResponse(stream.Get(), nullptr, response);
      result.code = response->GetStatus().code;
      char buffer[9000];
      // A negative count is the end of the body. The loop starts with 0, which appends nothing,
      // and a 0 from Read just has it ask again.
      for (int32_t count = 0; count >= 0; count = response->Read(buffer, readSize)) {
         result.body.append(buffer, count);
      }
      response->Close();
      // Not reached after an exception, so such a run counts as not reusable, whether or not the
      // stream was closed.
      result.isReusable = !stream->isClosed;
   } catch (const Exception& exception) {
      result.error = exception.what();
      result.error.resize(std::min(result.error.find(';'), result.error.size()));
   }
   return result;
}

TEST(ClientResponse, IsTheSameWhereverTheNetworkCutsIt) {
   const std::string chunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
   const std::string badSize = "Invalid chunk size";
   const struct {
      const char* name;
      std::string text;
      Result expected;
   } cases[] = {
         {"length", "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", {200, "hello", "", true}},
         {"empty", "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n", {200, "", "", true}},
         {"until close", "HTTP/1.1 200 OK\r\n\r\nhello", {200, "hello", "", false}},
         {"cut short",
          "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nhello",
          {200, "hello", "A truncated HTTP response was received", false}},
         {"chunks",
          chunked + "5;a=b\r\nhello\r\n6 \r\n world\r\n0\r\n\r\n",
          {200, "hello world", "", true}},
         {"trailers",
          chunked + "5\r\nhello\r\n0\r\nA: b\r\nC: d\r\n\r\n",
          {200, "hello", "", true}},
         {"endless trailers",
          chunked + "0\r\nA: " + std::string(9000, 'a') + "\r\n\r\n",
          {200, "", "Invalid chunk trailer", false}},
         {"unfinished trailers",
          chunked + "0\r\nA: b\r\n",
          {200, "", "While reading last chunk, received truncated HTTP response", false}},
         {"no last chunk",
          chunked + "5\r\nhello\r\n",
          {200, "hello", "While determining chunk size, truncated HTTP response", false}},
         {"half a terminal",
          chunked + "5\r\nhello\r",
          {200, "hello", "While reading chunk terminal, truncated HTTP response", false}},
         {"no terminal",
          chunked + "5\r\nhello0\r\n\r\n",
          {200, "hello", "Chunk terminals absent", false}},
         {"C size", chunked + "0x5\r\nhello\r\n0\r\n\r\n", {200, "", badSize, false}},
         {"negative size", chunked + "-5\r\nhello\r\n0\r\n\r\n", {200, "", badSize, false}},
         {"huge size", chunked + "ffffffffffffffff\r\nhello", {200, "", badSize, false}},
         {"close",
          "HTTP/1.1 200 OK\r\nContent-Length: 0\r\nConnection: a, Close\r\n\r\n",
          {200, "", "", false}},
         {"old server", "HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n", {200, "", "", false}},
         {"old server that stays",
          "HTTP/1.0 200 OK\r\nContent-Length: 0\r\nConnection: Keep-Alive\r\n\r\n",
          {200, "", "", true}},
         {"error", "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n", {404, "", "", false}},
         {"login", "HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n", {401, "", "", false}},
         {"no content", "HTTP/1.1 204 No Content\r\n\r\n", {204, "", "", true}},
         {"interim first",
          "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early Hints\r\nLink: x\r\n\r\n"
          "HTTP/1.1 308 Elsewhere\r\nContent-Length: 2\r\n\r\nhi",
          {308, "hi", "", true}},
         {"nothing",
          "",
          {0, "", "Remote server closed connection after 0 response bytes read", false}},
         {"zero byte",
          std::string("HTTP/1.1 200 OK\r\nA: \0\r\n\r\n", 26),
          {0, "", "Invalid value 0", false}},
         {"endless head",
          "HTTP/1.1 200 OK\r\nA: " + std::string(9000, 'a'),
          {0, "", "Header was too big", false}},
   };
   for (const auto& [name, text, expected] : cases) {
      // Tries each position up to the end of the text or to 200, which bounds the work for the
      // cases with 9000 letters. The first text has 43 bytes, so it is read with 44 cuts in three
      // read sizes, 132 times.
      for (size_t cut = 0; cut <= std::min<size_t>(text.size(), 200); ++cut) {
         for (const int32_t readSize : {1, 3, 9000}) {
            ASSERT_EQ(ReadResponse(text, cut, readSize), expected)
                  << name << ", cut at " << cut << ", read by " << readSize;
         }
      }
   }
}

TEST(ClientResponse, GivesNoConnectionBackOnWhichMoreHasCome) {
   for (const char* const body :
        {"Content-Length: 2\r\n\r\nhi", "Transfer-Encoding: chunked\r\n\r\n2\r\nhi\r\n0\r\n\r\n"}) {
      // The next answer begins directly behind the first. Bytes of it may be read together with
      // the body, and a later request on this connection would miss them or take them for its own
      // answer.
      const std::string text = std::string("HTTP/1.1 200 OK\r\n") + body + "HTTP/1.1 200 OK";
      EXPECT_EQ(ReadResponse(text, 0, 9000), (Result{200, "hi", "", false}));
   }
}

TEST(ClientResponse, DoesNotWaitForAnAnswerBehindEndlessInterimOnes) {
   std::string text;
   // Each piece has 27 bytes, so 74,075 of them make 2,000,025. No single head is big, so the
   // limit has to count what they take together.
   while (text.size() <= 2'000'000) {
      text += "HTTP/1.1 102 Processing\r\n\r\n";
   }
   EXPECT_EQ(ReadResponse(text, 0, 9000), (Result{0, "", "Header was too big", false}));
}

TEST(ClientResponse, ReadsNoFurtherAfterAFault) {
   const Ref<TextStream> stream(
         new TextStream("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\nx\r\n", 0));
   Ref<ClientResponse> response;
   CreateClientResponse(stream.Get(), nullptr, response);
   char buffer[10];
   // "x" is no hexadecimal digit, so the size of the first chunk is invalid. The second call must
   // throw as well instead of reading on behind the fault.
   EXPECT_THROW(response->Read(buffer, 10), InvalidStateException);
   EXPECT_THROW(response->Read(buffer, 10), InvalidStateException);
   // Drops the test's reference without a call of Close; the stream has to be closed all the same.
   response.Reset();
   EXPECT_TRUE(stream->isClosed);
}

}  // namespace
}  // namespace Tarvex::Http
