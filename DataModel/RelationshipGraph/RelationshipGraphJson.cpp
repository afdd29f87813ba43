// RelationshipGraphUtility's reader of descriptions. Only "docIdentifier" is required; members are texts unless marked.
//   description:   {"RootNode": node}
//   node:          {"docIdentifier", "filePath", "resolutionTime", "eComposition", "fileName", "fileType",
//   "xRefFilePath",
//                   "isTopNode", "configNode", "CNA", "isSelfGated": bool, "isGatedByParent": bool, "eDownloadStatus",
//                   "Relationships": [relationship]}
//   relationship:  {"Name", "ToUrn", "FromUrn", "ToPath", "FromPath", "Type", "Status", "ResolvedToPath", "LineageId",
//                   "Attributes": [{"Key", "Value"}], "ChildNode": node}
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Streams/Json.h"

#include <algorithm>

namespace Qv {
namespace {
// Reads an enumeration from the names of its values, which count from 0. Any other text is read as 0.
template <class Enumeration>
Enumeration readEnumeration(const JSONRef& json, std::initializer_list<std::string_view> names) {
  // The position in the list is the value, so the order of the names must follow the enumeration.
  const auto found = std::find(names.begin(), names.end(), json.asHString());
  return static_cast<Enumeration>(found == names.end() ? 0 : found - names.begin());
}

bool readFlag(const JSONRef& json) {
  // Starts as false, so that the result is defined even if get does not write to it.
  bool flag = false;
  json.get(flag);
  return flag;
}

// Puts the path below the file cache. The result is empty without a cache, or when the path has a
// parent folder element or a zero character. An empty path gives the cache's folder with a slash
// at its end, by which giveNodeItsCopy knows a node without a file.
std::wstring readCachePath(const JSONRef& json) {
  const std::wstring cache = DocumentMetaDataMgr::get()->fileCacheDirectory();
  const std::wstring path = json.asIString();
  // The added slashes let one search find a parent element at the start, in the middle or at the
  // end. With backslashes turned, a\..\b is tested as /a/../b/ and refused, while a..b is tested
  // as /a..b/ and kept. Only this test copy is changed.
  std::wstring elements = L'/' + path + L'/';
  std::replace(elements.begin(), elements.end(), L'\\', L'/');
  const bool leavesCache = cache.empty() || elements.find(L"/../") != elements.npos || path.find(L'\0') != path.npos;
  return leavesCache ? std::wstring() : cache + L'/' + path;
}

// Makes a graph or a node. Both are made from the same four values.
template <class GraphOrNode>
std::shared_ptr<GraphOrNode> makeFromJson(const JSONRef& json) {
  // Without an identifier there is no node, so a relationship whose ChildNode lacks one is kept
  // but leads nowhere.
  if (!json.exists("docIdentifier")) return nullptr;
  return GraphOrNode::make(json["docIdentifier"].asHString(),
                           Utility::getCompositionFromStr(json["eComposition"].asIString()),
                           json["resolutionTime"].asHString(), readCachePath(json["filePath"]));
}

// Declared ahead because nodes and relationships read each other in turn, as deep as the
// description is nested.
void readNode(const JSONRef& json, DocumentNode& node);

std::shared_ptr<GDX::Relationship> readRelationship(const JSONRef& json) {
  const auto relationship = std::make_shared<GDX::Relationship>();
  relationship->name(json["Name"].asIString());
  relationship->toUrn(json["ToUrn"].asHString());
  relationship->fromUrn(json["FromUrn"].asHString());
  relationship->toPath(json["ToPath"].asIString());
  relationship->fromPath(json["FromPath"].asIString());
  // For example, eAssociative stands at position 2 and is read as 2.
  relationship->type(readEnumeration<GDX::Relationship::ERelType>(
      json["Type"], {"", "eAuxiliary", "eAssociative", "eRequired", "eDerived"}));
  relationship->status(
      readEnumeration<GDX::Relationship::EStatus>(json["Status"], {"", "Fully Resolved", "PartiallyResolved"}));
  relationship->resolvedToPath(json["ResolvedToPath"].asHString());
  relationship->lineageId(json["LineageId"].asIString());
  const JSONRef attributes = json["Attributes"];
  for (unsigned i = 0, count = attributes.size(); i < count; ++i)
    relationship->addAttribute(attributes[i]["Key"].asHString(), attributes[i]["Value"].asIString());
  // makeFromJson sets only the four values that make needs; readNode fills in the rest, including
  // the child's own relationships.
  if (const auto child = makeFromJson<DocumentNode>(json["ChildNode"])) {
    readNode(json["ChildNode"], *child);
    relationship->docNode(child);
  }
  return relationship;
}

void readNode(const JSONRef& json, DocumentNode& node) {
  node.setDocName(json["fileName"].asIString());
  node.fileType(json["fileType"].asIString());
  node.xRefFilePath(json["xRefFilePath"].asIString());
  // This flag and CNA are texts and count as set only when they are exactly true in lower case,
  // unlike the two gating flags, which are read as booleans.
  node.isTopNode(json["isTopNode"].asHString() == "true");
  node.configNode(json["configNode"].asIString());
  node.isConfigGeneration(json["CNA"].asHString() == "true");
  node.isSelfGated(readFlag(json["isSelfGated"]));
  node.isGatedByParent(readFlag(json["isGatedByParent"]));
  // The second empty name holds position 8, so that Success is read as 9. The search stops at the
  // first empty name, so an empty text gives 0 and 8 is never read.
  node.setDownloadError(readEnumeration<eDownloadStatus>(
      json["eDownloadStatus"], {"", "NoContentOtherVersions", "NoContent", "MissingReferences", "RateLimit",
                                "InvalidVersionUrn", "RequiredFileNotFoundOnDisk", "CloudAPIError", "", "Success"}));
  const JSONRef relationships = json["Relationships"];
  for (unsigned i = 0, count = relationships.size(); i < count; ++i)
    node.addRelationship(readRelationship(relationships[i]));
}
}

// Returns null when the root has no identifier. The graph makes its root node itself, from the
// same four values, so readNode fills that node instead of a new one.
std::shared_ptr<RelationshipGraph> RelationshipGraphUtility::createRGFromJSON(const JSONNode& description) {
  const JSONRef root = description["RootNode"];
  const Graph graph = makeFromJson<RelationshipGraph>(root);
  if (graph) readNode(root, *graph->getRootNode());
  return graph;
}
}
