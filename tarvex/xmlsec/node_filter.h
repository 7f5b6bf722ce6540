#pragma once

#include <memory>

#include "tarvex/xml/node.h"

namespace Tarvex::Xml::Security {

// Says which nodes a walk keeps. A node that is dropped takes all below it along.
class NodeFilter {
public:
   virtual bool Accept(Node* node) = 0;
   virtual ~NodeFilter() = default;
};

class AcceptAllNodesFilter : public NodeFilter {
public:
   bool Accept(Node*) override { return true; }
};

// Drops comments, and texts of blanks only.
class SkipWsAndCommentsFilter : public NodeFilter {
public:
   bool Accept(Node* node) override;
};

class ExcludeNodeFilter : public NodeFilter {
public:
   explicit ExcludeNodeFilter(Node* excluded) : _excluded(excluded) {}
   bool Accept(Node* node) override { return _excluded != node; }

private:
   const Ref<Node> _excluded;
};

// Steps through the nodes that a filter keeps. The node it starts on is not tested. Copies share
// the filter.
class FilteredNodeIterator {
public:
   FilteredNodeIterator(Node* node, std::shared_ptr<NodeFilter> filter)
         : _node(node), _filter(std::move(filter)) {}

   // Null at the end.
   Node* GetNode() const { return _node; }
   void MoveToFirstChild() { _node = Skip(_node->GetFirstChild()); }
   void MoveToNextSibling() { _node = Skip(_node->GetNextSibling()); }
   FilteredNodeIterator GetChildren() const {
      FilteredNodeIterator children = *this;
      children.MoveToFirstChild();
      return children;
   }
   NodeFilter* GetFilter() const { return _filter.get(); }

private:
   Node* Skip(Node* node) const {
      while (node && !_filter->Accept(node)) {
         node = node->GetNextSibling();
      }
      return node;
   }

   Node* _node;
   std::shared_ptr<NodeFilter> _filter;
};

}  // namespace Tarvex::Xml::Security
