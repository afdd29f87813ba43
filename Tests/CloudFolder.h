#pragma once
// Plays the application's cloud, for tests and benchmarks. The design NAME is the file "NAME.ovx" in the folder "W/F"
// of the cloud cache, which is removed with this object.
#include "DataModel/Links/LinkMgmtType.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"

#include <boost/filesystem/path.hpp>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class AssetType;

// A design with those that it references, as the cloud describes it. Each relationship is named like its target.
struct Design {
  std::string name;
  std::vector<Design> references = {};
  int version = 1;
  std::string type = "eRequired";  // of the relationship that leads here, like the next
  std::string attribute = {};      // the key of an attribute with the value "true"
  std::string members = {};        // more JSON members of the node, each followed by a comma
};

class CloudFolder {
public:
  CloudFolder();
  ~CloudFolder();

  static std::wstring folder();
  static std::wstring file(const std::string& name);
  static std::string lineageUrn(const std::string& name);
  static std::string versionUrn(const std::string& name, int version = 1);
  static void setVersion(const std::wstring& file, int version);  // without this it is the first one of its design
  static std::shared_ptr<RelationshipGraph> graphOf(const Design&);

  // A new document with the design's path and identity, not saved yet; and a required reference between two of them.
  static Document* create(AssetType*, const std::string& name);
  static std::shared_ptr<LinkInfo> reference(Document* source, Document* target,
                                             LinkMgmtType::EPathType = LinkMgmtType::EPathType::eRelative);

  void downloadElsewhere();  // A colleague has the files from now on, in a cache of his own. No document may be open.
  void publish(const Design&);  // The graph service answers it from now on, and its version is the latest.
  // Sees each question to the graph service, and may change the response.
  std::function<void(const RelationshipGraphParams&, OperationResponseInfo&)> onQuestion;

private:
  struct Services;
  const boost::filesystem::path m_ownCache;
  const std::unique_ptr<Services> m_pServices;
};
}
