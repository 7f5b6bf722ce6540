/*
 * Lends parsers out and keeps returned ones in a list guarded by the object's lock. Leasing takes
 * the longest idle parser, or makes one when none is idle, and wraps it in a lease that hands it
 * back through ReleaseParser.
 */
#include "tarvex/xml/parser_pool.h"

#include <list>

#include "tarvex/core/lockable_impl.h"

namespace Tarvex::Xml {

namespace {

class XMLParserPoolImpl : public System::LockableObjectImpl, public virtual XMLParserPool {
public:
   void LeaseParser(Ref<ParserLease>& lease) override {
      // A handler keeps the limits that were configured when it was made.
      Ref<XMLHandler> handler;
      CreateXMLDocumentHandler(handler);
      Ref<XMLParser> parser = TakeIdle();
      // An idle parser still has the handler from its last use, so it gets the fresh one here.
      if (parser) {
         parser->SetHandler(handler.Get());
      } else {
         CreateXMLParser(handler.Get(), parser);
      }
      lease = new ParserLease(this, parser.Get());
   }

   void ReleaseParser(XMLParser* parser) override {
      System::Synchronized lock(this);
      _idle.emplace_back(parser);
   }

private:
   Ref<XMLParser> TakeIdle() {
      System::Synchronized lock(this);
      Ref<XMLParser> parser;
      if (!_idle.empty()) {
         parser.Swap(_idle.front());
         _idle.pop_front();
      }
      return parser;
   }

   std::list<Ref<XMLParser>> _idle;  // longest idle first
};

}  // namespace

void CreateXMLParserPool(Ref<XMLParserPool>& out) {
   out = new XMLParserPoolImpl;
}

}  // namespace Tarvex::Xml
