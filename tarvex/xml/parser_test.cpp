/*
 * Tests the parser mostly by reading short documents and writing the tree back, so that comparing
 * texts covers both directions. The fixture makes one parser for a test and uses it for each Parse
 * there, so a good document after a refused one also shows that the parser recovers. The
 * restricted flag, on by default in Parse, stands for documents from outside, which meet tighter
 * limits on declarations, depth and attributes. The last test covers the pool.
 */
#include "tarvex/xml/parser.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include "tarvex/xml/navigation.h"
#include "tarvex/xml/parser_pool.h"

using namespace Tarvex;
using namespace Tarvex::Xml;

namespace {

class XmlParser : public testing::Test {
protected:
   XmlParser() {
      Ref<XMLHandler> handler;
      CreateXMLDocumentHandler(handler);
      CreateXMLParser(handler.Get(), _parser);
   }

   Ref<Document> Parse(const std::string& text, bool restricted = true) {
      Ref<Object> result;
      _parser->Parse(text, restricted, result);
      return Ref<Document>(dynamic_cast<Document*>(result.Get()));
   }

   static std::string Written(Node* node) {
      Ref<StringWriter> writer = CreateStringWriter();
      node->Write(writer.Get());
      return writer->GetString();
   }

   Ref<XMLParser> _parser;
};

std::string Nested(int depth) {
   std::string text;
   for (int i = 0; i < depth; ++i) {
      text += "<a>";
   }
   for (int i = 0; i < depth; ++i) {
      text += "</a>";
   }
   return text;
}

// Runs a function on a thread with the least stack that the library gives its threads.
template <typename Function>
void RunWithSmallStack(Function function) {
   pthread_attr_t attributes;
   pthread_attr_init(&attributes);
   pthread_attr_setstacksize(&attributes, 512 * 1024);
   pthread_t thread;
   // On failure ASSERT_EQ returns from here, so no join is tried on a thread that never started.
   // The thread gets a pointer to the local function object, which stays valid because the join
   // waits.
   ASSERT_EQ(pthread_create(
                   &thread, &attributes,
                   [](void* data) -> void* {
                      (*static_cast<Function*>(data))();
                      return nullptr;
                   },
                   &function),
             0);
   pthread_join(thread, nullptr);
   pthread_attr_destroy(&attributes);
}

}  // namespace

TEST_F(XmlParser, WhatItReadsIsWrittenUnchanged) {
   // Carriage return, line feed and tab must come back escaped in the attribute, while the line
   // feed in the text stays plain. Writing what was written once more must change nothing.
   const std::string text =
         "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
         "<?style a=b?><s:r a=\"&lt;&#13;&#10;&#9;\" xmlns:s=\"urn:s\">x &amp; \xC3\xA9&#13;\n"
         "<![CDATA[<raw> & ]]>tail<!--note--><s:e/><:e/><b><!----></b> </s:r><!--end-->\n";
   Ref<Document> document = Parse(text);
   const std::string written = Written(document.Get());
   EXPECT_EQ(written, text);
   EXPECT_EQ(Written(Parse(written).Get()), text);
}

TEST_F(XmlParser, JoinsRunsOfTextAndKeepsSectionsApart) {
   // The reference amid the text must not split it, so x, line feed and y&z are one node. The
   // section and the comment do end a run, which leaves t and u as nodes of their own.
   Ref<Document> document = Parse("<a>x\ny&amp;z<![CDATA[q]]>t<!--c-->u</a>");
   Node* child = document->GetRootElement()->GetFirstChild();
   EXPECT_EQ(dynamic_cast<TextNode*>(child)->GetText(), "x\ny&z");
   child = child->GetNextSibling();
   EXPECT_EQ(child->GetType(), kCData);
   EXPECT_EQ(dynamic_cast<TextNode*>(child->GetFirstChild())->GetText(), "q");
   child = child->GetNextSibling();
   EXPECT_EQ(dynamic_cast<TextNode*>(child)->GetText(), "t");
   EXPECT_EQ(dynamic_cast<TextNode*>(document->GetRootElement()->GetLastChild())->GetText(), "u");
}

TEST_F(XmlParser, ConvertsToUtf8AndSaysSoWhenItWrites) {
   // E9 in ISO-8859-1 becomes the two bytes C3 A9 in UTF-8, so the declared encoding has to change
   // with the content.
   Ref<Document> document = Parse("<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?><a>\xE9</a>");
   EXPECT_EQ(Written(document.Get()),
             "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<a>\xC3\xA9</a>");
}

