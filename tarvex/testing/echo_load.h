/*
 * Drives echo round trips over many connections and reports them as benchmark items. Each
 * iteration makes a Finish, starts all clients with it and blocks until each has arrived there. A
 * client sends a message, takes back as many bytes and repeats, while an echo object at the other
 * end returns what it reads. One pair of classes works on Stream, the other directly on
 * Boost.Asio; in both, the pending callback owns its object, so a chain of operations keeps itself
 * alive.
 */
#pragma once

#include <benchmark/benchmark.h>

#include <atomic>
#include <boost/asio.hpp>
#include <memory>
#include <vector>

#include "tarvex/core/stream.h"

// Both ends of echo connections, for measures of streams: ours, and those of the I/O service alone.
namespace Tarvex::System {

// Ends an iteration when all connections have done their rounds.
class Finish {
public:
   explicit Finish(int count) : _left(count) {}
   void Arrive() {
      // Only the arrival that brings the count to zero wakes the waiter; with 3 connections, the
      // first two just count down.
      if (--_left == 0) {
         _left.notify_all();
      }
   }
   void Wait() {
      // The wait blocks only while the count still equals the value just read, so an arrival
      // between the load and the wait isn't missed. The loop looks again after a wake, since only
      // zero ends it.
      for (int left = _left; left != 0; left = _left) {
         _left.wait(left);
      }
   }

private:
   std::atomic<int> _left;
};

struct EchoLoad {
   int connections;
   int messageSize;
   int rounds;  // of each connection, in one iteration
};

// Lets all clients do their rounds in each iteration.
template <typename Clients>
void RunEchoLoad(benchmark::State& state, const Clients& clients, const EchoLoad& load) {
   for (auto _ : state) {
      // The count must match the number of clients: with fewer clients than load.connections, Wait
      // would not return.
      Finish finish(load.connections);
      for (const auto& client : clients) {
         client->Run(load.rounds, finish);
      }
      finish.Wait();
   }
   // One item is one message there and back: 10 connections with 100 rounds make 1000 items an
   // iteration.
   state.SetItemsProcessed(state.iterations() * load.connections * load.rounds);
}

// Reading and writing take turns, so one buffer serves both and a message isn't overwritten before
// it has been sent.
class OurEcho : public ObjectImpl {
public:
   OurEcho(Stream* stream, int size) : _stream(stream), _buffer(size) {}
   void Read() {
      _stream->AsyncRead(_buffer.data(), static_cast<int32_t>(_buffer.size()),
                         [self = Ref<OurEcho>(this)](Stream*, Exception* error, int32_t length) {
                            // A length of zero is the end of the stream. No new operation follows
                            // the close, so the last callback lets go of the object.
                            if (error || length == 0) {
                               self->_stream->Close();
                            } else {
                               // Sends only the bytes that came, which may be fewer than the
                               // buffer holds.
                               self->_stream->AsyncWrite(self->_buffer.data(), length,
                                                         [self](Stream*, Exception* failure) {
                                                            failure ? self->_stream->Close()
                                                                    : self->Read();
                                                         });
                            }
                         });
   }

private:
   const Ref<Stream> _stream;
   std::vector<char> _buffer;
};

class OurClient : public ObjectImpl {
public:
   OurClient(Stream* stream, int size) : _stream(stream), _buffer(size) {}
   // Call it again only after the client has arrived at the earlier Finish, since the rounds and
   // the pointer are overwritten. The Finish must outlive the rounds.
   void Run(int rounds, Finish& finish) {
      _rounds = rounds;
      _finish = &finish;
      Send();
   }

private:
   void Send() {
      _received = 0;
      _stream->AsyncWrite(_buffer.data(), static_cast<int32_t>(_buffer.size()),
                          [self = Ref<OurClient>(this)](Stream*, Exception*) { self->Receive(); });
   }
   void Receive() {
      // A stream may deliver a message in pieces, so this asks for no more than is missing: of
      // 1000 bytes, after 600 the next read takes at most 400. Each piece lands at the start of
      // the buffer, as only the length matters here.
      _stream->AsyncRead(_buffer.data(), static_cast<int32_t>(_buffer.size() - _received),
                         [self = Ref<OurClient>(this)](Stream*, Exception*, int32_t length) {
                            self->_received += length;
                            if (self->_received < self->_buffer.size()) {
                               // Counted down after the exchange, so a client told to do 0 rounds
                               // still does one.
                               self->Receive();
                            } else if (--self->_rounds > 0) {
                               self->Send();
                            } else {
                               self->_finish->Arrive();
                            }
                         });
   }

   const Ref<Stream> _stream;
   std::vector<char> _buffer;
   Finish* _finish = nullptr;
   size_t _received = 0;
   int _rounds = 0;
};

// Over a socket, or TLS over one.
template <typename Socket>
class PlainEcho : public std::enable_shared_from_this<PlainEcho<Socket>> {
public:
   PlainEcho(Socket socket, int size) : _socket(std::move(socket)), _buffer(size) {}
   Socket& GetSocket() { return _socket; }
   void Read() {
      // The object must already belong to a shared_ptr, or shared_from_this throws. The end of the
      // stream arrives as an error here, so there is no test for a length of zero. On an error no
      // callback is left to hold the object.
      _socket.async_read_some(boost::asio::buffer(_buffer),
                              [self = this->shared_from_this()](
                                    const boost::system::error_code& error, size_t length) {
                                 if (!error) {
                                    // async_write completes once the whole piece is sent or an
                                    // error occurs, unlike a single async_write_some.
                                    boost::asio::async_write(
                                          self->_socket,
                                          boost::asio::buffer(self->_buffer.data(), length),
                                          [self](const boost::system::error_code& failure, size_t) {
                                             if (!failure) {
                                                self->Read();
                                             }
                                          });
                                 }
                              });
   }

private:
   Socket _socket;
   std::vector<char> _buffer;
};

template <typename Socket>
class PlainClient : public std::enable_shared_from_this<PlainClient<Socket>> {
public:
   PlainClient(Socket socket, int size) : _socket(std::move(socket)), _buffer(size) {}
   Socket& GetSocket() { return _socket; }
   void Run(int rounds, Finish& finish) {
      _rounds = rounds;
      _finish = &finish;
      Send();
   }

private:
   void Send() {
      boost::asio::async_write(
            _socket, boost::asio::buffer(_buffer),
            [self = this->shared_from_this()](const boost::system::error_code&, size_t) {
               // async_read collects the full buffer before it succeeds, so this client needs no
               // count of received bytes.
               boost::asio::async_read(self->_socket, boost::asio::buffer(self->_buffer),
                                       [self](const boost::system::error_code&, size_t) {
                                          if (--self->_rounds > 0) {
                                             self->Send();
                                          } else {
                                             self->_finish->Arrive();
                                          }
                                       });
            });
   }

   Socket _socket;
   std::vector<char> _buffer;
   Finish* _finish = nullptr;
   int _rounds = 0;
};

}  // namespace Tarvex::System
