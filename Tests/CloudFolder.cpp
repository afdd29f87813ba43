/*
 * Plays a cloud service for tests, with a local folder as its cache. Services holds the
 * replacements for the program's own: file metadata, relationship graphs, version checks and two
 * link resolvers. They agree with each other because lineageUrn and versionUrn compute the
 * identities from a design's name and version, and designNameOf gets the name back from a path. A
 * test has to publish a Design before its graph can be found.
 */
#include "Tests/CloudFolder.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkResolverBase.h"
#include "DataModel/Links/LinkResolverMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Graph/GraphServices.h"
#include "Platform/Streams/Json.h"

#include <boost/filesystem/operations.hpp>
#include <fstream>

namespace Qv {
namespace {
// The name of the design at the path. "F/a.ovx" and its copies, such as "F/_XRef_/a_LV1.ovx", are the design "a".
std::string designNameOf(const std::wstring& path) {
  // Without a slash, rfind gives npos, and adding one makes that 0. The name ends at the first '_'
  // or '.', so a design here can't have either in its name.
  const std::size_t start = path.rfind(L'/') + 1;
  return ToHString(path.substr(start, path.find_first_of(L"_.", start) - start));
}

// Puts the nodes of the references inside this one by recursion, so the whole tree goes into one
// text. design.members is inserted before the first key as it stands, so it must be empty or end
// with a comma.
std::string nodeJson(const Design& design, bool isTop) {
  std::string relationships;
  for (const Design& child : design.references)
    relationships += formatText(
        R"(%1%{"Name":"%2%","ToUrn":"%3%","LineageId":"%4%","Type":"%5%","Attributes":[{"Key":"%6%","Value":"true"}],"ChildNode":%7%})",
        relationships.empty() ? "" : ",", child.name, CloudFolder::versionUrn(child.name, child.version),
        CloudFolder::lineageUrn(child.name), child.type, child.attribute, nodeJson(child, false));
  return formatText(R"({%1%"docIdentifier":"%2%","filePath":"%3%.ovx","isTopNode":"%4%","Relationships":[%5%]})",
                    design.members, CloudFolder::versionUrn(design.name, design.version), design.name,
                    isTop ? "true" : "false", relationships);
}

// Keeps the version of each file in another file beside it.
class CloudMetaData : public DocumentMetaDataMgr {
public:
  std::wstring fileCacheDirectory() const override { return m_folder; }
  bool isCloudFile(Path path) const override { return path.starts_with(m_folder); }
  std::wstring lineageId(Path path) const override { return lineageUri(path); }
  std::wstring lineageUri(Path path) const override {
    return isCloudFile(path) ? ToIString(CloudFolder::lineageUrn(designNameOf(path))) : L"";
  }
  std::wstring versionUri(Path path) const override {
    return isCloudFile(path) ? ToIString(CloudFolder::versionUrn(designNameOf(path), versionOf(path))) : L"";
  }
  std::wstring fileVersion(Path path) const override {
    return isCloudFile(path) ? std::to_wstring(versionOf(path)) : L"";
  }
  unsigned localFileVersion(Path path) const override { return isCloudFile(path) ? versionOf(path) : 0; }
  std::wstring metaDataFilePath(Path path) const override { return isCloudFile(path) ? path + L".version" : L""; }
  void copyMetaDataFile(Path from, Path to) override {
    boost::filesystem::copy_file(from, to, boost::filesystem::copy_options::overwrite_existing);
  }

  void folder(const std::wstring& folder) { m_folder = folder; }

private:
  int versionOf(Path path) const {
    // This stays 1 if there is no version file, since a stream that isn't open leaves the value
    // alone.
    int version = 1;
    std::ifstream(ToHString(metaDataFilePath(path))) >> version;
    return version;
  }

  // Set when the object is made. It doesn't follow a change of the cache directory until folder()
  // is called with the new one.
  std::wstring m_folder = CloudFolder::folder();
};

class CloudGraphs : public DocDataPlugins {
public:
  // Just keeps the reference, as the CloudFolder is still under construction at this point.
  explicit CloudGraphs(CloudFolder& cloud) : m_cloud(cloud) { replace(this); }
  ~CloudGraphs() override { replace(nullptr); }

  std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> createRG(
      const std::string& lineage, const RelationshipGraphParams& params) override {
    OperationResponseInfo response;
    response.downloadStatus(eDownloadStatus::eSuccess);
    // The hook runs before the lookup, so a design that it publishes is already found. An unknown
    // lineage gives a null graph and leaves the response as it is.
    if (m_cloud.onQuestion) m_cloud.onQuestion(params, response);
    return {designs.contains(lineage) ? CloudFolder::graphOf(designs.at(lineage)) : nullptr, response};
  }

