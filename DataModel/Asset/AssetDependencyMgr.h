#pragma once
// Which assets reference which others, in all open documents. The references keep it current; they never form a cycle.
#include "Platform/Objects/Locks.h"

#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
class Asset;
class Document;

class AssetDependencyMgr {
public:
  using Assets = std::unordered_set<const Asset*>;
  using Documents = std::unordered_set<const Document*>;

  static AssetDependencyMgr& get();
  AssetDependencyMgr* operator->() { return this; }  // so that get()-> works, as with most managers

  Assets refdAssetsAll(const Asset*) const;  // directly or through others
  Assets refdAssetsDirect(const Asset*) const;
  Assets reffingAssets(const Asset*, bool all) const;
  Documents refdDocumentsAll(const Document*) const;
  Documents refdDocumentsDirect(const Document*) const;  // also by assets that are deleted or undone
  Documents reffingDocuments(const Document*, bool all) const;

  bool isAssetReferenced(const Asset*, const Asset* other) const;   // the first reaches the other
  bool isAssetReferencing(const Asset*, const Asset* other) const;  // the other reaches the first
  bool isDocReferenced(const Document*, const Document* other) const;
  bool isDocReferencing(const Document*, const Document* other) const;
  bool isInConeOfReference(const Asset*, const Asset*) const;  // the same, or one reaches the other
  bool isInConeOfReference(const Document*, const Document*) const;
  bool hasDependencies(const Asset*) const;             // it references or is referenced
  bool isReferencedFromOutside(const Document*) const;  // directly, by an asset of another document

  bool validateAssetDependencies(std::wstring& report) const;

protected:
  friend class XAssetRef;
  void addDependency(const Asset* reffing, const Asset* refd);
  void removeDependency(const Asset* reffing, const Asset* refd);

private:
  template <class Node>
  using Edges = std::unordered_map<const Node*, std::unordered_map<const Node*, unsigned>>;  // how many references
  using SharedAssets = std::shared_ptr<const Assets>;

  AssetDependencyMgr() = default;
  SharedAssets reached(const Asset*) const;  // the caller holds the lock
  void change(const Asset* reffing, const Asset* refd, int by);

  mutable LockWord m_lock;
  Edges<Asset> m_assetToRefdAssets;
  Edges<Asset> m_assetToReffingAssets;
  Edges<Document> m_documentToRefdDocuments, m_documentToReffingDocuments;  // a document can be its own referrer
  mutable tbb::spin_mutex m_reachedLock;
  mutable std::unordered_map<const Asset*, SharedAssets> m_reached;  // answers until an edge changes
};
}
