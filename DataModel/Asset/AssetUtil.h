#pragma once
// Functions that answer questions about assets, or sort them by the references between them.
#include "DataModel/Links/LinkMgmtType.h"

#include <boost/uuid/uuid.hpp>
#include <functional>
#include <set>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Segment;
class XAssetRef;

namespace AssetUtil {
// Puts every asset before those that it references. If the references form a cycle, this returns false and changes
// nothing.
bool sortAssets(std::vector<Asset*>&);
// Sorts by the order of the assets, then by the asset type's order of segments.
bool sortSegments(std::vector<Segment*>&);

// These functions define no strict weak order, so don't pass them to std::sort. Use sortedForClose(), or sort by keys
// of your own.
bool assetSorter(const Asset*, const Asset*);
bool segmentSorter(const Segment*, const Segment*);
// Sorts like sortAssets(). Assets that don't depend on each other keep their order.
std::vector<Asset*> sortedForClose(std::vector<Asset*>);

// Collects the referenced assets of other documents.
unsigned getCrossReferences(const Asset*, bool direct, std::set<Asset*>&);
// Looks for a read-only reference on the way from the asset to the target. Returns the first asset whose adapter
// declares its references read-only, or null.
Asset* getReadonlyXRefAsset(const Asset*, const Asset* target);
bool isReadonlyXRefAsset(const Asset*, const Asset* target);
bool hasXAssetRef(const Asset*);  // true when the asset references another document
bool isUndone(const Asset*);
// True when the asset is in memory. The pointer may be that of a deleted asset.
bool isValidAsset(const Asset*, bool inUseOnly);
Asset* sourceAsset(const Asset*);
std::vector<Asset*> assetsInMemoryWithGuid(const boost::uuids::uuid&, bool inUseOnly);

// The first function calls Asset::addAssetRef(). The second adds a reference to an asset that is not open, and its
// link. The arguments that describe the target's revision and version may be empty.
XAssetRef* addAssetRef(Asset*, Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
XAssetRef* addAssetRef(Asset*, const std::wstring& targetDocumentPath, const std::wstring& linkName,
                       const boost::uuids::uuid& targetAsset, const boost::uuids::uuid& savedTargetRevision,
                       const std::wstring& versionUrn, unsigned useCount, LinkMgmtType::ELinkType,
                       LinkMgmtType::EPathType, LinkMgmtType::ELinkStatus,
                       const boost::uuids::uuid& savedPhysicalChange);
}

// Collects the assets that an asset references. Each comes after the assets that it references itself.
class AssetVisitor {
public:
  AssetVisitor(const Asset* root, bool includeRoot, bool recursive, std::function<bool(Asset*)> stop = {});
  virtual ~AssetVisitor();
  const std::vector<const Asset*>& referencedAssets() const { return m_referencedAssets; }

protected:
  void visit(const Asset*);

private:
  const Asset* m_pRoot;
  std::vector<const Asset*> m_referencedAssets;
  bool m_bRecursive;
  // The visitor doesn't follow the references of assets for which this returns true.
  std::function<bool(Asset*)> m_stop;
};
}
