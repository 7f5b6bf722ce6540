#include <algorithm>
#include <cstring>

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/string_util.h"
#include "tarvex/http/client/client_request_impl.h"
#include "tarvex/http/client/client_settings_impl.h"
#include "tarvex/http/message/header_text.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Http {

ClientRequestImpl::ClientRequestImpl(HttpMethod method, const std::string& uri)
      : _method(method), _uri(uri) {
   CheckHeaderText(uri);
   CreateWriteReadBuffer(_body);
}

void ClientRequestImpl::SetField(const std::string& name, const std::string& value) {
   CheckHeaderText(name);
   CheckHeaderText(value);
   _fields[name] = value;
}

const std::string* ClientRequestImpl::FindField(std::string_view name) const {
   const auto found = std::find_if(_fields.begin(), _fields.end(), [&](const auto& field) {
      return Ascii_EqualIgnoringCase(field.first, name);
   });
   return found == _fields.end() ? nullptr : &found->second;
}

bool ClientRequestImpl::EndsConnection() const {
   const std::string* const options = FindField("Connection");
   return GetHttpVersion() == "HTTP/1.0" || (options && ListHasWord(*options, "close"));
}

void ClientRequestImpl::SetSenderFields(const std::string& host, const std::string& cookies) {
   CheckHeaderText(host);
   CheckHeaderText(cookies);
   _senderFields = {{"Host", host}};
   if (!cookies.empty()) {
      _senderFields["Cookie"] = cookies;
   }
}

void ClientRequestImpl::Reset() {
   _headWritten = false;
   if (_bodyStarted) {
      _body->Rewind();
      _bodyStarted = false;
   }
}

int32_t ClientRequestImpl::Read(char* buffer, int32_t length) {
   if (!_headWritten) {
      _head = EncodeHead();
      _headPosition = 0;
      _headWritten = true;
   }
   if (_headPosition < _head.size()) {
      const size_t count = std::min<size_t>(std::max(length, 0), _head.size() - _headPosition);
      memcpy(buffer, _head.data() + _headPosition, count);
      _headPosition += count;
      return static_cast<int32_t>(count);
   }
   _bodyStarted = true;
   return _body->Read(buffer, length);
}

void ClientRequestImpl::Write(const char* data, int32_t length) {
   if (_headWritten) {
      throw IOException();
   }
   _body->Write(data, length);
   _contentLength += length;
}

std::string ClientRequestImpl::EncodeHead() const {
   switch (_method) {
      case HTTP_METHOD_GET:
      case HTTP_METHOD_HEAD:
      case HTTP_METHOD_POST:
      case HTTP_METHOD_PUT:
      case HTTP_METHOD_DELETE:
      case HTTP_METHOD_CONNECT:
         break;
      default:
         throw NotSupportedException();
   }
   std::string head =
         StringUtil::StrCat(httpMethodNames[_method], " ", _uri, " ", GetHttpVersion(), "\r\n",
                            FindField("User-Agent") ? "" : GetUserAgentHeader());
   if (_contentLength > 0) {
      AppendToString(head, "Content-Length: %1\r\n", _contentLength);
   }
   std::map<std::string, std::string> fields(_senderFields);
   fields.insert(_fields.begin(), _fields.end());
   for (const auto& [name, value] : fields) {
      if (_contentLength == 0 || !Ascii_EqualIgnoringCase(name, "Content-Length")) {
         head += name;
         head += ": ";
         head += value;
         head += "\r\n";
      }
   }
   return head += "\r\n";
}

void CreateHttpRequest(HttpMethod method, const std::string& uri, Ref<ClientRequest>& out) {
   out = new ClientRequestImpl(method, uri);
}

}  // namespace Tarvex::Http
