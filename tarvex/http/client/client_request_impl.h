#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "tarvex/http/client/client_request.h"

namespace Tarvex::Http {

class ClientRequestImpl : public ObjectImpl, public virtual ClientRequest {
public:
   ClientRequestImpl(HttpMethod method, const std::string& uri);

   const std::string& GetUri() override { return _uri; }
   void SetField(const std::string& name, const std::string& value) override;
   void Reset() override;
   int32_t Read(char* buffer, int32_t length) override;
   void Write(const char* data, int32_t length) override;
   void Close() override {}

   // The fields of whoever sends the request, for this one sending: they replace those before them
   // and hide the caller's "Host" and "Cookie". An empty cookie text hides nothing.
   void SetSenderFields(const std::string& host, const std::string& cookies);

   // The server may close behind the answer without a word.
   bool EndsConnection() const;

private:
   std::string EncodeHead() const;
   // In any case; null when there is none.
   const std::string* FindField(std::string_view name) const;

   const HttpMethod _method;
   const std::string _uri;
   std::map<std::string, std::string> _fields;
   std::map<std::string, std::string> _senderFields;
   int64_t _contentLength = 0;
   bool _headWritten = false;
   bool _bodyStarted = false;
   std::string _head;
   size_t _headPosition = 0;
   Ref<WriteReadBuffer> _body;
};

}  // namespace Tarvex::Http
