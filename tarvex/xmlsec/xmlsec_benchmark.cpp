/*
 * Measures canonicalization and signature verification, each next to a baseline that calls libxml2
 * or OpenSSL directly. Documents, keys and certificates are prepared before the timed loops, so
 * their cost does not count. Signed builds the message for both verification benchmarks; the
 * baseline takes only the certificates from it.
 */
#include <benchmark/benchmark.h>
#include <libxml/c14n.h>
#include <libxml/parser.h>

#include <filesystem>
#include <memory>

#include "tarvex/core/string_util.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/parse_document.h"
#include "tarvex/xmlsec/canonicalizer.h"
#include "tarvex/xmlsec/identifiers.h"
#include "tarvex/xmlsec/signature.h"

using namespace Tarvex;
using namespace Tarvex::Xml;
using namespace Tarvex::Xml::Security;

namespace {

// Throws the output away and adds up its length, so that no storage is measured. Close does
// nothing, and one object serves all iterations while count keeps growing.
class CountingOutput : public ObjectImpl, public virtual Writer {
public:
   void Write(const char* data, int32_t length) override {
      benchmark::DoNotOptimize(data);
      count += length;
   }
   void Close() override {}
   int64_t count = 0;
};

// A document of 1 MB, as services exchange them.
std::string LargeDocument() {
   std::string text =
         "<s:Envelope xmlns:s=\"http://schemas.xmlsoap.org/soap/envelope/\" "
         "xmlns:v=\"urn:values\"><s:Body>";
   // Each entry gives the canonicalizer work: an entity to write again, attributes to sort and the
   // prefix v, which the root declares but does not use itself. The text passes the limit by less
   // than one entry, plus the closing tags.
   while (text.size() < 1'000'000) {
      text +=
            "<v:Value v:type=\"measure\" unit=\"ms\"><v:Name>request &amp; answer</v:Name>"
            "<v:Number>12.5</v:Number></v:Value>\n";
   }
   return text + "</s:Body></s:Envelope>";
}

void CanonicalizeOurs(benchmark::State& state) {
   const Ref<Document> document = ParseDocument(LargeDocument());
   Ref<Canonicalizer> canonicalizer;
   CreateCanonicalizer(kExclusiveCanonicalization, canonicalizer);
   const auto output = MakeRef<CountingOutput>();
   for (auto _ : state) {
      canonicalizer->Canonicalize(document->GetRootElement(), output.Get());
   }
   state.SetItemsProcessed(state.iterations());
   // The benchmark library expects the total over all iterations, which is what count holds. It
   // counts bytes written, not bytes read.
   state.SetBytesProcessed(output->count);
}

void CanonicalizeBaseline(benchmark::State& state) {
   const std::string text = LargeDocument();
   const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
         xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr, 0),
         &xmlFreeDoc);
   int64_t count = 0;
   for (auto _ : state) {
      // Made anew in each iteration because closing it also frees it. The callback has no
      // captures, as a C function pointer requires, so the sum reaches it through the context
      // argument.
      xmlOutputBuffer* const output = xmlOutputBufferCreateIO(
            [](void* sum, const char* data, int length) {
               benchmark::DoNotOptimize(data);
               *static_cast<int64_t*>(sum) += length;
               // Tells libxml2 that everything was taken.
               return length;
            },
            nullptr, &count, nullptr);
      xmlC14NExecute(document.get(), nullptr, nullptr, XML_C14N_EXCLUSIVE_1_0, nullptr, 0, output);
      // Closing flushes what is still buffered; without it the count would fall short.
      xmlOutputBufferClose(output);
   }
   state.SetItemsProcessed(state.iterations());
   state.SetBytesProcessed(count);
}

