/*
 * Checks the node tree and the functions that read from it, on trees put together by hand and
 * without a parser. Small helpers make single nodes, each test links them, and the outcome is
 * compared as compact text, through parent and sibling links, or as the value a look-up returns.
 * Where a node is made inside a call, only the tree keeps it afterwards; where a test holds a Ref,
 * the node can still be asked after it has left the tree.
 */
#include "tarvex/xml/node.h"

#include <gtest/gtest.h>

#include <random>

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/xml/navigation.h"

using namespace Tarvex;
using namespace Tarvex::Xml;

namespace {

// The factory takes the prefix first. Here it comes last, so that it can be left out.
Ref<ElementNode> Element(const std::string& name, const std::string& prefix = "") {
   Ref<ElementNode> element;
   CreateElementNode(prefix, name, element);
   return element;
}

Ref<TextNode> Text(const std::string& text) {
   Ref<TextNode> node;
   CreateTextNode(node);
   node->SetText(text);
   return node;
}

// One comparison of the whole text covers order, nesting and attributes at once. Write adds no
// indentation, unlike the print formatter.
std::string Compact(Node* node) {
   Ref<StringWriter> writer = CreateStringWriter();
   node->Write(writer.Get());
   return writer->GetString();
}

}  // namespace

TEST(XmlNode, MovesANodeThatHasAParent) {
   Ref<ElementNode> a = Element("a"), b = Element("b"), x = Element("x"), y = Element("y");
   a->AppendChild(x.Get());
   a->AppendChild(y.Get());
   a->AppendChild(b.Get());
   // x still belongs to a here, so appending it to b must also take it out of a.
   b->AppendChild(x.Get());
   EXPECT_EQ(Compact(a.Get()), "<a><y/><b><x/></b></a>");
   // The same parent again: y goes from first place to last, not into the list twice.
   a->AppendChild(y.Get());
   EXPECT_EQ(Compact(a.Get()), "<a><b><x/></b><y/></a>");
   // The node to place comes first, its neighbour second. The children go from b, y to x, b, y and
   // then, with the next call, to x, y, b.
   a->InsertBefore(x.Get(), b.Get());
   a->InsertAfter(b.Get(), y.Get());
   EXPECT_EQ(Compact(a.Get()), "<a><x/><y/><b/></a>");
   EXPECT_EQ(a->GetLastChild(), b.Get());
   EXPECT_EQ(b->GetPreviousSibling(), y.Get());
   a->RemoveChild(x.Get());
   EXPECT_EQ(a->GetFirstChild(), y.Get());
   EXPECT_EQ(x->GetParent(), nullptr);
}

TEST(XmlNode, RefusesWhatWouldBreakTheTree) {
   Ref<ElementNode> a = Element("a"), b = Element("b"), c = Element("c");
   a->AppendChild(b.Get());
   b->AppendChild(c.Get());
   // a is two levels above c, so a check of the direct parent alone would let this cycle through.
   EXPECT_THROW(c->AppendChild(a.Get()), InvalidArgumentException);
   EXPECT_THROW(a->AppendChild(a.Get()), InvalidArgumentException);
   EXPECT_THROW(a->InsertBefore(b.Get(), b.Get()), InvalidArgumentException);
   // c is a grandchild of a; only direct children can be removed.
   EXPECT_THROW(a->RemoveChild(c.Get()), InvalidArgumentException);
   EXPECT_THROW(a->AppendChild(static_cast<Node*>(nullptr)), InvalidArgumentException);
   Ref<ProcessingInstructionNode> instruction;
   CreateProcessingInstructionNode(instruction);
   // As a plain Node* the argument says nothing of its kind to the compiler, so the refusal has to
   // come at run time.
   EXPECT_THROW(a->AppendChild(static_cast<Node*>(instruction.Get())), InvalidArgumentException);
   // Refused calls leave the tree as it was.
   EXPECT_EQ(Compact(a.Get()), "<a><b><c/></b></a>");
}

TEST(XmlNode, ADocumentKeepsThePlaceOfItsRoot) {
   Ref<Document> document;
   CreateDocument(document);
   // A document without a root element cannot be written.
   EXPECT_THROW(Compact(document.Get()), InvalidStateException);
   Ref<CommentNode> comment;
   CreateCommentNode(comment);
   comment->SetText("end");
   document->AppendChild(Element("old").Get());
   document->AppendChild(comment.Get());
   EXPECT_THROW(document->AppendChild(Element("second").Get()), InvalidArgumentException);
   // The new root takes the place of the old one. Removing and appending would put it behind the
   // comment.
   document->SetRootElement(Element("new").Get());
   EXPECT_EQ(Compact(document.Get()), "<new/><!--end-->\n");
   document->SetRootElement(nullptr);
   EXPECT_EQ(document->GetRootElement(), nullptr);
}