TEST_F(XmlParser, RefusesMalformedTextWithItsLineAndWorksOn) {
   for (const char* text : {"", "<a>", "<a></b>", "<a/><b/>", "<a x='1' x='2'/>", "<a>\x01</a>",
                            "<a>\xFF</a>", "<a><?pi inside?></a>"}) {
      EXPECT_THROW(Parse(text), XMLParseException) << text;
   }
   try {
      Parse("<a>\n<b>\n</a>");
      ADD_FAILURE();
   } catch (const XMLParseException& exception) {
      EXPECT_EQ(exception.GetLine(), 3);
      EXPECT_STREQ(exception.what(), "mismatched tag");
   }
   Ref<Document> document = Parse("<a>\n <b/></a>");
   ElementNode* element = GetFirstChildElement(document->GetRootElement());
   // Lines count from one and columns from zero: the single blank before b puts it in column 1.
   EXPECT_EQ(element->GetLine(), 2);
   EXPECT_EQ(element->GetColumn(), 1);
}

TEST_F(XmlParser, RestrictsWhatComesFromOutside) {
   const std::string entity = "<!DOCTYPE a [<!ENTITY e 'text'>]><a>&e;</a>";
   EXPECT_THROW(Parse(entity), XMLParseException);
   EXPECT_EQ(Written(Parse(entity, false).Get()), "<a>text</a>");
   const std::string attribute = "<!DOCTYPE a [<!ATTLIST a b CDATA 'long'>]><a/>";
   EXPECT_THROW(Parse(attribute), XMLParseException);
   EXPECT_EQ(Written(Parse(attribute, false).Get()), "<a b=\"long\"/>");
   // The limit lies between these two: 8193 nested elements pass, and one more is refused.
   EXPECT_NO_THROW(Parse(Nested(8193)));
   EXPECT_THROW(Parse(Nested(8194)), XMLParseException);
}

TEST_F(XmlParser, RefusesTextThatStandsOutsideTheDocument) {
   // The first entity stands in another file, and the second could be declared only in the other
   // DTD. Even an unrestricted parse throws instead of dropping the text. Naming such a DTD
   // without needing it is accepted.
   for (const char* text : {"<!DOCTYPE a [<!ENTITY e SYSTEM 'file'>]><a>&e;</a>",
                            "<!DOCTYPE a SYSTEM 'file'><a>&e;</a>"}) {
      EXPECT_THROW(Parse(text, false), XMLParseException) << text;
   }
   EXPECT_NO_THROW(Parse("<!DOCTYPE a SYSTEM 'file'><a/>"));
}

TEST_F(XmlParser, AnAttributeIsWholeOrRefused) {
   // Little-endian UTF-16 with its byte order mark: each ASCII character is followed by a zero
   // byte.
   const std::string utf16 = [] {
      std::string text = "\xFF\xFE";
      for (const char c : std::string("<!DOCTYPE a SYSTEM 'file'><a b='&x;'/>")) {
         text += {c, '\0'};
      }
      return text;
   }();
   // The undeclared x stands in turn directly in a value, in an entity that a value uses, in a tag
   // that comes from an entity, in a default value, and in UTF-16 text.
   for (const std::string& text :
        {std::string("<!DOCTYPE a SYSTEM 'file'><a b='1&x;2'/>"),
         std::string("<!DOCTYPE a SYSTEM 'file' [<!ENTITY e '&x;'>]><a b='&e;'/>"),
         std::string("<!DOCTYPE a SYSTEM 'file' [<!ENTITY e '<c b=\"&x;\"/>'>]><a>&e;</a>"),
         std::string("<!DOCTYPE a SYSTEM 'file' [<!ATTLIST a b CDATA '1&x;'>]><a/>"), utf16}) {
      EXPECT_THROW(Parse(text, false), XMLParseException) << text;
   }
   // The unused entity may refer to x, because nothing expands it.
   EXPECT_EQ(Written(Parse("<!DOCTYPE a SYSTEM 'file' [<!ENTITY e 'q'><!ENTITY unused '&x;'>"
                           "<!ATTLIST a c CDATA 'd'>]><a b='&amp;&#65;'>&e;</a>",
                           false)
                           .Get()),
             "<a b=\"&amp;A\" c=\"d\">q</a>");
}

