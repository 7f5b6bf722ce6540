#pragma once

#include <atomic>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tarvex/xml/node.h"
#include "tarvex/xml/node_memory.h"
#include "tarvex/xml/output.h"

namespace Tarvex::Xml {

// The links of the tree. A parent holds its first child, and each child the next; the other links
// are plain pointers. Depth comes from outside, so nothing here recurses along it.
class NodeImpl : public ObjectImpl, public virtual Node {
public:
   explicit NodeImpl(NodeType type) : _type(type) {}

   static void* operator new(size_t size) { return AllocateNode(size); }
   static void operator delete(void* memory) { FreeNode(memory); }

   Node* GetParent() override { return _parent; }
   Node* GetFirstChild() override { return _firstChild.Get(); }
   Node* GetLastChild() override { return _lastChild; }
   Node* GetNextSibling() override { return _nextSibling.Get(); }
   Node* GetPreviousSibling() override { return _previousSibling; }
   void AppendChild(Node* child) override { Insert(child, nullptr); }
   void InsertAfter(Node* newChild, Node* refChild) override;
   void InsertBefore(Node* newChild, Node* refChild) override;
   void RemoveChild(Node* child) override;
   int32_t GetType() override { return _type; }
   void Write(Writer* writer) override { Write(writer, -1); }
   void WriteIndented(Writer* writer) override { Write(writer, 0); }
   ElementNode* FindChildElement(const std::string& localName) override;
   ElementNode* FindNextSiblingElement(const std::string& localName) override;
   ElementNode* FindChildElement(const ExpandedName& name) override;
   ElementNode* FindNextSiblingElement(const ExpandedName& name) override;

   // Writes the node at a nesting level; -1 for compact text.
   void Write(Writer* writer, int32_t indent);

   // Throws when this node may not take the child.
   virtual void CheckChild(NodeImpl* child) = 0;
   // The parser's way to add a new node, which nobody else holds yet: CheckChild has accepted it.
   void LinkNew(Ref<NodeImpl> child) { Link(std::move(child), nullptr); }

   NodeType Type() const { return _type; }
   NodeImpl* Parent() const { return _parent; }
   NodeImpl* FirstChild() const { return _firstChild.Get(); }
   NodeImpl* NextSibling() const { return _nextSibling.Get(); }

   // Whether a thread keeps the namespaces that the element has in scope, or one below it has.
   bool IsMarkedAsKept() const { return _isKept.load(std::memory_order_relaxed); }
   void MarkAsKept() const { _isKept.store(true, std::memory_order_relaxed); }

protected:
   ~NodeImpl() override;

   virtual void ChildAdded(NodeImpl*) {}
   virtual void ChildRemoved(NodeImpl*) {}

   void Insert(Node* child, NodeImpl* before);
   void Unlink(NodeImpl* child);

private:
   // Writes what stands before the children; for a node that is no element or document, all of it.
   virtual void WriteBegin(Output& output, int32_t indent) = 0;

   // Links a child without a parent in front of `before`, or as the last.
   void Link(Ref<NodeImpl> child, NodeImpl* before);
   NodeImpl* RequireChild(Node* child);

   const NodeType _type;
   mutable std::atomic<bool> _isKept{false};
   Ref<NodeImpl> _firstChild;
   NodeImpl* _lastChild = nullptr;
   Ref<NodeImpl> _nextSibling;
   NodeImpl* _previousSibling = nullptr;
   NodeImpl* _parent = nullptr;
};

class ElementNodeImpl : public NodeImpl, public virtual ElementNode {
public:
   // Sorted by name.
   using Attributes = std::vector<std::pair<std::string, std::string>,
                                  NodeAllocator<std::pair<std::string, std::string>>>;

   // The same as the parser has them; they differ in their names.
   using ParsedAttributes = std::vector<std::pair<std::string_view, std::string_view>>;

   ElementNodeImpl(const std::string& prefix, const std::string& localName)
         : NodeImpl(kElement), _prefix(prefix), _name(localName) {}
   ElementNodeImpl(std::string_view qualifiedName, int32_t line, int32_t column,
                   const ParsedAttributes& attributes);

