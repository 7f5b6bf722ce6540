#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "tarvex/http/server/request.h"
#include "tarvex/soap/body_spool.h"
#include "tarvex/soap/parse_queue.h"
#include "tarvex/soap/soap.h"

namespace Tarvex::Soap {

class SoapRequestImpl : public ObjectImpl, public virtual SoapRequest {
public:
   // All of the body has come. The turn is null for a small one.
   SoapRequestImpl(Http::Request* request, const std::optional<std::string>& soapAction,
                   const std::optional<std::string>& userAgent,
                   const std::optional<std::string>& client, const Ref<SpooledBody>& body,
                   const std::shared_ptr<ParseTurn>& turn)
         : _request(request),
           _soapAction(soapAction),
           _userAgent(userAgent),
           _client(client),
           _body(body),
           _turn(turn) {}

   int32_t Read(char* buffer, int32_t length) override;
   void Close() override { _request->Close(); }
   bool GetSoapAction(std::string& action) override { return Get(_soapAction, action); }
   bool GetUserAgent(std::string& agent) override { return Get(_userAgent, agent); }
   bool GetOstrelClient(std::string& client) override { return Get(_client, client); }
   void AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) override;

   // The body has been parsed, or refused; the document took so much.
   void EndParse(int64_t size) {
      _parsedSize += size + static_cast<int64_t>(_body->GetLength());
      EndTurn();
   }
   // What documents and their texts took.
   int64_t GetParsedSize() const { return _parsedSize; }
   // Others may parse. Any thread may call it, and more than once.
   void EndTurn() {
      if (_turn) {
         _turn->End();
      }
   }

private:
   static bool Get(const std::optional<std::string>& text, std::string& out);

   const Ref<Http::Request> _request;
   const std::optional<std::string> _soapAction;
   const std::optional<std::string> _userAgent;
   const std::optional<std::string> _client;
   const Ref<SpooledBody> _body;
   const std::shared_ptr<ParseTurn> _turn;
   std::atomic<int64_t> _parsedSize{0};
   std::atomic<bool> _isReading{false};
};

}  // namespace Tarvex::Soap
