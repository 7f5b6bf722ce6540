#pragma once

// The crypto library's functions for host programs: ostrel_NAME does what NAME does there, through
// the copy of the crypto library that this library uses, which the first call loads. Needs that
// library's headers, with their deprecated functions; tarvex.h does not include it.

#include <openssl/aes.h>
#include <openssl/cms.h>
#include <openssl/conf.h>
#include <openssl/des.h>
#include <openssl/engine.h>
#include <openssl/hmac.h>
#include <openssl/md4.h>
#include <openssl/md5.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/ui.h>
#include <openssl/x509v3.h>

#include "tarvex/api.h"

extern "C" {

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
#define FORWARDED(name) TARVEX_API decltype(name) ostrel_##name;
#define OWN(name)
#define RENAMED(name, successor) TARVEX_API decltype(successor) ostrel_##name;
#define GONE(name)
#include "tarvex/lib/ssl/crypto_functions.inc"
#undef FORWARDED
#undef OWN
#undef RENAMED
#undef GONE
#pragma GCC diagnostic pop

// As in the crypto library's older interface.
TARVEX_API int ostrel_SSL_library_init();
TARVEX_API void ostrel_SSL_load_error_strings();
TARVEX_API void ostrel_ERR_load_crypto_strings();
TARVEX_API void ostrel_OPENSSL_add_all_algorithms_noconf();
TARVEX_API void ostrel_OpenSSL_add_all_ciphers();
TARVEX_API void ostrel_OpenSSL_add_all_digests();
TARVEX_API int ostrel_SSL_get_ex_new_index(long number, void* argument, CRYPTO_EX_new* create,
                                           CRYPTO_EX_dup* copy, CRYPTO_EX_free* release);
TARVEX_API int ostrel_RSA_get_ex_new_index(long number, void* argument, CRYPTO_EX_new* create,
                                           CRYPTO_EX_dup* copy, CRYPTO_EX_free* release);
TARVEX_API int ostrel_X509_get_ex_new_index(long number, void* argument, CRYPTO_EX_new* create,
                                            CRYPTO_EX_dup* copy, CRYPTO_EX_free* release);
TARVEX_API unsigned long ostrel_X509_NAME_hash(X509_NAME* name);

// These do nothing: the crypto library locks and cleans up by itself.
TARVEX_API int ostrel_CRYPTO_num_locks();
TARVEX_API void* ostrel_CRYPTO_get_locking_callback();
TARVEX_API void ostrel_CRYPTO_set_locking_callback(void* function);
TARVEX_API void ostrel_CRYPTO_set_add_lock_callback(void* function);
TARVEX_API void ostrel_CRYPTO_set_id_callback(void* function);
TARVEX_API void ostrel_CRYPTO_cleanup_all_ex_data();
TARVEX_API void ostrel_SSL_CTX_set_tmp_rsa_callback(SSL_CTX* context, void* function);
TARVEX_API void ostrel_ENGINE_cleanup();
TARVEX_API void ostrel_ERR_free_strings();
TARVEX_API void ostrel_EVP_cleanup();

// The crypto library has these no longer.
#define GONE [[deprecated("a call ends the process")]] TARVEX_API
GONE void ostrel_CRYPTO_lock(int mode, int type, const char* file, int line);
GONE const EVP_MD* ostrel_EVP_sha();
GONE int ostrel_i2d_ASN1_SET(void* set, unsigned char** out, i2d_of_void* convert, int tag,
                             int tagClass, int isSet);
GONE int ostrel_RAND_egd(const char* path);
GONE int ostrel_SSL_state(const SSL* connection);
GONE const SSL_METHOD* ostrel_SSLv2_client_method();
GONE const SSL_METHOD* ostrel_SSLv2_method();
GONE const SSL_METHOD* ostrel_SSLv2_server_method();
GONE const SSL_METHOD* ostrel_SSLv3_client_method();
GONE const SSL_METHOD* ostrel_SSLv3_method();
GONE const SSL_METHOD* ostrel_SSLv3_server_method();
GONE void ostrel_X509_OBJECT_free_contents(X509_OBJECT* object);
#undef GONE

}  // extern "C"
