#pragma once
// Walks over the documents below one. Each is entered once, however many ways lead to it, also in a cycle of links.
#include "DataModel/Links/LinkMgmtType.h"

#include <set>
#include <unordered_set>
#include <vector>

namespace Qv {
class Document;

// The documents that a walk looks into. Those of a worker's walk stay open until it ends: the UI thread could close
// them meanwhile, and now waits, which takes far less time than a close has for it.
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

// The root and all that `children` leads to from it, each after its children. The walk needs no stack of calls.
template <class Node, class Children>
std::vector<Node> walkFrom(Node root, Children children) {
  struct Step {
    Node node;
    std::vector<Node> children;
    std::size_t next = 0;
  };
  std::vector<Node> done;
  std::unordered_set<Node> entered{root};
  std::vector<Step> path{{root, children(root)}};
  while (!path.empty()) {
    Step& step = path.back();
    if (step.next == step.children.size()) {
      done.push_back(step.node);
      path.pop_back();
    } else if (const Node child = step.children[step.next++]; entered.insert(child).second) {
      path.push_back({child, children(child)});
    }
  }
  return done;
}

template <class Children>
std::vector<Document*> walkDocuments(const Document* root, Children children) {
  return walkFrom(const_cast<Document*>(root), children);
}

// The same along linkedDocuments().
std::vector<Document*> walkLinks(const Document* root, const std::set<LinkMgmtType::ELinkType>& types = {});
}
