#include <fcntl.h>
#include <unistd.h>

#include <map>
#include <thread>

#include "tarvex/app/init_app.h"
#include "tarvex/config/config_factory.h"
#include "tarvex/soap/soap.h"
#include "tarvex/testing/child_process.h"

using namespace Tarvex;
using namespace Tarvex::Soap;

namespace {

using Answer = std::function<void(SoapRequest*, Reply*)>;

struct TestDispatcher : ObjectImpl, SoapDispatcher {
   void Dispatch(SoapRequest* request, Reply* reply, Session*) override { answer(request, reply); }
   Answer answer;
};

constexpr char kStart[] =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
      "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
      " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
      " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
      " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n"
      "<soapenv:Body>\n";
constexpr char kEnd[] = "\n</soapenv:Body>\n</soapenv:Envelope>";
constexpr char kPing[] =
      "<e:Envelope xmlns:e='http://schemas.xmlsoap.org/soap/envelope/'>"
      "<e:Body><ping><a>1</a></ping><pong/></e:Body></e:Envelope>";
const std::string kPingLength = std::to_string(sizeof kPing - 1);

// Each request takes a process, which it ends. (Tests of that name run first, before the process
// that they leave has other threads.)
class SoapOnStdioDeathTest : public ChildProcessTest {
protected:
   using Factory = void (*)(Service::Logger*, Ref<SoapSvc>&);

   // Returns the exit status and the output. The input stays open behind the request.
   std::pair<int, std::string> Serve(Factory create, const std::string& input, const Answer& answer,
                                     const std::map<std::string, std::string>& variables = {},
                                     const char* output = nullptr) {
      std::filesystem::remove(_folder + "/output");
      int ends[2];
      EXPECT_EQ(0, pipe(ends));
      EXPECT_EQ(input.size(), write(ends[1], input.data(), input.size()));
      if (variables.empty()) {
         close(ends[1]);
      }
      const int status = Run([&] {
         dup2(ends[0], 0);
         if (output) {
            dup2(open(output, O_WRONLY), 1);
         }
         for (const auto& [name, value] : variables) {
            setenv(name.c_str(), value.c_str(), 1);
         }
         Ref<Service::Config> config;
         Ref<Service::Config::View> settings;
         Service::CreateScratchConfig(config);
         config->GetRootView(settings);
         settings->Set("log/outputToConsole", "false");
         settings->Set("log/directory", _folder);
         settings->Set("log/name", "soap");
         Service::InitApp(config.Get());
         const auto dispatcher = MakeRef<TestDispatcher>();
         dispatcher->answer = answer;
         Ref<SoapSvc> service;
         create(Service::GetDefaultLoggerSafe(), service);
         service->SetDispatcher(answer ? dispatcher.Get() : nullptr);
         service->Start();
         std::this_thread::sleep_for(std::chrono::minutes(1));
      });
      close(ends[0]);
      if (!variables.empty()) {
         close(ends[1]);
      }
      return {status, Output()};
   }

   static void Echo(SoapRequest* request, Reply* reply) {
      Ref<Xml::ElementNode> body;
      Ref<Xml::Node> header;
      std::string bodyNamespace;
      ParseSoapBody(nullptr, request, body, header, bodyNamespace);
      reply->WriteReply(body.Get());
   }

