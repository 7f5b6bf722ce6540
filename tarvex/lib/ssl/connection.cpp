/*
 * Runs TLS over a socket that belongs to an SSLConnection, which begins as a plain one. A setup
 * call attaches the crypto object, the handshake is driven in steps that may be repeated on a
 * non-blocking socket, and SSL_Read and SSL_Write then choose between the bare socket and the
 * crypto library. Each crypto result passes through SSLClassifyError, which turns it into the
 * thread's last error. SSL_Shutdown ends the connection and frees it.
 */
#include "tarvex/lib/ssl/connection.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstring>
#include <memory>
#include <string>

#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/ssl/dh_parameters.h"
#include "tarvex/lib/ssl/initialisation.h"
#include "tarvex/lib/ssl/server_certificate_internal.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/lib/ssl/verify_internal.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/deadline.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/socket.h"
#include "tarvex/platform/wait.h"

using namespace Tarvex::Platform;

using ConnectionHandle = std::unique_ptr<SSL, CryptoReleaser<SSL_free>>;
using StoreHandle = std::unique_ptr<X509_STORE, CryptoReleaser<X509_STORE_free>>;

// Without `ssl` the connection is plain. With `ssl` but not `encrypted`, a client's handshake is
// under way and data is refused. Once `error` is set, reads and writes fail whatever the other
// fields say.
struct SSLConnection {
   ConnectionHandle ssl;  // null until a handshake is set up
   int32_t fd = -1;
   bool encrypted = false;  // reads and writes may go through `ssl`
   // Otherwise the descriptor stays open after SSL_Shutdown, and the caller has to close it.
   bool closeFdOnShutdown = false;
   bool error = false;  // for good
   int32_t sslError = SSL_ERROR_NONE;
   // For a client that verifies its server: the block, until the handshake has ended, and then whom
   // it let in.
   SSLVerifyParam* param = nullptr;
   X509Handle server;
};

