/*
 * Answers questions about how open documents reference each other, from three sources: the
 * read-write chains that a context document keeps, the dependency manager's sets of referenced
 * documents, and the links. The questions about dirty documents merge the first two, so that a
 * document missing from the chains is still found among the references. The questions about depth
 * and order walk the links and rely on getting a document after those to which it links. Nothing
 * is kept between calls: results are returned or added to the caller's containers.
 */
#include "DataModel/Utility/DocumentReferences.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Visitor/XDocRefsVisitor.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>
#include <unordered_map>

namespace Qv::Utility {
namespace {
using LinkMgmtType::ELinkType;
using RWChain = std::vector<Document*>;

// A document that is still opening doesn't count as open here.
bool isOpenDocument(const Document* document) { return DocumentMgr::get()->isValid(document, /*acceptOpening*/ false); }

// Chains are kept by the context document, so a document that has a context is looked up there.
// One without a context is taken as the owner of its own chains.
const Document* chainOwner(const Document* document) {
  const Document* const context = document->contextDocumentForRWOpen();
  return context ? context : document;
}

// The documents that follow the document in its owner's chains.
std::set<const Document*> documentsAfter(const Document* document) {
  // The tails of several chains are merged, and a document that occurs in two of them counts once.
  // For B in the chains A-B-C and A-B-D the result is C and D; for C it is empty.
  std::set<const Document*> after;
  for (const RWChain& chain : chainOwner(document)->refdRWDocChains())
    if (const auto at = std::find(chain.begin(), chain.end(), document); at != chain.end())
      after.insert(at + 1, chain.end());
  return after;
}

// The documents that the document references. They count beside those in chains: an undo or redo of the owner takes
// chains away or brings them back, while the documents that are edited stay open with their changes.
AssetDependencyMgr::Documents refdDocuments(const Document* document) {
  AssetDependencyMgr::Documents refd = AssetDependencyMgr::get().refdDocumentsAll(document);
  // A document references itself when one of its assets references another.
  if (!chainOwner(document)->refdRWDocChains().empty()) refd.erase(document);
  // Without chains the entry stays, so a caller has to expect the document in its own result.
  return refd;
}

// The search runs from the end of the chain, so the result is in reverse order: for C in A-B-C it
// is B, A. It is empty both when the document comes first and when it isn't in the chain.
RWChain documentsBefore(const RWChain& chain, const Document* document) {
  const auto at = std::find(chain.rbegin(), chain.rend(), document);
  return at == chain.rend() ? RWChain() : RWChain(at + 1, chain.rend());
}

// A null entry counts as no link at all.
bool isNoAuxiliaryLink(const std::shared_ptr<LinkInfo>& link) {
  return link && link->linkType() != ELinkType::eAuxiliary;
}

// Finds references that leave a set of documents. The documents of the set have a context each, and share the set.
class LeavingRefsContext : public XDocOutgoingRefsVisitorContext {
public:
  // The set is kept by reference and must outlive the context. collectRefs runs in the body, when
  // m_inside is already set, so a call to isRefInteresting from there would find the set ready.
  LeavingRefsContext(const Document* document, const Documents& inside)
      : XDocOutgoingRefsVisitorContext(document, {}), m_inside(inside) {
    collectRefs(true);
  }
  // The source entity plays no part: a reference counts as leaving when the document of its target
  // is outside the set.
  bool isRefInteresting(const Entity*, const Entity* target) const override {
    return !m_inside.contains(documentOf(target));
  }

private:
  const Documents& m_inside;
};
}

// ---- Changed and gated documents ----

bool hasXRefs(const Document* document, bool dirtyOnly) {
  const Document* const owner = chainOwner(document);
  // With chains present, membership in one of them settles the plain question, and the other
  // references aren't looked at.
  if (!dirtyOnly && !owner->refdRWDocChains().empty()) return isDocInRefdRWChain(document, owner);
  AssetDependencyMgr::Documents refd = refdDocuments(document);
  // The count is 0 or 1. A set with just the document gives 1 == 1 and is cleared; with one more
  // document it is 2 against 1 and stays. An empty set is cleared to no effect.
  if (refd.size() == refd.count(document)) refd.clear();  // the document references only itself
  if (!dirtyOnly) return !refd.empty();
  const std::set<const Document*> after = documentsAfter(document);
  // A document further down a chain needs only to be dirty. One found through other references
  // must be opened for edit as well.
  return std::any_of(after.begin(), after.end(), [](const Document* other) { return other->isDirty(false); }) ||
         std::any_of(refd.begin(), refd.end(),
                     [](const Document* other) { return other->isDirty(false) && other->openedForEdit(); });
}

bool hasDirtyXRefs(const Document* document) { return hasXRefs(document, /*dirtyOnly*/ true); }

void getDirtyRefdDocs(Document* document, std::set<const Document*>& dirty) {
  if (!isOpenDocument(document)) return;
  const Document* const owner = chainOwner(document);
  // The owner is left out even if it is dirty. Results are added to what the set already holds, so
  // a caller can collect over several documents, and one found both ways appears once.
  const auto addDirty = [&](const auto& documents) {
    for (const Document* const other : documents)
      if (other != owner && other->isDirty(/*askAdapters*/ false) && !other->isReadOnlyRefdDoc()) dirty.insert(other);
  };
  addDirty(documentsAfter(document));
  addDirty(refdDocuments(document));
}

// This calls no code of the application, so no document can close meanwhile.
bool hasGatedRefdDoc(Document* document) {
  if (!isOpenDocument(document)) return false;
  const std::vector<Document*> below =
      walkLinks(document, {ELinkType::eUnknown, ELinkType::eAssociative, ELinkType::eRequired});
  // The walk puts the starting document last. Stopping one short keeps its own gate from counting,
  // and needs a list that isn't empty.
  return std::any_of(below.begin(), below.end() - 1, [](const Document* other) { return other->isGated(); });
}

void removeInvalidDocuments(std::set<const Document*>& documents) {
  // QV_CHECK hands back its condition, so the alert and the decision to erase come from the same
  // test.
  std::erase_if(documents, [](const Document* document) {
    return !QV_CHECK(isOpenDocument(document),
                     L"Invalid document detected. Please report the workflow and the logs to the maintainers of the "
                     L"data model.");
  });
}

// ---- Chains ----

std::set<RWChain> getReferencingRWDocChains(const Document* document) {
  std::set<RWChain> chains;
  if (!document || !document->contextDocumentForRWOpen()) return chains;
  // The upper parts go into a set, so equal ones collapse: for B, the chains A-B-C and A-B-D give
  // the single entry A.
  for (const RWChain& chain : document->contextDocumentForRWOpen()->refdRWDocChains())
    if (RWChain before = documentsBefore(chain, document); !before.empty()) chains.insert(std::move(before));
  return chains;
}

// Searches the chains of the given owner itself, not those of the owner's context. A null argument
// gives false.
bool isDocInRefdRWChain(const Document* document, const Document* owner) {
  if (!document || !owner) return false;
  const std::set<RWChain>& chains = owner->refdRWDocChains();
  return std::any_of(chains.begin(), chains.end(), [&](const RWChain& chain) {
    return std::find(chain.begin(), chain.end(), document) != chain.end();
  });
}

// If B in the chain A-B-C has no path but A has one, the answer for C is A. With several chains,
// the first in the set's order that offers such a document decides.
const Document* nonCIPParent(const Document* document) {
  for (const RWChain& chain : chainOwner(document)->refdRWDocChains())
    for (const Document* const parent : documentsBefore(chain, document))
      if (!parent->path().empty()) return parent;
  return nullptr;
}

// ---- Links ----

bool documentReferencesOthers(const std::wstring& path) {
  std::vector<std::shared_ptr<LinkInfo>> links;
  return LinkMgr::readLinksFromDisk(path, links) && std::any_of(links.begin(), links.end(), isNoAuxiliaryLink);
}

bool isDistributedDesign(Document* document) {
  if (!document) return false;
  // Without the first asset type the links don't matter: the second type alone decides.
  if (!document->findAsset("OrvidaAssetType")) return document->findAsset("SembrovaProjectDocAssetType") != nullptr;
  const LinkMgr* const mgr = LinkMgr::find(document);
  // A document without a link manager is treated as one without links, which gives false here.
  const LinkMgr::Links links = mgr ? mgr->allLinkInfos() : LinkMgr::Links();
  return std::any_of(links.begin(), links.end(), [](const auto& entry) { return isNoAuxiliaryLink(entry.second); });
}

std::tuple<unsigned short, unsigned short> getDepthOfExternalComponentsInAssembly(
    Document* document, const std::set<ELinkType>& linkTypes) {
  std::set<boost::uuids::uuid> designs;
  std::unordered_map<const Document*, std::size_t> depths;
  // Children come before their parents in the walk, so their depths are known when the parent is
  // reached. If A links to B and C, and B links to C, then C gets 0, B gets 1 and A gets 2, the
  // longest way. A child that has no depth yet adds nothing.
  for (const Document* const current : walkLinks(document, linkTypes)) {
    std::size_t depth = 0;
    for (const Document* const child : linkedDocuments(current, linkTypes))
      if (const auto below = depths.find(child); below != depths.end()) depth = std::max(depth, below->second + 1);
    depths[current] = depth;
    // Designs are counted by identifier, so two documents with the same identifier count once.
    designs.insert(current->identifier());
  }
  // Larger numbers stop at 65535 instead of wrapping around: 70000 would otherwise come out as
  // 4464.
  const auto clamped = [](std::size_t n) { return static_cast<unsigned short>(std::min<std::size_t>(n, 0xffff)); };
  return {clamped(designs.size()), clamped(depths[document])};
}

// When the factory of a member is being edited, it comes before the member, which is generated from it.
void getTopologicallySortedChildren(Document* document, std::vector<Document*>& sorted) {
  const std::vector<Document*> found = walkDocuments(document, [](const Document* parent) {
    std::vector<Document*> children;
    for (Document* const child : linkedDocuments(parent)) {
      // The factory is looked up only for a member that is opened for reference in this special
      // way and has a context, since editedFactoryDocForSave compares contexts.
      const bool isEditedMember =
          child->isConfigMember() && child->openedForReferenceinXA() && child->contextDocumentForRWOpen();
      if (Document* const factory = isEditedMember ? editedFactoryDocForSave(child) : nullptr)
        children.push_back(factory);
      children.push_back(child);
    }
    return children;
  });
  // Appended, so what the caller already had in the list stays in front.
  sorted.insert(sorted.end(), found.begin(), found.end());
}

bool validateBackRefs(const Document* document, std::wstring& message) {
  // All assets are looked at, since even an asset that nobody references may reference further documents.
  const std::vector<const Document*> below = walkFrom(document, [](const Document* current) {
    const AssetDependencyMgr::Documents refd = AssetDependencyMgr::get().refdDocumentsAll(current);
    return std::vector(refd.begin(), refd.end());
  });
  // Every context in the loop refers to this set, so it has to be complete before the first one is
  // made and must live until the loop ends.
  const AssetDependencyMgr::Documents documents(below.begin(), below.end());
  bool isValid = true;
  for (const Document* const current : documents) {
    const LeavingRefsContext context(current, documents);
    XDocRefsVisitor visitor(context, /*observers*/ true, /*perTarget*/ true);
    visitor.calculate();
    std::wstring report;
    // The call also fills `report`, which is why the message is extended only after it.
    const XDocRefsVisitor::Entities& withNoLink = visitor.entitiesReferencingGivenContextWithNoLinks(report);
    // A failure doesn't end the loop, so one call reports on all documents, and `message` grows by
    // one part for each that fails.
    if (QV_CHECK(visitor.passiveRefs().empty() && visitor.strongRefs().empty() && withNoLink.empty())) continue;
    isValid = false;
    message += report;
    for (const StrongRef<Entity>& entity : withNoLink)
      message += L"[Reffing Entity without a link: " + entity->toString() + L"]\r\n";
  }
  return isValid;
}
}