TEST(XmlNode, ResolvesNamespaces) {
   Ref<ElementNode> root = Element("Envelope", "s"), body = Element("Body", "s"),
                    own = Element("Body", "s");
   root->SetAttribute("xmlns:s", "urn:soap");
   own->SetAttribute("xmlns:s", "urn:own");
   own->SetAttribute("s:id", "7");
   // own stands before body and has the same written name, so a search that compared prefixes
   // instead of namespaces would return own for both.
   root->AppendChild(own.Get());
   root->AppendChild(body.Get());
   EXPECT_EQ(root->FindChildElement(ExpandedName{"urn:soap", "Body"}), body.Get());
   EXPECT_EQ(root->FindChildElement(ExpandedName{"urn:own", "Body"}), own.Get());
   EXPECT_EQ(root->FindChildElement(ExpandedName{"", "Body"}), nullptr);
   std::string value;
   EXPECT_TRUE(own->GetAttribute(ExpandedName{"urn:own", "id"}, value));
   EXPECT_EQ(value, "7");
   // The prefix puts s:id into a namespace, so the empty namespace does not match it.
   EXPECT_FALSE(own->GetAttribute(ExpandedName{"", "id"}, value));
   EXPECT_FALSE(own->LookupNamespace("xml", value));
}

// Deep trees are not climbed for each look-up. Whatever changes, the answer is the nearest
// declaration.
TEST(XmlNode, ResolvesNamespacesInDeepTreesThatChange) {
   constexpr int kDepth = 300;
   std::vector<Ref<ElementNode>> levels;
   for (int i = 0; i < kDepth; ++i) {
      levels.push_back(Element("level"));
      if (i > 0) {
         levels[i - 1]->AppendChild(levels[i].Get());
      }
   }
   // The fixed seed gives the same sequence in each run, so a round that fails can be reached
   // again.
   std::minstd_rand random(1);
   const auto any = [&random](int count) { return static_cast<int>(random() % count); };
   for (int round = 0; round < 20'000; ++round) {
      const std::string prefix(1, static_cast<char>('a' + any(3)));
      const int level = any(kDepth);
      // Level 257 gives 200, for example; declarations stand only on levels 0, 100 and 200.
      const int declaring = level / 100 * 100;  // few, so that most look-ups have far to go
      // About one round in ten changes something. The others only look up, which gives remembered
      // answers time to go stale.
      switch (any(40)) {
         case 0:
            // The round number makes each value unique, so an outdated answer cannot pass for the
            // current one.
            levels[declaring]->SetAttribute("xmlns:" + prefix, std::to_string(round));
            break;
         case 1:
            levels[declaring]->RemoveAttribute("xmlns:" + prefix);
            break;
         case 2:  // the tree in two parts
            if (level > 0 && levels[level]->GetParent()) {
               levels[level - 1]->RemoveChild(levels[level].Get());
            }
            break;
         case 3:
            // Puts each loose part back under the level before it, which restores the single
            // chain.
            for (int i = 1; i < kDepth; ++i) {
               if (!levels[i]->GetParent()) {
                  levels[i - 1]->AppendChild(levels[i].Get());
               }
            }
            break;
         default:
            break;
      }
      // Both start out alike, so a look-up that finds nothing must leave its output untouched to
      // pass.
      std::string expected = "none", found = "none";
      // The plain climb gives the answer to compare with. Each node in the chain is an element, so
      // the cast does not yield null.
      for (Node* node = levels[level].Get(); node; node = node->GetParent()) {
         if (dynamic_cast<ElementNode*>(node)->GetAttribute("xmlns:" + prefix, expected)) {
            break;
         }
      }
      levels[level]->LookupNamespace(prefix, found);
      ASSERT_EQ(found, expected) << round;
   }
}

TEST(XmlNode, WritesEscapedAndIndented) {
   Ref<ElementNode> root = Element("r");
   // Set before a but written after it: attributes come out ordered by name. The line break
   // becomes &#10;, since an XML reader would turn a raw one into a space.
   root->SetAttribute("z", "\"&\n");
   root->SetAttribute("a", "<'>");
   Ref<ElementNode> first = Element("b");
   first->AppendChild(Text("1 < 2\x01").Get());
   root->AppendChild(first.Get());
   root->AppendChild(Element("c").Get());
   EXPECT_EQ(Compact(root.Get()),
             "<r a=\"&lt;&apos;&gt;\" z=\"&quot;&amp;&#10;\"><b>1 &lt; 2%01</b><c/></r>");
   // The formatter indents, but an element that holds only text stays on one line, as added space
   // would change that text.
   EXPECT_EQ(ASPrint("%1", static_cast<Node*>(root.Get())),
             "<r a=\"&lt;&apos;&gt;\" z=\"&quot;&amp;&#10;\">\n  <b>1 &lt; 2%01</b>\n  <c/>\n</r>");
}

