#pragma once
// Walks over what lies below a document or an asset. Each is entered once, however many ways lead to it, also in a
// cycle of links.
#include "DataModel/Links/LinkMgmtType.h"

#include <set>
#include <unordered_set>
#include <vector>

namespace Qv {
class Document;

// The documents that a walk looks into. A worker's walk keeps them open: a close on the UI thread waits until the walk
// ends, which takes far less time than a close waits at most.
class WalkedDocuments {
public:
  WalkedDocuments() = default;
  ~WalkedDocuments();
  WalkedDocuments(const WalkedDocuments&) = delete;
  WalkedDocuments& operator=(const WalkedDocuments&) = delete;
  bool add(const Document*);  // false: it is closing or closed

private:
  std::vector<const Document*> m_held;
};

// The open targets of the document's persistent links, in the order of the links' names. Auxiliary links never count;
// when types are given, only links of those do.
std::vector<Document*> linkedDocuments(const Document* document, const std::set<LinkMgmtType::ELinkType>& types = {});

// Appends the node and all that `children` leads to from it, each after its children. Entered ones are passed over. The
// walk needs no stack of calls: a file may chain as many assets as it likes.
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

// The same along linkedDocuments().
std::vector<Document*> walkLinks(const Document* root, const std::set<LinkMgmtType::ELinkType>& types = {});
}
