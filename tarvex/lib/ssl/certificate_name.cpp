// Which hosts a certificate is for.

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>

#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/lib/ssl/verify_internal.h"
#include "tarvex/lib/string/ascii.h"

namespace {

using AddressHandle = std::unique_ptr<ASN1_OCTET_STRING, CryptoReleaser<ASN1_OCTET_STRING_free>>;
using NamesHandle = std::unique_ptr<GENERAL_NAMES, CryptoReleaser<GENERAL_NAMES_free>>;

std::string_view Text(const ASN1_STRING* text) {
   return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
           static_cast<size_t>(ASN1_STRING_length(text))};
}

bool IsHostCharacter(char c) {
   return Ascii_IsLetter(c) || Ascii_IsDigit(c) || c == '-' || c == '.' || c == ':';
}

// The host that a certificate must be for: a name, or an address with its bytes.
struct Host {
   explicit Host(const char* text) : name(text), address(a2i_IPADDRESS(text)) {}

   std::string_view name;
   AddressHandle address;
};

// "*.a.test" stands for one label before ".a.test", never for a part of an address.
bool SSLMatchHostPattern(std::string_view pattern, const Host& host) {
   std::string_view name = host.name;
   if (pattern.starts_with('*')) {
      const size_t dot = name.find('.');
      if (host.address || !pattern.starts_with("*.") || dot == 0 || dot == name.npos) {
         return false;
      }
      pattern.remove_prefix(1);
      name.remove_prefix(dot);
   }
   return !name.empty() && Ascii_EqualIgnoringCase(pattern, name);
}

bool SSL_MatchX509SubjectName(const X509* certificate, const Host& host) {
   const X509_NAME* subject = X509_get_subject_name(certificate);
   const int index = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
   if (index < 0) {
      return false;
   }
   const std::string_view name =
         Text(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
   if (name.find('\0') != name.npos) {
      Warning(
            "%s: Certificate with embedded NUL in the CN rejected: CN is \"%s\", yet length is "
            "claimed as %u.\n",
            __func__, std::string(name).c_str(), static_cast<unsigned>(name.size()));
      return false;
   }
   return std::all_of(name.begin() + name.starts_with('*'), name.end(), IsHostCharacter) &&
          SSLMatchHostPattern(name, host);
}

enum class AlternativeNames { kMatch, kMismatch, kNone };

AlternativeNames MatchNamesOfKind(const GENERAL_NAMES* names, int kind, const Host& host) {
   AlternativeNames result = AlternativeNames::kNone;
   for (int i = 0; i < sk_GENERAL_NAME_num(names); ++i) {
      const GENERAL_NAME* name = sk_GENERAL_NAME_value(names, i);
      if (name->type != kind) {
         continue;
      }
      if (kind == GEN_IPADD ? Text(name->d.iPAddress) == Text(host.address.get())
                            : SSLMatchHostPattern(Text(name->d.dNSName), host)) {
         return AlternativeNames::kMatch;
      }
      result = AlternativeNames::kMismatch;
   }
   return result;
}

// kNone when there is no name of a host among them, so that the common name may speak. Where there
// are addresses, only they speak for one: an authority may be limited to some of them, and its
// limits don't count for names.
AlternativeNames SSLMatchSubjectAltName(const X509* certificate, const Host& host) {
   const NamesHandle names(static_cast<GENERAL_NAMES*>(
         X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)));
   const AlternativeNames byAddress =
         host.address ? MatchNamesOfKind(names.get(), GEN_IPADD, host) : AlternativeNames::kNone;
   return byAddress == AlternativeNames::kNone ? MatchNamesOfKind(names.get(), GEN_DNS, host)
                                               : byAddress;
}

}  // namespace

bool SSLMatchCertificateHost(const X509* certificate, const char* hostName) {
   const CryptoErrorScope errors;
   const Host host(hostName);
   switch (SSLMatchSubjectAltName(certificate, host)) {
      case AlternativeNames::kMatch:
         return true;
      case AlternativeNames::kMismatch:
         return false;
      case AlternativeNames::kNone:
         break;
   }
   return SSL_MatchX509SubjectName(certificate, host);
}

void SSLSetServerName(SSL* connection, const char* hostName) {
   const CryptoErrorScope errors;
   if (*hostName && !Host(hostName).address) {
      SSL_set_tlsext_host_name(connection, hostName);
   }
}