TEST(XmlNode, ChildrenHeldElsewhereOutliveTheirTree) {
   Ref<ElementNode> kept = Element("kept"), below = Element("below");
   {
      // Both Refs end with this block and the tree goes with them. kept lives on through the outer
      // Ref and must not point to its former parent or siblings.
      Ref<ElementNode> root = Element("root"), middle = Element("middle");
      root->AppendChild(middle.Get());
      middle->AppendChild(Element("before").Get());
      middle->AppendChild(kept.Get());
      middle->AppendChild(Element("after").Get());
      kept->AppendChild(below.Get());
   }
   EXPECT_EQ(kept->GetParent(), nullptr);
   EXPECT_EQ(kept->GetNextSibling(), nullptr);
   EXPECT_EQ(kept->GetPreviousSibling(), nullptr);
   EXPECT_EQ(Compact(kept.Get()), "<kept><below/></kept>");
}

TEST(XmlPath, SelectsTextAndAttributes) {
   Ref<ElementNode> root = Element("a");
   root->SetAttribute("id", "7");
   for (const char* text : {"1", "2"}) {
      Ref<ElementNode> b = Element("b");
      b->AppendChild(Text(text).Get());
      b->SetAttribute("n", text);
      root->AppendChild(b.Get());
   }
   root->AppendChild(Element("c").Get());
   // The first step names the root itself. Of several matches the first counts, outer slashes do
   // not matter, and what follows an attribute is ignored.
   const std::pair<const char*, const char*> found[] = {{"a/b", "1"},   {"/a/b/", "1"},
                                                        {"*/b", "1"},   {"a/*", "1"},
                                                        {"a/@id", "7"}, {"a/@id/b", "7"}};
   for (const auto& [path, expected] : found) {
      std::string value;
      EXPECT_TRUE(EvaluateSimplePath(root.Get(), path, value)) << path;
      EXPECT_EQ(value, expected) << path;
   }
   std::string value = "kept";
   // "b" fails because the root is called a; "a" and "a/c" fail because those elements have no
   // text of their own.
   for (const char* path : {"", "/", "b", "a", "a/c", "a/x", "a/@x", "a/b/@x"}) {
      EXPECT_FALSE(EvaluateSimplePath(root.Get(), path, value)) << path;
   }
   EXPECT_FALSE(EvaluateSimplePath(static_cast<Document*>(nullptr), "a", value));
   EXPECT_FALSE(GetNamespace(nullptr, value) || IsNil(nullptr));
   EXPECT_EQ(value, "kept");
   std::vector<std::string> values;
   EXPECT_TRUE(EvaluateMultiPath(root.Get(), "a/b", values));
   EXPECT_EQ(values, (std::vector<std::string>{"1", "2"}));
   // c matches the star but has no n, so it adds nothing. The vector still held two values, which
   // are replaced, not added to.
   EXPECT_TRUE(EvaluateMultiPath(root.Get(), "a/*/@n", values));
   EXPECT_EQ(values, (std::vector<std::string>{"1", "2"}));
   // A failed search empties the vector, whereas the single-value form leaves its output alone.
   EXPECT_FALSE(EvaluateMultiPath(root.Get(), "x/b", values));
   EXPECT_TRUE(values.empty());
}

TEST(XmlPath, ACommentDoesNotEndAText) {
   Ref<ElementNode> root = Element("a");
   Ref<CommentNode> comment;
   CreateCommentNode(comment);
   Ref<CDataNode> section;
   CreateCDataNode(section);
   section->AppendChild(Text("il").Get());
   // The text runs on across the comment and into the section, "bob" + ".ev" + "il", and ends at
   // the element, so "more" is left out.
   const Ref<Node> nodes[] = {Text("bob"), comment,      Text(".ev"),
                              section,     Element("b"), Text("more")};
   for (const Ref<Node>& node : nodes) {
      root->AppendChild(node.Get());
   }
   std::string value;
   EXPECT_TRUE(EvaluateSimplePath(root.Get(), "a", value));
   EXPECT_EQ(value, "bob.evil");
}

TEST(XmlNavigation, SkipsElementsMarkedNil) {
   Ref<ElementNode> root = Element("a"), nil = Element("b"), no = Element("c");
   nil->SetAttribute("xsi:nil", "true");
   no->SetAttribute("xsi:nil", "false");
   root->AppendChild(Text("x").Get());
   root->AppendChild(nil.Get());
   root->AppendChild(no.Get());
   // Passes over the text and the element marked "true"; "false" counts as not marked.
   EXPECT_EQ(GetFirstChildElement(root.Get()), no.Get());
   EXPECT_EQ(GetNextSiblingElement(no.Get()), nullptr);
   // A search by name still finds the nil element; only the navigation functions skip it.
   EXPECT_EQ(root->FindChildElement("b"), nil.Get());
}
