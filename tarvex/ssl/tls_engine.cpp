#include "tarvex/ssl/tls_engine.h"

#include <algorithm>
#include <boost/asio/error.hpp>
#include <climits>

#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/platform/error.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/stream/error_codes.h"

namespace Tarvex::Ssl {

using boost::asio::const_buffer;
using boost::asio::mutable_buffer;
using boost::system::error_code;

namespace {

constexpr size_t kRecordSize = 16384;
constexpr size_t kWriteAtOnce = 8 * kRecordSize;
// A peer that asks and never reads the answers gets no more of them than this.
constexpr size_t kMostUnsent = 4 * kRecordSize;
// Who writes first and reads then must not wait for its own reading, as long as the peer has no
// more than this to say meanwhile.
constexpr size_t kMostEarly = 64 * kRecordSize;

int Clamp(size_t size) {
   return static_cast<int>(std::min<size_t>(size, INT_MAX));
}

}  // namespace

error_code GetShortReadError() {
   constexpr int kShortRead = 335544539;  // callers know it by this number
   return {kShortRead, System::GetTlsCategory()};
}

// C code calls these: no exception may leave them.
struct TlsEngine::Transport {
   static TlsEngine* GetEngine(BIO* bio) { return static_cast<TlsEngine*>(BIO_get_data(bio)); }

   static int Read(BIO* bio, char* buffer, int size) noexcept {
      BIO_clear_retry_flags(bio);
      const int read = GetEngine(bio)->Receive(buffer, size);
      if (read < 0 && !GetEngine(bio)->_receiveError) {
         BIO_set_retry_read(bio);
      }
      return read;
   }
   static int Write(BIO* bio, const char* data, int size) noexcept {
      BIO_clear_retry_flags(bio);
      GetEngine(bio)->Send(data, size);
      return size;
   }
   static long Control(BIO*, int command, long, void*) noexcept {
      return command == BIO_CTRL_FLUSH;
   }

   static BIO* Create(TlsEngine* engine) {
      static BIO_METHOD* const method = [] {
         BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "transport");
         BIO_meth_set_read(made, Read);
         BIO_meth_set_write(made, Write);
         BIO_meth_set_ctrl(made, Control);
         return made;
      }();
      BIO* const bio = BIO_new(method);
      if (!bio) {
         throw SSLException(Crypto::TakeErrorText().c_str());
      }
      BIO_set_data(bio, engine);
      BIO_set_init(bio, 1);
      return bio;
   }
};

