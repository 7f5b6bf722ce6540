#include "tarvex/http/client/client_request.h"

#include <gtest/gtest.h>

#include <limits>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/exception.h"
#include "tarvex/http/client/client_request_impl.h"
#include "tarvex/http/client/client_settings.h"
#include "tarvex/http/client/client_settings_impl.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

// All reads, each in brackets.
std::string ReadAll(ClientRequest* request) {
   std::string text;
   char buffer[4096];
   for (int32_t count; (count = request->Read(buffer, sizeof buffer)) != -1;) {
      text += "[" + std::string(buffer, count) + "]";
   }
   return text;
}

const std::string kUserAgent = "User-Agent: Ostrel-client/6.5.0\r\n";

}  // namespace

TEST(ClientRequest, GivesHeadThenBodyAndBothAgain) {
   Ref<ClientRequest> request;
   CreateHttpRequest(HTTP_METHOD_POST, "/x", request);
   request->SetField("content-type", "a");
   request->SetField("Host", "example:80");
   request->SetField("SOAPAction", "b");
   request->SetField("content-length", "99");
   request->Write("0123456789", 10);
   request->Write("abcde", 5);
   const std::string expected = "[POST /x HTTP/1.1\r\n" + kUserAgent +
                                "Content-Length: 15\r\nHost: example:80\r\nSOAPAction: b\r\n"
                                "content-type: a\r\n\r\n][0123456789abcde]";
   EXPECT_EQ(ReadAll(request.Get()), expected);
   EXPECT_THROW(request->Write("x", 1), IOException);
   request->Reset();
   EXPECT_EQ(ReadAll(request.Get()), expected);
}

TEST(ClientRequest, TheSendersFieldsLastForOneSending) {
   const Ref<ClientRequestImpl> request(new ClientRequestImpl(HTTP_METHOD_GET, "/"));
   request->SetField("Cookie", "mine");
   request->SetSenderFields("a", "b=1");
   EXPECT_EQ(ReadAll(request.Get()),
             "[GET / HTTP/1.1\r\n" + kUserAgent + "Cookie: b=1\r\nHost: a\r\n\r\n]");
   request->Reset();
   request->SetSenderFields("c", "");
   EXPECT_EQ(ReadAll(request.Get()),
             "[GET / HTTP/1.1\r\n" + kUserAgent + "Cookie: mine\r\nHost: c\r\n\r\n]");
}

TEST(ClientRequest, TheCallerMaySayWhoHeIs) {
   const Ref<ClientRequestImpl> request(new ClientRequestImpl(HTTP_METHOD_GET, "/"));
   request->SetField("user-agent", "me");
   EXPECT_EQ(ReadAll(request.Get()), "[GET / HTTP/1.1\r\nuser-agent: me\r\n\r\n]");
}

TEST(ClientRequest, RefusesWhatWouldBreakTheHead) {
   Ref<ClientRequest> request;
   EXPECT_THROW(CreateHttpRequest(HTTP_METHOD_GET, "/\r\nHost: x", request),
                InvalidArgumentException);
   CreateHttpRequest(HTTP_METHOD_PATCH, "/", request);
   EXPECT_THROW(request->SetField("A", "b\nC: d"), InvalidArgumentException);
   EXPECT_THROW(request->SetField("A\r", "b"), InvalidArgumentException);
   EXPECT_THROW(request->SetField("A", std::string("b\0", 2)), InvalidArgumentException);
   EXPECT_THROW(ReadAll(request.Get()), NotSupportedException);
}

TEST(ClientSettings, ShapeTheHead) {
   Ref<ClientRequest> request;
   CreateHttpRequest(HTTP_METHOD_GET, "/", request);
   SetHttpVersion("HTTP/1.0");
   SetUserAgentHeader("");
   EXPECT_EQ(ReadAll(request.Get()), "[GET / HTTP/1.0\r\n\r\n]");
   SetHttpVersion(nullptr);
   SetUserAgentHeader(nullptr);
   request->Reset();
   EXPECT_EQ(ReadAll(request.Get()), "[GET / HTTP/1.1\r\n" + kUserAgent + "\r\n]");
}

TEST(ClientSettings, TheReadTimeoutIsReadOnce) {
   const auto settled = [](std::optional<int64_t> seconds) {
      Ref<Service::Config> config;
      Service::CreateScratchConfig(config);
      Ref<Service::Config::View> view;
      config->GetRootView(view);
      if (seconds) {
         view->Set("tarvex/http/defaultClientReadTimeoutSeconds", *seconds);
      }
      SettleClientReadTimeout(view.Get());
      return GetClientReadTimeout();
   };
   for (const auto& [seconds, expected] :
        std::map<std::optional<int64_t>, int64_t>{{std::nullopt, 300'000'000},
                                                  {45, 45'000'000},
                                                  {0, -1},
                                                  {std::numeric_limits<int64_t>::max(), -1}}) {
      SetClientReadTimeout(-2);
      EXPECT_EQ(settled(seconds), expected);
   }
   SetClientReadTimeout(10'000'000);
   EXPECT_EQ(settled(45), 10'000'000);
}
