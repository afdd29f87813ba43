#pragma once
// Finds out whether any document below the target of a link is out of date. The answers are kept, so each document is
// examined only once.
#include <memory>
#include <unordered_map>

namespace Qv {
class Document;
class LinkInfo;

class OutOfDateWalk {
public:
  explicit OutOfDateWalk(bool includeTransient) : m_bIncludeTransient(includeTransient) {}
  bool isIndirectlyOutOfDate(const std::shared_ptr<LinkInfo>&);

private:
  void explore(const Document* root);

  const bool m_bIncludeTransient;
  std::unordered_map<const Document*, bool> m_isOutOfDate;
};
}
