#include "tarvex/xml/parser.h"

#include <expat.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

#include "tarvex/core/functor.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/rare_line.h"
#include "tarvex/xml/entity_references.h"

namespace Tarvex::Xml {

namespace {

using Service::LogDefault;
using Service::Logger;

constexpr int32_t kPieceSize = 32 * 1024;

// The C library's parser keeps all memory that it has ever needed. One that has read more than this
// is not used again, since idle parsers live long.
constexpr int64_t kLargeDocument = 1 << 20;

// Default attributes may make a text so many times longer, beyond a size that harms nobody. The C
// library holds entities to the same. Each attribute also takes memory of its own.
constexpr int64_t kMostTimesLonger = 100;
constexpr int64_t kHarmlessSize = 8 << 20;
constexpr int64_t kAttributeSize = 64;

// In a restricted parse: the C library keeps a tag until it is whole, which no handler sees, and
// takes ten times the text of short attributes.
constexpr int64_t kLongestTag = 64 << 20;
constexpr int64_t kMostAttributes = 1 << 18;

class XMLParserImpl : public ObjectImpl, public virtual XMLParser {
public:
   explicit XMLParserImpl(XMLHandler* handler) : _handler(handler) { MakeExpat(); }

   void Parse(const std::string& text, bool restricted, Ref<Object>& result) override {
      std::string_view rest = text;
      Run(restricted, result, [&](char* buffer, int32_t size) {
         const size_t count = rest.copy(buffer, size);
         rest.remove_prefix(count);
         return count > 0 ? static_cast<int32_t>(count) : -1;
      });
   }
   void Parse(Reader* input, bool restricted, Ref<Object>& result) override {
      Run(restricted, result,
          [&](char* buffer, int32_t size) { return input->Read(buffer, size); });
   }
   void Parse(const std::string& text, Ref<Object>& result) override { Parse(text, false, result); }
   void Parse(Reader* input, Ref<Object>& result) override { Parse(input, false, result); }

   void SetHandler(XMLHandler* handler) override { _handler = handler; }
   XMLHandler* GetHandler() override { return _handler.Get(); }

private:
   struct FreeExpat {
      void operator()(XML_Parser parser) const { XML_ParserFree(parser); }
   };

   void MakeExpat();
   void SetCallbacks();
   void SetDeclarationCallbacks();

   // `read` fills a buffer as Reader::Read does.
   template <typename Read>
   void Run(bool restricted, Ref<Object>& result, Read read) {
      if (!_expat) {
         MakeExpat();
      }
      XML_ParserReset(_expat.get(), nullptr);
      SetCallbacks();
      SetDeclarationCallbacks();
      _restricted = restricted;
      _length = 0;
      _depth = 0;
      _hasDoctype = false;
      _defaultsSize = 0;
      _entities.Clear();
      const ScopeGuard release([this] {
         if (_length > kLargeDocument) {
            _expat.reset();
            _names = std::vector<std::string>();
         }
      });
      Ref<Object> document;
      try {
         _handler->StartDocument(restricted, document);
         Feed(read);
      } catch (...) {
         try {
            _handler->EndDocument();
         } catch (...) {
            // What was wrong first is what the caller gets to know.
         }
         throw;
      }
      _handler->EndDocument();
      result = std::move(document);
   }

   template <typename Read>
   void Feed(Read read) {
      int32_t unfinished = 0;
      int64_t attributes = 0;  // at most, of a long unfinished tag
      bool isEnd = false;
      while (!isEnd) {
         // The start of an unfinished tag is scanned anew with each piece. A long one gets pieces
         // as long as itself, so that the time for it does not grow with the square of its length.
         const int32_t size = std::max(kPieceSize, unfinished);
         const int32_t least = unfinished > kPieceSize ? size : 0;
         char* buffer = static_cast<char*>(XML_GetBuffer(_expat.get(), size));
         Check(buffer ? XML_STATUS_OK : XML_STATUS_ERROR);
         int32_t filled = 0;
         do {
            const int32_t count = read(buffer + filled, size - filled);
            isEnd = count < 0;
            filled += std::max(count, 0);
         } while (!isEnd && filled < least);
         _length += filled;
         attributes = least > 0 ? attributes + std::count(buffer, buffer + filled, '=') : 0;
         if (_restricted && attributes > kMostAttributes) {
            static constinit Service::RareLine line;
            LogRefusal(line, "XML tag has too many attributes (max: %1)", kMostAttributes);
            throw XMLParseException("parsing aborted", GetLine());
         }
         Check(XML_ParseBuffer(_expat.get(), filled, isEnd));
         unfinished = static_cast<int32_t>(_length - XML_GetCurrentByteIndex(_expat.get()));
         if (_restricted && unfinished > kLongestTag) {
            static constinit Service::RareLine line;
            LogRefusal(line, "XML tag too long: %1 (max: %2)", unfinished, kLongestTag);
            throw XMLParseException("parsing aborted", GetLine());
         }
      }
   }