TEST_F(XmlParser, DefaultAttributesHaveAnEnd) {
   const auto document = [](size_t length, int count) {
      std::string text =
            "<!DOCTYPE a [<!ATTLIST b c CDATA '" + std::string(length, 'x') + "'>]><a>";
      for (int i = 0; i < count; ++i) {
         text += "<b/>";
      }
      return text + "</a>";
   };
   // About 90 KB of text would grow to 10,000 copies of 50,000 bytes, or 500 MB. The second
   // document gains 2 MB from about 400 KB and passes.
   EXPECT_THROW(Parse(document(50'000, 10'000), false), XMLParseException);
   EXPECT_NO_THROW(Parse(document(20, 100'000), false));
}

// What there is of a tag is scanned anew with each piece, so equal pieces would take minutes here.
TEST_F(XmlParser, ReadsALongTagInFewPieces) {
   struct Counted : ObjectImpl, virtual Reader {
      int32_t Read(char* buffer, int32_t length) override {
         ++reads;
         return source->Read(buffer, length);
      }
      void Close() override {}
      Ref<StringReader> source;
      int reads = 0;
   };
   const std::string text = "<a b=\"" + std::string(30'000'000, 'x') + "\"/>";
   Ref<Counted> reader = new Counted;
   CreateStringReader(text, reader->source);
   Ref<Object> document;
   _parser->Parse(reader.Get(), true, document);
   // The text is just over 30,000,000 bytes, so fewer than 30 reads means more than a million
   // bytes a read on average.
   EXPECT_LT(reader->reads, 30);
   EXPECT_EQ(Written(dynamic_cast<Node*>(document.Get())), text);
}

TEST_F(XmlParser, DepthFromOutsideCostsNoStack) {
   RunWithSmallStack([this] {
      // With 512 KB for 100,000 levels there are about five bytes a level, so recursion in
      // parsing, writing or destroying the tree would overflow. The document is released on this
      // thread too.
      const std::string text = Nested(100000);
      EXPECT_THROW(Parse(text), XMLParseException);
      Ref<Document> document = Parse(text, false);
      // Only the innermost element changes: its seven bytes become a short tag of four.
      EXPECT_EQ(Written(document.Get()).size(), text.size() - 3);
   });
}

// The C library takes ten times the text for them, before any handler could count.
TEST_F(XmlParser, ATagFromOutsideHasNoMillionsOfAttributes) {
   std::string text = "<a";
   for (int i = 0; i < 300'000; ++i) {
      text += " a" + std::to_string(i) + "=''";
   }
   text += "/>";
   EXPECT_THROW(Parse(text), XMLParseException);
   EXPECT_TRUE(Parse(text, false));
   // A single attribute with a value of three million bytes still passes, equals signs included.
   EXPECT_TRUE(Parse("<a b='" + std::string(3'000'000, 'b') + "=='/>"));
}

TEST_F(XmlParser, AHandlersErrorEndsTheParseAtOnce) {
   struct Recorder : ObjectImpl, virtual XMLHandler {
      void ProcessingInstruction(const std::string&, const std::string&) override {}
      void StartElement(const std::string& name, int32_t, int32_t, const char**) override {
         events += "<" + name;
         if (name == "b") {
            throw 1;
         }
      }
      void EndElement(const std::string& name) override { events += "/" + name; }
      void StartCData() override {}
      void EndCData() override {}
      void Comment(const std::string&) override {}
      void Characters(const char*, int32_t) override {}
      void XmlDeclaration(const std::string&, const std::string&) override {}
      void StartDocument(bool, Ref<Object>&) override {}
      void StartDocument(Ref<Object>&) override {}
      void EndDocument() override {
         events += ".";
         throw 2;
      }
      std::string events;
   };
   Ref<Recorder> recorder = new Recorder;
   _parser->SetHandler(recorder.Get());
   // Whatever the handler throws, here an int, reaches the caller as XMLParseException. The record
   // shows that d and the end tags are no longer reported, and that EndDocument is still called
   // but its own exception does not get out.
   EXPECT_THROW(Parse("<a><c/><b/><d/></a>"), XMLParseException);
   EXPECT_EQ(recorder->events, "<a<c/c<b.");
}

TEST_F(XmlParser, AReadersErrorReachesTheCaller) {
   class Broken : public ObjectImpl, public virtual Reader {
      int32_t Read(char*, int32_t) override { throw IOException(); }
      void Close() override {}
   };
   Ref<Object> result;
   // Unlike a handler's error, a reader's keeps its type. The next parse shows that the parser
   // still works.
   EXPECT_THROW(_parser->Parse(Ref<Reader>(new Broken).Get(), true, result), IOException);
   EXPECT_NO_THROW(Parse("<a/>"));
}

TEST(XmlParserPool, HandsOutEachParserToOneHolderAtATime) {
   Ref<XMLParserPool> pool;
   CreateXMLParserPool(pool);
   Ref<XMLParserPool::ParserLease> first, second;
   pool->LeaseParser(first);
   pool->LeaseParser(second);
   XMLParser* firstParser = first->GetParser();
   EXPECT_NE(firstParser, second->GetParser());
   first.Reset();
   second.Reset();
   pool->LeaseParser(first);
   // Both parsers are idle by now. The first came back earlier, so it goes out first, and the
   // pool's reference has kept firstParser valid meanwhile.
   EXPECT_EQ(first->GetParser(), firstParser);
}
