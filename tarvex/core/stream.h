#pragma once

#include <cstdint>
#include <string>
#include <typeinfo>

#include "tarvex/core/binding_info.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"

namespace Tarvex::System {

class ServerSocket;
class Stream;
class TCPClientSocket;
class NamedPipeClientStream;

// The exception of a completion is null on success and belongs to the caller: clone it to keep it.
// An empty callback is for those who want to hear nothing; accepts throw InvalidArgumentException.
using ReadCallback = Functor<void, Stream*, Exception*, int32_t>;
using WriteCallback = Functor<void, Stream*, Exception*>;
using AcceptCallback = Functor<void, ServerSocket*, Exception*, Stream*>;

// An asynchronous byte stream. One read and one write may be pending at a time, until the callback
// is called; another is refused, which only its own callback hears. Completions run as work items,
// never on the caller's stack. A buffer must stay valid until its operation has completed. What is
// pending at a Close fails with CanceledException, what comes later with TimeoutException.
class TARVEX_API Stream : public virtual Object {
public:
   // Writes the whole buffer.
   virtual void Write(const char* data, int32_t length) = 0;
   virtual void AsyncWrite(const char* data, int32_t length, const WriteCallback& callback) = 0;
   // Returns the number of bytes read, at most `length`; 0 at the end of the stream.
   virtual int32_t Read(char* buffer, int32_t length) = 0;
   // With length 0 it completes when data can be read, and reads none.
   virtual void AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) = 0;
   // Microseconds; a negative time-out means none. When it passes, the stream closes and logs
   // `text` at `logLevel`. Accurate to 5 seconds.
   virtual void SetWriteTimeout(int64_t timeout, int32_t logLevel, const char* text) = 0;
   virtual void SetReadTimeout(int64_t timeout, int32_t logLevel, const char* text) = 0;
   virtual void Close() = 0;
   // The local and peer binding information, if it is of the given kind; else false, with both
   // empty. InvalidStateException before the stream is connected.
   virtual bool GetNativeObject(const std::type_info& kind, Ref<BindingInfo>& local,
                                Ref<BindingInfo>& peer) = 0;
};

// TCP keep-alive and raw socket options. Times are in microseconds.
class TARVEX_API TCPNativeOptions : public virtual Object {
public:
   virtual void EnableKeepAlive() = 0;
   virtual void DisableKeepAlive() = 0;
   virtual bool IsKeepAliveEnabled() = 0;
   virtual void SetKeepAliveIdleTime(int64_t time) = 0;
   virtual void SetKeepAliveProbeTime(int64_t time) = 0;
   virtual bool TrySetKeepAliveProbeTime(int64_t time) = 0;
   virtual void SetKeepAliveProbeCount(int32_t count) = 0;
   virtual bool TrySetKeepAliveProbeCount(int32_t count) = 0;
   virtual int64_t GetKeepAliveIdleTime() = 0;
   virtual int64_t GetKeepAliveProbeTime() = 0;
   virtual int32_t GetKeepAliveProbeCount() = 0;
   virtual int32_t SetNativeOption(int32_t level, int32_t name, const char* value,
                                   int32_t length) = 0;
};

// Connects once: another try needs another socket.
class TARVEX_API TCPClientSocket : public virtual Stream, public virtual TCPNativeOptions {
public:
   using ConnectCallback = Functor<void, TCPClientSocket*, Exception*>;
   // Gets each native socket before it connects; a negative answer fails the connect.
   using SocketHook = Functor<int32_t, int32_t>;

   virtual void Connect(const std::string& host, int32_t port) = 0;
   virtual void AsyncConnect(const std::string& host, int32_t port, const ConnectCallback& callback,
                             const SocketHook& hook) = 0;
   virtual void AsyncConnect(const std::string& host, int32_t port,
                             const ConnectCallback& callback) = 0;
   virtual void SetReceiveBufferSize(int32_t size) = 0;
   virtual void SetSendBufferSize(int32_t size) = 0;
   virtual void Bind(const std::string& address, int32_t port) = 0;
};

// Accepts connections. One accept may be pending at a time.
class TARVEX_API ServerSocket : public virtual Object {
public:
   virtual void Accept(Ref<Stream>& out) = 0;
   virtual void AsyncAccept(const AcceptCallback& callback) = 0;
   // `accepted` runs when the accept has completed, so that the next one can start; `ready` when
   // the stream can be used. Both run once, also on a failure.
   virtual void AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                            const Functor<void, Stream*, Exception*>& ready) = 0;
   virtual void Close() = 0;
};

class TARVEX_API TCPServerSocket : public virtual ServerSocket {
public:
   // Listens from now on; an empty address stands for all. ResourceInUseException, whose text only
   // names the socket, when somebody else has the port.
   virtual void Bind(const std::string& address, int32_t port) = 0;
   // What Bind was asked for: port 0 stays 0.
   virtual void GetBindingInfo(Ref<TCPBindingInfo>& out) = 0;
   virtual void SetReceiveBufferSize(int32_t size) = 0;
   virtual void SetSendBufferSize(int32_t size) = 0;
   virtual int32_t SetNativeOption(int32_t level, int32_t name, const char* value,
                                   int32_t length) = 0;
};

// A pipe to another process of this machine. The server learns as whom the calling thread runs.
class TARVEX_API NamedPipeClientStream : public virtual Stream {
public:
   virtual void Connect() = 0;
   virtual void AsyncConnect(const Functor<void, NamedPipeClientStream*, Exception*>& callback) = 0;
};

// Listens from the first accept on, and then lives until Close, also when nobody holds it. A name
// has one server at a time; the accept throws SystemException when it cannot listen.
class TARVEX_API NamedPipeServer : public virtual ServerSocket {};

// A stream over any handle that the system can read and write. It makes the handle non-blocking,
// also for other processes that share it, as they may a terminal.
class TARVEX_API DescriptorStream : public virtual Stream {
public:
   // Cancels what is pending on the handle.
   virtual void Cancel() = 0;
   virtual bool QueryFlag() = 0;
};

}  // namespace Tarvex::System
