/*
 * Loads the server's own certificate and private key from PEM files, puts them into a context,
 * warns when the certificate shown is outside its dates, and turns DER into PEM. A load opens both
 * files before it parses either, copies each through a wiped string into a memory BIO, and hands
 * on the pair only if the key fits the certificate. Nothing is cached here, so each load reads the
 * files again.
 */
#include "tarvex/lib/ssl/server_certificate.h"

#include <climits>
#include <string>

#include "tarvex/lib/memory/secret.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/server_certificate_internal.h"
#include "tarvex/lib/ssl/settings.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/lib/user/authorization_service.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"

using namespace Tarvex::Platform;

namespace {

// 10 * 1024 * 1024 bytes. A file of exactly this size is still read, and the number fits the %d of
// the warning.
constexpr uint64_t kMostFileBytes = 10485760;

// With one's own rights, or else through the authorization service.
FileDescriptor Open(const std::string& path) {
   FileDescriptor file = OpenFile(path, kOpenRead, OpenAction::kOpen);
   // Only a lack of rights leads to the service. A missing file comes back as an invalid
   // descriptor at once.
   if (!file && GetLastError() == kErrorAccessDenied) {
      constexpr int32_t kFile = 2156;
      constexpr uint32_t kGenericRead = 0x80000000;
      constexpr uint32_t kShareReadWrite = 3;
      constexpr uint32_t kOpenExisting = 3;
      file = FileDescriptor(static_cast<int>(W32Auth_OpenSecurable(
            kFile, path.c_str(), kGenericRead, kShareReadWrite, kOpenExisting, 1)));
   }
   return file;
}

// An encrypted key would otherwise have the server ask for its pass phrase at the terminal.
int HasNoPassPhrase(char*, int, int, void*) {
   // A negative result is an error to the PEM reader, whereas 0 could pass for an empty pass
   // phrase. So an encrypted key simply fails to parse.
   return -1;
}

// Returns false so that callers can print the recorded library errors, add their own line and fail
// in one expression.
bool Report(const char* message) {
   SSLPrintErrors(Warning);
   Warning("%s", message);
   return false;
}

// Fills the identity step by step, so after a failure it may hold a certificate without a key.
// SSLLoadCertificates then discards it and returns an empty one.
bool Read(SSLServerIdentity& identity) {
   const SSLDefaultFiles files = SSLGetDefaultFiles();
   const FileDescriptor certificate = Open(files.certificate);
   if (!certificate) {
      Warning("Error opening server certificate %s\n", files.certificate.c_str());
      return false;
   }
   const FileDescriptor key = Open(files.key);
   if (!key) {
      Warning("Error opening server private key %s\n", files.key.c_str());
      return false;
   }
   BioHandle bio = SSLCreateMemBIOFromFile(certificate.Get());
   if (!bio) {
      return Report("Error reading server certificate data\n");
   }
   identity.certificate.reset(PEM_read_bio_X509(bio.get(), nullptr, HasNoPassPhrase, nullptr));
   if (!identity.certificate) {
      return Report("Error reading server certificate from BIO\n");
   }
   bio = SSLCreateMemBIOFromFile(key.Get());
   if (!bio) {
      return Report("Error reading server private key data\n");
   }
   identity.key.reset(PEM_read_bio_PrivateKey(bio.get(), nullptr, HasNoPassPhrase, nullptr));
   if (!identity.key) {
      return Report("Error reading server private key from BIO\n");
   }
   return X509_check_private_key(identity.certificate.get(), identity.key.get()) == 1 ||
          Report("Error verifying server certificate\n");
}

bool ReadWholeFile(int file, std::string& text) {
   FileStatus status;
   if (!GetFileStatus(file, status)) {
      return false;
   }
   if (status.size > kMostFileBytes) {
      Warning("Size of SSL certs file is larger than %d bytes.\n",
              static_cast<int>(kMostFileBytes));
      return false;
   }
   // Sized once, before any bytes arrive: growing the string during the read could leave a copy of
   // a key in released memory. Afterwards it shrinks to what was read, in case the file became
   // shorter.
   text.resize(status.size);
   size_t done = 0;
   const bool isRead = ReadFile(file, text.data(), text.size(), done);
   text.resize(done);
   return isRead;
}

}  // namespace