  std::map<std::string, Design> designs;  // by lineage

private:
  CloudFolder& m_cloud;
};

class CloudVersions : public VersionPluginsService {
public:
  CloudVersions() { replace(this); }
  ~CloudVersions() override { replace(nullptr); }
  std::optional<bool> isLatestMilestone(const std::string&, const std::string& id) const override {
    return isCloudTip(id);
  }
};

class FileFinder : public LinkResolverBase {
  using LinkResolverBase::LinkResolverBase;
  bool onGetRelativePath(LinkPtr, std::wstring&) override { return false; }
  bool onLinkedFileModified(LinkPtr) override { return false; }
  void onUpdateLinkToLatestVersion(LinkPtr) override {}
  bool onIsLinkPathEquivalent(LinkPtr, LinkPtr, bool) override { return false; }
};

// Leads each link of a document that is opened with a graph to the copy that the graph has for it.
class GraphResolver : public FileFinder {
public:
  GraphResolver() : FileFinder(LinkMgmtType::EPathType::eUnknown) {
    // The graph's copy has to win over the file in the cache, so this resolver goes first.
    LinkResolverMgr::get()->setHighestPriorityLinkResolver(this);
  }

private:
  bool onGetFullPath(LinkPtr link, std::wstring& path) override {
    const auto child = RelationshipGraphUtility::findDirectChildNode(ContextRGNodeForDocumentOpen::get(),
                                                                     ToHString(link->lineageId()));
    // A link that isn't a direct child in the graph, or has no copy there, is declined, and the
    // path stays as it was.
    if (!child || child->xRefFilePath().empty()) return false;
    path = child->xRefFilePath();
    link->resolvedToPath(path);
    return true;
  }
};

// Finds the designs of cloud links in the user's own cache, by their versions.
class CacheResolver : public FileFinder {
public:
  CacheResolver() : FileFinder(LinkMgmtType::EPathType::eCloudFileItem) {}

private:
  bool onGetFullPath(LinkPtr link, std::wstring& path) override {
    const std::string urn = ToHString(link->versionUrn()), start = "urn:fs.file:vf.";
    if (!urn.starts_with(start)) return false;
    // From "urn:fs.file:vf.a?version=3" this takes the "a" between position 15 and the '?'. The
    // version number plays no part in the path that is looked up.
    const std::string name = urn.substr(start.size(), urn.find('?') - start.size());
    if (!LinkUtility::redirectFileForReference(CloudFolder::file(name), path, L"")) return false;
    link->resolvedToPath(path);
    return true;
  }
};
}

// Lives as long as the CloudFolder, because the graph and version services are registered when
// they are made and withdrawn when they are destroyed.
struct CloudFolder::Services {
  explicit Services(CloudFolder& cloud) : graphs(cloud) {}
  CloudMetaData metaData;
  CloudGraphs graphs;
  CloudVersions versions;
  GraphResolver resolver;
  CacheResolver cacheResolver;
};

CloudFolder::CloudFolder()
    : m_ownCache(PathInfo::cloudCacheDirectory()), m_pServices(std::make_unique<Services>(*this)) {
  boost::filesystem::create_directories(folder());
}

CloudFolder::~CloudFolder() {
  ComputeCacheDBHandler::get()->reset();
  // The services still exist here, since members are destroyed after this body. metaData knows the
  // present folder, also after downloadElsewhere.
  boost::filesystem::remove_all(m_pServices->metaData.fileCacheDirectory());
  PathInfo::useCloudCacheDirectory(m_ownCache);
}

// Moves the files from "W/F" in the own cache to "colleague/W/F" there. The new folder isn't
// inside the former one, so the copies outlast its removal. Just the regular files directly in the
// folder go along, the version files among them; subfolders are lost. Call it once at most, since
// the second time both folders would be the same.
void CloudFolder::downloadElsewhere() {
  // Has to be read before the cache directory changes, because folder() is computed from it.
  const boost::filesystem::path former = folder();
  PathInfo::useCloudCacheDirectory(m_ownCache / "colleague");
  boost::filesystem::create_directories(folder());
  for (const auto& entry : boost::filesystem::directory_iterator(former))
    if (is_regular_file(entry.path()))
      copy_file(entry.path(), boost::filesystem::path(folder()) / entry.path().filename());
  boost::filesystem::remove_all(former);
  m_pServices->metaData.folder(folder());
}

std::wstring CloudFolder::folder() { return (PathInfo::cloudCacheDirectory() / "W" / "F").wstring(); }
std::wstring CloudFolder::file(const std::string& name) { return folder() + L"/" + ToIString(name) + L".ovx"; }
std::string CloudFolder::lineageUrn(const std::string& name) { return "urn:dm.lineage:" + name; }

std::string CloudFolder::versionUrn(const std::string& name, int version) {
  return "urn:fs.file:vf." + name + "?version=" + std::to_string(version);
}

// The file must be in the cloud folder, since CloudMetaData gives an empty path for others.
void CloudFolder::setVersion(const std::wstring& file, int version) {
  std::ofstream(ToHString(DocumentMetaDataMgr::get()->metaDataFilePath(file))) << version;
}

std::shared_ptr<RelationshipGraph> CloudFolder::graphOf(const Design& design) {
  return RelationshipGraphUtility::createRGFromJSON(
      JSONNode(R"({"RootNode":)" + nodeJson(design, /*isTop*/ true) + "}"));
}

Document* CloudFolder::create(AssetType* type, const std::string& name) {
  Status status;
  Document* const document = DocumentMgr::get()->create(type, status, L"");
  document->path(file(name));
  document->syncCloudDocProperties(file(name));
  return document;
}

// The target needs its path before this call: the link's name is taken from it, and by that name
// the new link is found again.
std::shared_ptr<LinkInfo> CloudFolder::reference(Document* source, Document* target, LinkMgmtType::EPathType type) {
  std::wstring name = ToIString(designNameOf(target->path()));
  source->activeAsset()->addAssetRef(target->activeAsset(), name, LinkInfo::ELinkType::eRequired, type);
  source->activeAsset()->markDirty(/*newRevision*/ true);
  const auto link = LinkMgr::get(source)->linkInfo(name);
  link->lineageId(target->lineageId());
  return link;
}

// Publishing the same name again replaces the former design. Graphs are built on request, so a
// later question gets the new one.
void CloudFolder::publish(const Design& design) {
  m_pServices->graphs.designs[lineageUrn(design.name)] = design;
  m_pServices->versions.updateCacheMap(lineageUrn(design.name), design.version, 0);
}
}
