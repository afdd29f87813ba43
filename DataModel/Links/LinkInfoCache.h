#pragma once
// A copy of the data that identifies a link. It doesn't change when the link does.
#include "DataModel/Links/LinkMgmtType.h"

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class LinkInfo;

class LinkInfoCache {
public:
  using Attribute = std::pair<std::string, std::wstring>;
  using Attributes = std::vector<Attribute>;

  LinkInfoCache() = default;
  explicit LinkInfoCache(const LinkInfo*);

  const std::wstring& name() const { return m_name; }
  const std::wstring& versionUrn() const { return m_versionUrn; }
  const std::wstring& resolvedToPath() const { return m_resolvedToPath; }
  std::uint64_t resolvedToPathHash() const { return m_resolvedToPathHash; }
  LinkMgmtType::ELinkType linkType() const { return m_linkType; }
  const Attributes& attributesVec() const { return m_attributes; }
  const Attribute& attribute(std::size_t index) const { return m_attributes[index]; }
  std::wstring attributeValue(const std::string& key) const;  // empty when there is no such attribute

  bool operator<(const LinkInfoCache& other) const { return m_name < other.m_name; }
  // True when both describe the same state. For the attributes, only their number and the values of common keys are
  // compared.
  static bool compare(const LinkInfoCache&, const LinkInfoCache&);

private:
  Attributes m_attributes;
  std::wstring m_name;
  std::wstring m_versionUrn;
  std::wstring m_resolvedToPath;
  std::uint64_t m_resolvedToPathHash = 0;
  LinkMgmtType::ELinkType m_linkType = LinkMgmtType::ELinkType::eUnknown;
};
}