namespace {

// For the whole handshake, not for each step.
constexpr std::chrono::seconds kConnectTimeout{120};

// Where a client's `SSL` keeps its SSLConnection.
int ConnectionIndex() {
   // Taken once for the process, so that setting and looking up use the same slot.
   static const int index = SSL_get_ex_new_index(0, nullptr, nullptr, nullptr, nullptr);
   return index;
}

// The library's own verdict, the first argument, is not used: what is returned here decides. While
// `param` is set the first handshake is running and the helper judges; later the leaf certificate
// must equal the one that was kept.
int SSLFlatVerifyCallback(int, X509_STORE_CTX* context) {
   auto* ssl = static_cast<SSL*>(
         X509_STORE_CTX_get_ex_data(context, SSL_get_ex_data_X509_STORE_CTX_idx()));
   // Never null, since the slot is filled just before this callback is installed.
   const auto* connection = static_cast<SSLConnection*>(SSL_get_ex_data(ssl, ConnectionIndex()));
   if (connection->param) {
      return SSL_VerifyCbHelper(context, connection->param);
   }
   // A renegotiation, in which the server must stay the one that was verified.
   return connection->server &&
          X509_cmp(SSLGetPeerLeafCert(context), connection->server.get()) == 0;
}

// What a crypto call's result means, logged when it is a failure. The error queue must have been
// empty before the call, and is so again.
int32_t SSLClassifyError(const SSL* ssl, int result) {
   // Read before anything else, since the calls below may change errno.
   const int32_t systemError = ErrorFromSocketErrno(Errno::Last());
   int32_t code = SSL_get_error(ssl, result);
   // A peer that went without a word is a protocol error to the crypto library.
   const bool isBareEnd = code == SSL_ERROR_SSL &&
                          ERR_GET_REASON(ERR_peek_error()) == SSL_R_UNEXPECTED_EOF_WHILE_READING;
   // A bare end is handled as a system error with no error number, so callers see
   // SSL_ERROR_SYSCALL together with kErrorNone.
   switch (isBareEnd ? SSL_ERROR_SYSCALL : code) {
      case SSL_ERROR_SSL:
         SetLastError(kErrorSocketAccess);
         Warning("SSL: Unknown SSL Error\n");
         SSLPrintErrors(Log);
         break;
      case SSL_ERROR_WANT_READ:
      case SSL_ERROR_WANT_WRITE:
         SetLastError(kErrorWouldBlock);
         break;
      case SSL_ERROR_SYSCALL:
         code = SSL_ERROR_SYSCALL;
         // Must come before the log line below, which takes its text from the last error.
         SetLastError(isBareEnd ? kErrorNone : systemError);
         SSLPrintErrors(Log);
         if (isBareEnd) {
            Log("SSL: EOF in violation of protocol\n");
         } else {
            Log("SSL: syscall error %d: %s\n", systemError, Err_LastErrorString());
         }
         break;
      case SSL_ERROR_ZERO_RETURN:
         // The peer closed in due form; kErrorNone tells this from a failure.
         SetLastError(kErrorNone);
         break;
      default:
         break;
   }
   // An entry left in the queue would make SSL_get_error take a later, harmless result for a
   // failure.
   ERR_clear_error();
   return code;
}

// One step of a handshake.
int32_t Advance(SSLConnection* connection, int (*step)(SSL*)) {
   // Gives 1 when the handshake is done, 0 when the socket has to become ready and the step must
   // be repeated, and -1 after a failure, which is final for the connection.
   ERR_clear_error();
   connection->sslError = SSLClassifyError(connection->ssl.get(), step(connection->ssl.get()));
   switch (connection->sslError) {
      case SSL_ERROR_NONE:
         return 1;
      case SSL_ERROR_WANT_READ:
      case SSL_ERROR_WANT_WRITE:
         return 0;
      default:
         connection->error = true;
         return -1;
   }
}

bool FailSetup(SSLConnection* connection, const char* message) {
   SSLPrintErrors(Warning);
   // The message is passed as an argument, so that a percent sign in it would not be read as a
   // specifier.
   Warning("%s", message);
   connection->error = true;
   return false;
}

// These certificates, and no others, count for this connection.
void SSLSetTrustedCertStore(SSL* ssl, const char* const* texts, int32_t count) {
   const StoreHandle store(X509_STORE_new());
   for (int32_t i = 0; i < count; ++i) {
      const BioHandle bio = SSLCreateMemBIO(texts[i], strlen(texts[i]) + 1);
      if (!bio) {
         Warning("SSL: Failed to create BIO.\n");
         SSLPrintErrors(Warning);
         // A bad entry is left out and the rest still count.
         continue;
      }
      // Reads one certificate from each text; more behind it are not looked at.
      const X509Handle certificate(PEM_read_bio_X509(bio.get(), nullptr, nullptr, nullptr));
      if (!certificate) {
         Warning("SSL: Invalid certificate in list (%d).\n", i);
         SSLPrintErrors(Warning);
      } else if (X509_STORE_add_cert(store.get(), certificate.get()) != 1) {
         Warning("SSL: Failed to add cert (%d) to store.\n", i);
         SSLPrintErrors(Warning);
      }
   }
   // The connection takes its own reference, so the handle may release the store here. It is set
   // even when no certificate got in: then nothing is trusted, and the context's store does not
   // step in.
   SSL_set1_verify_cert_store(ssl, store.get());
}

bool IsReady(int32_t socket, bool forWriting, std::chrono::microseconds timeout) {
   Watched watched{.descriptor = socket, .forWriting = forWriting, .ready = false};
   // Both a timeout and a failed wait count as not ready.
   return WaitForDescriptors(&watched, 1, timeout) > 0;
}

// What reads and writes have in common: whether the crypto library is to do them, or else their
// result.
enum class Way { kPlain, kEncrypted, kRefused };

Way Choose(SSLConnection* connection) {
   // The order matters: a broken connection must be refused even when `ssl` was never made, or its
   // data would go out in plain text.
   if (connection->error) {
      SetLastError(kErrorSocketAccess);
      return Way::kRefused;
   }
   if (!connection->ssl) {
      return Way::kPlain;
   }
   if (!connection->encrypted) {
      // Amid the client's handshake. Nothing may go around it.
      SetLastError(kErrorWouldBlock);
      return Way::kRefused;
   }
   // Empties the queue for the call that follows, as SSLClassifyError in Finish requires.
   ERR_clear_error();
   return Way::kEncrypted;
}

int64_t Finish(SSLConnection* connection, int result) {
   connection->sslError = SSLClassifyError(connection->ssl.get(), result);
   // A read that finds no data gives -1 with kErrorWouldBlock, and one after the peer's orderly
   // close gives -1 with kErrorNone.
   return connection->sslError == SSL_ERROR_NONE ? result : -1;
}

int Clamp(size_t length) {
   // The crypto library counts in int: a request for 3221225472 bytes becomes one for 2147483647.
   // Callers must go by the returned count, not by what they asked for.
   return static_cast<int>(std::min<size_t>(length, INT_MAX));
}

}  // namespace

