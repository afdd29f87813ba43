#pragma once
// What the manifest in an asset's package folder says of the asset: "Manifest.dat" or "Manifest.xml".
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
  struct Reference {  // to another asset
    std::wstring linkName;
    boost::uuids::uuid targetAsset{};
    boost::uuids::uuid targetRevision{};
    unsigned useCount = 0;
    unsigned linkType = 3;  // required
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

  static std::optional<AssetManifest> storedIn(ZipFolder&);  // in either form; none in a folder without one

  bool read(const IBinaryReadStream*);  // false for a newer layout
  void write(IBinaryWriteStream*);

  void read(const XMLNode& root);  // of another version only its type and its numbers
  void write(XMLDocument&) const;  // makes the root
};
}
