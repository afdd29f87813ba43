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
  std::string type = "eRequired";  // the type of the relationship that leads to this design
  std::string attribute = {};      // the relationship has an attribute with this key and the value "true"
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
  // A file without a version is the first one of its design.
  static void setVersion(const std::wstring& file, int version);
  static std::shared_ptr<RelationshipGraph> graphOf(const Design&);

  // create() makes a new document with the design's path and identity, not saved yet. reference() makes a required
  // reference from one such document to another.
  static Document* create(AssetType*, const std::string& name);
  static std::shared_ptr<LinkInfo> reference(Document* source, Document* target,
                                             LinkMgmtType::EPathType = LinkMgmtType::EPathType::eRelative);

  void downloadElsewhere();  // From now on a colleague has the files, in a cache of his own. No document may be open.
  // From now on the graph service returns this design, and the design's version is the latest.
  void publish(const Design&);
  // Called at each question to the graph service; it may change the response.
  std::function<void(const RelationshipGraphParams&, OperationResponseInfo&)> onQuestion;

private:
  struct Services;
  const boost::filesystem::path m_ownCache;
  const std::unique_ptr<Services> m_pServices;
};
}
