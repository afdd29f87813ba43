#pragma once
// Why the target of a link is missing, as the application has found out. A link keeps it as JSON in an attribute.
#include "DataModel/Links/LinkMgmtType.h"

#include <memory>
#include <string>

namespace Qv {
class JSONNode;
}

namespace Qv::MissingXRefUtil {
// Copies share their content, which has no lock. A missing member reads as empty.
class MissingLinkData {
public:
  MissingLinkData();
  explicit MissingLinkData(const std::wstring& json);  // A text that is no JSON object gives an empty record.
  std::string convertToStr() const;

  // Any value that isn't a single reason is stored as eUnknown. A record without a reason reads as eNoReason.
  LinkMgmtType::EMissingLinkReason getReason() const;
  void setReason(LinkMgmtType::EMissingLinkReason);
  std::wstring extraData(LinkMgmtType::EMissingLinkReason) const;  // the detail that the texts of the reason show

  std::wstring getProjectId() const { return getAttribute("projectId"); }
  void setProjectId(const std::wstring& id) { setAttribute("projectId", id); }
  std::wstring getProjectName() const { return getAttribute("projectName"); }
  void setProjectName(const std::wstring& name) { setAttribute("projectName", name); }
  std::wstring getCommunityType() const { return getAttribute("projectType"); }  // such as "OPEN" or "CONTROLLED"
  void setCommunityType(const std::wstring& type) { setAttribute("projectType", type); }
  std::wstring getUserName() const { return getAttribute("userName"); }
  void setUserName(const std::wstring& name) { setAttribute("userName", name); }
  std::wstring getParentDesignName() const { return getAttribute("parentDesignName"); }
  void setParentDesignName(const std::wstring& name) { setAttribute("parentDesignName", name); }
  std::wstring getAttribute(const std::string& key) const;
  void setAttribute(const std::string& key, const std::wstring& value);

private:
  std::shared_ptr<JSONNode> m_pJson;
};
}