TlsEngine::TlsEngine(System::StreamIoObject* transport, SSL_CTX* context)
      : _transport(transport), _connection(SSL_new(context)) {
   if (!_connection) {
      throw SSLException(Crypto::TakeErrorText().c_str());
   }
   BIO* const bio = Transport::Create(this);
   SSL_set_bio(Get(), bio, bio);
   // Idle connections keep no buffers, and busy ones read as much as there is.
   SSL_set_mode(Get(), SSL_MODE_RELEASE_BUFFERS | SSL_MODE_ENABLE_PARTIAL_WRITE |
                             SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
   SSL_set_read_ahead(Get(), 1);
}

int TlsEngine::Receive(char* buffer, int size) {
   if (_isGreeting || _unsent.size() > kMostUnsent) {
      return -1;
   }
   error_code error;
   const size_t read = _transport->TryReadSome({buffer, static_cast<size_t>(size)}, error);
   if (read > 0) {
      _tookInput = true;
      return static_cast<int>(read);
   }
   if (error != boost::asio::error::would_block) {
      _receiveError = error ? error : boost::asio::error::eof;
   }
   return -1;
}

void TlsEngine::Send(const char* data, int size) {
   const_buffer rest(data, static_cast<size_t>(size));
   if (Flush() && !_sendError) {
      error_code error;
      rest += _isMoreComing ? _transport->TryWriteAhead(rest, error)
                            : _transport->TryWriteSome(rest, error);
      if (error != boost::asio::error::would_block) {
         _sendError = error;
      }
   }
   // Once nothing can be sent, reads may still find what the peer had to say.
   if (!_sendError) {
      _unsent.append(static_cast<const char*>(rest.data()), rest.size());
   }
}

bool TlsEngine::Flush() {
   while (!_unsent.empty()) {
      error_code error;
      _unsent.erase(0, _transport->TryWriteSome(boost::asio::buffer(_unsent), error));
      if (error == boost::asio::error::would_block) {
         return false;
      }
      _sendError = error;
      if (error || _unsent.empty()) {
         _unsent = std::string();  // gives the memory back
      }
   }
   return true;
}

TlsProgress TlsEngine::GetStop(int result) {
   switch (SSL_get_error(Get(), result)) {
      case SSL_ERROR_WANT_READ:
      case SSL_ERROR_WANT_WRITE:
         return {.error = boost::asio::error::would_block,
                 .need = _unsent.size() > kMostUnsent ? TlsProgress::kRoom : TlsProgress::kInput};
      case SSL_ERROR_ZERO_RETURN:
         _end = boost::asio::error::eof;
         break;
      case SSL_ERROR_SYSCALL:
         _end = _receiveError && _receiveError != boost::asio::error::eof ? _receiveError
                                                                          : GetShortReadError();
         break;
      default:
         // A connection that has failed before has no new reason.
         if (const unsigned long reason = ERR_peek_error()) {
            _end = {static_cast<int>(reason), System::GetTlsCategory()};
         } else if (!_end) {
            _end = GetShortReadError();
         }
         break;
   }
   return {.error = _end};
}

void TlsEngine::Start(bool asServer) {
   if (SSL_get_state(Get()) == TLS_ST_BEFORE) {
      asServer ? SSL_set_accept_state(Get()) : SSL_set_connect_state(Get());
   }
}

TlsProgress TlsEngine::Handshake() {
   const CryptoErrorScope errors;
   // The answer may be there already, but is left to the next step.
   _isGreeting = SSL_get_state(Get()) == TLS_ST_BEFORE && !SSL_is_server(Get());
   const int result = SSL_do_handshake(Get());
   _isGreeting = false;
   return result == 1 ? TlsProgress() : GetStop(result);
}

TlsProgress TlsEngine::RequestHandshake() {
   const CryptoErrorScope errors;
   const int result = SSL_renegotiate(Get()) == 1 ? SSL_do_handshake(Get()) : -1;
   return result == 1 ? TlsProgress() : GetStop(result);
}

bool TlsEngine::IsHandshaking() const {
   return SSL_in_init(Get()) || SSL_renegotiate_pending(Get());
}

bool TlsEngine::IsNextStepCostly() const {
   // A client that has said all it has to only checks the server's last message.
   return IsHandshaking() && SSL_get_state(Get()) != TLS_ST_CW_FINISHED;
}

size_t TlsEngine::TakeEarlyData(mutable_buffer buffer) {
   const size_t taken = boost::asio::buffer_copy(buffer, boost::asio::buffer(_early) + _earlyRead);
   _earlyRead += taken;
   if (!HasEarlyData()) {
      _early = std::string();  // gives the memory back
      _earlyRead = 0;
   }
   _tookInput = true;  // a write may wait for this
   return taken;
}

// The crypto library takes data amid a handshake only from reads: in a write they would end the
// connection.
TlsProgress TlsEngine::CarryHandshake() {
   while (!SSL_is_server(Get()) && IsHandshaking()) {
      if (_early.size() >= kMostEarly) {
         return {.error = boost::asio::error::would_block, .need = TlsProgress::kReader};
      }
      char buffer[kRecordSize];
      const int read = SSL_read(Get(), buffer, sizeof buffer);
      if (read <= 0) {
         const TlsProgress stop = GetStop(read);
         // The read may have ended the handshake, and then waited for data.
         return stop.need == TlsProgress::kInput && !IsHandshaking() ? TlsProgress() : stop;
      }
      _early.append(buffer, static_cast<size_t>(read));
   }
   return {};
}

TlsProgress TlsEngine::Read(mutable_buffer buffer) {
   if (HasEarlyData()) {
      return {.moved = TakeEarlyData(buffer)};
   }
   const CryptoErrorScope errors;
   TlsProgress progress;
   while (progress.moved < buffer.size()) {
      if (_end) {
         return progress.moved > 0 ? progress : TlsProgress{.error = _end};
      }
      const mutable_buffer rest = buffer + progress.moved;
      const int read = SSL_read(Get(), rest.data(), Clamp(rest.size()));
      if (read <= 0) {
         const TlsProgress stop = GetStop(read);
         return progress.moved > 0 ? progress : stop;
      }
      progress.moved += static_cast<size_t>(read);
      // A full record is seldom the last.
      if (static_cast<size_t>(read) < kRecordSize) {
         break;
      }
   }
   return progress;
}

TlsProgress TlsEngine::Peek() {
   const CryptoErrorScope errors;
   if (_end || HasEarlyData()) {
      return {};
   }
   char byte;
   const int result = SSL_peek(Get(), &byte, 1);
   const TlsProgress stop = result > 0 ? TlsProgress() : GetStop(result);
   return stop.need == TlsProgress::kNothing ? TlsProgress() : stop;
}

TlsProgress TlsEngine::Write(const_buffer buffer, bool isMoreComing) {
   const CryptoErrorScope errors;
   const size_t most = std::min(buffer.size(), kWriteAtOnce);
   TlsProgress progress;
   for (;;) {
      const bool isSent = Flush();
      if (_sendError) {
         return {.error = _sendError};
      }
      if (isSent) {
         progress.moved += std::min(std::exchange(_unreported, 0), buffer.size() - progress.moved);
      }
      if (!isSent || progress.moved >= most) {
         break;
      }
      if (SSL_get_shutdown(Get()) & SSL_SENT_SHUTDOWN) {
         // Another thread closes the stream.
         progress.error = System::MakeServiceError(Platform::kErrorOperationAborted);
         return progress;
      }
      if (TlsProgress stop = CarryHandshake(); stop.error) {
         stop.moved = progress.moved;
         return stop;
      }
      const const_buffer rest = buffer + progress.moved;
      _isMoreComing = isMoreComing || progress.moved + kRecordSize < most;
      const int written = SSL_write(Get(), rest.data(), Clamp(std::min(rest.size(), kRecordSize)));
      _isMoreComing = false;
      if (written <= 0) {
         TlsProgress stop = GetStop(written);
         stop.moved = progress.moved;
         return stop;
      }
      _unreported = static_cast<size_t>(written);
   }
   if (progress.moved < buffer.size()) {
      progress.need = TlsProgress::kRoom;
      progress.error = boost::asio::error::would_block;
   }
   return progress;
}

error_code TlsEngine::EndWriting() {
   const CryptoErrorScope errors;
   if (IsHandshaking()) {
      return boost::asio::error::in_progress;
   }
   if (!(SSL_get_shutdown(Get()) & SSL_SENT_SHUTDOWN)) {
      SSL_shutdown(Get());
   }
   return _sendError;
}

}  // namespace Tarvex::Ssl
