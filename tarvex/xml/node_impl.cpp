/*
 * Keeps the links of the tree consistent while nodes are added, moved and taken out, and searches
 * siblings for elements by name. AppendChild, InsertBefore and InsertAfter lead to Insert, which
 * makes its checks, takes the child from its former parent with Unlink and puts it in place with
 * Link. Those two tell the node of the change through ChildAdded and ChildRemoved, by which a
 * document follows its root. They also call Forget for a marked child, because its namespaces
 * depend on what stands above it.
 */
#include "tarvex/xml/node_impl.h"

#include <optional>

#include "tarvex/core/exception.h"
#include "tarvex/xml/namespace_scope.h"

namespace Tarvex::Xml {

namespace {

// Null is refused as well, since the cast of a null pointer gives null.
NodeImpl* ToImpl(Node* node) {
   auto* impl = dynamic_cast<NodeImpl*>(node);
   if (!impl) {
      throw InvalidArgumentException();
   }
   return impl;
}

template <typename Matches>
ElementNode* FirstElement(NodeImpl* node, Matches matches) {
   for (; node; node = node->NextSibling()) {
      if (node->Type() == kElement) {
         auto* element = static_cast<ElementNodeImpl*>(node);
         if (matches(element)) {
            return element;
         }
      }
   }
   return nullptr;
}

ElementNode* FirstElementNamed(NodeImpl* node, const std::string& localName) {
   return FirstElement(node,
                       [&](ElementNodeImpl* element) { return element->Name() == localName; });
}

// All candidates are siblings: the namespaces that their parent has in scope are looked up once for
// each prefix that follows another.
ElementNode* FirstElementNamed(NodeImpl* node, const ExpandedName& name) {
   // Empty until the first look-up, so that an element with an empty prefix, too, causes one.
   std::optional<std::string> prefix;
   std::string inherited;
   return FirstElement(node, [&](ElementNodeImpl* element) {
      if (element->Name() != name.localName) {
         return false;
      }
      const std::string& own = element->Prefix();
      // A declaration at the element itself goes before the inherited one and is not remembered,
      // as it says nothing about the siblings.
      if (const std::string* uri = element->FindAttribute(NamespaceDeclaration(own))) {
         return *uri == name.uri;
      }
      if (prefix != own) {
         prefix = own;
         // Without this, a prefix that is not declared could keep the URI of the one before it.
         inherited.clear();
         element->LookupNamespace(own, inherited);
      }
      return inherited == name.uri;
   });
}

}  // namespace

// Takes the tree below apart node by node: the children of a node that nobody else holds join the
// chain of those still to go. Nodes that are held elsewhere live on, each with what is below it.
NodeImpl::~NodeImpl() {
   // What threads keep points into the attributes of marked elements, and a later node may get the
   // same address.
   if (IsMarkedAsKept()) {
      NamespaceScope::Forget();
   }
   // With children A and B, where A holds A1 and A2, the chain goes from A, B to A1, A2, B once A
   // is taken. A then ends without children, so its own destructor finds nothing to do and the
   // stack does not grow with the depth.
   Ref<NodeImpl> next = std::move(_firstChild);
   while (next) {
      const Ref<NodeImpl> node = std::move(next);
      next = std::move(node->_nextSibling);
      node->_previousSibling = nullptr;
      node->_parent = nullptr;
      // A count of one means that only this loop holds the node. A document's own reference to its
      // root does not disturb this, as members of the derived class are gone before this
      // destructor runs.
      if (node->_lastChild && node->GetRefCount() == 1) {
         node->_lastChild->_nextSibling = std::move(next);
         next = std::move(node->_firstChild);
         node->_lastChild = nullptr;
      }
   }
}

// The child must have no parent, and `before` must be null or a child of this node.
void NodeImpl::Link(Ref<NodeImpl> newChild, NodeImpl* before) {
   NodeImpl* child = newChild.Get();
   if (child->IsMarkedAsKept()) {
      NamespaceScope::Forget();
   }
   child->_parent = this;
   NodeImpl* previous = before ? before->_previousSibling : _lastChild;
   // The reference that now holds `before`, or the empty one at the end. To put X between A and B,
   // it is the one in A: X takes over B from it, and then it takes X. In the other order B would
   // lose its owner.
   Ref<NodeImpl>& owner = previous ? previous->_nextSibling : _firstChild;
   child->_previousSibling = previous;
   child->_nextSibling = std::move(owner);
   owner = std::move(newChild);
   (before ? before->_previousSibling : _lastChild) = child;
   ChildAdded(child);
}

void NodeImpl::Unlink(NodeImpl* child) {
   // The parent's reference is overwritten below and may be the last one, yet the child is still
   // used after that.
   const Ref<NodeImpl> held(child);
   if (child->IsMarkedAsKept()) {
      NamespaceScope::Forget();
   }
   NodeImpl* previous = child->_previousSibling;
   NodeImpl* next = child->_nextSibling.Get();
   (next ? next->_previousSibling : _lastChild) = previous;
   (previous ? previous->_nextSibling : _firstChild) = std::move(child->_nextSibling);
   child->_previousSibling = nullptr;
   child->_parent = nullptr;
   ChildRemoved(child);
}

// All checks come before the first change, so a refused child stays where it was. A null `before`
// puts the child last.
void NodeImpl::Insert(Node* newChild, NodeImpl* before) {
   NodeImpl* child = ToImpl(newChild);
   // Only a node with children can stand above this one.
   if (child == this || child == before) {
      throw InvalidArgumentException();
   }
   // Climbs from the parent to the top, so that a node is not put below itself. A child without
   // children cannot be above anything, which spares new leaves the climb.
   for (NodeImpl* node = child->_firstChild ? _parent : nullptr; node; node = node->_parent) {
      if (node == child) {
         throw InvalidArgumentException();
      }
   }
   CheckChild(child);
   // Keeps the child alive between leaving the old parent and being held by the new one.
   Ref<NodeImpl> held(child);
   if (child->_parent) {
      child->_parent->Unlink(child);
   }
   Link(std::move(held), before);
}

NodeImpl* NodeImpl::RequireChild(Node* child) {
   NodeImpl* impl = ToImpl(child);
   if (impl->_parent != this) {
      throw InvalidArgumentException();
   }
   return impl;
}

void NodeImpl::InsertBefore(Node* newChild, Node* refChild) {
   Insert(newChild, RequireChild(refChild));
}

void NodeImpl::InsertAfter(Node* newChild, Node* refChild) {
   NodeImpl* reference = RequireChild(refChild);
   if (ToImpl(newChild) == reference) {
      throw InvalidArgumentException();
   }
   // Null when the reference is the last child, in which case Insert appends. The new child itself
   // must be caught here, as Insert refuses a node in front of itself.
   NodeImpl* before = reference->_nextSibling.Get();
   if (before && before == ToImpl(newChild)) {
      return;  // stands there already
   }
   Insert(newChild, before);
}

void NodeImpl::RemoveChild(Node* child) {
   Unlink(RequireChild(child));
}

ElementNode* NodeImpl::FindChildElement(const std::string& localName) {
   return FirstElementNamed(_firstChild.Get(), localName);
}

ElementNode* NodeImpl::FindNextSiblingElement(const std::string& localName) {
   return FirstElementNamed(_nextSibling.Get(), localName);
}

ElementNode* NodeImpl::FindChildElement(const ExpandedName& name) {
   return FirstElementNamed(_firstChild.Get(), name);
}

ElementNode* NodeImpl::FindNextSiblingElement(const ExpandedName& name) {
   return FirstElementNamed(_nextSibling.Get(), name);
}

void TextNodeImpl::CheckChild(NodeImpl*) {
   throw InvalidArgumentException("Cannot add child to text node.");
}

void CDataNodeImpl::CheckChild(NodeImpl* child) {
   if (child->Type() != kText) {
      throw InvalidArgumentException("Cannot add non-text child to CData node.");
   }
}

void CommentNodeImpl::CheckChild(NodeImpl*) {
   throw InvalidArgumentException("Cannot add child to Comment node.");
}

void ProcessingInstructionNodeImpl::CheckChild(NodeImpl*) {
   throw InvalidArgumentException("Cannot add child to PI node.");
}

// Comments and processing instructions may stand here in any number, but only one element.
void DocumentImpl::CheckChild(NodeImpl* child) {
   switch (child->Type()) {
      case kDocument:
         throw InvalidArgumentException("DocumentNode cannot have document node as child");
      case kText:
         throw InvalidArgumentException("DocumentNode cannot have text node children");
      case kCData:
         throw InvalidArgumentException("DocumentNode cannot have CData node children");
      case kElement:
         if (_root) {
            throw InvalidArgumentException("Document's Root Element Node already set");
         }
         break;
      case kComment:
      case kProcessingInstruction:
         break;
   }
}

// Runs for every way of adding a child, so the root is also known when it came by AppendChild or
// the parser.
void DocumentImpl::ChildAdded(NodeImpl* child) {
   if (child->Type() == kElement) {
      _root = static_cast<ElementNodeImpl*>(child);
   }
}

void DocumentImpl::ChildRemoved(NodeImpl* child) {
   if (child->Type() == kElement) {
      _root.Reset();
   }
}

void DocumentImpl::SetRootElement(ElementNode* root) {
   if (_root.Get() == root) {
      return;
   }
   // The new root may stand below the old one, which can end with its whole tree when it is
   // unlinked. A node of a foreign class is refused here, while the old root is still in place.
   const Ref<NodeImpl> held(root ? ToImpl(root) : nullptr);
   NodeImpl* before = nullptr;
   if (_root) {
      // Read before the unlinking, which clears the link; a comment behind the old root thus stays
      // behind the new one.
      before = _root->NextSibling();
      Unlink(_root.Get());
   }
   if (root) {
      Insert(root, before);
   }
}

void CreateDocument(Ref<Document>& out) {
   out = new DocumentImpl;
}

// Prefix and name are stored as given, without a check.
void CreateElementNode(const std::string& prefix, const std::string& localName,
                       Ref<ElementNode>& out) {
   out = new ElementNodeImpl(prefix, localName);
}

void CreateTextNode(Ref<TextNode>& out) {
   out = new TextNodeImpl;
}

void CreateCDataNode(Ref<CDataNode>& out) {
   out = new CDataNodeImpl;
}

void CreateCommentNode(Ref<CommentNode>& out) {
   out = new CommentNodeImpl;
}

void CreateProcessingInstructionNode(Ref<ProcessingInstructionNode>& out) {
   out = new ProcessingInstructionNodeImpl;
}

}  // namespace Tarvex::Xml