SSLServerIdentity SSLLoadCertificates() {
   const CryptoErrorScope errors;
   SSLServerIdentity identity;
   return Read(identity) ? std::move(identity) : SSLServerIdentity();
}

bool SSL_LoadCertificatesWithContext(SSL_CTX* context) {
   const SSLServerIdentity identity = SSLLoadCertificates();
   // Testing the key is enough, as both handles are set or neither is.
   if (!identity.key) {
      return false;
   }
   const CryptoErrorScope errors;
   // The last argument lets the pair replace one that the context already has; with 0 the call
   // would fail then. The context takes its own references, so the identity may be released on
   // return.
   return SSL_CTX_use_cert_and_key(context, identity.certificate.get(), identity.key.get(), nullptr,
                                   1) == 1 ||
          Report("Error loading server certificate\n");
}

void SSLCheckOwnCertificate(const SSL* connection) {
   const X509* const certificate = SSL_get_certificate(connection);
   // The comparison gives 0 for a date that it cannot read, which passes neither test and so leads
   // to the warning.
   if (!certificate || (X509_cmp_current_time(X509_get0_notBefore(certificate)) < 0 &&
                        X509_cmp_current_time(X509_get0_notAfter(certificate)) > 0)) {
      return;
   }
   const CryptoErrorScope errors;
   const BioHandle text(BIO_new(BIO_s_mem()));
   BIO_puts(text.get(), "lib/ssl: The server's own certificate is not valid now: ");
   X509_NAME_print_ex(text.get(), X509_get_subject_name(certificate), 0, XN_FLAG_RFC2253);
   BIO_puts(text.get(), ", from ");
   ASN1_TIME_print(text.get(), X509_get0_notBefore(certificate));
   BIO_puts(text.get(), " to ");
   ASN1_TIME_print(text.get(), X509_get0_notAfter(certificate));
   char* line = nullptr;
   const long length = BIO_get_mem_data(text.get(), &line);
   // The BIO's text has no terminating null and belongs to the BIO, hence the copy by length.
   // Subject and dates make the line differ between certificates, which the once-only rule of
   // SSLWarnOfSetting relies on.
   SSLWarnOfSetting(std::string(line, static_cast<size_t>(length)));
}

BioHandle SSLCreateMemBIO(const void* bytes, size_t length) {
   BioHandle bio(BIO_new(BIO_s_mem()));
   if (!bio) {
      Warning("Create BIO failed.\n");
      return nullptr;
   }
   // Null bytes give an empty BIO. An empty file fails here instead, because its data pointer is
   // not null and a write of 0 bytes returns no positive count. BIO_write takes an int, hence the
   // upper limit.
   if (bytes && (length > INT_MAX || BIO_write(bio.get(), bytes, static_cast<int>(length)) <= 0)) {
      Warning("Unable to write to BIO.\n");
      return nullptr;
   }
   return bio;
}

BioHandle SSLCreateMemBIOFromFile(int file) {
   std::string text;
   // Declared after the string and so destroyed before it, on every return.
   const SecretWiper wiper(text);
   if (!ReadWholeFile(file, text)) {
      Warning("Unable to read file.\n");
      return nullptr;
   }
   BioHandle bio = SSLCreateMemBIO(text.data(), text.size());
   if (bio) {
      Warning("Create Memory BIO succeeded.\n");
   }
   return bio;
}

bool SSL_DER2PEM(const uint8_t* der, uint32_t length, DynBuf* pem) {
   const CryptoErrorScope errors;
   // The decoder moves only the local pointer, and ignores bytes that follow the certificate.
   const X509Handle certificate(d2i_X509(nullptr, &der, length));
   if (!certificate) {
      Log("SSL Error: %lu. Unable to decode DER Cert to PEM Cert.\n", ERR_get_error());
      return false;
   }
   const BioHandle bio(BIO_new(BIO_s_mem()));
   if (!bio) {
      Log("SSL Error: Unable to create memory BIO\n");
      return false;
   }
   if (PEM_write_bio_X509(bio.get(), certificate.get()) != 1) {
      Log("SSL Error: Unable to write certificate\n");
      return false;
   }
   char* text = nullptr;
   const long size = BIO_get_mem_data(bio.get(), &text);
   if (!DynBuf_Append(pem, text, size)) {
      Log("DynBuf Error: Unable to append to the buffer\n");
      return false;
   }
   return true;
}
