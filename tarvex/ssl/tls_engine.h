#pragma once

#include <boost/asio/buffer.hpp>
#include <memory>
#include <string>

#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/stream/io_object.h"

namespace Tarvex::Ssl {

// How far a call of the engine got.
struct TlsProgress {
   enum Need { kNothing, kInput, kRoom, kReader };

   boost::system::error_code error = {};  // would_block while something is needed
   size_t moved = 0;
   // What the transport must have before another try is worth it, or that somebody must read first.
   Need need = kNothing;
};

// The transport's end without the closing notification of TLS.
boost::system::error_code GetShortReadError();

// A TLS connection over an I/O object, which it reads and writes itself. No call waits. One thread
// at a time.
//
// The crypto library never meets a transport without room: what does not go out at once is kept
// here, and somebody must call Flush when there is room. So data half written does not stand in
// the way of the messages of a handshake.
class TlsEngine {
public:
   // The transport must outlive it.
   TlsEngine(System::StreamIoObject* transport, SSL_CTX* context);
   TlsEngine(const TlsEngine&) = delete;
   TlsEngine& operator=(const TlsEngine&) = delete;

   SSL* Get() const { return _connection.get(); }

   // Comes before everything below.
   void Start(bool asServer);
   // A client's first step only says hello, and computes with no keys.
   TlsProgress Handshake();
   // Asks the client of an established connection for a new handshake, which later calls carry.
   TlsProgress RequestHandshake();
   // From the start of the first handshake to its end, and from a request on.
   bool IsHandshaking() const;
   // Whether the next step may compute with keys, which takes a thousand times longer than others.
   bool IsNextStepCostly() const;
   // The end of the stream or the failure after which nothing more can be read.
   const boost::system::error_code& GetEnd() const { return _end; }

   TlsProgress Read(boost::asio::mutable_buffer buffer);
   // Whether a read has something to go on without the transport: data, part of a record, the end,
   // or its part of a new handshake, which it has put off while there was more to read.
   bool HoldsInput() const {
      return _end || HasEarlyData() || SSL_has_pending(Get()) ||
             (SSL_renegotiate_pending(Get()) && !SSL_in_init(Get()) && !SSL_is_server(Get()));
   }
   // Progress without need when a read would not have to wait.
   TlsProgress Peek();
   // Moves at most a few records, and may then need room only to let others have their turn. What
   // it does not report as moved must come again first.
   TlsProgress Write(boost::asio::const_buffer buffer, bool isMoreComing = false);
   // Tells the peer that nothing more will come; once, and not amid a handshake.
   boost::system::error_code EndWriting();

   // False while something is left to send.
   bool Flush();
   bool HasUnsent() const { return !_unsent.empty(); }
   // Whether input has been taken from the transport since the last call.
   bool TookInput() { return std::exchange(_tookInput, false); }

private:
   struct Transport;  // the functions that the crypto library calls

   bool HasEarlyData() const { return _earlyRead < _early.size(); }
   size_t TakeEarlyData(boost::asio::mutable_buffer buffer);
   TlsProgress CarryHandshake();

   int Receive(char* buffer, int size);
   void Send(const char* data, int size);
   TlsProgress GetStop(int result);

   System::StreamIoObject* const _transport;
   const std::unique_ptr<SSL, CryptoReleaser<SSL_free>> _connection;
   std::string _unsent;  // encrypted
   // What the peer sent before its part of a new handshake, when a write found it: for the reads.
   std::string _early;
   size_t _earlyRead = 0;
   // Bytes of the writer that have been encrypted but not reported, since _unsent holds their end.
   size_t _unreported = 0;
   bool _tookInput = false;
   bool _isGreeting = false;
   bool _isMoreComing = false;  // behind the record that is being written
   boost::system::error_code _receiveError;
   boost::system::error_code _sendError;
   boost::system::error_code _end;
};

}  // namespace Tarvex::Ssl
