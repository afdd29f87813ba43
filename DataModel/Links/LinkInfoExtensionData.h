#pragma once
// Data about a link that is passed through the application's interface. It is a JSON object with "docId", "linkType"
// and "pathType".
#include "DataModel/Links/LinkMgmtType.h"
#include "Platform/Streams/Json.h"

#include <string>

namespace Qv {
class LinkInfoExtensionData {
public:
  static inline const std::string LinkInfoExtensionDataTypeId = "6B881DD0-3B71-40CF-B713-07D5C11C54DA";

  LinkInfoExtensionData(unsigned targetDocSessionId, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  explicit LinkInfoExtensionData(const std::string& text) : m_node(text) {}

  bool isValid() const { return m_node.isValid(); }
  LinkMgmtType::ELinkType linkType() const;  // unknown when the object lacks it, like pathType()
  LinkMgmtType::EPathType pathType() const;
  unsigned targetDocSessionId() const;  // throws when "docId" is missing or isn't a number
  std::string stringify() const { return m_node.stringify(/*indented*/ false); }

private:
  int number(const char* key) const;

  JSONNode m_node;
};
}
