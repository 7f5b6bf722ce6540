/*
 * Parses SOAP envelopes and builds and writes what goes into replies. Parsing borrows a parser
 * from a pool shared by the process, checks the root element and hands out the header and the
 * first element in the body; what a client got wrong in the envelope becomes an
 * InvalidRequestException. For replies, fault nodes are put together here, and WriteBodyNodes
 * sends nodes through a filter that escapes bytes XML cannot hold. The envelope around them is not
 * written here.
 */
#include "tarvex/soap/envelope.h"

#include <algorithm>
#include <iterator>

#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/soap/constants.h"
#include "tarvex/soap/soap_request_impl.h"
#include "tarvex/xml/document_handler.h"
#include "tarvex/xml/navigation.h"
#include "tarvex/xml/parser_pool.h"

namespace Tarvex::Soap {

using Xml::ElementNode;
using Xml::Node;

namespace {

constexpr std::string_view kEnvelopeNamespace = "http://schemas.xmlsoap.org/soap/envelope/";

Xml::XMLParserPool* GetParserPool() {
   // Never released: threads parse until the process ends.
   static const Ref<Xml::XMLParserPool>& pool = *[] {
      auto* const created = new Ref<Xml::XMLParserPool>;
      Xml::CreateXMLParserPool(*created);
      return created;
   }();
   return pool.Get();
}

// Names of files and outputs of commands may hold any bytes, and one that is no text in XML would
// make the whole envelope unreadable. Such bytes become "%" and two digits, as control characters
// do in every document.
class TextFilter : public ObjectImpl, public virtual Writer {
public:
   explicit TextFilter(Writer* writer) : _writer(writer) {}

   // Passes on runs of good text whole and breaks them only for an escape. For the bytes 61 FF 62
   // it writes "a", "%ff" and "b"; U+FFFE, which is valid UTF-8 but no character in XML, becomes
   // "%ef%bf%be".
   void Write(const char* data, int32_t length) override {
      const char* const end = data + length;
      const char* begin = data;  // of what can go as it is
      while (data != end) {
         char32_t letter = 0;
         const uint32_t size = CodeSet_GetUtf8(data, end, &letter);
         const bool isText = size > 0 && letter != 0 && letter != 0xFFFE && letter != 0xFFFF &&
                             (letter < 0xD800 || letter > 0xDFFF);
         // A size of 0 means that no letter could be read; one byte is then skipped, or the loop
         // would never end.
         const char* const next = data + std::max(size, 1U);
         if (!isText) {
            // The text before the bad bytes has to go out first to keep the order.
            Put(begin, data);
            begin = next;
            for (; data != next; ++data) {
               const auto byte = static_cast<uint8_t>(*data);
               const char escape[] = {'%', kLowerHexDigits[byte >> 4], kLowerHexDigits[byte & 15]};
               _writer->Write(escape, sizeof escape);
            }
         }
         data = next;
      }
      // Whatever follows the last escape is still unwritten, which is everything if there was
      // none.
      Put(begin, end);
   }
   void Close() override { _writer->Close(); }

private:
   void Put(const char* begin, const char* end) {
      if (begin != end) {
         _writer->Write(begin, static_cast<int32_t>(end - begin));
      }
   }