// Plain until a setup call follows. The result is freed by SSL_Shutdown.
SSLConnection* SSL_New(int32_t socket, bool closeOnShutdown) {
   auto* connection = new SSLConnection;
   connection->fd = socket;
   connection->closeFdOnShutdown = closeOnShutdown;
   return connection;
}

void SSL_SetCloseOnShutdownFlag(SSLConnection* connection) {
   connection->closeFdOnShutdown = true;
}

int32_t SSL_GetFd(const SSLConnection* connection) {
   return connection->fd;
}

int32_t SSL_Shutdown(SSLConnection* connection) {
   // Takes the connection over: the pointer is invalid once this returns.
   const std::unique_ptr<SSLConnection> owner(connection);
   // A peer that reads nothing must not hold up a blocking socket.
   if (connection->encrypted && !connection->error &&
       IsReady(connection->fd, true, std::chrono::microseconds::zero())) {
      const CryptoErrorScope errors;
      // Called once, so it sends the closing notice but does not wait for the peer's.
      SSL_shutdown(connection->ssl.get());
   }
   // Released while the descriptor is still open. SSL_set_fd leaves the descriptor's ownership
   // outside, so this does not close it.
   connection->ssl.reset();
   return connection->closeFdOnShutdown ? CloseSocket(connection->fd) : 0;
}

bool SSL_Connect(SSLConnection* connection) {
   Warning("SSL_Connect: SECURITY WARNING: Should use SSL_ConnectAndVerify instead\n");
   // Without a param no callback is installed and no server name is sent; the context's own verify
   // mode applies.
   return SSL_ConnectAndVerify(connection, nullptr);
}

bool SSL_ConnectAndVerify(SSLConnection* connection, SSLVerifyParam* param) {
   return SSL_ConnectAndVerifyWithContext(connection, param, SSL_DefaultContext());
}

// Only prepares; nothing is sent before SSL_TryCompleteConnect. The param is borrowed and must
// live until the handshake has ended, because the verify callback reads it and its result is
// looked at afterwards.
bool SSL_SetupConnectAndVerifyWithContext(SSLConnection* connection, SSLVerifyParam* param,
                                          SSL_CTX* context) {
   VERIFY(SSL_IsInitialized());
   const CryptoErrorScope errors;
   connection->ssl.reset(SSL_new(context));
   SSL* ssl = connection->ssl.get();
   if (!ssl) {
      return FailSetup(connection, "Error creating sslCnx from ctx\n");
   }
   SSL_set_connect_state(ssl);
   if (param) {
      // Without a list of its own the connection uses the context's store.
      if (param->trustedCerts) {
         SSLSetTrustedCertStore(ssl, param->trustedCerts, param->numTrustedCerts);
      }
      // The name travels in the client's first message, so it has to be set before the handshake
      // starts.
      SSLSetServerName(ssl, param->hostName);
      connection->param = param;
      SSL_set_ex_data(ssl, ConnectionIndex(), connection);
      SSL_set_verify(ssl, SSL_VERIFY_PEER, SSLFlatVerifyCallback);
   }
   if (SSL_set_fd(ssl, connection->fd) != 1) {
      // The setup has failed, so the caller's block must not be referred to any longer.
      connection->param = nullptr;
      return FailSetup(connection, "Error setting fd for SSL connection\n");
   }
   return true;
}