   // Strangers can cause those of restricted parses.
   template <typename... Arguments>
   void LogRefusal(Service::RareLine& line, const char* format, const Arguments&... arguments) {
      LogDefault(_restricted ? line.GetLevel(Logger::kWarning, Logger::kVerbose) : Logger::kError,
                 format, arguments...);
   }

   void Check(XML_Status status) {
      if (status == XML_STATUS_ERROR) {
         const char* text = XML_ErrorString(XML_GetErrorCode(_expat.get()));
         throw XMLParseException(text ? text : "Unknown XML_Parse failure", GetLine());
      }
   }

   int32_t GetLine() const { return static_cast<int32_t>(XML_GetCurrentLineNumber(_expat.get())); }
   int32_t GetColumn() const {
      return static_cast<int32_t>(XML_GetCurrentColumnNumber(_expat.get()));
   }

   const std::string& OpenName(const char* name) {
      if (_depth == _names.size()) {
         _names.emplace_back();
      }
      return _names[_depth++] = name;
   }

   // What the document says at the place of the event.
   std::string_view GetMarkup() const {
      int offset = 0, size = 0;
      const char* const buffer = XML_GetInputContext(_expat.get(), &offset, &size);
      const int length = XML_GetCurrentByteCount(_expat.get());
      return buffer ? std::string_view(buffer + offset, length) : std::string_view();
   }

   // The literal that stands behind the event, where the C library tells of a default value.
   std::string_view GetLiteralBehind() const {
      int offset = 0, size = 0;
      const char* const buffer = XML_GetInputContext(_expat.get(), &offset, &size);
      if (!buffer) {
         return {};
      }
      const std::string_view rest =
            std::string_view(buffer, size).substr(offset + XML_GetCurrentByteCount(_expat.get()));
      const size_t start = rest.find_first_of("'\"");
      return start == rest.npos ? std::string_view()
                                : rest.substr(start, rest.find(rest[start], start + 1) - start);
   }

   // Of a document with declarations: that all of each value is there, and no more than was meant.
   void CheckAttributes(const char** attributes) {
      if (_entities.LacksEntityFor(GetMarkup())) {
         static constinit Service::RareLine line;
         LogRefusal(line, "An XML attribute refers to an entity that is not defined.");
         throw ParsingAbortedException();
      }
      for (attributes += XML_GetSpecifiedAttributeCount(_expat.get()); *attributes; ++attributes) {
         _defaultsSize += static_cast<int64_t>(strlen(*attributes)) + kAttributeSize / 2;
      }
      if (_defaultsSize > kHarmlessSize && _defaultsSize / kMostTimesLonger > _length) {
         LogDefault(Logger::kError, "XML default attributes make the document too long.");
         throw ParsingAbortedException();
      }
   }

   void Stop() {
      XML_StopParser(_expat.get(), XML_FALSE);
      // The end of an empty element would still be reported.
      XML_SetEndElementHandler(_expat.get(), nullptr);
   }

   // Calls the handler for an event. No exception may cross the C library: the parse stops instead.
   template <typename Function>
   void Report(Function function) {
      try {
         function(_handler.Get());
      } catch (const ParsingAbortedException&) {
         Stop();
      } catch (const Exception& exception) {
         LogDefault(Logger::kError, "Unexpected exception parsing XML document: %1",
                    static_cast<const Throwable*>(&exception));
         Stop();
      } catch (...) {
         LogDefault(Logger::kError, "Unknown exception parsing XML document");
         Stop();
      }
   }

   static XMLParserImpl& Self(void* data) { return *static_cast<XMLParserImpl*>(data); }

