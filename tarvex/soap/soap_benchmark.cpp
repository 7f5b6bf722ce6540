/*
 * Times requests while 200 clients hold open POSTs whose bodies never become whole, and times them
 * again without such clients. Each run of a benchmark function builds its own server, with a plain
 * handler for /small beside the SOAP service. The stalled POSTs go to the SOAP side and stay in
 * the collection of bodies, so nothing is dispatched and the server needs no dispatcher.
 */
#include "tarvex/config/config_factory.h"
#include "tarvex/soap/soap_svc_on_http_impl.h"
#include "tarvex/testing/http_load.h"
#include "tarvex/testing/wait_until.h"

// How little the requests of others suffer from clients that stop in the middle of theirs.
namespace {

using namespace HttpTesting;
using namespace Tarvex::Soap;

constexpr int kSlowClients = 200;

class SoapServer : public HttpServerTest {
public:
   SoapServer() {
      On("/small", [](Request*, Http::Response* response) {
         response->SetContentType("text/plain", "");
         Write(response, "answer");
         response->Complete();
      });
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      _port = FindFreePort();
      socket->Bind("127.0.0.1", _port);
      _service = MakeRef<HttpSvcImpl>(socket.Get(), nullptr, nullptr,
                                      std::vector<ResponseHeaderDefinition>());
      // The SOAP service registers itself as the default handler, so /small needs an entry of its
      // own, while a POST to / reaches the SOAP side.
      _service->SetRequestHandler("/small", _handler.Get());
      Ref<SessionPool> pool;
      CreateSessionPool(pool);
      _soap = MakeRef<SoapSvcOnHttpImpl>(
            Service::GetDefaultLoggerSafe(), _service.Get(), "",
            SoapSvcSurroundings{nullptr, MakeRef<HttpSessionMap>(pool.Get()), GetBodySpool(),
                                GetParseQueue()});
      _soap->Start();
   }
   void TestBody() override {}

   int GetPort() const { return _port; }

private:
   Ref<SoapSvc> _soap;
};

void BesideSlowClients(benchmark::State& state) {
   const SoapServer server;
   const std::string large(270'000, 's');
   // Declared after the server, so the clients close their connections before it is destroyed.
   std::vector<std::unique_ptr<Client>> slow;
   for (int i = 0; i < kSlowClients; ++i) {
      slow.push_back(std::make_unique<Client>(server.GetPort()));
      // Of the 300'000 bytes announced, even clients send 1'000 and odd ones 270'000.
      slow.back()->Send("POST / HTTP/1.1\r\nContent-Length: 300000\r\n\r\n" +
                        large.substr(0, i % 2 == 0 ? 1'000 : large.size()));
   }
   // One taken block shows that some large body has reached the spool, not that all clients have
   // sent theirs.
   if (!WaitUntil([] { return GetBodySpool()->CountTaken() > 0; })) {
      state.SkipWithError("The slow requests have not arrived");
      return;
   }
   RunRequests(state, server.GetPort());
}

void Alone(benchmark::State& state) {
   const SoapServer server;
   RunRequests(state, server.GetPort());
}

BENCHMARK(BesideSlowClients)->Name("http_slow/ours")->UseRealTime();
BENCHMARK(Alone)->Name("http_slow/baseline")->UseRealTime();

}  // namespace
