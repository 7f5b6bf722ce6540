// Functions that hosts still call under the crypto library's older interface, and that it has now
// as calls with other arguments, or needs no more because it locks and cleans up by itself.

#include "tarvex/ostrel.h"

extern "C" {

// Zero asks for nothing beyond the library's usual start. The result, 1 on success, reaches the
// host, while the loaders below drop theirs.
int ostrel_SSL_library_init() {
   return OPENSSL_init_ssl(0, nullptr);
}
void ostrel_SSL_load_error_strings() {
   OPENSSL_init_ssl(OPENSSL_INIT_LOAD_SSL_STRINGS | OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
}
void ostrel_ERR_load_crypto_strings() {
   OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
}
void ostrel_OPENSSL_add_all_algorithms_noconf() {
   OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS | OPENSSL_INIT_ADD_ALL_DIGESTS, nullptr);
}
void ostrel_OpenSSL_add_all_ciphers() {
   OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS, nullptr);
}
void ostrel_OpenSSL_add_all_digests() {
   OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_DIGESTS, nullptr);
}

// Each class of object counts its own indexes, so SSL, RSA and X509 may hand out the same number
// for different things. The result is -1 on failure.
int ostrel_SSL_get_ex_new_index(long number, void* argument, CRYPTO_EX_new* create,
                                CRYPTO_EX_dup* copy, CRYPTO_EX_free* release) {
   return CRYPTO_get_ex_new_index(CRYPTO_EX_INDEX_SSL, number, argument, create, copy, release);
}
int ostrel_RSA_get_ex_new_index(long number, void* argument, CRYPTO_EX_new* create,
                                CRYPTO_EX_dup* copy, CRYPTO_EX_free* release) {
   return CRYPTO_get_ex_new_index(CRYPTO_EX_INDEX_RSA, number, argument, create, copy, release);
}
int ostrel_X509_get_ex_new_index(long number, void* argument, CRYPTO_EX_new* create,
                                 CRYPTO_EX_dup* copy, CRYPTO_EX_free* release) {
   return CRYPTO_get_ex_new_index(CRYPTO_EX_INDEX_X509, number, argument, create, copy, release);
}
// The null context and property query mean the library's defaults. Without a place for the success
// flag, a failure shows only as the value 0.
unsigned long ostrel_X509_NAME_hash(X509_NAME* name) {
   return X509_NAME_hash_ex(name, nullptr, nullptr, nullptr);
}

// One, so that a host which sizes an array of locks by it does not get an empty one.
int ostrel_CRYPTO_num_locks() {
   return 1;
}
// Null even after a host has set a callback, because the setter below keeps nothing.
void* ostrel_CRYPTO_get_locking_callback() {
   return nullptr;
}
// None of these stores its argument or frees anything, so hosts may call them in any order and
// more than once.
void ostrel_CRYPTO_set_locking_callback(void*) {}
void ostrel_CRYPTO_set_add_lock_callback(void*) {}
void ostrel_CRYPTO_set_id_callback(void*) {}
void ostrel_CRYPTO_cleanup_all_ex_data() {}
void ostrel_SSL_CTX_set_tmp_rsa_callback(SSL_CTX*, void*) {}
void ostrel_ENGINE_cleanup() {}
void ostrel_ERR_free_strings() {}
void ostrel_EVP_cleanup() {}

}  // extern "C"
