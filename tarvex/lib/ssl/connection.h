#pragma once

#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"
#include "tarvex/lib/ssl/verify.h"

struct ssl_ctx_st;
struct SSLConnection;

// TLS over a connected socket of the host's. A connection reads and writes plainly until a
// handshake is set up. One thread uses it at a time.
//
// Functions that move data return the bytes moved, or -1 with the reason as the last error:
// kErrorWouldBlock asks to come again when the socket is ready, kErrorSocketAccess says that the
// connection has failed for good, and kErrorNone that the peer has ended it. A write that is tried
// again has to offer at least the same bytes.

// SSL_Shutdown closes the socket too, when told so.
TARVEX_API SSLConnection* SSL_New(int32_t socket, bool closeOnShutdown);
TARVEX_API void SSL_SetCloseOnShutdownFlag(SSLConnection* connection);
TARVEX_API int32_t SSL_GetFd(const SSLConnection* connection);

// Tells the peer, without waiting for it, and frees the connection. Returns what closing the socket
// did: 0, or -1.
TARVEX_API int32_t SSL_Shutdown(SSLConnection* connection);

// --- As the client ---
// The block says whom to expect, and then what was found; without it any server will do. A socket
// that doesn't block is waited for, for at most two minutes.
TARVEX_API bool SSL_Connect(SSLConnection* connection);
TARVEX_API bool SSL_ConnectAndVerify(SSLConnection* connection, SSLVerifyParam* param);
TARVEX_API bool SSL_ConnectAndVerifyWithContext(SSLConnection* connection, SSLVerifyParam* param,
                                                ssl_ctx_st* context);

// The same in steps that never wait, if the socket doesn't block: 1 done, 0 not yet, -1 failed.
TARVEX_API bool SSL_SetupConnectAndVerifyWithContext(SSLConnection* connection,
                                                     SSLVerifyParam* param, ssl_ctx_st* context);
TARVEX_API int32_t SSL_TryCompleteConnect(SSLConnection* connection);

// --- As the server ---
// With the default context it shows the certificate that the process has now
// (server_certificate.h). These return when the handshake has begun; reads and writes complete it,
// and report its failure.
TARVEX_API bool SSL_Accept(SSLConnection* connection);
TARVEX_API bool SSL_AcceptWithContext(SSLConnection* connection, ssl_ctx_st* context);

TARVEX_API bool SSL_SetupAcceptWithContext(SSLConnection* connection, ssl_ctx_st* context);
TARVEX_API int32_t SSL_TryCompleteAccept(SSLConnection* connection);

// --- Data ---
TARVEX_API int64_t SSL_Read(SSLConnection* connection, void* buffer, size_t length);
TARVEX_API int64_t SSL_Write(SSLConnection* connection, const void* data, size_t length);
// No descriptor can come this way: it is always -1.
TARVEX_API int64_t SSL_RecvDataAndFd(SSLConnection* connection, void* buffer, size_t length,
                                     int32_t* descriptor);
// The bytes that a read returns without looking at the socket.
TARVEX_API int32_t SSL_Pending(const SSLConnection* connection);
// What the last call that would have blocked waits for.
TARVEX_API bool SSL_WantRead(const SSLConnection* connection);
TARVEX_API bool SSL_WantWrite(const SSLConnection* connection);

// --- Certificates ---
// The paths of the process's own certificate and key, as new texts; either may be null.
TARVEX_API void SSL_GetCerts(char** certificateFile, char** keyFile);

// Trusts the authorities of a PEM file and of a folder with hashed names; either may be null. A
// null context is the default one. 1 on success.
TARVEX_API int32_t SSL_SetVerifyLocations(ssl_ctx_st* context, const char* file,
                                          const char* directory);

// A look at the server's certificate after a handshake without a block: whether its chain is
// trusted and it is for this host. A self-signed one may be let through.
TARVEX_API bool SSL_CheckCert(const SSLConnection* connection, const char* hostName,
                              bool allowSelfSigned);