   Ref<XMLHandler> _handler;
   std::unique_ptr<XML_ParserStruct, FreeExpat> _expat;
   bool _restricted = false;
   int64_t _length = 0;  // what the running parse has read
   bool _hasDoctype = false;
   int64_t _defaultsSize = 0;  // of the attributes that stand in no tag
   EntityReferences _entities;
   // The names of the open elements, for their ends. The strings behind them are used again.
   std::vector<std::string> _names;
   size_t _depth = 0;
};

void XMLParserImpl::MakeExpat() {
   _expat.reset(XML_ParserCreate_MM(nullptr, nullptr, nullptr));
   if (!_expat) {
      ThrowOutOfMemorySystemError();
   }
}

void XMLParserImpl::SetCallbacks() {
   const XML_Parser expat = _expat.get();
   XML_SetUserData(expat, this);
   XML_SetElementHandler(
         expat,
         [](void* data, const char* name, const char** attributes) {
            XMLParserImpl& self = Self(data);
            self.Report([&](XMLHandler* handler) {
               if (self._hasDoctype) {
                  self.CheckAttributes(attributes);
               }
               const std::string& opened = self.OpenName(name);
               handler->StartElement(opened, self.GetLine(), self.GetColumn(), attributes);
            });
         },
         [](void* data, const char*) {
            XMLParserImpl& self = Self(data);
            self.Report(
                  [&](XMLHandler* handler) { handler->EndElement(self._names[--self._depth]); });
         });
   XML_SetProcessingInstructionHandler(expat, [](void* data, const char* target, const char* text) {
      Self(data).Report([&](XMLHandler* handler) { handler->ProcessingInstruction(target, text); });
   });
   XML_SetCdataSectionHandler(
         expat,
         [](void* data) { Self(data).Report([](XMLHandler* handler) { handler->StartCData(); }); },
         [](void* data) { Self(data).Report([](XMLHandler* handler) { handler->EndCData(); }); });
   XML_SetCommentHandler(expat, [](void* data, const char* text) {
      Self(data).Report([&](XMLHandler* handler) { handler->Comment(text); });
   });
   XML_SetCharacterDataHandler(expat, [](void* data, const char* text, int length) {
      Self(data).Report([&](XMLHandler* handler) { handler->Characters(text, length); });
   });
   XML_SetXmlDeclHandler(expat, [](void* data, const char* version, const char* encoding, int) {
      Self(data).Report([&](XMLHandler* handler) {
         handler->XmlDeclaration(version ? version : "", encoding ? encoding : "");
      });
   });
}

void XMLParserImpl::SetDeclarationCallbacks() {
   const XML_Parser expat = _expat.get();
   // Entities and default attributes let a short text stand for a very long one.
   XML_SetStartDoctypeDeclHandler(expat, [](void* data, const char*, const char*, const char*,
                                            int) { Self(data)._hasDoctype = true; });
   XML_SetEntityDeclHandler(expat, [](void* data, const char* name, int isParameter,
                                      const char* text, int length, const char*, const char*,
                                      const char*, const char*) {
      XMLParserImpl& self = Self(data);
      if (!isParameter) {
         self.Report([&](XMLHandler*) {
            self._entities.Declare(name, text ? std::string_view(text, length) : "");
         });
      }
      if (self._restricted) {
         static constinit Service::RareLine line;
         self.LogRefusal(line,
                         "XML entity \"%1\" was defined in the input.\nThe parser is configured "
                         "to reject XML entity definitions.",
                         name);
         self.Stop();
      }
   });
   XML_SetAttlistDeclHandler(expat, [](void* data, const char*, const char* name, const char*,
                                       const char* value, int) {
      XMLParserImpl& self = Self(data);
      if (value) {
         self.Report([&](XMLHandler*) { self._entities.AddDefault(self.GetLiteralBehind()); });
      }
      if (self._restricted && value) {
         static constinit Service::RareLine line;
         self.LogRefusal(
               line,
               "XML attribute \"%1\" was given a default value in the input.\nThe parser is "
               "configured to reject default values.",
               name);
         self.Stop();
      }
   });
   // Nothing outside the document is read. What a reference to it stands for would be missing from
   // the result without a word.
   XML_SetExternalEntityRefHandler(
         expat, [](XML_Parser, const char*, const char*, const char*, const char*) -> int {
            return XML_STATUS_ERROR;
         });
   XML_SetSkippedEntityHandler(expat, [](void* data, const char* name, int isParameter) {
      if (!isParameter) {
         static constinit Service::RareLine line;
         Self(data).LogRefusal(line, "XML entity \"%1\" is not defined in the input.", name);
         Self(data).Stop();
      }
   });
}

}  // namespace

void CreateXMLParser(XMLHandler* handler, Ref<XMLParser>& out) {
   out = new XMLParserImpl(handler);
}

}  // namespace Tarvex::Xml
