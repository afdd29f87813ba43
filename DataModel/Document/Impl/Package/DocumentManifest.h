#pragma once
// What the manifest in the root of a package says of its document: "Manifest.dat" or "Manifest.xml".
#include "DataModel/Links/LinkPersistence.h"
#include "DataModel/Migration/MigrationInfo.h"
#include "Platform/Streams/Streams.h"

#include <boost/uuid/uuid.hpp>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class XMLDocument;
class XMLNode;

struct DocumentManifest {
  std::string m_geLibVersion;
  std::string m_docTypeId;  // empty: no type, and none of the next three
  std::wstring m_docTypeName;
  std::wstring m_docTypeExtension;
  std::wstring m_docTypeDescription;
  boost::uuids::uuid m_docIdentifier{};
  boost::uuids::uuid m_versionGuid{};
  uint64 m_softwareVersion = 0;
  unsigned m_nPersistedVersion = 0;  // of the layout, which a rewritten manifest keeps
  MigratorNumbers m_maxMigratorNumbers;
  std::vector<boost::uuids::uuid> m_previousVersions;
  bool m_bHasLinks = false;
  std::vector<StoredLink> m_links;
  boost::uuids::uuid m_activeAssetGuid{};
  std::vector<std::wstring> m_visibleAssetNames;
  std::vector<std::wstring> m_hiddenAssetNames;
  bool m_bNameFollowsFile = true;
  std::wstring m_documentName;
  std::wstring m_lineageSnapshot;

  // The version that the file holds. Each save enters its own into the list, which is empty in a new copy of assets.
  const boost::uuids::uuid& lastVersion() const {
    return m_previousVersions.empty() ? m_versionGuid : m_previousVersions.back();
  }

  // The links are the caller's: the function reads or writes them, beginning with whether there are any, and answers
  // whether to go on. All other fields before them are there by then.
  using Links = std::function<bool()>;
  bool read(const IBinaryReadStream*, const Links&);  // false for a newer layout, or when the links ended it
  bool write(IBinaryWriteStream*, const Links&);

  // In XML. Of another version only its numbers are read.
  void read(const XMLNode& root);
  XMLNode write(XMLDocument&) const;  // makes the root, and answers the empty element that is for the links
};
}
