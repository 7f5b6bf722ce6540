/*
 * SSLContextImpl's methods for putting TLS over a stream or a server socket just throw here, and
 * leave the references passed to them untouched.
 */
#include "tarvex/core/exception.h"
#include "tarvex/ssl/ssl_context_impl.h"

// Until there are TLS streams.
namespace Tarvex::Ssl {

void SSLContextImpl::CreateSSLStream(System::Stream*, Ref<SSLStream>&) {
   throw NotSupportedException();
}

void SSLContextImpl::CreateSSLServerSocket(System::ServerSocket*, Ref<System::ServerSocket>&) {
   throw NotSupportedException();
}

void SSLContextImpl::RebindServerSocket(System::ServerSocket*) {
   throw NotSupportedException();
}

}  // namespace Tarvex::Ssl