// A signed message of 4.5 KB with the signer's certificate and the one that issued it.
struct Signed {
   Signed() {
      std::string folder = std::filesystem::temp_directory_path() / "xmlsec.XXXXXX";
      // mkdtemp replaces the six X in place, which is why it gets the string's own buffer.
      folder = mkdtemp(folder.data());
      MakeCertificate(folder, "root",
                      {.subject = "/CN=root", .key = "rsa:2048", .authority = true});
      MakeCertificate(
            folder, "middle",
            {.subject = "/CN=middle", .issuer = "root", .key = "rsa:2048", .authority = true});
      MakeCertificate(folder, "signer",
                      {.subject = "/CN=signer", .issuer = "middle", .key = "rsa:2048"});
      Crypto::CreateCertificate(folder + "/root.crt", "", root);
      Crypto::CreateCertificate(folder + "/middle.crt", "", middle);
      Crypto::CreateCertificate(folder + "/signer.crt", "", signer);
      Ref<Crypto::PrivateKey> key;
      Crypto::CreatePrivateKey(folder + "/signer.key", "", key);
      // The files must have been loaded by now; from here on the certificates and the key live in
      // memory.
      std::filesystem::remove_all(folder);

      document = ParseDocument("<a>" + std::string(800, 'x') + "</a>");
      ElementNode* const element = document->GetRootElement();
      CreateBlankSignature(element, kExclusiveCanonicalization, kRsaSha256, "ds", signature);
      Ref<SignatureReference> reference;
      signature->AddReference("", kSha256, reference);
      // The reference covers the element that the signature itself is put into, so the signature
      // has to be left out of the digest.
      reference->AddEnvelopedSignatureTransform();
      reference->SetCanonicalizationMethod(kExclusiveCanonicalization);
      // The signer has to come first, because the resolver takes the first certificate as the
      // signer's. The root is not sent; only the resolver has it.
      signature->SetX509KeyInfo({signer, middle});
      element->AppendChild(signature->GetElement());
      // Signing comes after the reference, the key information and the place in the document are
      // settled.
      signature->Sign(key.Get());
      CreateTrustChainKeyResolver({root}, resolver);
   }

   Ref<Crypto::Certificate> root, middle, signer;
   Ref<Document> document;
   Ref<Signature> signature;
   Ref<KeyInfoResolver> resolver;
};

void VerifyOurs(benchmark::State& state) {
   const Signed message;
   ElementNode* const root = message.document->GetRootElement();
   for (auto _ : state) {
      Ref<Signature> signature;
      // Read from the document again in each iteration, so that parsing the key information is
      // part of the measured time.
      CreateSignatureFromDom(root, root->FindChildElement("Signature"), signature);
      if (!signature->Verify(message.resolver.Get(), {""})) {
         state.SkipWithError("not valid");
         break;
      }
   }
   state.SetItemsProcessed(state.iterations());
}

// What it takes at the least: both certificates, the chain, two digests and one check.
void VerifyBaseline(benchmark::State& state) {
   const Signed message;
   const auto parse = [](const Ref<Crypto::Certificate>& certificate) {
      // d2i_X509 moves the pointer it is given, so it gets a local one.
      const unsigned char* data = certificate->GetBlob()->GetData();
      return X509Handle(d2i_X509(nullptr, &data, certificate->GetBlob()->GetSize()));
   };
   // Parsed once outside the loop, just as the resolver parses its trusted certificates once. The
   // other two are parsed in each iteration, as they arrive with the message.
   const X509Handle root = parse(message.root);
   X509_STORE* const store = X509_STORE_new();
   X509_STORE_add_cert(store, root.get());
   const std::string text(900, 'x');
   // 256 bytes are the length of a signature by a key of 2048 bits. The leading 1 keeps the number
   // below the modulus, whose top bit is set, so that the RSA operation is carried out.
   const std::string signature(256, '\1');
   for (auto _ : state) {
      const X509Handle signer = parse(message.signer), middle = parse(message.middle);
      STACK_OF(X509)* const chain = sk_X509_new_null();
      sk_X509_push(chain, middle.get());
      X509_STORE_CTX* const context = X509_STORE_CTX_new();
      X509_STORE_CTX_init(context, store, signer.get(), chain);
      if (X509_verify_cert(context) != 1) {
         state.SkipWithError("no chain");
         break;
      }
      X509_STORE_CTX_free(context);
      sk_X509_free(chain);
      unsigned char digest[EVP_MAX_MD_SIZE];
      EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_sha256(), nullptr);
      EVP_MD_CTX* const check = EVP_MD_CTX_new();
      EVP_DigestInit_ex(check, EVP_sha256(), nullptr);
      EVP_DigestUpdate(check, text.data(), text.size());
      // The made-up signature does not match, so the result is not looked at, only kept from being
      // optimized away.
      benchmark::DoNotOptimize(
            EVP_VerifyFinal(check, reinterpret_cast<const unsigned char*>(signature.data()),
                            signature.size(), X509_get0_pubkey(signer.get())));
      EVP_MD_CTX_free(check);
      // Removes the errors that the failed check leaves in the queue, so that they do not pile up
      // over the iterations.
      ERR_clear_error();
   }
   X509_STORE_free(store);
   state.SetItemsProcessed(state.iterations());
}

}  // namespace

// The part before the slash is shared by the two benchmarks to compare, so a filter on it runs
// them as a pair.
BENCHMARK(CanonicalizeOurs)->Name("canonicalize/ours");
BENCHMARK(CanonicalizeBaseline)->Name("canonicalize/baseline");
BENCHMARK(VerifyOurs)->Name("verify_signature/ours");
BENCHMARK(VerifyBaseline)->Name("verify_signature/baseline");
