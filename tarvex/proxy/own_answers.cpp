#include "tarvex/proxy/own_answers.h"

#include <algorithm>

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/string_util.h"
#include "tarvex/http/message/header_text.h"
#include "tarvex/http/message/html_escape.h"
#include "tarvex/http/message/http_date.h"
#include "tarvex/http/message/uri.h"

namespace Tarvex::Http {

namespace {

std::string Build(const ResponseCode::Info& status, std::string_view fields, AnswerBody body,
                  const System::DateTime& now) {
   std::string reason = status.reason;
   std::replace_if(
         reason.begin(), reason.end(),
         [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 127; }, ' ');
   std::string date = ASPrint("%1", HttpDateFormatter(now));
   if (const size_t day = date.find(" 0"); day == date.find(' ')) {
      date.erase(day + 1, 1);  // clients have always got the day without a leading zero
   }
   const std::string page = body == AnswerBody::kNone
                                  ? ""
                                  : ASPrint("<HTML><BODY><H1>%1 %2</H1></BODY></HTML>", status.code,
                                            HTMLEscape(reason));
   return StringUtil::StrCat(
         ASPrint("HTTP/1.1 %1 %2\r\nDate: %3\r\n", status.code, reason, date), fields,
         ASPrint("Content-Type: text/html\r\nContent-Length: %1\r\n\r\n", page.size()),
         body == AnswerBody::kPage ? page : "");
}

}  // namespace

std::string BuildResponse(const ResponseCode::Info& status, AnswerBody body, bool close,
                          const System::DateTime& now) {
   return Build(status, close ? "Connection: close\r\n" : "", body, now);
}

std::string BuildRedirectResponse(int32_t code, const std::string& url, AnswerBody body,
                                  const System::DateTime& now) {
   CheckHeaderText(url);
   return Build(code == ResponseCode::MovedPermanently.code ? ResponseCode::MovedPermanently
                                                            : ResponseCode::Found,
                ASPrint("Location: %1\r\nConnection: close\r\n", url), body, now);
}

std::string BuildRedirectUrl(bool https, const std::string& host, int32_t port,
                             const std::string& path) {
   if (host.empty()) {
      throw InvalidArgumentException("host is empty");
   }
   if (port < -1 || port > 65535) {
      throw InvalidArgumentException(
            ASPrint("port value %1 is not valid (valid values are [0..65535] and -1)", port));
   }
   const bool isAddress = host.find(':') != host.npos;
   return StringUtil::StrCat(https ? "https://" : "http://", isAddress ? "[" : "", host,
                             isAddress ? "]" : "", port < 0 ? "" : ":" + std::to_string(port),
                             path.empty() || path.starts_with('/') ? "" : "/", path);
}

std::string HostFromHeader(const ProxiedHead& head) {
   std::string host;
   if (const auto value = head.FindField("Host"); value && !value->empty()) {
      bool secure;
      int port;
      std::string path;
      ParseHttpURL(std::string(*value), secure, host, port, path);
   }
   return host;
}

}  // namespace Tarvex::Http