   Writer* const _writer;
};

void AppendTextElement(Node* parent, std::string_view name, std::string_view text) {
   Ref<ElementNode> element;
   Xml::CreateElementNode("", std::string(name), element);
   Ref<Xml::TextNode> content;
   Xml::CreateTextNode(content);
   content->SetText(std::string(text));
   element->AppendChild(content.Get());
   parent->AppendChild(element.Get());
}

}  // namespace

void ParseSoapEnvelope(Service::Logger*, Reader* reader, Ref<ElementNode>& envelope) {
   Ref<Object> document;
   try {
      // Declared before the guard and so destroyed after it: the guard asks the parser's handler
      // for the size of the document while the parser is still leased.
      Ref<Xml::XMLParserPool::ParserLease> lease;
      GetParserPool()->LeaseParser(lease);
      Xml::XMLParser* const parser = lease->GetParser();
      // What follows may wait for other requests, whose turn it is then.
      const ScopeGuard end([parser, request = dynamic_cast<SoapRequestImpl*>(reader)] {
         // Runs when Parse throws, too, so a request that fails does not keep its turn. A reader
         // of another kind gives null and has no turn to end.
         if (request) {
            request->EndParse(Xml::GetDocumentSize(parser->GetHandler()));
         }
      });
      parser->Parse(reader, true, document);
   } catch (const Xml::XMLParseException& exception) {
      throw InvalidRequestException(
            ASPrint("at line number %1, %2", exception.GetLine(), exception.what()));
   }
   envelope = dynamic_cast<Xml::Document&>(*document).GetRootElement();
   // Compares the namespace and not the prefix, which a client may choose freely. An envelope of
   // SOAP 1.2 has another namespace and is refused.
   if (envelope->GetExpandedName() !=
       Xml::ExpandedName{std::string(kEnvelopeNamespace), "Envelope"}) {
      throw InvalidRequestException("Missing SOAP Envelope element");
   }
}

void ParseSoapBody(Service::Logger* logger, Reader* reader, Ref<ElementNode>& body,
                   Ref<Node>& header, std::string& bodyNamespace) {
   Ref<ElementNode> envelope;
   ParseSoapEnvelope(logger, reader, envelope);
   // Stays null when there is no header, which is no error, unlike a missing body.
   header = envelope->FindChildElement("Header");
   ElementNode* const outer = envelope->FindChildElement("Body");
   if (!outer) {
      throw InvalidRequestException("SOAP envelope missing Body element");
   }
   Node* inner = outer->GetFirstChild();
   // Skips line breaks, other text and comments before the first element. Elements after that one
   // are not looked at.
   while (inner && inner->GetType() != Xml::kElement) {
      inner = inner->GetNextSibling();
   }
   if (!inner) {
      throw InvalidRequestException("SOAP Body is empty");
   }
   body = dynamic_cast<ElementNode*>(inner);
   Xml::GetNamespace(body.Get(), bodyNamespace);
}

void BuildFaultNode(FaultCode code, const std::string& faultString, const std::string& faultActor,
                    Node* detail, Ref<Node>& fault) {
   // The code is an index into kFaultCodeNames, so only 0 to 3 pass; an enum can hold other values
   // after a cast.
   if (code < 0 || code >= static_cast<int32_t>(std::size(kFaultCodeNames))) {
      throw InvalidArgumentException(ASPrint("Invalid SOAP fault code: %1", int32_t{code}));
   }
   Ref<ElementNode> element;
   // The prefix is not declared on this element. It gets its meaning from kEnvelopeStart, so the
   // fault has to be written inside that envelope.
   Xml::CreateElementNode("soapenv", "Fault", element);
   Node* const node = element.Get();
   AppendTextElement(node, kFaultCode, kFaultCodeNames[code]);
   AppendTextElement(node, kFaultString, faultString);
   // An empty actor leaves the element out, whereas an empty fault string still gets its element.
   if (!faultActor.empty()) {
      AppendTextElement(node, kFaultActor, faultActor);
   }
   if (detail) {
      node->AppendChild(detail);
   }
   fault = node;
}

void BuildFaultDetailNode(Ref<ElementNode>& detail) {
   Xml::CreateElementNode("", std::string(kFaultDetail), detail);
}

// One filter serves all siblings, and a null `first` writes nothing. The log gets the node itself,
// without the escapes of the filter.
void WriteBodyNodes(Node* first, Writer* writer, Service::Logger* logger) {
   const auto filter = MakeRef<TextFilter>(writer);
   for (Node* node = first; node; node = node->GetNextSibling()) {
      node->WriteIndented(filter.Get());
      LogTo(logger, Service::Logger::kTrivia, "Soap reply body:\n%1",
            static_cast<const Node*>(node));
   }
}

}  // namespace Tarvex::Soap
