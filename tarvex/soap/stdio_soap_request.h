#pragma once

#include <optional>
#include <string>

#include "tarvex/soap/soap.h"

namespace Tarvex::Soap {

// The one request of a process.
class StdioSoapRequest : public ObjectImpl, public virtual SoapRequest {
public:
   StdioSoapRequest(Service::Logger* logger, Reader* input, std::optional<std::string> soapAction)
         : _logger(logger), _input(input), _soapAction(std::move(soapAction)) {}

   int32_t Read(char* buffer, int32_t length) override { return _input->Read(buffer, length); }
   void Close() override { _input->Close(); }
   bool GetSoapAction(std::string& action) override;
   // Nobody tells.
   bool GetUserAgent(std::string&) override { return false; }
   bool GetOstrelClient(std::string&) override { return false; }
   void AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) override;

private:
   const Ref<Service::Logger> _logger;
   const Ref<Reader> _input;
   const std::optional<std::string> _soapAction;
};

// The part of an input that belongs to one request. An input that ends earlier is an error.
class LimitedReader : public ObjectImpl, public virtual Reader {
public:
   LimitedReader(Reader* input, uint64_t length) : _input(input), _left(length) {}

   int32_t Read(char* buffer, int32_t length) override;
   void Close() override { _input->Close(); }

private:
   const Ref<Reader> _input;
   uint64_t _left;
};

}  // namespace Tarvex::Soap
