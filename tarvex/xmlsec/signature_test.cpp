/*
 * Signs small documents, edits the serialized text and checks what verification then says. The
 * certificates are made once for the suite in a temporary folder and shared by its tests; Sign and
 * Verify parse from scratch, so a test passes plain strings between them. Verify turns exceptions
 * into their messages, which lets one comparison tell a valid signature, a failed one and a
 * rejected document apart. The later tests work on the objects directly, for transforms, key
 * information and public key extraction.
 */
#include "tarvex/xmlsec/signature.h"

#include <gtest/gtest.h>

#include "tarvex/core/string_util.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/parse_document.h"
#include "tarvex/xml/navigation.h"
#include "tarvex/xmlsec/identifiers.h"

using namespace Tarvex;
using namespace Tarvex::Xml;
using namespace Tarvex::Xml::Security;

namespace {

std::string Text(Node* node) {
   const Ref<StringWriter> writer = CreateStringWriter();
   node->Write(writer.Get());
   return writer->GetString();
}

// Changes the first match alone. If nothing matches, the expectation reports it and replace() then
// throws std::out_of_range, so a case cannot pass on unedited text.
std::string Replaced(std::string text, const std::string& from, const std::string& to) {
   const size_t at = text.find(from);
   EXPECT_NE(at, text.npos) << from;
   return text.replace(at, from.size(), to);
}

// One authority, a signer below an intermediate authority, and a stranger.
class SignatureTest : public testing::Test {
protected:
   static void SetUpTestSuite() {
      // mkdtemp overwrites the six X characters in this buffer, giving each run a folder of its
      // own.
      _folder = testing::TempDir() + "signature.XXXXXX";
      _folder = mkdtemp(_folder.data());
      const std::string rsa = "rsa:2048";
      MakeCertificate(_folder, "root", {.subject = "/CN=root", .key = rsa, .authority = true});
      MakeCertificate(_folder, "middle",
                      {.subject = "/CN=middle", .issuer = "root", .key = rsa, .authority = true});
      MakeCertificate(_folder, "signer", {.subject = "/CN=signer", .issuer = "middle", .key = rsa});
      // Same subject as the signer but another key and no issuer, to show that a matching name
      // does not count.
      MakeCertificate(_folder, "stranger", {.subject = "/CN=signer", .key = rsa});
      MakeCertificate(_folder, "old",
                      {.subject = "/CN=old", .issuer = "root", .key = rsa, .days = -1});
      // No key type is given, so the helper's default applies; the RSA signature method used by
      // Sign must refuse that key.
      MakeCertificate(_folder, "curve", {.subject = "/CN=curve", .issuer = "root"});
   }
   static void TearDownTestSuite() { std::filesystem::remove_all(_folder); }

   // OpenSSL keeps errors in a queue per thread. One left behind by a failed call could be taken
   // for the failure of a later one.
   void TearDown() override { EXPECT_EQ(0u, ERR_peek_error()); }

   static Ref<Crypto::Certificate> Certificate(const std::string& name) {
      Ref<Crypto::Certificate> certificate;
      Crypto::CreateCertificate(_folder + "/" + name + ".crt", "", certificate);
      return certificate;
   }

   // Accepts signers whose chain leads to the named certificate, which may also be the signer
   // itself.
   static Ref<KeyInfoResolver> Trust(const std::string& name) {
      Ref<KeyInfoResolver> resolver;
      CreateTrustChainKeyResolver({Certificate(name)}, resolver);
      return resolver;
   }

   // The document with a signature as the last child of its root.
   static std::string Sign(const std::string& text, const std::string& uri,
                           const std::string& name = "signer", const std::string& prefix = "ds") {
      const Ref<Document> document = ParseDocument(text);
      ElementNode* const root = document->GetRootElement();
      Ref<Signature> signature;
      CreateBlankSignature(root, kExclusiveCanonicalization, kRsaSha256, prefix, signature);
      // Attached before signing, so the digest is taken over the tree as it will be serialized.
      root->AppendChild(signature->GetElement());
      Ref<SignatureReference> reference;
      signature->AddReference(uri, kSha256, reference);
      reference->SetCanonicalizationMethod(kExclusiveCanonicalization);
      // With an empty URI the signature lies inside what it signs, so it has to be left out of the
      // digest.
      reference->AddEnvelopedSignatureTransform();
      // The intermediate certificate travels along; without it a verifier that knows root alone
      // could not link the signer to it.
      signature->SetX509KeyInfo({Certificate(name), Certificate("middle")});
      Ref<Crypto::PrivateKey> key;
      Crypto::CreatePrivateKey(_folder + "/" + name + ".key", "", key);
      signature->Sign(key.Get());
      return Text(document.Get());
   }

