#pragma once
// Describes links for the console. Use one object for a whole command. It examines the documents below the links only
// once.
#include "DataModel/Links/Impl/OutOfDateWalk.h"

#include <string>
#include <vector>

namespace Qv {
class LinkDump {
public:
  LinkDump(bool verbose, bool withAttributes, bool includeTransient);
  std::wstring ofLink(const std::shared_ptr<LinkInfo>&);
  std::wstring ofDocument(const Document*, bool topLevel);
  std::wstring ofFile(const std::wstring& path, bool topLevel);

private:
  using LinkList = std::vector<std::shared_ptr<LinkInfo>>;
  std::wstring ofLists(const LinkList& persistent, const LinkList& transient, bool topLevel);

  const bool m_bVerbose;
  const bool m_bWithAttributes;
  const bool m_bIncludeTransient;
  OutOfDateWalk m_outOfDate;
};
}
