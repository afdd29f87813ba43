#pragma once
// Functions that visit all documents or assets below another one. They visit each only once, even when several
// references lead to it or the links form a cycle.
#include "DataModel/Links/LinkMgmtType.h"

#include <set>
#include <unordered_set>
#include <vector>

namespace Qv {
class Document;

// The documents that a walk looks into. When a worker thread walks, this keeps them open: a close on the UI thread
// waits for the end of the walk. That takes far less time than the limit for this wait.
class WalkedDocuments {
public:
  WalkedDocuments() = default;
  ~WalkedDocuments();
  WalkedDocuments(const WalkedDocuments&) = delete;
  WalkedDocuments& operator=(const WalkedDocuments&) = delete;
  bool add(const Document*);  // returns false when the document is closing or closed

private:
  std::vector<const Document*> m_held;
};

// The open targets of the document's persistent links, in the order of the links' names. Auxiliary links are left out.
// If `types` is not empty, it has the only types of links to follow.
std::vector<Document*> linkedDocuments(const Document* document, const std::set<LinkMgmtType::ELinkType>& types = {});

// Appends to `done` the node and all nodes that `children` leads to, each after its children. Nodes in `entered` are
// left out. There is no recursion, since a file may contain a very long chain of assets.
template <class Node, class Entered, class Children>
void walkInto(Node from, Entered& entered, std::vector<Node>& done, Children children) {
  if (!entered.insert(from).second) return;
  struct Step {
    Node node;
    std::vector<Node> children;
    std::size_t next = 0;
  };
  std::vector<Step> path{{from, children(from)}};
  while (!path.empty()) {
    Step& step = path.back();
    if (step.next == step.children.size()) {
      done.push_back(step.node);
      path.pop_back();
    } else if (const Node child = step.children[step.next++]; entered.insert(child).second) {
      path.push_back({child, children(child)});
    }
  }
}

template <class Node, class Children>
std::vector<Node> walkFrom(Node root, Children children) {
  std::unordered_set<Node> entered;
  std::vector<Node> done;
  walkInto(root, entered, done, children);
  return done;
}

template <class Children>
std::vector<Document*> walkDocuments(const Document* root, Children children) {
  return walkFrom(const_cast<Document*>(root), children);
}

// Follows linkedDocuments(). The root comes last.
std::vector<Document*> walkLinks(const Document* root, const std::set<LinkMgmtType::ELinkType>& types = {});
}
