#pragma once
// The contents of a document's manifest, the file "Manifest.dat" or "Manifest.xml" in the root of its package.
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
  std::string m_docTypeId;  // if this is empty, the document has no type, and the next three fields are empty
  std::wstring m_docTypeName;
  std::wstring m_docTypeExtension;
  std::wstring m_docTypeDescription;
  boost::uuids::uuid m_docIdentifier{};
  boost::uuids::uuid m_versionGuid{};
  uint64 m_softwareVersion = 0;
  // The version of the manifest's layout. A manifest that is written back keeps its layout.
  unsigned m_nPersistedVersion = 0;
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

  // The version of the document in the file. Each save appends its version to the list. In a new copy of assets the
  // list is empty.
  const boost::uuids::uuid& lastVersion() const {
    return m_previousVersions.empty() ? m_versionGuid : m_previousVersions.back();
  }

  // A function of the caller that reads or writes the links, beginning with the flag whether there are any. It returns
  // false to stop. When it is called, all fields that come before the links have been read or written.
  using Links = std::function<bool()>;
  // Returns false if the manifest has a newer layout, or if the function for the links has returned false.
  bool read(const IBinaryReadStream*, const Links&);
  bool write(IBinaryWriteStream*, const Links&);

  // The XML form. If another version has written the manifest, this reads only the document's type and the version
  // numbers.
  void read(const XMLNode& root);
  // Adds the root element. Returns an empty element into which the caller writes the links.
  XMLNode write(XMLDocument&) const;
};
}
