#pragma once

#include <string>

#include "tarvex/core/logger.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/http/message/response_code.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/proxy/endpoint_spec.h"
#include "tarvex/stream/final_close.h"

namespace Tarvex::Http {

// A client's connection and one to a back end, joined: copies bytes both ways until either side
// ends. Operations in progress hold it.
//
// Each way has one operation at a time. The way to the client needs no lock: one thread after the
// other runs it.
class TunnelHandlerImpl : public ObjectImpl {
public:
   // What counts the connection in others' limits. It is given back when the tunnel has ended.
   struct Slots {
      Ref<Object> client;
      Ref<Object> endpoint;
   };

   // `path` is the request's, without its query; behind the endpoint's namespace it may bear a
   // ticket. `patience`, in microseconds, is how long a back end may take nothing once the client
   // has gone; negative for no limit.
   TunnelHandlerImpl(Service::Logger* parent, System::Stream* client, TunnelSpec* spec,
                     const std::string& path, Slots slots, int64_t patience);

   // One of these once. `received` is what the client has sent already and the back end is to get.
   //
   // Connects to the endpoint and answers the client's CONNECT request.
   void StartTunnel(std::string received);
   // Connects too, but leaves the answer to the back end, which gets the request.
   void StartTransparentTunnel(std::string received);
   // Goes on with a connection whose back end has answered the client already.
   void StartOnBackEnd(System::Stream* backEnd, std::string received);

   // Reads from the client. Call it once after one of the above, when nobody else reads any more.
   void StartClientRead();

private:
   ~TunnelHandlerImpl() override;

   enum class Phase {
      kConnecting,
      kCopying,
      kEnded,
   };

   static constexpr int32_t kBufferSize = 16'344;

   void Connect();
   void ConnectTcp(const std::string& host, int32_t port);
   void ConnectNamedPipe(const std::string& name, const std::string& shownName);
   void ConnectTicketPipe(const std::string& nameTemplate);
   // Makes the stream that is connecting known, so that a client that leaves can end it. False when
   // it has left.
   bool SetBackEnd(System::Stream* stream);
   void OnConnected(Exception* exception, const std::string& target);
   void FailConnect(const std::string& message, const char* error);
   void SendErrorResponse(const ResponseCode::Info& status);
   void StartCopying();

   // The way to the back end.
   void ForwardFromClient() TARVEX_REQUIRES(_mutex);
   void WriteToServer(const char* data, size_t length) TARVEX_REQUIRES(_mutex);
   // Looks now and then, while the back end takes nothing and so nobody reads from the client,
   // whether the client is still there.
   void WatchClient() TARVEX_REQUIRES(_mutex);
   void LookForClient(uint64_t write);
   void OnClientRead(Exception* exception, int32_t length);
   void OnServerWrite(Exception* exception);

   // The way to the client.
   void StartServerRead();
   void OnServerRead(Exception* exception, int32_t length);
   void OnClientWrite(Exception* exception);

   // The client is gone.
   void CloseStreams();
   // The client has got all that it will get.
   void CloseAfterLastWrite();
   void End() TARVEX_REQUIRES(_mutex);

   const Ref<Service::Logger> _logger;
   const Ref<System::Stream> _clientStream;
   const Ref<TunnelSpec> _spec;
   const std::string _ticket;
   const Slots _slots;
   const int64_t _patience;
   bool _transparent = false;

   Platform::Mutex _mutex;
   Phase _phase TARVEX_GUARDED_BY(_mutex) = Phase::kConnecting;
   Ref<System::Stream> _serverStream TARVEX_GUARDED_BY(_mutex);
   Ref<System::FinalClose> _finalClose TARVEX_GUARDED_BY(_mutex);
   bool _clientReading TARVEX_GUARDED_BY(_mutex) = true;  // or somebody else does
   bool _serverWriting TARVEX_GUARDED_BY(_mutex) = false;
   uint64_t _writes TARVEX_GUARDED_BY(_mutex) = 0;  // to the back end, so far
   Ref<System::ScheduledItem> _watch TARVEX_GUARDED_BY(_mutex);
   bool _serverDeaf TARVEX_GUARDED_BY(_mutex) = false;  // it may still have something to say
   std::string _received TARVEX_GUARDED_BY(_mutex);
   int32_t _clientLength TARVEX_GUARDED_BY(_mutex) = 0;  // in the buffer, not written yet

   std::string _response;
   char _clientBuffer[kBufferSize];
   char _serverBuffer[kBufferSize];
};

}  // namespace Tarvex::Http
