/*
 * Checks the exact bytes that both canonical forms give. The tests of short texts go through
 * Canonical, which calls the engine itself; those of depth and of names use CreateCanonicalizer,
 * and so cover the lookup by identifier too. Expected results are written out whole, since
 * signatures are made over these bytes: a change that alters one of them also alters what existing
 * signatures are checked against.
 */
#include "tarvex/xmlsec/canonicalizer.h"

#include <gtest/gtest.h>

#include "tarvex/testing/parse_document.h"
#include "tarvex/xmlsec/c14n_canonicalizer.h"
#include "tarvex/xmlsec/exceptions.h"
#include "tarvex/xmlsec/identifiers.h"

using namespace Tarvex;
using namespace Tarvex::Xml;
using namespace Tarvex::Xml::Security;

namespace {

// The canonical form of the element "x", or of the root when there is none.
std::string Canonical(const std::string& text, const C14NCanonicalizer& canonicalizer) {
   const Ref<Document> document = ParseDocument(text);
   ElementNode* apex = document->GetRootElement();
   // An "x" below the root lets a case put declarations above the element that is written. For <a
   // xmlns='u' xmlns:p='v'><x/></a> the exclusive form gives x only the default namespace, the
   // inclusive one gives it p as well.
   if (ElementNode* const inner = apex->FindChildElement("x")) {
      apex = inner;
   }
   const Ref<StringWriter> writer = CreateStringWriter();
   // The filter keeps comments, so it is the canonicalizer that has to leave them out, as the case
   // with "no" in a comment shows.
   canonicalizer.Canonicalize({apex, std::make_shared<AcceptAllNodesFilter>()}, writer.Get());
   return writer->GetString();
}

TEST(Canonicalizer, WritesTheFormThatIsSigned) {
   const struct {
      const char* text;
      const char* exclusive;
      const char* inclusive;  // null: the same
   } cases[] = {
         {"<x/>", "<x></x>", nullptr},
         {"<a xmlns='u' xmlns:p='v'><x/></a>", "<x xmlns=\"u\"></x>",
          "<x xmlns=\"u\" xmlns:p=\"v\"></x>"},
         {"<x xmlns='u'><b xmlns='u'/><c xmlns=''><d xmlns=''/></c></x>",
          "<x xmlns=\"u\"><b></b><c xmlns=\"\"><d></d></c></x>", nullptr},
         {"<x><b xmlns=''/></x>", "<x><b></b></x>", nullptr},
         // Declarations do not reach siblings.
         {"<x xmlns:p='u'><p:a/><p:b/></x>",
          "<x><p:a xmlns:p=\"u\"></p:a><p:b xmlns:p=\"u\"></p:b></x>",
          "<x xmlns:p=\"u\"><p:a></p:a><p:b></p:b></x>"},
         // Nothing has declared what the second one says.
         {"<x><p:a xmlns:p='u'/><p:b p:c='1'/></x>",
          "<x><p:a xmlns:p=\"u\"></p:a><p:b p:c=\"1\"></p:b></x>", nullptr},
         // By namespace, not by prefix.
         {"<x xmlns:a='v' xmlns:b='u' b:z='1' a:y='2' c='3' b='4'/>",
          "<x xmlns:a=\"v\" xmlns:b=\"u\" b=\"4\" c=\"3\" b:z=\"1\" a:y=\"2\"></x>", nullptr},
         {"<x lang='1' xml:lang='2' z='3'/>", "<x lang=\"1\" xml:lang=\"2\" z=\"3\"></x>", nullptr},
         {"<x a='&quot;&#9;&#10;&#13;&gt;&amp;&lt;&apos;'>&quot;&#9;&#10;&#13;&gt;&amp;&lt;</x>",
          "<x a=\"&quot;&#x9;&#xA;&#xD;&gt;&amp;&lt;'\">\"\t\n&#xD;&gt;&amp;&lt;</x>", nullptr},
         {"<x>100<![CDATA[0<0]]>0<!-- no --> </x>", "<x>1000&lt;00 </x>", nullptr},
   };
   for (const auto& item : cases) {
      EXPECT_EQ(item.exclusive, Canonical(item.text, C14NCanonicalizerExclusive())) << item.text;
      // A null in the third column falls back to the second, so both forms run on each text.
      EXPECT_EQ(item.inclusive ? item.inclusive : item.exclusive,
                Canonical(item.text, C14NCanonicalizerInclusive()))
            << item.text;
   }
}

TEST(Canonicalizer, KeepsWhatListedPrefixesStandFor) {
   // The prefix r is neither listed nor used in a name, so both of its declarations must vanish
   // from the result.
   const C14NCanonicalizerExclusive listed({"q", "#default"});
   // Used in a value only, and bound anew below: both are declared where they begin to hold.
   EXPECT_EQ(
         "<p:x xmlns=\"d\" xmlns:p=\"u\" xmlns:q=\"v\"><p:y xmlns:q=\"w\" t=\"q:int\"></p:y></p:x>",
         Canonical("<a xmlns='d' xmlns:p='u' xmlns:q='v' xmlns:r='r'><p:x><p:y xmlns:q='w' "
                   "xmlns:r='s' t='q:int'/></p:x></a>",
                   listed));
}

// Nests 100,000 elements, each with a prefix of its own, so that at the innermost one 100,000
// declarations hold. One call per level would strain the stack, and going through all outer
// declarations at each element would take about five billion steps.
TEST(Canonicalizer, NeedsNoStackForDepthAndNoTimeForScopes) {
   constexpr int kDepth = 100'000;
   std::string open, closed;
   for (int i = 0; i < kDepth; ++i) {
      const std::string name = "n" + std::to_string(i);
      open += "<" + name + ":e xmlns:" + name + "=\"u\">";
   }
   // Runs from 99,999 down to 0, since the innermost element closes first.
   for (int i = kDepth; i-- > 0;) {
      closed += "</n" + std::to_string(i) + ":e>";
   }
   const Ref<Document> document = ParseDocument(open + closed);
   Ref<Canonicalizer> canonicalizer;
   CreateCanonicalizer(kInclusiveCanonicalization, canonicalizer);
   const Ref<StringWriter> writer = CreateStringWriter();
   canonicalizer->Canonicalize(document->GetRootElement(), writer.Get());
   // The input is canonical already: each declaration stands where it begins to hold, and no
   // element is written in short form. Comparing inside EXPECT_TRUE keeps a failure from printing
   // megabytes of text.
   EXPECT_TRUE(writer->GetString() == open + closed);
}

TEST(Canonicalizer, KnowsTwoNames) {
   Ref<Canonicalizer> canonicalizer;
   CreateCanonicalizer("http://www.w3.org/2001/10/xml-exc-c14n#", canonicalizer);
   EXPECT_TRUE(canonicalizer);
   // Near misses of the two known names: one lacks its "#", one is the recommendation's own name,
   // which lacks it too, and one asks for comments.
   for (const char* name : {"http://www.w3.org/2001/10/xml-exc-c14n",
                            "http://www.w3.org/TR/2001/REC-xml-c14n-20010315",
                            "http://www.w3.org/2001/10/xml-exc-c14n#WithComments"}) {
      EXPECT_THROW(CreateCanonicalizer(name, canonicalizer), UnsupportedCanonicalizationException);
   }
}

}  // namespace