   // "valid", "not valid", or what was thrown.
   static std::string Verify(const std::string& text, const std::set<std::string>& required,
                             const Ref<KeyInfoResolver>& resolver = Trust("root")) {
      try {
         const Ref<Document> document = ParseDocument(text);
         ElementNode* const root = document->GetRootElement();
         Ref<Signature> signature;
         CreateSignatureFromDom(root, root->FindChildElement("Signature"), signature);
         return signature->Verify(resolver.Get(), required) ? "valid" : "not valid";
      } catch (const Exception& exception) {
         return exception.what();
      }
   }

   static std::string _folder;
};

std::string SignatureTest::_folder;

TEST_F(SignatureTest, HoldsForWhatWasSignedOnly) {
   const std::string text = Sign("<a><b Id='b'>100</b><c>free</c></a>", "#b");
   EXPECT_EQ("valid", Verify(text, {"#b"}));
   EXPECT_EQ("valid", Verify(Replaced(text, "free", "changed"), {"#b"}));
   // Canonical form drops comments and the space in the end tag, so b still reads 100.
   EXPECT_EQ("valid", Verify(Replaced(text, "100</b>", "1<!-- -->00</b >"), {"#b"}));
   EXPECT_EQ("not valid", Verify(Replaced(text, "100", "1000"), {"#b"}));
   // A CDATA section becomes plain text in canonical form, so b now reads 100000.
   EXPECT_EQ("not valid", Verify(Replaced(text, "100", "100<![CDATA[000]]>"), {"#b"}));
   // The added element carries a nil attribute and must still enter the digest.
   EXPECT_EQ("not valid",
             Verify(Replaced(text, "100", "1<d xmlns:xsi='x' xsi:nil='1'/>00"), {"#b"}));
   // Names that differ from the signed ones in a colon alone.
   const std::string dated = Sign("<a><b xmlns='urn:m' until='2020' Id='b'/></a>", "#b");
   EXPECT_EQ("valid", Verify(dated, {"#b"}));
   // The names :until and xmlns: must not be read as until and xmlns, or the digest would still
   // match.
   EXPECT_EQ("not valid", Verify(Replaced(dated, "until=", ":until="), {"#b"}));
   EXPECT_EQ("not valid", Verify(Replaced(dated, "xmlns=\"urn:m", "xmlns:=\"urn:m"), {"#b"}));
   const std::string whole = Sign("<a><b/></a>", "", "signer", "");
   EXPECT_EQ("valid", Verify(whole, {""}));
   EXPECT_EQ("not valid", Verify(Replaced(whole, "<b/>", "<b/><b/>"), {""}));
}

TEST_F(SignatureTest, AForgeryAroundASignedPartIsNotCovered) {
   const std::string text = Sign("<a><b Id='b'><e Id='e'/></b></a>", "#b");
   // e needs no reference of its own, because it lies inside the signed b.
   EXPECT_EQ("valid", Verify(text, {"#b", "#e"}));
   // The whole document is not what a fragment's signature covers.
   EXPECT_EQ("not valid", Verify(text, {""}));
   EXPECT_EQ("not valid", Verify(Replaced(text, "<a>", "<a><o Id='o'/>"), {"#o"}));
   // A required URI that leads nowhere gives false, while a reference's own URI that leads
   // nowhere, as in the next line, throws.
   EXPECT_EQ("not valid", Verify(text, {"#nowhere"}));
   EXPECT_EQ("The URI could not be resolved: #b", Verify(Replaced(text, "<b Id", "<b Ip"), {}));
   EXPECT_THROW(Sign("<a><b Id='b'/></a>", "/b"), MissingReferentException);
   // This declares a namespace prefix called Id and is no Id attribute. Exclusive canonicalization
   // omits the unused declaration, so the digest still holds and the result comes from the
   // uncovered #other.
   EXPECT_EQ("not valid", Verify(Replaced(text, "<b ", "<b xmlns:Id='other' "), {"#other"}));
   // A second element of that name, be it marked as nil.
   const std::string twice = "Duplicate URI found: b";
   EXPECT_EQ(twice, Verify(Replaced(text, "<a>", "<a><f Id='b'/>"), {"#b"}));
   const std::string nil =
         "<a><f xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' "
         "xsi:nil='true' Id='b'/>";
   EXPECT_EQ(twice, Verify(Replaced(text, "<a>", nil), {"#b"}));
   // Hidden where the signature leaves itself out.
   const std::string whole = Sign("<a/>", "");
   // The enveloped transform drops the whole signature from the digest. The added o therefore
   // breaks nothing, but it must not count as covered either.
   EXPECT_EQ("not valid",
             Verify(Replaced(whole, "<ds:X509Data>", "<ds:X509Data><o Id='o'/>"), {"#o"}));
}

TEST_F(SignatureTest, OnlyTrustedKeysCount) {
   const std::string text = Sign("<a/>", "");
   const std::string none = "No verification key available.";
   // The anchor may be root, the intermediate or the signer's own certificate; a chain need not go
   // up to root.
   EXPECT_EQ("valid", Verify(text, {""}, Trust("middle")));
   EXPECT_EQ("valid", Verify(text, {""}, Trust("signer")));
   EXPECT_EQ(none, Verify(text, {""}, Trust("stranger")));
   EXPECT_EQ(none, Verify(Sign("<a/>", "", "stranger"), {""}));
   EXPECT_EQ(none, Verify(Sign("<a/>", "", "old"), {""}));

   Ref<KeyInfoResolver> set;
   // A trust set lists signers themselves. The signer is accepted as a member, but below, with
   // root and middle in the set, its issuer's membership does not help.
   CreateTrustSetKeyResolver({Certificate("root"), Certificate("signer")}, set);
   EXPECT_EQ("valid", Verify(text, {""}, set));
   CreateTrustSetKeyResolver({Certificate("root"), Certificate("middle")}, set);
   EXPECT_EQ(none, Verify(text, {""}, set));
   Ref<KeyInfoResolver> old;
   CreateTrustSetKeyResolver({Certificate("old")}, old);
   EXPECT_EQ(none, Verify(Sign("<a/>", "", "old"), {""}, old));
   EXPECT_THROW(Sign("<a/>", "", "curve"), SignatureGenerationException);
   EXPECT_THROW(CreateTrustSetKeyResolver({}, set), InvalidArgumentException);

   // Without a certificate the one trusted key is meant, if there is one only.
   const size_t start = text.find("<ds:KeyInfo>");
   // 13 is the length of the closing tag. Key information is not part of SignedInfo, so cutting it
   // out leaves the signature value intact.
   const size_t end = text.find("</ds:KeyInfo>") + 13;
   const std::string bare = std::string(text).erase(start, end - start);
   EXPECT_EQ("valid", Verify(bare, {""}, Trust("signer")));
   // Root's key is the one candidate, so it is tried and fails. The next line has two certificates
   // in the set, so no key is chosen.
   EXPECT_EQ("not valid", Verify(bare, {""}, Trust("root")));
   EXPECT_EQ(none, Verify(bare, {""}, set));
   EXPECT_EQ(none, Verify(bare, {""}, old));
}

TEST_F(SignatureTest, TheLogTellsWhyASignerIsNotTrusted) {
   const std::string text = Sign("<a/>", "", "old");
   Ref<KeyInfoResolver> set;
   CreateTrustSetKeyResolver({Certificate("old")}, set);
   const size_t start = text.find("<ds:KeyInfo>");
   const std::string bare = std::string(text).erase(start, text.find("</ds:KeyInfo>") + 13 - start);
   const CapturedLog log;
   Verify(text, {""});
   Verify(text, {""}, set);
   Verify(bare, {""}, set);
   int found = 0;
   for (const std::string& line : log.Lines()) {
      // Adds 0 or 1 per line. The expected total of 3 is one message per verification: chain, set,
      // and set without key information.
      found += line.starts_with("info ") && line.find("The signer ") != line.npos &&
               line.ends_with(" is not trusted: certificate has expired");
   }
   EXPECT_EQ(found, 3);
}

TEST_F(SignatureTest, AStrangersCertificatesAreNotAllRead) {
   const std::string text = Sign("<a/>", "");
   const size_t first = text.find("<ds:X509Certificate>");
   const size_t second = text.find("<ds:X509Certificate>", first + 1);
   const std::string signer = text.substr(first, second - first);
   const auto withMore = [&](int count) {
      std::string more;
      for (int i = 0; i < count; ++i) {
         more += signer;
      }
      // The copies go between the two certificates, pushing the intermediate one to the end.
      return std::string(text).insert(second, more);
   };
   // 98 copies plus the original two make 100, and the intermediate is still read. With 99 it is
   // number 101, is passed over, and the chain to root breaks.
   EXPECT_EQ("valid", Verify(withMore(98), {""}));
   EXPECT_EQ("No verification key available.", Verify(withMore(99), {""}));
}

TEST_F(SignatureTest, AStrangersReferencesAreNotLookedAt) {
   const std::string text = Sign("<a/>", "");
   // Changed SignedInfo: false, though its reference leads nowhere.
   EXPECT_EQ("not valid", Verify(Replaced(text, "URI=\"\"", "URI=\"#no\""), {}));
   // 19 is the length of the opening tag, so the next four characters are the start of the Base64
   // value.
   const size_t value = text.find("<ds:SignatureValue>") + 19;
   // The first is not Base64, the second decodes but to the wrong bytes; both must give false and
   // not an exception.
   for (const char* bad : {"!", "AAAA"}) {
      EXPECT_EQ("not valid", Verify(std::string(text).replace(value, 4, bad), {})) << bad;
   }
}

TEST_F(SignatureTest, SyntaxIsStrict) {
   const std::string text = Sign("<a/>", "");
   const std::string reference = "<ds:Reference URI=\"\">";
   // An Id on SignedInfo and a comment before it are allowed, so the first row gets past the
   // syntax rules and fails on the signature. An empty CDATA section, unlike a comment, is not
   // skipped. The added subject name stays valid because key information is not signed.
   const struct {
      std::string from, to, fault;
   } cases[] = {
         {"<ds:SignedInfo>", " <!-- --><ds:SignedInfo Id='i'>", "not valid"},
         {"<ds:SignedInfo>", "<ds:SignedInfo x='i'>",
          "Unexpected attributes on element 'SignedInfo'"},
         {"<ds:SignedInfo>", "<![CDATA[]]><ds:SignedInfo>",
          "Expected element 'SignedInfo' not found."},
         {reference, "<ds:Reference URI=\"\" Type='t'>",
          "Unexpected attributes on element 'Reference'"},
         {"Algorithm=\"http://www.w3.org/2000/09/xmldsig#enveloped-signature\"", "",
          "Node 'Transform is missing required attribute 'Algorithm'"},
         {"#enveloped-signature", "#base64",
          "Unsupported transformation algorithm: http://www.w3.org/2000/09/xmldsig#base64"},
         {"</ds:KeyInfo>", "</ds:KeyInfo><ds:Object/>", "Unexpected child nodes under 'Signature'"},
         {"xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"", "xmlns:ds=\"u\"",
          "Element 'Signature has unexpected namespace: 'u'"},
         {"#rsa-sha256\"/>", "#rsa-sha256\"><x/></ds:SignatureMethod>",
          "Element 'SignatureMethod' may not have children"},
         {"</ds:SignatureValue>", "<x/></ds:SignatureValue>",
          "Element 'SignatureValue' must only have textual content (but has extra children or is "
          "empty)."},
         {"<ds:X509Data>", "<ds:X509Data><ds:X509SubjectName>CN=signer</ds:X509SubjectName>",
          "valid"},
         {"CanonicalizationMethod Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"",
          "CanonicalizationMethod Algorithm=\"http://www.w3.org/TR/2001/REC-xml-c14n-20010315\"",
          "The following canonicalization method is unsupported: "
          "http://www.w3.org/TR/2001/REC-xml-c14n-20010315"},
         {"#rsa-sha256", "#rsa-md5",
          "The signature algorithm is not supported: "
          "http://www.w3.org/2001/04/xmldsig-more#rsa-md5"},
   };
   for (const auto& item : cases) {
      EXPECT_EQ(item.fault, Verify(Replaced(text, item.from, item.to), {})) << item.to;
   }
}

// Made by another implementation, for each algorithm. "q" is used in a value only.
TEST_F(SignatureTest, WhatOthersSignIsVerified) {
   // The documents below carry no key information, so this resolver ignores its argument and
   // supplies one fixed key.
   struct OneKey : public ObjectImpl, public virtual KeyInfoResolver {
      void Resolve(KeyInfo*, std::vector<Ref<Crypto::PublicKey>>& keys) override {
         const std::string der = StringUtil::Base64Decode(
               "MIGJAoGBAJR5fZHXl5Enyq7jF47KHuJsP/JrTMVDjAwZNw0k6OUYMK8kdc+HiimL1c/"
               "k4vSR9XYj9RhBgju6"
               "L4saKwqFZdOh8uOa4CbBwqjTFKHKRoAYhKoKIwXlh0IwSvOz93M66lVH2o2nIXexnGLR/"
               "PKOeYDUE4HcxqMK"
               "3U6Qj4qAIH3xAgMBAAE=");
         Crypto::CreatePublicKey(reinterpret_cast<const unsigned char*>(der.data()),
                                 static_cast<int32_t>(der.size()), keys.emplace_back());
      }
   };
   const Ref<KeyInfoResolver> resolver(new OneKey);
   // The last digest contains a line break, which Base64 decoding has to skip.
   const struct {
      std::string method, digestMethod, digest, signature;
   } cases[] = {
         {"http://www.w3.org/2000/09/xmldsig#rsa-sha1", "http://www.w3.org/2000/09/xmldsig#sha1",
          "YT5ndbrk1YHeXPSLuh9ArxYUp4Q=",
          "SIepayIldvw4z/0Qgz2PGBTzUf191Ulx56RtxTrIDdoJfoicXDb/fncvIDhHr11baDhtKRLUws+0UkzmvMGCYOr/"
          "U57HkYUhC2uH3weqdKXNLqC5LFBlQKhNPYJ4Naj11/pZmKvZ0P+cp4bQurPq+4b4zT5Ib1Y9d8upx5soAKk="},
         {"http://www.w3.org/2001/04/xmldsig-more#rsa-sha256",
          "http://www.w3.org/2001/04/xmlenc#sha256", "yPVDgd+lNIxrTRSZC6bJo/tJnj0peg2v34asgq3LkuQ=",
          "AOgEHDT1KbGzsa2eosM2PvtpbraN/bTEBJ1yg5qVQMI63HX9+6t4SK0bO7wyggqLxVaIc0mHoC7BAa3LO5U+W+O2"
          "ITKcM28B1bCi/HCLBBk8OvD8Kpcu/9zKjsv/PAQnCtu9Ok/kiKbhCziOJPtqJMGdzdsiCGeMWHsGc1ksgto="},
         {"http://www.w3.org/2001/04/xmldsig-more#rsa-sha384",
          "http://www.w3.org/2001/04/xmldsig-more#sha384",
          "Fp9GGTKNRJJoiEK/D1n1wwtPM9/agziWGjISJLuAQ4XW0n7rixmxcN/EHf6GDahe",
          "bFdbm6ygklRYRCAZndd0SM7DsLxYsKj7i3gUt+61YXZKnDcoXZXo9RFtjcDsXNm+5xQNtZLtfsBsMdeprCZDY9ct"
          "GCHOiI46KFKtSCBEt8WlRdxVQ4v6e2ZL/9wdgswyX5zTeBErTbYmrPYEdzBTo1nmkE7zGYVYF8omHHO/xK4="},
         {"http://www.w3.org/2001/04/xmldsig-more#rsa-sha512",
          "http://www.w3.org/2001/04/xmlenc#sha512",
          "scYiEnutZ/8QDLDKQjBRvmOe+xgqNECceHiPF77GbVuL8/"
          "Fi52VISaY9EKg5bHK3\nxqkzfnXnVkfOwwxxJcyaJg==",
          "EcJgmg7V9ffRictqP71ehL/TrnvkIuaIUbYFxbuUN2BekAxzk54SlFMyj6pcxANFYwBfq9q/+sOLjJ0ac0Qy10NS"
          "mpNdY5XfYU9ccAj02XSLVPwuGSga4dRgIez7jXqOroauOzMhd1FninTZHUXuDCpNXpplK2HNj5N0t+Vwvxk="},
   };
   for (const auto& item : cases) {
      const std::string exclusive(kExclusiveCanonicalization);
      // Exclusive canonicalization omits prefixes that appear in values alone, such as q in
      // t='q:int'. PrefixList names q and the default namespace to keep both declarations in the
      // digested text.
      const std::string text =
            "<a xmlns='urn:a' xmlns:q='urn:q'><b Id='b' t='q:int'>1</b>"
            "<Signature xmlns='http://www.w3.org/2000/09/xmldsig#'><SignedInfo>"
            "<CanonicalizationMethod Algorithm='" +
            exclusive + "'/><SignatureMethod Algorithm='" + item.method +
            "'/><Reference URI='#b'><Transforms><Transform Algorithm='" + exclusive +
            "'><InclusiveNamespaces xmlns='" + exclusive +
            "' PrefixList='q #default'/></Transform></Transforms><DigestMethod Algorithm='" +
            item.digestMethod + "'/><DigestValue>" + item.digest +
            "</DigestValue></Reference></SignedInfo><SignatureValue>" + item.signature +
            "</SignatureValue></Signature></a>";
      EXPECT_EQ("valid", Verify(text, {"#b"}, resolver)) << item.method;
      // Proof that q's declaration is digested: changing its namespace breaks the match.
      EXPECT_EQ("not valid", Verify(Replaced(text, "urn:q", "urn:other"), {"#b"}, resolver));
   }
}

TEST_F(SignatureTest, TransformsStandOnceAndInTheirOrder) {
   const Ref<Document> document = ParseDocument("<a/>");
   Ref<Signature> signature;
   CreateBlankSignature(document->GetRootElement(), kExclusiveCanonicalization, kRsaSha256, "",
                        signature);
   Ref<SignatureReference> reference;
   signature->AddReference("", kSha256, reference);
   // Round one appends the inclusive method and puts the enveloped transform in front of it. Round
   // two rewrites the method in place and adds nothing, leaving two transforms.
   for (const std::string_view method : {kInclusiveCanonicalization, kExclusiveCanonicalization}) {
      reference->SetCanonicalizationMethod(std::string(method));
      reference->AddEnvelopedSignatureTransform();
   }
   EXPECT_EQ(Text(reference->GetElement()->FindChildElement("Transforms")),
             "<Transforms><Transform "
             "Algorithm=\"http://www.w3.org/2000/09/xmldsig#enveloped-signature\"/><Transform "
             "Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"/></Transforms>");
   auto* const digest = dynamic_cast<TextNode*>(
         reference->GetElement()->FindChildElement("DigestValue")->GetFirstChild());
   digest->SetText("!");
   EXPECT_FALSE(reference->Verify());
   reference->UpdateDigest();
   EXPECT_TRUE(reference->Verify());
}

TEST_F(SignatureTest, KeyInformationIsReplacedAsAWhole) {
   // The added line break leaves a text node at the end of the signature, which replacing the key
   // information has to cope with.
   const Ref<Document> document =
         ParseDocument(Replaced(Sign("<a/>", ""), "</ds:Signature>", "\n</ds:Signature>"));
   ElementNode* const root = document->GetRootElement();
   Ref<Signature> signature;
   CreateSignatureFromDom(root, root->FindChildElement("Signature"), signature);
   Ref<ElementNode> name;
   CreateElementNode("ds", "KeyName", name);
   signature->SetKeyInfo(name.Get());
   EXPECT_NE(Text(root).find("<ds:KeyInfo><ds:KeyName/></ds:KeyInfo>"), std::string::npos);
   signature->SetX509KeyInfo({Certificate("signer"), Certificate("middle")});
   EXPECT_EQ(Text(root).find("KeyName"), std::string::npos);
   // Key information lies outside SignedInfo and the enveloped transform drops it from the digest,
   // so replacing it needs no new signature.
   EXPECT_EQ("valid", Verify(Text(root), {""}));
}

TEST_F(SignatureTest, PublicKeysAreTakenFromCertificates) {
   const Ref<Crypto::Certificate> certificate = Certificate("signer");
   const Crypto::Blob& der = *certificate->GetBlob();
   const std::string pem = ExtractX509PublicKeyFromCertificateBase64(
         StringUtil::Base64Encode(der.GetData(), static_cast<uint64_t>(der.GetSize())));
   EXPECT_TRUE(pem.starts_with("-----BEGIN RSA PUBLIC KEY-----\n")) << pem;
   // The temporary stream closes at the end of this statement, so the file is complete when
   // openssl opens it.
   std::ofstream(_folder + "/key.pem") << pem;
   // The first call checks that the key can be read. The second converts it to the form x509
   // -pubkey prints, and cmp compares the two byte by byte.
   const std::string command = "openssl rsa -RSAPublicKey_in -in " + _folder +
                               "/key.pem -noout 2>/dev/null && openssl rsa -RSAPublicKey_in -in " +
                               _folder +
                               "/key.pem -pubout 2>/dev/null | cmp - <(openssl x509 -in " +
                               _folder + "/signer.crt -noout -pubkey)";
   // Run through bash because process substitution is not part of plain sh, which system() uses.
   EXPECT_EQ(0, system(("bash -c '" + command + "'").c_str()));
   // Well-formed Base64, but the decoded bytes are no certificate.
   EXPECT_THROW(ExtractX509PublicKeyFromCertificateBase64("AAAA"), InvalidArgumentException);
}

}  // namespace
