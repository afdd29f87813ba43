/*
 * Packs a document's session id and a link's two types into a JSON object and reads them back from
 * it.
 */
#include "DataModel/Links/LinkInfoExtensionData.h"

namespace Qv {
LinkInfoExtensionData::LinkInfoExtensionData(unsigned targetDocSessionId, LinkMgmtType::ELinkType linkType,
                                             LinkMgmtType::EPathType pathType) {
  // The id is stored as text, so reading it back needs stoul().
  m_node["docId"] = std::to_string(targetDocSessionId);
  m_node["linkType"] = static_cast<int>(linkType);
  m_node["pathType"] = static_cast<int>(pathType);
}

int LinkInfoExtensionData::number(const char* key) const {
  // The value starts as 0, which is eUnknown in both enumerations, and so stands for a missing
  // key.
  int value = 0;
  m_node[key].get(value);
  return value;
}

LinkMgmtType::ELinkType LinkInfoExtensionData::linkType() const {
  return static_cast<LinkMgmtType::ELinkType>(number("linkType"));
}

LinkMgmtType::EPathType LinkInfoExtensionData::pathType() const {
  return static_cast<LinkMgmtType::EPathType>(number("pathType"));
}

unsigned LinkInfoExtensionData::targetDocSessionId() const {
  return static_cast<unsigned>(std::stoul(m_node["docId"].asHString()));
}
}
