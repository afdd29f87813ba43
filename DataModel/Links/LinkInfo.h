#pragma once
// A named link from a document to another file. Links are shared; any thread may ask one.
#include "DataModel/Links/LinkMgmtType.h"

#include <cstdint>
#include <shared_mutex>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class Document;
class LinkMgr;

class LinkInfo {
public:
  using Attributes = std::vector<std::pair<std::string, std::wstring>>;  // in the order of their insertion

  LinkInfo(const LinkInfo&) = delete;
  LinkInfo& operator=(const LinkInfo&) = delete;

  const std::wstring& name() const { return m_name; }
  const std::wstring& fromPath() const { return m_fromPath; }  // of the document that holds the link
  const std::wstring& toPath() const { return m_toPath; }      // as stored, to be read as the path type says
  const std::wstring& resolvedToPath() const { return m_resolvedToPath; }
  const std::wstring& timeStamp() const { return m_timeStamp; }
  LinkMgmtType::ELinkType linkType() const { return m_linkType; }
  LinkMgmtType::EPathType pathType() const { return m_pathType; }
  LinkMgmtType::ELinkStatus status() const { return m_status; }
  unsigned useCount() const { return m_useCount; }
  bool isPersistent() const { return m_bPersistent; }
  LinkMgr* linkMgr() const { return m_pLinkMgr; }  // null outside a document
  Document* toDocument() const;                    // null while the target is not open

  const Attributes& attributes() const { return m_attributeVec; }
  std::wstring attributeValue(const std::string& key) const;  // empty when there is none
  bool attributeExists(const std::string& key) const;
  void addAttribute(const std::string& key, const std::wstring& value);  // or replaces its value
  void removeAttribute(const std::string& key);
  std::wstring lineageUrn() const { return attributeValue("LineageUrn"); }
  std::wstring versionUrn() const { return attributeValue("URL"); }

private:
  friend class Link;
  friend class LinkMgrImpl;
  LinkInfo() = default;

  LinkMgr* m_pLinkMgr = nullptr;
  std::wstring m_name;
  std::wstring m_fromPath;
  std::wstring m_toPath;
  std::wstring m_resolvedToPath;
  std::uint64_t m_resolvedToPathHash = 0;
  std::wstring m_timeStamp;
  LinkMgmtType::ELinkType m_linkType = LinkMgmtType::ELinkType::eUnknown;
  LinkMgmtType::EPathType m_pathType = LinkMgmtType::EPathType::eCloudFileItem;
  unsigned m_useCount = 0;
  bool m_bPersistent = false;
  Attributes m_attributeVec;
  mutable std::shared_mutex m_mutex;  // guards the attributes
  LinkMgmtType::ELinkStatus m_status = LinkMgmtType::ELinkStatus::eUnknown;
  std::string m_regionId;
};
}