int32_t SSL_TryCompleteConnect(SSLConnection* connection) {
   const int32_t result = Advance(connection, SSL_connect);
   // A finished handshake alone does not prove who the server is. If the result still says
   // kSSLNotVerified, no verification took place, and `encrypted` stays false.
   if (result == 1 && connection->param && connection->param->result == kSSLNotVerified) {
      Warning("SSL: the server has shown no certificate\n");
      connection->error = true;
      return -1;
   }
   if (result == 1) {
      // From here on Choose lets data through. The caller's param is let go, and the server's
      // certificate is kept instead, for the callback to compare in a renegotiation.
      connection->encrypted = true;
      connection->param = nullptr;
      connection->server.reset(SSL_get1_peer_certificate(connection->ssl.get()));
   }
   return result;
}

bool SSL_ConnectAndVerifyWithContext(SSLConnection* connection, SSLVerifyParam* param,
                                     SSL_CTX* context) {
   if (!SSL_SetupConnectAndVerifyWithContext(connection, param, context)) {
      return false;
   }
   const Deadline deadline(kConnectTimeout);
   const Tarvex::WaitScope wait;
   int32_t result;
   // 0 means that the step waits for the socket, and SSL_WantWrite tells in which direction. The
   // time left shrinks with each round.
   while ((result = SSL_TryCompleteConnect(connection)) == 0) {
      if (deadline.IsOver() ||
          !IsReady(connection->fd, SSL_WantWrite(connection), deadline.GetLeft())) {
         break;
      }
   }
   // Includes running out of time: the result is then 0, for which Advance has not set `error`.
   if (result < 1) {
      Warning("SSL: connect failed (%d)\n", connection->sslError);
      connection->error = true;
   }
   // Also needed after a failure, since the param belongs to the caller.
   connection->param = nullptr;
   return result == 1;
}

bool SSL_SetupAcceptWithContext(SSLConnection* connection, SSL_CTX* context) {
   const CryptoErrorScope errors;
   SSLServerIdentity identity;
   // Only the default context gets its certificate from the default files; another one has to
   // bring its own.
   if (context == SSL_DefaultContext()) {
      identity = SSLLoadCertificates();
      if (!identity.key) {
         connection->error = true;
         return false;
      }
   }
   connection->ssl.reset(SSL_new(context));
   SSL* ssl = connection->ssl.get();
   // The certificate is this connection's alone: others on the context may be amid their handshake.
   if (!ssl || (identity.key && SSL_use_cert_and_key(ssl, identity.certificate.get(),
                                                     identity.key.get(), nullptr, 1) != 1)) {
      return FailSetup(connection, "Error Creating SSL connection structure\n");
   }
   SSLCheckOwnCertificate(ssl);
   SSLUseDHParams(ssl);
   SSL_set_accept_state(ssl);
   if (SSL_set_fd(ssl, connection->fd) != 1) {
      return FailSetup(connection, "Error setting fd for SSL connection\n");
   }
   // Set before the handshake, unlike for a client: SSL_read and SSL_write carry an unfinished
   // accept on by themselves, so reads and writes may start at once.
   connection->encrypted = true;
   return true;
}

int32_t SSL_TryCompleteAccept(SSLConnection* connection) {
   // The same 1, 0 and -1 as for a client's step.
   return Advance(connection, SSL_accept);
}

bool SSL_Accept(SSLConnection* connection) {
   return SSL_AcceptWithContext(connection, SSL_DefaultContext());
}

bool SSL_AcceptWithContext(SSLConnection* connection, SSL_CTX* context) {
   if (!SSL_SetupAcceptWithContext(connection, context)) {
      return false;
   }
   // Takes the first step and does not wait for the rest. True means that the setup worked; if
   // this step fails, `error` is set and the next read or write is refused.
   SSL_TryCompleteAccept(connection);
   return true;
}

