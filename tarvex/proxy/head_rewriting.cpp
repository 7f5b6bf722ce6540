#include "tarvex/proxy/head_rewriting.h"

#include <algorithm>
#include <iterator>

#include "tarvex/core/string_util.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/proxy/endpoint_table.h"

namespace Tarvex::Http {

namespace {

constexpr std::string_view kForwardedFor = "X-Forwarded-For";
constexpr std::string_view kForwardedProto = "X-Forwarded-Proto";
constexpr std::string_view kClientCertificate = "X-SSL-Client-Certificate";

// What a field adds besides its value.
constexpr size_t GetLineSize(std::string_view name) {
   return name.size() + std::string_view(": \r\n").size();
}

void AppendField(std::string& out, std::string_view name, std::string_view value) {
   out.append(name).append(": ").append(value).append("\r\n");
}

// Whether a server that hands fields on as variables takes one name for the other: what is neither
// letter nor digit becomes "_" there.
bool ReadsAs(std::string_view name, std::string_view known) {
   return std::equal(name.begin(), name.end(), known.begin(), known.end(), [](char a, char b) {
      return Ascii_ToLower(Ascii_IsLetter(a) || Ascii_IsDigit(a) ? a : '-') == Ascii_ToLower(b);
   });
}

// Whether a client says with it who it is, which back ends believe the proxy only. The field for
// addresses has the proxy's own at its end.
bool ClaimsIdentity(std::string_view name) {
   return ReadsAs(name, kClientCertificate) ||
          (ReadsAs(name, kForwardedFor) && !Ascii_EqualIgnoringCase(name, kForwardedFor));
}

// The next proxy drops each field that "Connection" names. Leaves out the names of those by which
// this one says who the client is, and of those that say where a request goes and ends.
std::string WithoutNeededFields(std::string_view connection) {
   constexpr std::string_view kNeeded[] = {kForwardedFor, kForwardedProto,  kClientCertificate,
                                           "Host",        "Content-Length", "Transfer-Encoding"};
   std::string kept;
   while (!connection.empty()) {
      const std::string_view option = connection.substr(0, connection.find(','));
      connection.remove_prefix(std::min(option.size() + 1, connection.size()));
      const std::string name = StringUtil::Trim(std::string(option));
      if (std::none_of(std::begin(kNeeded), std::end(kNeeded), [&](std::string_view needed) {
             return Ascii_EqualIgnoringCase(name, needed);
          })) {
         kept.append(kept.empty() ? "" : ",").append(option);
      }
   }
   return kept;
}

}  // namespace

size_t GetMaxHeadGrowth(size_t targetGrowth, size_t certificateSize) {
   return targetGrowth + MAX_XFF_SIZE + GetLineSize(kForwardedProto) + sizeof "https" - 1 +
          GetLineSize(kClientCertificate) + certificateSize;
}

std::string RewriteTarget(const std::string& target, const EndpointSpec& endpoint) {
   const auto* const remote = dynamic_cast<const RemoteServiceSpec*>(&endpoint);
   if (!remote || !remote->_rewriteUri) {
      return target;
   }
   std::string_view rest =
         std::string_view(target).substr(GetNamespaceLength(target, remote->_serverNamespace));
   std::string result = remote->_remoteNamespace;
   if (!result.starts_with('/')) {
      result.insert(result.begin(), '/');
   }
   if (result.ends_with('/') && rest.starts_with('/')) {
      rest.remove_prefix(1);
   }
   return result.append(rest);
}

std::string RewriteHead(const ProxiedHead& head, const HeadEdits& edits) {
   // The last address of the last line is the one that servers believe.
   const char* lastForwardedFor = nullptr;
   bool hasForwardedProto = false;
   FieldLine field;
   for (RequestFieldReader reader = head.GetFields(); reader.Next(field);) {
      if (Ascii_EqualIgnoringCase(field.name, kForwardedFor)) {
         lastForwardedFor = field.name.data();
      }
      hasForwardedProto |= Ascii_EqualIgnoringCase(field.name, kForwardedProto);
   }
   std::string out;
   out.reserve(head.GetText().size() + edits.target.size() +
               GetMaxHeadGrowth(0, edits.certificate.size()));
   out.append(head.GetMethod()).append(" ").append(edits.target);
   out.append(head.GetVersionPart()).append("\r\n");
   for (RequestFieldReader reader = head.GetFields(); reader.Next(field);) {
      if (ClaimsIdentity(field.name) ||
          (edits.removeUpgrade && Ascii_EqualIgnoringCase(field.name, "Upgrade"))) {
         continue;
      }
      if (field.name.data() == lastForwardedFor) {
         out.append(field.line.substr(0, field.line.size() - 2));
         out.append(field.value.empty() ? " " : ", ").append(edits.peerAddress).append("\r\n");
      } else if (Ascii_EqualIgnoringCase(field.name, "Connection")) {
         if (const std::string kept = WithoutNeededFields(field.value); !kept.empty()) {
            const size_t valueAt = field.value.data() - field.line.data();
            out.append(field.line.substr(0, valueAt)).append(kept).append("\r\n");
         }
      } else {
         out.append(field.line);
      }
   }
   if (!lastForwardedFor) {
      AppendField(out, kForwardedFor, edits.peerAddress);
   }
   if (!hasForwardedProto) {
      AppendField(out, kForwardedProto, edits.isSecure ? "https" : "http");
   }
   if (!edits.certificate.empty()) {
      AppendField(out, kClientCertificate, edits.certificate);
   }
   return out.append("\r\n");
}

}  // namespace Tarvex::Http
