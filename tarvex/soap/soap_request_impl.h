#pragma once

#include <algorithm>
#include <memory>
#include <optional>
#include <string>

#include "tarvex/http/server/request.h"
#include "tarvex/soap/body_turns.h"
#include "tarvex/soap/soap.h"

namespace Tarvex::Soap {

// What of a request's body has been read before its dispatcher gets it.
struct BodyStart {
   std::string data;
   // Of a large one, held until it has been read to its end.
   std::shared_ptr<BodyTurn> turn;
};

class SoapRequestImpl : public ObjectImpl, public virtual SoapRequest {
public:
   SoapRequestImpl(Http::Request* request, const std::optional<std::string>& soapAction,
                   const std::optional<std::string>& userAgent,
                   const std::optional<std::string>& client, BodyStart start)
         : _request(request),
           _soapAction(soapAction),
           _userAgent(userAgent),
           _client(client),
           _start(std::move(start)) {}

   int32_t Read(char* buffer, int32_t length) override;
   void Close() override { _request->Close(); }
   bool GetSoapAction(std::string& action) override { return Get(_soapAction, action); }
   bool GetUserAgent(std::string& agent) override { return Get(_userAgent, agent); }
   bool GetOstrelClient(std::string& client) override { return Get(_client, client); }
   void AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) override;

   // Null for a small one, and once it has ended.
   std::shared_ptr<BodyTurn> GetTurn() const { return _start.turn; }
   // The body has been parsed, or refused; text and document took so much.
   void EndParse(int64_t size) {
      _start.turn.reset();
      _parsedSize = std::max(_parsedSize, size);
   }
   int64_t GetParsedSize() const { return _parsedSize; }
   // Null for a request of another kind than our server's.
   System::Stream* GetStream() const;
   // What the client did, or left undone, has ended the request.
   void Fail();

private:
   static bool Get(const std::optional<std::string>& text, std::string& out);

   // Takes bytes that were read before.
   int32_t Take(char* buffer, int32_t length);
   int32_t ReadInTurn(char* buffer, int32_t length);

   const Ref<Http::Request> _request;
   const std::optional<std::string> _soapAction;
   const std::optional<std::string> _userAgent;
   const std::optional<std::string> _client;
   BodyStart _start;
   size_t _taken = 0;
   int64_t _parsedSize = 0;
};

}  // namespace Tarvex::Soap
