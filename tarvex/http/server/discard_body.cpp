/*
 * Reads a body in a chain of asynchronous reads, each started by the callback of the one before,
 * until a read fails or delivers nothing.
 */
#include "tarvex/http/server/discard_body.h"

#include <array>
#include <memory>

namespace Tarvex::Http {

namespace {

// Each request has its own, which lives as long as the read.
using Buffer = std::shared_ptr<std::array<char, 1024>>;

void Continue(Request* request, const Buffer& buffer,
              const std::function<void(Request*, Exception*)>& done) {
   // The lambda's copy of the pointer keeps the memory alive after this function has returned,
   // while the read still writes to it.
   request->AsyncRead(buffer->data(), buffer->size(),
                      [buffer, done](Request* source, Exception* exception, uint64_t count) {
                         if (exception || count == 0) {
                            done(source, exception);
                         } else {
                            Continue(source, buffer, done);
                         }
                      });
}

}  // namespace

void DiscardBody(Request* request, const std::function<void(Request*, Exception*)>& done) {
   Continue(request, std::make_shared<Buffer::element_type>(), done);
}

}  // namespace Tarvex::Http
