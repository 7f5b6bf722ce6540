#include "tarvex/xml/parser.h"

#include <expat.h>

#include <memory>

#include "tarvex/core/functor.h"
#include "tarvex/core/logger.h"

namespace Tarvex::Xml {

namespace {

using Service::LogDefault;
using Service::Logger;

constexpr int32_t kChunk = 10240;

class XMLParserImpl : public ObjectImpl, public virtual XMLParser {
public:
   explicit XMLParserImpl(XMLHandler* handler)
         : _handler(handler), _expat(XML_ParserCreate_MM(nullptr, nullptr, nullptr)) {
      if (!_expat) {
         ThrowOutOfMemorySystemError();
      }
   }
   ~XMLParserImpl() override { XML_ParserFree(_expat); }

   void Parse(const std::string& text, bool restricted, Ref<Object>& result) override {
      Run(restricted, result, [&] {
         // In pieces, since the parser keeps a copy of what it gets.
         size_t begin = 0;
         while (text.size() - begin > kChunk) {
            Check(XML_Parse(_expat, text.data() + begin, kChunk, false));
            begin += kChunk;
         }
         Check(XML_Parse(_expat, text.data() + begin, static_cast<int>(text.size() - begin), true));
      });
   }
   void Parse(Reader* input, bool restricted, Ref<Object>& result) override {
      Run(restricted, result, [&] {
         int32_t count = 0;
         while (count >= 0) {
            // Reads straight into the parser's own buffer.
            void* buffer = XML_GetBuffer(_expat, kChunk);
            Check(buffer ? XML_STATUS_OK : XML_STATUS_ERROR);
            count = input->Read(static_cast<char*>(buffer), kChunk);
            Check(XML_ParseBuffer(_expat, count < 0 ? 0 : count, count < 0));
         }
      });
   }
   void Parse(const std::string& text, Ref<Object>& result) override { Parse(text, false, result); }
   void Parse(Reader* input, Ref<Object>& result) override { Parse(input, false, result); }

   void SetHandler(XMLHandler* handler) override { _handler = handler; }
   XMLHandler* GetHandler() override { return _handler.Get(); }

private:
   void Prepare();

   template <typename Function>
   void Run(bool restricted, Ref<Object>& result, Function feed) {
      Prepare();
      _restricted = restricted;
      Ref<Object> document;
      {
         ScopeGuard end([this] { _handler->EndDocument(); });
         _handler->StartDocument(restricted, document);
         feed();
      }
      result = std::move(document);
   }

   void Check(XML_Status status) {
      if (status == XML_STATUS_ERROR) {
         const char* text = XML_ErrorString(XML_GetErrorCode(_expat));
         throw XMLParseException(text ? text : "Unknown XML_Parse failure",
                                 static_cast<int32_t>(XML_GetCurrentLineNumber(_expat)));
      }
   }

   // Calls the handler for an event. No exception may cross the C library: the parse stops instead.
   template <typename Function>
   void Report(Function function) {
      try {
         function(_handler.Get());
      } catch (const ParsingAbortedException&) {
         XML_StopParser(_expat, XML_FALSE);
      } catch (const Exception& exception) {
         LogDefault(Logger::kError, "Unexpected exception parsing XML document: %1",
                    static_cast<const Throwable*>(&exception));
         XML_StopParser(_expat, XML_FALSE);
      } catch (...) {
         LogDefault(Logger::kError, "Unknown exception parsing XML document");
         XML_StopParser(_expat, XML_FALSE);
      }
   }

   static XMLParserImpl& Self(void* data) { return *static_cast<XMLParserImpl*>(data); }

   Ref<XMLHandler> _handler;
   const XML_Parser _expat;
   bool _restricted = false;
   std::string _name;  // reused, so that a name costs no allocation
};

void XMLParserImpl::Prepare() {
   XML_ParserReset(_expat, nullptr);
   XML_SetUserData(_expat, this);
   XML_SetElementHandler(
         _expat,
         [](void* data, const char* name, const char** attributes) {
            XMLParserImpl& self = Self(data);
            self.Report([&](XMLHandler* handler) {
               self._name = name;
               handler->StartElement(
                     self._name, static_cast<int32_t>(XML_GetCurrentLineNumber(self._expat)),
                     static_cast<int32_t>(XML_GetCurrentColumnNumber(self._expat)), attributes);
            });
         },
         [](void* data, const char* name) {
            XMLParserImpl& self = Self(data);
            self.Report([&](XMLHandler* handler) {
               self._name = name;
               handler->EndElement(self._name);
            });
         });
   XML_SetProcessingInstructionHandler(_expat, [](void* data, const char* target,
                                                  const char* text) {
      Self(data).Report([&](XMLHandler* handler) { handler->ProcessingInstruction(target, text); });
   });
   XML_SetCdataSectionHandler(
         _expat,
         [](void* data) { Self(data).Report([](XMLHandler* handler) { handler->StartCData(); }); },
         [](void* data) { Self(data).Report([](XMLHandler* handler) { handler->EndCData(); }); });
   XML_SetCommentHandler(_expat, [](void* data, const char* text) {
      Self(data).Report([&](XMLHandler* handler) { handler->Comment(text); });
   });
   XML_SetCharacterDataHandler(_expat, [](void* data, const char* text, int length) {
      Self(data).Report([&](XMLHandler* handler) { handler->Characters(text, length); });
   });
   XML_SetXmlDeclHandler(_expat, [](void* data, const char* version, const char* encoding, int) {
      Self(data).Report([&](XMLHandler* handler) {
         handler->XmlDeclaration(version ? version : "", encoding ? encoding : "");
      });
   });
   XML_SetEntityDeclHandler(_expat, [](void* data, const char* name, int, const char*, int,
                                       const char*, const char*, const char*, const char*) {
      XMLParserImpl& self = Self(data);
      if (self._restricted) {
         LogDefault(Logger::kError,
                    "XML entity \"%1\" was defined in the input.\nThe parser is configured to "
                    "reject XML "
                    "entity definitions.",
                    name);
         XML_StopParser(self._expat, XML_FALSE);
      }
   });
}

}  // namespace

void CreateXMLParser(XMLHandler* handler, Ref<XMLParser>& out) {
   out = new XMLParserImpl(handler);
}

}  // namespace Tarvex::Xml
