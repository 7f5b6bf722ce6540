/*
 * Turns the callbacks of a stream's asynchronous calls into futures that a test can wait for. The
 * caller keeps the stream and the buffer alive until the future is ready.
 */
#pragma once

#include <future>
#include <memory>
#include <string>

#include "tarvex/core/stream.h"

// How an asynchronous operation ended: its error's text, and what it moved.
struct Outcome {
   std::string error;
   int32_t bytes = 0;
};

inline std::string What(const Tarvex::Exception* error) {
   return error ? error->what() : "";
}

inline std::future<Outcome> Read(Tarvex::System::Stream* stream, char* buffer, int32_t length) {
   // Shared with the callback, which may run after this function has returned. It may run only
   // once, as a promise takes a single value.
   const auto ended = std::make_shared<std::promise<Outcome>>();
   stream->AsyncRead(buffer, length,
                     [ended](Tarvex::System::Stream*, Tarvex::Exception* error, int32_t bytes) {
                        ended->set_value({What(error), bytes});
                     });
   return ended->get_future();
}

inline std::future<Outcome> Write(Tarvex::System::Stream* stream, const char* data,
                                  int32_t length) {
   const auto ended = std::make_shared<std::promise<Outcome>>();
   // No byte count comes with a write, so `bytes` stays 0.
   stream->AsyncWrite(data, length, [ended](Tarvex::System::Stream*, Tarvex::Exception* error) {
      ended->set_value({What(error), 0});
   });
   return ended->get_future();
}