int64_t SSL_Read(SSLConnection* connection, void* buffer, size_t length) {
   switch (Choose(connection)) {
      case Way::kPlain:
         return ReceiveFromSocket(connection->fd, buffer, Clamp(length));
      case Way::kEncrypted:
         // While a server's handshake is unfinished, this continues it before any data arrives.
         return Finish(connection, SSL_read(connection->ssl.get(), buffer, Clamp(length)));
      case Way::kRefused:
         break;
   }
   return -1;
}

// May write less than `length`. After kErrorWouldBlock on an encrypted connection the same data
// must be offered again, since the library may have begun a record with it.
int64_t SSL_Write(SSLConnection* connection, const void* data, size_t length) {
   switch (Choose(connection)) {
      case Way::kPlain:
         return SendToSocket(connection->fd, data, Clamp(length));
      case Way::kEncrypted:
         // Nothing written is a failure to the crypto library.
         return length == 0
                      ? 0
                      : Finish(connection, SSL_write(connection->ssl.get(), data, Clamp(length)));
      case Way::kRefused:
         break;
   }
   return -1;
}

int64_t SSL_RecvDataAndFd(SSLConnection* connection, void* buffer, size_t length,
                          int32_t* descriptor) {
   *descriptor = -1;
   // The descriptor is -1 whatever the read gives.
   return SSL_Read(connection, buffer, length);
}

int32_t SSL_Pending(const SSLConnection* connection) {
   // Counts bytes already decrypted and held by the library. Waiting on the socket does not show
   // them, so ask here before waiting.
   return connection->encrypted ? SSL_pending(connection->ssl.get()) : 0;
}

bool SSL_WantRead(const SSLConnection* connection) {
   return connection->ssl && SSL_want_read(connection->ssl.get());
}

bool SSL_WantWrite(const SSLConnection* connection) {
   return connection->ssl && SSL_want_write(connection->ssl.get());
}

void SSL_GetCerts(char** certificateFile, char** keyFile) {
   const SSLDefaultFiles files = SSLGetDefaultFiles();
   const auto give = [](char** out, const std::string& path) {
      // Either output may be null, and a path that is not set gives null.
      if (out) {
         *out = path.empty() ? nullptr : NewText(path);
      }
   };
   give(certificateFile, files.certificate);
   give(keyFile, files.key);
}

int32_t SSL_SetVerifyLocations(SSL_CTX* context, const char* file, const char* directory) {
   const CryptoErrorScope errors;
   // A null context stands for the default one. The result is the library's: 1 on success.
   return SSL_CTX_load_verify_locations(context ? context : SSL_DefaultContext(), file, directory);
}

// Checks the chain's result first, then that there is a certificate, then the host name. The
// connection must have its `ssl`.
bool SSL_CheckCert(const SSLConnection* connection, const char* hostName, bool allowSelfSigned) {
   const CryptoErrorScope errors;
   const long result = SSL_get_verify_result(connection->ssl.get());
   // Forgives only the self-signed chain; the host name must still match below.
   if (allowSelfSigned && (result == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT ||
                           result == X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN)) {
      Warning("SSL: Self signed certificate in chain\n");
   } else if (result != X509_V_OK) {
      Warning("SSL: Peer certificate does not verify (%d)\n", static_cast<int>(result));
      return false;
   }
   const X509Handle certificate(SSL_get1_peer_certificate(connection->ssl.get()));
   // Needed although the result was good: the library also reports X509_V_OK when the peer sent no
   // certificate.
   if (!certificate) {
      Warning("SSL: Could not get the peer certificate\n");
      return false;
   }
   // A null host name matches nothing, so the answer is then false.
   if (hostName && SSLMatchCertificateHost(certificate.get(), hostName)) {
      return true;
   }
   char name[256] = "";
   // The common name is fetched only for the warning; the match above may have gone by the
   // alternative names.
   if (X509_NAME_get_text_by_NID(X509_get_subject_name(certificate.get()), NID_commonName, name,
                                 sizeof name) < 0) {
      Warning("SSL: common name not found in peer certificate\n");
   } else {
      Warning("SSL: Peer common name does not match host (%s != %s)!\n", name,
              hostName ? hostName : "<NULL>");
   }
   return false;
}
