/*
 * Checks how envelopes are taken apart and how nodes and faults are written, on strings in memory
 * and without a server. One table of texts goes through ParseSoapBody by way of a helper that
 * folds its results, or its error, into one string. A second table sends bytes that XML cannot
 * hold through WriteBodyNodes.
 */
#include "tarvex/soap/envelope.h"

#include <gtest/gtest.h>

#include "tarvex/core/reader_writer.h"

using namespace Tarvex;
using namespace Tarvex::Soap;

namespace {

constexpr char kNamespace[] = "http://schemas.xmlsoap.org/soap/envelope/";

// The parts as "namespace name of the body, name of the header", or the error.
std::string Parse(const std::string& text) {
   Ref<StringReader> reader;
   CreateStringReader(text, reader);
   Ref<Xml::ElementNode> body;
   Ref<Xml::Node> header;
   // ParseSoapBody leaves this unchanged for a body without a namespace, so "none" in a result
   // shows that it was not touched.
   std::string bodyNamespace = "none";
   try {
      ParseSoapBody(nullptr, reader.Get(), body, header, bodyNamespace);
   } catch (const InvalidRequestException& exception) {
      return exception.what();
   }
   auto* const element = dynamic_cast<Xml::ElementNode*>(header.Get());
   return bodyNamespace + " " + body->GetName() + ", " + (element ? element->GetName() : "none");
}

TEST(SoapEnvelopeTest, FindsBodyAndHeaderOrSaysWhatIsWrong) {
   const std::string e = std::string("<e:Envelope xmlns:e='") + kNamespace + "'>";
   const std::string end = "</e:Envelope>";
   const std::string plain = std::string("<Envelope xmlns='") + kNamespace + "'>";
   std::string deep;
   // Gives 600,000 characters of nested elements that are never closed; they must end in an error,
   // not in an exhausted stack.
   for (int i = 0; i < 200'000; ++i) {
      deep += "<a>";
   }
   // In the case with two bodies, o:Body wins because it comes first, although its namespace is
   // not that of SOAP, and Header is found without a prefix and after both. The result starts with
   // "none" because xmlns:o does not apply to the unprefixed element inside.
   const struct {
      std::string text, result;
   } cases[] = {
         {e + "<e:Header/><e:Body> <!-- c --> <p:ping xmlns:p='urn:p'/><q/></e:Body>" + end,
          "urn:p ping, Header"},
         {plain + "<Body><ping/></Body></Envelope>", std::string(kNamespace) + " ping, none"},
         {e + "<x/><o:Body xmlns:o='urn:o'><one/></o:Body><e:Body><two/></e:Body><Header/>" + end,
          "none one, Header"},
         {e + "<e:Body><u:ping/></e:Body>" + end, "none ping, none"},
         {e + "<e:Body> <!-- c --></e:Body>" + end, "SOAP Body is empty"},
         {e + "<e:Header/>" + end, "SOAP envelope missing Body element"},
         {"<Envelope><Body><a/></Body></Envelope>", "Missing SOAP Envelope element"},
         {"<e:Envelope xmlns:e='http://www.w3.org/2003/05/soap-envelope'><e:Body><a/></e:Body>" +
                end,
          "Missing SOAP Envelope element"},
         {e + "\n<e:Body><ping>", "at line number 2, "},
         {"", "at line number 1, "},
         // Small texts that would become large ones, and files of this machine.
         {"<!DOCTYPE e [<!ENTITY a 'aaaaaaaaaa'><!ENTITY b '&a;&a;&a;&a;&a;&a;'>]>" + e +
                "<e:Body><a>&b;</a></e:Body>" + end,
          "at line number 1, "},
         {"<!DOCTYPE e [<!ENTITY a SYSTEM 'file:///etc/passwd'>]>" + e +
                "<e:Body><a>&a;</a></e:Body>" + end,
          "at line number 1, "},
         {e + "<e:Body>" + deep, "at line number 1, "},
   };
   for (const auto& item : cases) {
      const std::string result = Parse(item.text);
      // An expected text that ends in ", " is only the beginning of the message; any other must
      // match in full.
      EXPECT_TRUE(item.result.ends_with(", ") ? result.starts_with(item.result)
                                              : result == item.result)
            << item.text.substr(0, 200) << ": " << result;
   }
}

TEST(SoapEnvelopeTest, ABodyIsReadableWhateverItsTextsHold) {
   // A byte that cannot stand in XML becomes % and two hex digits, while valid characters beside
   // it stay. U+FFFE and U+FFFF are proper UTF-8 but no XML characters; ed a0 80 encodes a
   // surrogate, and the c3 after it lacks its second byte.
   const std::pair<std::string, std::string> cases[] = {
         {"caf\xe9!", "caf%e9!"},
         {std::string("\0a", 2), "%00a"},
         {"\xef\xbf\xbe\xef\xbf\xbf", "%ef%bf%be%ef%bf%bf"},
         {"\xed\xa0\x80\xc3", "%ed%a0%80%c3"},
         {"\x01\xc3\xa9\xf0\x9f\x98\x80", "%01\xc3\xa9\xf0\x9f\x98\x80"},
         {std::string(5'000, '\xe9'), [] {
             std::string text;
             for (int i = 0; i < 5'000; ++i) {
                text += "%e9";
             }
             return text;
          }()}};
   for (const auto& [text, written] : cases) {
      Ref<Xml::ElementNode> element;
      Xml::CreateElementNode("", "a", element);
      Ref<Xml::TextNode> content;
      Xml::CreateTextNode(content);
      content->SetText(text);
      element->AppendChild(content.Get());
      element->SetAttribute("b", text);
      const Ref<StringWriter> writer = CreateStringWriter();
      WriteBodyNodes(element.Get(), writer.Get(), Service::GetDefaultLoggerSafe());
      EXPECT_EQ("<a b=\"" + written + "\">" + written + "</a>", writer->GetString());
   }
}

TEST(SoapEnvelopeTest, AFaultHasAKnownCode) {
   Ref<Xml::Node> fault;
   // The known codes run from 0 to 3, so these are the nearest values on either side.
   EXPECT_THROW(BuildFaultNode(FaultCode{4}, "s", "a", nullptr, fault), InvalidArgumentException);
   EXPECT_THROW(BuildFaultNode(FaultCode{-1}, "s", "a", nullptr, fault), InvalidArgumentException);
   EXPECT_FALSE(fault);
}

}  // namespace
