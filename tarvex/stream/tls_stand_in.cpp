#include "tarvex/stream/io_object.h"

// Until there is TLS.
namespace Tarvex::System {

void WrapInSsl(StreamIoObject*, ssl_ctx_st*, Ref<SslStreamObject>&) {
   throw NotSupportedException();
}

Exception* MakeSslException(int32_t) {
   throw NotSupportedException();
}

}  // namespace Tarvex::System
