#pragma once
// Finds out whether anything below the target of a link is out of date. An object keeps its answers, so it looks at
// each document once, however often it is asked.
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
