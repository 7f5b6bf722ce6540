#pragma once

#include <string>
#include <string_view>

#include "tarvex/soap/soap.h"

// The texts and elements that all replies share.
namespace Tarvex::Soap {

// What stands before and behind the body. Clients compare it byte for byte.
inline constexpr std::string_view kEnvelopeStart =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
      "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
      " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
      " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
      " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n"
      "<soapenv:Body>\n";
inline constexpr std::string_view kEnvelopeEnd = "\n</soapenv:Body>\n</soapenv:Envelope>";

// InvalidArgumentException for a code that is none.
void BuildFaultNode(FaultCode code, const std::string& faultString, const std::string& faultActor,
                    Xml::Node* detail, Ref<Xml::Node>& fault);
void BuildFaultDetailNode(Ref<Xml::ElementNode>& detail);

inline void WriteText(Writer* writer, std::string_view text) {
   writer->Write(text.data(), static_cast<int32_t>(text.size()));
}

// Writes the node, which may be null, and its next siblings.
void WriteBodyNodes(Xml::Node* first, Writer* writer, Service::Logger* logger);

}  // namespace Tarvex::Soap
