#pragma once
// Knows which assets reference which others, in all open documents. XAssetRef keeps it up to date. References between
// assets never form a cycle.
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
  AssetDependencyMgr* operator->() { return this; }  // lets callers write get()->, as with most managers

  Assets refdAssetsAll(const Asset*) const;  // includes assets that are referenced through others
  Assets refdAssetsDirect(const Asset*) const;
  Assets reffingAssets(const Asset*, bool all) const;
  Documents refdDocumentsAll(const Document*) const;
  Documents refdDocumentsDirect(const Document*) const;  // also counts references of assets that are deleted or undone
  Documents reffingDocuments(const Document*, bool all) const;

  // True when the first asset references the other, directly or through others.
  bool isAssetReferenced(const Asset*, const Asset* other) const;
  // True when the other asset references the first, directly or through others.
  bool isAssetReferencing(const Asset*, const Asset* other) const;
  bool isDocReferenced(const Document*, const Document* other) const;
  bool isDocReferencing(const Document*, const Document* other) const;
  // True when both are the same, or one references the other at any depth.
  bool isInConeOfReference(const Asset*, const Asset*) const;
  bool isInConeOfReference(const Document*, const Document*) const;
  bool hasDependencies(const Asset*) const;  // true when the asset references others or is referenced
  // True when an asset of another document references this document directly.
  bool isReferencedFromOutside(const Document*) const;

  bool validateAssetDependencies(std::wstring& report) const;

protected:
  friend class XAssetRef;
  void addDependency(const Asset* reffing, const Asset* refd);
  void removeDependency(const Asset* reffing, const Asset* refd);

private:
  // Maps each node to its neighbours, with the number of references to each.
  template <class Node>
  using Edges = std::unordered_map<const Node*, std::unordered_map<const Node*, unsigned>>;
  using SharedAssets = std::shared_ptr<const Assets>;

  AssetDependencyMgr() = default;
  SharedAssets reached(const Asset*) const;  // the caller must hold m_lock
  void change(const Asset* reffing, const Asset* refd, int by);

  mutable LockWord m_lock;
  Edges<Asset> m_assetToRefdAssets;
  Edges<Asset> m_assetToReffingAssets;
  // A document can reference itself, by references between its assets.
  Edges<Document> m_documentToRefdDocuments, m_documentToReffingDocuments;
  mutable tbb::spin_mutex m_reachedLock;
  // Caches the results of reached() until an edge changes.
  mutable std::unordered_map<const Asset*, SharedAssets> m_reached;
};
}
