#pragma once

#include "tarvex/lib/ssl/crypto_library.h"

// Two ends of a TLS connection in memory, driven by the test's thread.
struct TlsPair {
   TlsPair(SSL_CTX* clientContext, SSL_CTX* serverContext)
         : client(SSL_new(clientContext)), server(SSL_new(serverContext)) {
      BIO *clientEnd, *serverEnd;
      BIO_new_bio_pair(&clientEnd, 0, &serverEnd, 0);
      SSL_set_bio(client, clientEnd, clientEnd);
      SSL_set_bio(server, serverEnd, serverEnd);
      SSL_set_connect_state(client);
      SSL_set_accept_state(server);
   }
   TlsPair(const TlsPair&) = delete;
   TlsPair& operator=(const TlsPair&) = delete;
   ~TlsPair() {
      SSL_free(client);
      SSL_free(server);
      ERR_clear_error();
   }

   // Whether both ends came through; the first call shakes hands, others after SSL_renegotiate do
   // so again.
   bool Handshake() {
      for (int step = 0; step < 20; ++step) {
         if (!Advance(client) || !Advance(server)) {
            return false;
         }
      }
      return SSL_is_init_finished(client) && SSL_is_init_finished(server) &&
             !SSL_renegotiate_pending(client) && !SSL_renegotiate_pending(server);
   }

   SSL* const client;
   SSL* const server;

private:
   static bool Advance(SSL* end) {
      int result = SSL_do_handshake(end);
      if (result == 1) {
         char byte;  // a running connection meets a new handshake when it reads
         result = SSL_peek(end, &byte, 1);
      }
      return result > 0 || SSL_get_error(end, result) == SSL_ERROR_WANT_READ;
   }
};
