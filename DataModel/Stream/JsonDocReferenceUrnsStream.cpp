#include "DataModel/Stream/JsonDocReferenceUrnsStream.h"

#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/ZipFolder.h"

namespace Qv {
const std::wstring& JsonDocReferenceUrnsStream::referenceUrnsPartName() {
  static const std::wstring name = L"ComponentReferenceData.json";
  return name;
}

void JsonDocReferenceUrnsStream::load(Status& status, JSONNode& node) const {
  if (m_pFolder->getPart(referenceUrnsPartName()) && !m_pFolder->extractPartToJSONNode(referenceUrnsPartName(), node))
    status.addWarning(StringTable::getLocalizedString("QvDataModel", "WarningLoadingReferenceUrnsStream",
                                                      "Initializing document reference urns stream failed!"));
}

void JsonDocReferenceUrnsStream::save(Status& status, const JSONNode& node) const {
  if (!m_pFolder->createPartFromJSONNode(referenceUrnsPartName(), node))
    status.addWarning(StringTable::getLocalizedString("QvDataModel", "WarningCreatingReferenceUrnsStream",
                                                      "Creating document reference urns stream failed!"));
}

std::vector<std::string> JsonDocReferenceUrnsStream::getUrns(const JSONNode& node) {
  std::vector<std::string> urns;
  for (unsigned i = 0; i < node.objectSize(); ++i)
    if (const JSONRef item = node.objectItem(i); item.isValid() && item.exists("versionURN"))
      urns.push_back(item["versionURN"].asHString());
  return urns;
}
}