   using NodeImpl::AppendChild;
   void AppendChild(TextNode* child) override { NodeImpl::AppendChild(static_cast<Node*>(child)); }
   void AppendChild(ElementNode* child) override {
      NodeImpl::AppendChild(static_cast<Node*>(child));
   }
   const std::string& GetPrefix() override { return _prefix; }
   void SetPrefix(const std::string& prefix) override { _prefix = prefix; }
   const std::string& GetName() override { return _name; }
   void SetName(const std::string& name) override { _name = name; }
   std::string GetQualifiedName() override;
   ExpandedName GetExpandedName() override;
   int32_t GetLine() override { return _line; }
   int32_t GetColumn() override { return _column; }
   bool GetAttribute(const std::string& name, std::string& value) override;
   bool GetAttribute(const ExpandedName& name, std::string& value) override;
   void GetAttributes(std::map<std::string, std::string>& out) override;
   void SetAttribute(const std::string& name, const std::string& value) override;
   bool RemoveAttribute(const std::string& name) override;
   bool LookupNamespace(const std::string& prefix, std::string& uri) override;

   void CheckChild(NodeImpl* child) override;

   const std::string& Prefix() const { return _prefix; }
   const std::string& Name() const { return _name; }
   const Attributes& GetAttributeList() const { return _attributes; }
   // Null when there is none.
   const std::string* FindAttribute(std::string_view name) const;
   // Those that declare namespaces.
   void AddDeclarations(
         std::vector<std::pair<std::string_view, const std::string*>>& declarations) const;

private:
   void WriteBegin(Output& output, int32_t indent) override;

   Attributes _attributes;
   std::string _prefix;
   std::string _name;
   int32_t _line = -1;
   int32_t _column = -1;
};

class DocumentImpl : public NodeImpl, public virtual Document {
public:
   DocumentImpl() : NodeImpl(kDocument) {}

   ElementNode* GetRootElement() override { return _root.Get(); }
   void SetRootElement(ElementNode* root) override;
   const std::string& GetVersion() override { return _version; }
   void SetVersion(const std::string& version) override { _version = version; }
   const std::string& GetEncoding() override { return _encoding; }
   void SetEncoding(const std::string& encoding) override { _encoding = encoding; }

   void CheckChild(NodeImpl* child) override;

protected:
   void ChildAdded(NodeImpl* child) override;
   void ChildRemoved(NodeImpl* child) override;

private:
   void WriteBegin(Output& output, int32_t indent) override;

   Ref<ElementNodeImpl> _root;
   std::string _version;
   std::string _encoding;
};

class TextNodeImpl : public NodeImpl, public virtual TextNode {
public:
   explicit TextNodeImpl(std::string text = "") : NodeImpl(kText), _text(std::move(text)) {}

   const std::string& GetText() override { return _text; }
   void SetText(const std::string& text) override { _text = text; }
   void AppendText(const char* data, int32_t length) override { _text.append(data, length); }

   const std::string& Text() const { return _text; }

   void CheckChild(NodeImpl* child) override;

private:
   void WriteBegin(Output& output, int32_t indent) override;

   std::string _text;
};

class CDataNodeImpl : public NodeImpl, public virtual CDataNode {
public:
   CDataNodeImpl() : NodeImpl(kCData) {}
   void CheckChild(NodeImpl* child) override;

private:
   void WriteBegin(Output& output, int32_t indent) override;
};

class CommentNodeImpl : public NodeImpl, public virtual CommentNode {
public:
   CommentNodeImpl() : NodeImpl(kComment) {}

   const std::string& GetText() override { return _text; }
   void SetText(const std::string& text) override { _text = text; }

   void CheckChild(NodeImpl* child) override;

private:
   void WriteBegin(Output& output, int32_t indent) override;

   std::string _text;
};

class ProcessingInstructionNodeImpl : public NodeImpl, public virtual ProcessingInstructionNode {
public:
   ProcessingInstructionNodeImpl() : NodeImpl(kProcessingInstruction) {}

   const std::string& GetTarget() override { return _target; }
   void SetTarget(const std::string& target) override { _target = target; }
   const std::string& GetData() override { return _data; }
   void SetData(const std::string& data) override { _data = data; }

   void CheckChild(NodeImpl* child) override;

private:
   void WriteBegin(Output& output, int32_t indent) override;

   std::string _target;
   std::string _data;
};

// The attribute that says which namespace the prefix stands for.
std::string NamespaceDeclaration(const std::string& prefix);

}  // namespace Tarvex::Xml
