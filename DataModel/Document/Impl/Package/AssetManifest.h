#pragma once
// The contents of an asset's manifest, the file "Manifest.dat" or "Manifest.xml" in its package folder.
#include "DataModel/Migration/MigrationInfo.h"

#include <boost/uuid/uuid.hpp>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace Qv {
class IBinaryReadStream;
class IBinaryWriteStream;
class XMLDocument;
class XMLNode;
class ZipFolder;

struct AssetManifest {
  struct Reference {  // a reference to another asset
    std::wstring linkName;
    boost::uuids::uuid targetAsset{};
    boost::uuids::uuid targetRevision{};
    unsigned useCount = 0;
    unsigned linkType = 3;  // the value of ELinkType::eRequired
    boost::uuids::uuid physicalChange{};
  };
  struct StoredSegment {
    unsigned id = 0;
    std::string name;
    std::string typeId;
  };

  std::wstring name;
  boost::uuids::uuid guid{};
  boost::uuids::uuid revisionGuid{};
  std::string typeId;
  unsigned persistedVersion = 0;
  MigratorNumbers maxMigratorNumbers;
  std::string baseServerTypeId;
  bool isHidden = false;
  boost::uuids::uuid parentGuid{};
  std::string subTypeId;
  std::map<std::string, std::wstring> properties;
  std::vector<Reference> references;
  unsigned nextSegmentId = 0;
  std::vector<StoredSegment> segments;

  // Reads the manifest of either form. The result is empty if the folder has none.
  static std::optional<AssetManifest> storedIn(ZipFolder&);

  bool read(const IBinaryReadStream*);  // returns false if the manifest has a newer layout
  void write(IBinaryWriteStream*);

  // If another version has written the manifest, this reads only the asset's type and the version numbers.
  void read(const XMLNode& root);
  void write(XMLDocument&) const;  // adds the root element to the XML document
};
}
