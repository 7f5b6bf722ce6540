#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/core/reader_writer.h"

namespace Tarvex::Xml {

// What a parser reports. Names arrive as written, prefixes and "xmlns" attributes included. A
// handler serves one parser.
class TARVEX_API XMLHandler : public virtual Object {
public:
   virtual void ProcessingInstruction(const std::string& target, const std::string& data) = 0;
   // `attributes` is a null-terminated array of names and values in turn.
   virtual void StartElement(const std::string& name, int32_t line, int32_t column,
                             const char** attributes) = 0;
   virtual void EndElement(const std::string& name) = 0;
   virtual void StartCData() = 0;
   virtual void EndCData() = 0;
   virtual void Comment(const std::string& text) = 0;
   // One text may arrive in several runs.
   virtual void Characters(const char* data, int32_t length) = 0;
   virtual void XmlDeclaration(const std::string& version, const std::string& encoding) = 0;
   // Stores the object that the parse will hand back.
   virtual void StartDocument(bool restricted, Ref<Object>& result) = 0;
   virtual void StartDocument(Ref<Object>& result) = 0;
   // Also called after a parse that failed.
   virtual void EndDocument() = 0;
};

// Reads XML text. A restricted parse, for text from outside, refuses what lets a short text stand
// for a long one (entities and default attributes) and keeps to the limits on length, nodes and
// depth. No parse reads other files: a document that needs them is refused. One parse at a time;
// may be used again whatever came of the last. With the document handler, the result is an
// Xml::Document. Throws XMLParseException.
class TARVEX_API XMLParser : public virtual Object {
public:
   virtual void Parse(const std::string& text, bool restricted, Ref<Object>& result) = 0;
   virtual void Parse(Reader* input, bool restricted, Ref<Object>& result) = 0;
   virtual void Parse(const std::string& text, Ref<Object>& result) = 0;
   virtual void Parse(Reader* input, Ref<Object>& result) = 0;
   virtual void SetHandler(XMLHandler* handler) = 0;
   virtual XMLHandler* GetHandler() = 0;
};

TARVEX_API void CreateXMLParser(XMLHandler* handler, Ref<XMLParser>& out);
// The handler that builds documents. It takes its limits from the application's configuration
// ("tarvex/xml/doc/maxChars", "maxNodes" and "maxDepth"); before there is an application, the
// defaults.
TARVEX_API void CreateXMLDocumentHandler(Ref<XMLHandler>& out);

class TARVEX_API XMLParseException : public Exception {
public:
   XMLParseException(const std::string& message, int32_t line) : Exception(message), _line(line) {}
   XMLParseException(const XMLParseException&) = default;
   TARVEX_EXCEPTION_COPIES(XMLParseException)

   int32_t GetLine() const { return _line; }

private:
   int32_t _line;
};

// A handler throws it to end a parse; it has logged the reason. Never leaves the parser.
TARVEX_EXCEPTION(ParsingAbortedException, Exception, "");

}  // namespace Tarvex::Xml
