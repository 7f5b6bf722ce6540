#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "tarvex/core/object.h"
#include "tarvex/core/reader_writer.h"

// Documents in memory. A parent owns its children; a node taken out of its tree lives as long as
// somebody holds it. A tree belongs to one thread at a time.
namespace Tarvex::Xml {

class ElementNode;

enum NodeType : int32_t {
   kDocument = 0,
   kText = 1,
   kCData = 2,
   kComment = 3,
   kElement = 4,
   kProcessingInstruction = 5,
};

// A name with its namespace; without one the URI is empty.
struct ExpandedName {
   std::string uri;
   std::string localName;
   bool operator==(const ExpandedName&) const = default;
};

// Pointers that are answered carry no reference. Adding a node that has a parent moves it. A node
// that may not stand where it is put is refused with InvalidArgumentException, and the tree is
// unchanged.
class TARVEX_API Node : public virtual Object {
public:
   virtual Node* GetParent() = 0;
   virtual Node* GetFirstChild() = 0;
   virtual Node* GetLastChild() = 0;
   virtual Node* GetNextSibling() = 0;
   virtual Node* GetPreviousSibling() = 0;
   virtual void AppendChild(Node* child) = 0;
   virtual void InsertAfter(Node* newChild, Node* refChild) = 0;
   virtual void InsertBefore(Node* newChild, Node* refChild) = 0;
   virtual void RemoveChild(Node* child) = 0;
   virtual int32_t GetType() = 0;
   // The node as compact text, and with line breaks and two blanks a level.
   virtual void Write(Writer* writer) = 0;
   virtual void WriteIndented(Writer* writer) = 0;
   // The first element of that name among the children, or behind this node among its siblings.
   virtual ElementNode* FindChildElement(const std::string& localName) = 0;
   virtual ElementNode* FindNextSiblingElement(const std::string& localName) = 0;
   virtual ElementNode* FindChildElement(const ExpandedName& name) = 0;
   virtual ElementNode* FindNextSiblingElement(const ExpandedName& name) = 0;
};

class TARVEX_API Document : public virtual Node {
public:
   virtual ElementNode* GetRootElement() = 0;
   // Puts the new root where the old one stood; null removes it.
   virtual void SetRootElement(ElementNode* root) = 0;
   // Of the XML declaration; empty when there is none.
   virtual const std::string& GetVersion() = 0;
   virtual void SetVersion(const std::string& version) = 0;
   virtual const std::string& GetEncoding() = 0;
   virtual void SetEncoding(const std::string& encoding) = 0;
};

class TARVEX_API TextNode : public virtual Node {
public:
   virtual const std::string& GetText() = 0;
   virtual void SetText(const std::string& text) = 0;
   virtual void AppendText(const char* data, int32_t length) = 0;
};

// Holds its content as text children.
class TARVEX_API CDataNode : public virtual Node {};

class TARVEX_API CommentNode : public virtual Node {
public:
   virtual const std::string& GetText() = 0;
   virtual void SetText(const std::string& text) = 0;
};

class TARVEX_API ProcessingInstructionNode : public virtual Node {
public:
   virtual const std::string& GetTarget() = 0;
   virtual void SetTarget(const std::string& target) = 0;
   virtual const std::string& GetData() = 0;
   virtual void SetData(const std::string& data) = 0;
};

class TARVEX_API ElementNode : public virtual Node {
public:
   using Node::AppendChild;
   virtual void AppendChild(TextNode* child) = 0;
   virtual void AppendChild(ElementNode* child) = 0;
   virtual const std::string& GetPrefix() = 0;
   virtual void SetPrefix(const std::string& prefix) = 0;
   // Without the prefix.
   virtual const std::string& GetName() = 0;
   virtual void SetName(const std::string& name) = 0;
   virtual std::string GetQualifiedName() = 0;
   virtual ExpandedName GetExpandedName() = 0;
   // Where the parser met the element; -1 for others.
   virtual int32_t GetLine() = 0;
   virtual int32_t GetColumn() = 0;
   // False, with the value unchanged, when there is no such attribute.
   virtual bool GetAttribute(const std::string& name, std::string& value) = 0;
   virtual bool GetAttribute(const ExpandedName& name, std::string& value) = 0;
   virtual void GetAttributes(std::map<std::string, std::string>& out) = 0;
   virtual void SetAttribute(const std::string& name, const std::string& value) = 0;
   virtual bool RemoveAttribute(const std::string& name) = 0;
   // The namespace that the prefix stands for here.
   virtual bool LookupNamespace(const std::string& prefix, std::string& uri) = 0;
};

TARVEX_API void CreateDocument(Ref<Document>& out);
TARVEX_API void CreateElementNode(const std::string& prefix, const std::string& localName,
                                  Ref<ElementNode>& out);
TARVEX_API void CreateTextNode(Ref<TextNode>& out);
TARVEX_API void CreateCDataNode(Ref<CDataNode>& out);
TARVEX_API void CreateCommentNode(Ref<CommentNode>& out);
TARVEX_API void CreateProcessingInstructionNode(Ref<ProcessingInstructionNode>& out);

// Writes text with the characters escaped that mean something in XML.
TARVEX_API void WriteText(Writer* writer, const std::string& text);

}  // namespace Tarvex::Xml