   static void Write(Reply* reply, const std::string& text) {
      reply->Write(text.data(), static_cast<int32_t>(text.size()));
   }
};

using Result = std::pair<int, std::string>;

TEST_F(SoapOnStdioDeathTest, TheProcessEndsWithTheReply) {
   const std::string start = kStart, end = kEnd;
   const struct {
      const char* name;
      std::string input;
      Answer answer;
      Result result;
   } cases[] = {
         {"echo", kPing, Echo, {0, start + "<ping>\n  <a>1</a>\n</ping>" + end}},
         {"fault",
          "",
          [](SoapRequest*, Reply* reply) {
             Write(reply, "half a reply");
             reply->ResetResponse();
             Ref<Xml::ElementNode> detail;
             reply->CreateFaultDetailNode(detail);
             detail->SetAttribute("a", "<");
             reply->WriteFault(ServerFaultCode, "", "", detail.Get());
          },
          {1, start +
                    "<soapenv:Fault>\n  <faultcode>ServerFaultCode</faultcode>\n"
                    "  <faultstring></faultstring>\n  <detail a=\"&lt;\"/>\n</soapenv:Fault>" +
                    end}},
         {"text",
          "",
          [](SoapRequest*, Reply* reply) {
             Write(reply, "<a/>");
             reply->FlushResponse();
          },
          {0, start + "<a/>" + end}},
         {"fault without a node",
          "",
          [](SoapRequest*, Reply* reply) {
             reply->ResetFault();
             reply->WriteReply(nullptr);
          },
          {1, start + end}},
         {"answered later, from another thread",
          "body",
          [](SoapRequest* request, Reply* reply) {
             static char buffer[100];
             request->AsyncRead(buffer, sizeof buffer,
                                [kept = Ref<Reply>(reply)](SoapRequest* self, Exception* exception,
                                                           int32_t count) {
                                   EXPECT_FALSE(exception);
                                   Write(kept.Get(), std::string(buffer, count));
                                   self->AsyncRead(buffer, sizeof buffer,
                                                   [kept](SoapRequest*, Exception*, int32_t end) {
                                                      Write(kept.Get(), std::to_string(end));
                                                      kept->FlushFault();
                                                   });
                                });
          },
          {1, start + "body0" + end}},
         {"no envelope", "<a/>", Echo, {2, ""}},
         {"other error", "", [](SoapRequest*, Reply*) { throw 1; }, {2, ""}},
         {"no dispatcher", "", nullptr, {2, ""}},
   };
   for (const auto& item : cases) {
      EXPECT_EQ(item.result, Serve(CreateSoapSvcOnStdio, item.input, item.answer)) << item.name;
   }
   // A full disk takes nothing.
   EXPECT_EQ((Result{2, ""}), Serve(CreateSoapSvcOnStdio, kPing, Echo, {}, "/dev/full"));
}

TEST_F(SoapOnStdioDeathTest, AnswersAsAWebServerExpects) {
   const std::string ok = "Content-Type: text/xml\r\nStatus: 200 OK\r\n\r\n";
   const std::string failed = "Content-Type: text/xml\r\nStatus: 500 Internal Server Error\r\n\r\n";
   const std::string refused =
         "Content-Type: text/plain\r\nStatus: 405 Method Not Allowed\r\nAllow: POST\r\n\r\n"
         "HTTP method ";
   const auto action = [](SoapRequest* request, Reply* reply) {
      std::string text = "unset";
      Write(reply, request->GetSoapAction(text) ? text : text + "!");
      reply->FlushFault();
   };
   const auto envelope = [](const std::string& body) { return kStart + body + kEnd; };
   const struct {
      std::map<std::string, std::string> variables;
      Answer answer;
      Result result;
   } cases[] = {
         {{{"REQUEST_METHOD", "POST"}, {"CONTENT_LENGTH", kPingLength}},
          Echo,
          {0, ok + envelope("<ping>\n  <a>1</a>\n</ping>")}},
         {{{"REQUEST_METHOD", "POST"}, {"HTTP_SOAPACTION", "\"urn:a\""}},
          action,
          {1, failed + envelope("urn:a")}},
         {{{"REQUEST_METHOD", "POST"}, {"HTTP_SOAPACTION", "\""}},
          action,
          {1, failed + envelope("\"")}},
         {{{"REQUEST_METHOD", "POST"}}, action, {1, failed + envelope("unset!")}},
         {{{"REQUEST_METHOD", "post"}, {"REQUEST_URI", "/a?%1"}},
          Echo,
          {2, refused + "post not supported for URL: /a?%1\n"}},
         {{{"REQUEST_METHOD", "GET"}, {"SCRIPT_NAME", "/s"}, {"PATH_INFO", "/p"}},
          Echo,
          {2, refused + "GET not supported for URL: /s//p?\n"}},
         {{{"REQUEST_URI", "/a"}},
          Echo,
          {2,
           "Content-Type: text/plain\r\nStatus: 500 Internal Server Error\r\n\r\n"
           "Missing environment variable REQUEST_METHOD"}},
   };
   for (const auto& item : cases) {
      EXPECT_EQ(item.result, Serve(CreateCgiSoapSvc, kPing, item.answer, item.variables));
   }
}

}  // namespace
