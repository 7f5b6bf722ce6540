#pragma once

#include "tarvex/xml/parser.h"

namespace Tarvex::Xml {

// Keeps parsers for the next document, since each costs an allocation of some size. Any thread may
// lease one; a leased parser is its holder's alone, and has the limits that are configured now.
class TARVEX_API XMLParserPool : public virtual Object {
public:
   class ParserLease;

   virtual void LeaseParser(Ref<ParserLease>& lease) = 0;
   virtual void ReleaseParser(XMLParser* parser) = 0;
};

// Gives the parser back when the last reference goes.
class TARVEX_API XMLParserPool::ParserLease : public ObjectImpl {
public:
   ParserLease(XMLParserPool* pool, XMLParser* parser) : _parser(parser), _pool(pool) {}

   XMLParser* GetParser() const { return _parser.Get(); }

protected:
   void FinalDecRef() override { _pool->ReleaseParser(_parser.Get()); }

private:
   const Ref<XMLParser> _parser;
   const Ref<XMLParserPool> _pool;
};

TARVEX_API void CreateXMLParserPool(Ref<XMLParserPool>& out);

}  // namespace Tarvex::Xml
