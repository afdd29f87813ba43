#pragma once
// Questions about assets, and their order by the references between them.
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
// Puts every asset before those that it references. False, and unchanged, when the references form a cycle.
bool sortAssets(std::vector<Asset*>&);
bool sortSegments(std::vector<Segment*>&);  // by their assets, then in the order of the asset's type

// These two define no strict order, which std::sort needs: use sortedForClose or keys of your own there.
bool assetSorter(const Asset*, const Asset*);
bool segmentSorter(const Segment*, const Segment*);
std::vector<Asset*> sortedForClose(std::vector<Asset*>);  // as sortAssets, otherwise in their order

unsigned getCrossReferences(const Asset*, bool direct, std::set<Asset*>&);  // assets of other documents
// The asset, or the first one below it, through which the target is reached and whose adapter declares what it
// references read-only. Null when there is none.
Asset* getReadonlyXRefAsset(const Asset*, const Asset* target);
bool isReadonlyXRefAsset(const Asset*, const Asset* target);
bool hasXAssetRef(const Asset*);  // into another document
bool isUndone(const Asset*);
bool isValidAsset(const Asset*, bool inUseOnly);  // it is in memory; any address may be asked
Asset* sourceAsset(const Asset*);
std::vector<Asset*> assetsInMemoryWithGuid(const boost::uuids::uuid&, bool inUseOnly);

// The first is Asset::addAssetRef. The second adds a reference whose target is not open, with its link. What isn't
// known of the target's state and version may be empty.
XAssetRef* addAssetRef(Asset*, Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
XAssetRef* addAssetRef(Asset*, const std::wstring& targetDocumentPath, const std::wstring& linkName,
                       const boost::uuids::uuid& targetAsset, const boost::uuids::uuid& savedTargetRevision,
                       const std::wstring& versionUrn, unsigned useCount, LinkMgmtType::ELinkType,
                       LinkMgmtType::EPathType, LinkMgmtType::ELinkStatus,
                       const boost::uuids::uuid& savedPhysicalChange);
}

// The assets that an asset references, each after those that it references itself.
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
  std::function<bool(Asset*)> m_stop;  // true: don't descend
};
}
