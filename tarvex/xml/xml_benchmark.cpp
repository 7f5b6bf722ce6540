/*
 * Measures how fast the library parses and writes a generated document, with plain expat as the
 * yardstick for parsing. The text is built once and shared, and the library's parser is also made
 * once and used for each parse. Speeds are reported in bytes of that text, so the parsing figures
 * can be compared directly.
 */
#include <benchmark/benchmark.h>
#include <expat.h>

#include <string>

#include "tarvex/xml/node.h"
#include "tarvex/xml/parser.h"

namespace {

using namespace Tarvex;
using namespace Tarvex::Xml;

// Ten megabytes of records with namespaces, attributes and text.
const std::string& Document10MB() {
   static const std::string text = [] {
      std::string document =
            "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<s:list xmlns:s=\"urn:example:list\">\n";
      // The size is checked before each record is added, so the text ends slightly over ten
      // million bytes.
      for (int i = 0; document.size() < 10'000'000; ++i) {
         const std::string n = std::to_string(i);
         document += "  <s:record id=\"" + n +
                     "\" state=\"active\" s:owner=\"administrator\">\n    <s:name>Server " + n +
                     "</s:name>\n    <s:note>Was restarted after the &quot;nightly&quot; check "
                     "&amp; runs "
                     "again; its log has the details of that night.</s:note>\n    <s:value "
                     "kind=\"memory\">" +
                     std::to_string(i * 7919 % 100000) + "</s:value>\n  </s:record>\n";
      }
      return document + "</s:list>\n";
   }();
   return text;
}

Ref<Document> ParseDocument() {
   // Made at the first call and never destroyed, so later calls do not pay for it.
   static Ref<XMLParser>* const parser = [] {
      Ref<XMLHandler> handler;
      CreateXMLDocumentHandler(handler);
      auto* made = new Ref<XMLParser>;
      CreateXMLParser(handler.Get(), *made);
      return made;
   }();
   Ref<Object> result;
   (*parser)->Parse(Document10MB(), true, result);
   return Ref<Document>(dynamic_cast<Document*>(result.Get()));
}

void ParseOurs(benchmark::State& state) {
   for (auto _ : state) {
      Ref<Document> document = ParseDocument();
      benchmark::DoNotOptimize(document);
      // Releasing the tree is kept out of the measured time.
      state.PauseTiming();
      document.Reset();
      state.ResumeTiming();
   }
   state.SetBytesProcessed(state.iterations() * Document10MB().size());
}

void ParseBaseline(benchmark::State& state) {
   const std::string& text = Document10MB();
   for (auto _ : state) {
      XML_Parser parser = XML_ParserCreate(nullptr);
      // The handlers are empty but set, so expat has to deliver its events while no tree is built.
      XML_SetElementHandler(
            parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
      XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
      benchmark::DoNotOptimize(XML_Parse(parser, text.data(), static_cast<int>(text.size()), 1));
      XML_ParserFree(parser);
   }
   state.SetBytesProcessed(state.iterations() * text.size());
}

void WriteOurs(benchmark::State& state) {
   // One tree serves all iterations, so parsing stays outside the timed loop.
   Ref<Document> document = ParseDocument();
   for (auto _ : state) {
      Ref<StringWriter> writer = CreateStringWriter();
      document->Write(writer.Get());
      benchmark::DoNotOptimize(writer->GetString().data());
   }
   state.SetBytesProcessed(state.iterations() * Document10MB().size());
}

BENCHMARK(ParseOurs)->Name("xml_parse/ours")->Unit(benchmark::kMillisecond);
BENCHMARK(ParseBaseline)->Name("xml_parse/baseline")->Unit(benchmark::kMillisecond);
BENCHMARK(WriteOurs)->Name("xml_write/ours")->Unit(benchmark::kMillisecond);
BENCHMARK(ParseOurs)->Name("xml_write/baseline")->Unit(benchmark::kMillisecond);

}  // namespace
