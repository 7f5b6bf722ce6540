/*
 * Gives a document handler to a parser and returns what the parse yields, or null if that isn't an
 * Xml::Document.
 */
#pragma once

#include <string>

#include "tarvex/xml/node.h"
#include "tarvex/xml/parser.h"

inline Tarvex::Ref<Tarvex::Xml::Document> ParseDocument(const std::string& text) {
   using namespace Tarvex;
   Ref<Xml::XMLHandler> handler;
   Xml::CreateXMLDocumentHandler(handler);
   Ref<Xml::XMLParser> parser;
   Xml::CreateXMLParser(handler.Get(), parser);
   Ref<Object> document;
   parser->Parse(text, document);
   return dynamic_cast<Xml::Document*>(document.Get());
}
