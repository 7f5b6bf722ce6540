#include "tarvex/proxy/tunnel_handler.h"

#include <algorithm>

#include "tarvex/core/process_pool.h"
#include "tarvex/core/rare_line.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/proxy/endpoint_table.h"
#include "tarvex/proxy/own_answers.h"
#include "tarvex/stream/peer_warning.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/system/clock.h"

namespace Tarvex::Http {

using Platform::MutexLock;
using Service::Logger;
using Service::LogTo;
using System::Stream;

namespace {

// What stands behind the namespace and one "/".
std::string GetTicket(const std::string& serverNamespace, std::string_view path) {
   return std::string(
         path.substr(std::min(GetNamespaceLength(path, serverNamespace) + 1, path.size())));
}

// The ticket comes from outside and becomes part of a name, so it must not lead elsewhere.
bool IsWellFormedTicket(std::string_view ticket) {
   return std::none_of(ticket.begin(), ticket.end(), [](char c) {
      return c == '/' || c == '\\' || static_cast<unsigned char>(c) < ' ' || c == '\x7f';
   });
}

const Object* AsObject(const Ref<Stream>& stream) {
   return stream.Get();
}

}  // namespace

TunnelHandlerImpl::TunnelHandlerImpl(Logger* parent, Stream* client, TunnelSpec* spec,
                                     const std::string& path, Slots slots, int64_t patience)
      : _logger(parent->CreateLogger(parent->GetSubsystemName() + " Tunnel")),
        _clientStream(client),
        _spec(spec),
        _ticket(GetTicket(spec->_serverNamespace, path)),
        _slots(std::move(slots)),
        _patience(patience) {
   LogTo(_logger.Get(), Logger::kTrivia, "Switching to tunnel on %1", AsObject(_clientStream));
}

TunnelHandlerImpl::~TunnelHandlerImpl() {
   LogTo(_logger.Get(), Logger::kTrivia, "Closed");
}

void TunnelHandlerImpl::StartTunnel(std::string received) {
   {
      const MutexLock lock(_mutex);
      _received = std::move(received);
   }
   Connect();
}

void TunnelHandlerImpl::StartTransparentTunnel(std::string received) {
   _transparent = true;
   LogTo(_logger.Get(), Logger::kTrivia, "Transparent tunnel on %1", AsObject(_clientStream));
   StartTunnel(std::move(received));
}

void TunnelHandlerImpl::StartOnBackEnd(Stream* backEnd, std::string received) {
   _transparent = true;
   {
      const MutexLock lock(_mutex);
      _received = std::move(received);
      _serverStream = backEnd;
   }
   StartCopying();
}

void TunnelHandlerImpl::Connect() {
   if (const auto* const local = dynamic_cast<LocalTunnelSpec*>(_spec.Get())) {
      ConnectTcp("localhost", local->_port);
   } else if (const auto* const remote = dynamic_cast<RemoteTunnelSpec*>(_spec.Get())) {
      ConnectTcp(remote->_host, remote->_port);
   } else if (const auto* const pipe = dynamic_cast<NamedPipeTunnelSpec*>(_spec.Get())) {
      ConnectNamedPipe(pipe->_pipeName, pipe->_pipeName);
   } else if (const auto* const ticket = dynamic_cast<TicketTunnelSpec*>(_spec.Get())) {
      ConnectTicketPipe(ticket->_pipeNameTemplate);
   } else {
      SendErrorResponse(ResponseCode::ServiceUnavailable);
   }
}

void TunnelHandlerImpl::ConnectTcp(const std::string& host, int32_t port) {
   const std::string target = ASPrint("TCP socket to %1:%2", host, port);
   try {
      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPClientSocket(socket);
      if (SetBackEnd(socket.Get())) {
         socket->AsyncConnect(
               host, port,
               [self = Ref<TunnelHandlerImpl>(this), target](
                     System::TCPClientSocket*, Exception* e) { self->OnConnected(e, target); });
      }
   } catch (const Exception& exception) {
      FailConnect(target, exception.what());
   }
}

// The shown name bears no ticket: whoever has one may connect.
void TunnelHandlerImpl::ConnectNamedPipe(const std::string& name, const std::string& shownName) {
   const std::string target = "named pipe: " + shownName;
   try {
      Ref<System::NamedPipeClientStream> pipe;
      System::GetSystemFactorySafe()->CreateNamedPipeClientStream(name, false, pipe);
      System::SetShownName(pipe.Get(), shownName);
      if (SetBackEnd(pipe.Get())) {
         pipe->AsyncConnect([self = Ref<TunnelHandlerImpl>(this), target](
                                  System::NamedPipeClientStream*, Exception* e) {
            self->OnConnected(e, target);
         });
      }
   } catch (const Exception& exception) {
      FailConnect(target, exception.what());
   }
}

void TunnelHandlerImpl::ConnectTicketPipe(const std::string& nameTemplate) {
   if (!IsWellFormedTicket(_ticket)) {
      LogTo(_logger.Get(), Logger::kVerbose, "Malformed ticket for %1", nameTemplate);
      SendErrorResponse(ResponseCode::BadRequest);
      return;
   }
   static constinit Service::RareLine line;
   LogTo(_logger.Get(), line.GetLevel(Logger::kInfo, Logger::kVerbose), "Trying connection to %1",
         nameTemplate);
   ConnectNamedPipe(ASPrint(nameTemplate.c_str(), _ticket), nameTemplate);
}

bool TunnelHandlerImpl::SetBackEnd(Stream* stream) {
   const MutexLock lock(_mutex);
   _serverStream = stream;
   return _phase == Phase::kConnecting;
}

void TunnelHandlerImpl::OnConnected(Exception* exception, const std::string& target) {
   if (exception) {
      FailConnect(target, exception->what());
   } else {
      StartCopying();
   }
}

void TunnelHandlerImpl::FailConnect(const std::string& target, const char* error) {
   {
      const MutexLock lock(_mutex);
      if (_phase == Phase::kEnded) {
         return;  // the client has left, and ended the connect
      }
   }
   const std::string message = "Error connecting tunnel on " + target;
   LogTo(_logger.Get(), System::GetPeerWarningLevel("tunnel", target), "%1: %2", message, error);
   SendErrorResponse({ResponseCode::ServiceUnavailable.code,
                      ASPrint("%1 (%2)", ResponseCode::ServiceUnavailable.reason, message)});
}

void TunnelHandlerImpl::SendErrorResponse(const ResponseCode::Info& status) {
   _response = BuildResponse(status, AnswerBody::kPage, true, System::GetUtcDateTime());
   _clientStream->AsyncWrite(_response.data(), static_cast<int32_t>(_response.size()),
                             [self = Ref<TunnelHandlerImpl>(this)](Stream*, Exception* exception) {
                                if (exception) {
                                   LogTo(self->_logger.Get(), Logger::kVerbose,
                                         "Error sending error response to client: %1",
                                         exception->what());
                                   self->CloseStreams();
                                } else {
                                   self->CloseAfterLastWrite();
                                }
                             });
}

void TunnelHandlerImpl::StartCopying() {
   _clientStream->SetReadTimeout(-1, Logger::kError, "");
   _clientStream->SetWriteTimeout(-1, Logger::kError, "");
   {
      const MutexLock lock(_mutex);
      if (_phase == Phase::kEnded) {
         _serverStream->Close();
         return;
      }
      _phase = Phase::kCopying;
      System::FreePortOnClose(_serverStream.Get());
      _serverStream->SetWriteTimeout(-1, Logger::kError, "");
      ForwardFromClient();
   }
   if (_transparent) {
      StartServerRead();
      return;
   }
   _response = BuildResponse(ResponseCode::Ok, AnswerBody::kNone, false, System::GetUtcDateTime());
   _clientStream->AsyncWrite(_response.data(), static_cast<int32_t>(_response.size()),
                             [self = Ref<TunnelHandlerImpl>(this)](Stream*, Exception* exception) {
                                if (exception) {
                                   LogTo(self->_logger.Get(), Logger::kVerbose,
                                         "Error sending OK response to client: %1",
                                         exception->what());
                                   self->CloseStreams();
                                } else {
                                   self->StartServerRead();
                                }
                             });
}

void TunnelHandlerImpl::StartClientRead() {
   const MutexLock lock(_mutex);
   _clientReading = false;
   ForwardFromClient();
}

// Starts what can be done next. While the back end is connecting, one buffer is read ahead: only a
// read tells that the client has left.
void TunnelHandlerImpl::ForwardFromClient() {
   if (_phase == Phase::kCopying && !_serverWriting) {
      if (_serverDeaf) {
         _received.clear();
         _clientLength = 0;
      } else if (!_received.empty()) {
         WriteToServer(_received.data(), _received.size());
      } else if (_clientLength > 0) {
         WriteToServer(_clientBuffer, static_cast<size_t>(_clientLength));
      }
   }
   if (_clientReading) {
      return;
   }
   if (_finalClose) {
      _clientReading = true;
      _finalClose->ReadAway();
   } else if (_phase != Phase::kEnded && _clientLength == 0) {
      _clientReading = true;
      _clientStream->AsyncRead(
            _clientBuffer, kBufferSize,
            [self = Ref<TunnelHandlerImpl>(this)](Stream*, Exception* exception, int32_t length) {
               self->OnClientRead(exception, length);
            });
   }
}

void TunnelHandlerImpl::WriteToServer(const char* data, size_t length) {
   _serverWriting = true;
   ++_writes;
   WatchClient();
   _serverStream->AsyncWrite(data, static_cast<int32_t>(length),
                             [self = Ref<TunnelHandlerImpl>(this)](Stream*, Exception* exception) {
                                self->OnServerWrite(exception);
                             });
}

void TunnelHandlerImpl::WatchClient() {
   constexpr int64_t kShortestWait = 100'000;
   if (!_watch && _patience >= 0) {
      System::GetProcessPool()->ScheduleIoAfter(
            [self = Ref<TunnelHandlerImpl>(this), write = _writes](System::ScheduledItem*) {
               self->LookForClient(write);
            },
            std::max(_patience, kShortestWait), _watch);
   }
}

void TunnelHandlerImpl::LookForClient(uint64_t write) {
   {
      const MutexLock lock(_mutex);
      _watch.Reset();
      if (_phase != Phase::kCopying || !_serverWriting) {
         return;
      }
      if (write != _writes || !System::HasPeerEnded(_clientStream.Get())) {
         // The end of one that has sent too much can't arrive, and its system forgets it in time.
         System::ProbePeer(_clientStream.Get(), _patience);
         WatchClient();
         return;
      }
      LogTo(_logger.Get(), System::GetPeerWarningLevel("tunnel stuck", _spec->_serverNamespace),
            "The client %1 has gone, and the server %2 does not take what it has sent.",
            AsObject(_clientStream), AsObject(_serverStream));
   }
   CloseStreams();
}

void TunnelHandlerImpl::OnClientRead(Exception* exception, int32_t length) {
   {
      const MutexLock lock(_mutex);
      _clientReading = false;
      if (_phase == Phase::kEnded || (!exception && length > 0)) {
         _clientLength = length;
         ForwardFromClient();
         return;
      }
   }
   if (exception) {
      LogTo(_logger.Get(), Logger::kVerbose, "Error on read from client %1: %2",
            AsObject(_clientStream), exception->what());
   } else {
      LogTo(_logger.Get(), Logger::kTrivia,
            "The client %1 has closed the connection to the tunnel.", AsObject(_clientStream));
   }
   CloseStreams();
}

// A back end that takes no more may still have said why: what it has sent reaches the client, and
// then the end of it ends the tunnel.
void TunnelHandlerImpl::OnServerWrite(Exception* exception) {
   const MutexLock lock(_mutex);
   _serverWriting = false;
   if (exception && _phase == Phase::kCopying) {
      LogTo(_logger.Get(), System::GetPeerWarningLevel("tunnel write", _spec->_serverNamespace),
            "Error on write to server %1: %2", AsObject(_serverStream), exception);
      _serverDeaf = true;
   }
   if (!_received.empty()) {
      _received = {};
   } else {
      _clientLength = 0;
   }
   ForwardFromClient();
}

void TunnelHandlerImpl::StartServerRead() {
   Ref<Stream> server;
   {
      const MutexLock lock(_mutex);
      server = _serverStream;
   }
   server->AsyncRead(
         _serverBuffer, kBufferSize,
         [self = Ref<TunnelHandlerImpl>(this)](Stream*, Exception* exception, int32_t length) {
            self->OnServerRead(exception, length);
         });
}

void TunnelHandlerImpl::OnServerRead(Exception* exception, int32_t length) {
   if (!exception && length > 0) {
      _clientStream->AsyncWrite(_serverBuffer, length,
                                [self = Ref<TunnelHandlerImpl>(this)](Stream*, Exception* failure) {
                                   self->OnClientWrite(failure);
                                });
      return;
   }
   {
      const MutexLock lock(_mutex);
      if (_phase == Phase::kEnded) {
         return;
      }
      if (exception) {
         LogTo(_logger.Get(), System::GetPeerWarningLevel("tunnel read", _spec->_serverNamespace),
               "Error on read from server %1: %2", AsObject(_serverStream), exception);
      } else {
         LogTo(_logger.Get(), Logger::kTrivia,
               "The server %1 has closed the connection to the tunnel.", AsObject(_serverStream));
      }
   }
   CloseAfterLastWrite();
}

void TunnelHandlerImpl::OnClientWrite(Exception* exception) {
   if (!exception) {
      StartServerRead();
      return;
   }
   {
      const MutexLock lock(_mutex);
      const bool expected = _phase == Phase::kEnded;
      LogTo(_logger.Get(), Logger::kVerbose,
            expected ? "Write on stream gracefully closed by the client %1 failed with an expected "
                       "error: %2"
                     : "Error on write to client %1: %2",
            AsObject(_clientStream), exception->what());
   }
   CloseStreams();
}

void TunnelHandlerImpl::End() {
   _phase = Phase::kEnded;
   if (const Ref<System::ScheduledItem> watch = std::exchange(_watch, nullptr)) {
      watch->Cancel();
   }
}

void TunnelHandlerImpl::CloseStreams() {
   const MutexLock lock(_mutex);
   End();
   _clientStream->Close();
   if (_serverStream) {
      _serverStream->Close();
   }
}

void TunnelHandlerImpl::CloseAfterLastWrite() {
   const MutexLock lock(_mutex);
   if (_phase == Phase::kEnded) {
      return;
   }
   End();
   if (_serverStream) {
      _serverStream->Close();
   }
   Ref<System::FinalClose> close = MakeRef<System::FinalClose>(
         _clientStream.Get(), System::FinalClose::kUnlimited, _slots.client.Get());
   if (close->Begin()) {
      _finalClose = std::move(close);
      ForwardFromClient();
   }
}

}  // namespace Tarvex::Http
