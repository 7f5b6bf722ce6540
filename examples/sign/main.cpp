// Usage: sign KEY CERTIFICATE... [--uri ID] < IN > OUT
//        sign verify TRUSTED... [--require ID]... < IN
//
// The first form signs a document, or its element with that ID. The certificates are PEM files, the
// signer's own first. The second form tells whether somebody whom the trusted certificates vouch
// for has signed the document, or the elements with these IDs: it ends with 0 if so, with 1 if not,
// and with 2 when it cannot say, with the reason on standard error.

#include <tarvex/tarvex.h>

#include <cstdio>
#include <iostream>
#include <iterator>

using namespace Tarvex;
using namespace Tarvex::Xml;
using namespace Tarvex::Xml::Security;

namespace {

class StandardOutput : public ObjectImpl, public virtual Writer {
public:
   void Write(const char* data, int32_t length) override { std::cout.write(data, length); }
   void Close() override {}
};

Ref<Document> ReadDocument() {
   Ref<XMLHandler> handler;
   CreateXMLDocumentHandler(handler);
   Ref<XMLParser> parser;
   CreateXMLParser(handler.Get(), parser);
   Ref<Object> document;
   const std::string text(std::istreambuf_iterator<char>(std::cin), {});
   parser->Parse(text, true, document);  // it comes from outside
   return dynamic_cast<Document*>(document.Get());
}

Certificates ReadCertificates(const std::vector<std::string>& files) {
   Certificates certificates;
   for (const std::string& file : files) {
      Ref<Crypto::Certificate> chain;
      Crypto::CreateCertificate(file, "", chain);
      for (Crypto::Certificate* one = chain.Get(); one; one = one->GetNext()) {
         certificates.push_back(one);
      }
   }
   return certificates;
}

ElementNode* FindSignature(ElementNode* root) {
   return root->FindChildElement(ExpandedName{kSignatureNamespace, "Signature"});
}

void Sign(const std::string& keyFile, const Certificates& certificates, const std::string& uri) {
   const Ref<Document> document = ReadDocument();
   ElementNode* const root = document->GetRootElement();
   Ref<Signature> signature;
   CreateBlankSignature(root, kExclusiveCanonicalization, kRsaSha256, "ds", signature);
   Ref<SignatureReference> reference;
   signature->AddReference(uri, kSha256, reference);
   reference->AddEnvelopedSignatureTransform();
   reference->SetCanonicalizationMethod(kExclusiveCanonicalization);
   signature->SetX509KeyInfo(certificates);
   root->AppendChild(signature->GetElement());
   Ref<Crypto::PrivateKey> key;
   Crypto::CreatePrivateKey(keyFile, "", key);
   signature->Sign(key.Get());
   document->Write(MakeRef<StandardOutput>().Get());
}

bool Verify(const Certificates& trusted, std::set<std::string> required) {
   if (required.empty()) {
      required.insert("");  // the whole document
   }
   const Ref<Document> document = ReadDocument();
   ElementNode* const root = document->GetRootElement();
   Ref<Signature> signature;
   CreateSignatureFromDom(root, FindSignature(root), signature);
   Ref<KeyInfoResolver> resolver;
   CreateTrustChainKeyResolver(trusted, resolver);
   return signature->Verify(resolver.Get(), required);
}

}  // namespace

int main(int argc, char** argv) {
   std::vector<std::string> files;
   std::set<std::string> uris;
   for (int i = 1; i < argc; ++i) {
      const std::string argument = argv[i];
      if ((argument == "--uri" || argument == "--require") && i + 1 < argc) {
         const std::string id = argv[++i];
         uris.insert(id.empty() || id[0] == '#' ? id : "#" + id);
      } else {
         files.push_back(argument);
      }
   }
   if (files.size() < 2) {
      fprintf(stderr,
              "Usage: sign KEY CERTIFICATE... [--uri ID] < IN > OUT\n"
              "       sign verify TRUSTED... [--require ID]... < IN\n");
      return 2;
   }
   const std::string first = files.front();
   files.erase(files.begin());
   try {
      const Certificates certificates = ReadCertificates(files);
      if (first != "verify") {
         Sign(first, certificates, uris.empty() ? "" : *uris.begin());
         if (!std::cout.flush()) {
            fprintf(stderr, "cannot write the document\n");
            return 2;
         }
         return 0;
      }
      const bool isValid = Verify(certificates, uris);
      fprintf(stderr, isValid ? "valid\n" : "not valid\n");
      return isValid ? 0 : 1;
   } catch (const Exception& exception) {
      fprintf(stderr, "%s\n", exception.what());
      return 2;
   }
}
