/*
 * Chooses the entities at which a walk over references starts, and decides which references count.
 * The constructors fill the list of starts once, from the assets in memory, from a document or
 * from given entities. The predicates then compare the segments or documents at both ends of a
 * reference. The contexts for documents pass a null segment to the base class, so that it adds no
 * starts, and then add their own.
 */
#include "DataModel/Visitor/RefsVisitorContext.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
namespace {
std::vector<Asset*> assetsInUse() {
  std::vector<Asset*> assets;
  DocumentMgr::get()->getAssetsInMemory(assets, /*onlyLive*/ true);
  return assets;
}
}

RefsVisitorContext::RefsVisitorContext(Segment* segment) : m_pSegment(segment) {
  if (!segment) return;
  for (const Asset* const asset : assetsInUse()) startAt(asset);
}

RefsVisitorContext::~RefsVisitorContext() = default;

const Document* RefsVisitorContext::documentOf(const Entity* entity) {
  return entity->asset() ? entity->asset()->document() : nullptr;
}

void RefsVisitorContext::startAt(Entity* entity) { m_visitables.push_back(Entity::extractIVisitable(entity)); }

void RefsVisitorContext::startAt(const Asset* asset) {
  for (unsigned i = 0; i < asset->segments(); ++i) {
    const Segment* const segment = asset->segment(i);
    if (segment == m_pSegment) continue;
    std::vector<StrongRef<Entity>> entities;
    segment->rootEntities(entities);
    // A walk from the roots can't get into a segment that has none, so each of its entities
    // becomes a start.
    if (entities.empty()) segment->entities(entities);
    for (const StrongRef<Entity>& entity : entities) startAt(entity.target());
  }
}

bool RefsVisitorContext::isInteresting(const Entity*) const { return true; }

bool RefsVisitorContext::isRefInteresting(const Entity* source, const Entity* target) const {
  return target->segment() == m_pSegment && source->segment() != m_pSegment;
}

XSegRefsVisitorContext::XSegRefsVisitorContext(Segment* segment, const std::set<StrongRef<Entity>>& targets)
    : RefsVisitorContext(segment), m_pTargets(&targets) {
  interestedInPassiveRefs(true);
}

// m_pSegment plays no part in this test. It only keeps its segment out of the starts.
bool XSegRefsVisitorContext::isRefInteresting(const Entity* source, const Entity* target) const {
  return source->segment() != target->segment() && m_pTargets->contains(target);
}

XDocIncomingRefsVisitorContext::XDocIncomingRefsVisitorContext(const Document* document)
    : RefsVisitorContext(nullptr), m_pDocument(document) {
  interestedInPassiveRefs(true);
  for (const Asset* const asset : assetsInUse())
    if (asset->document() != document) startAt(asset);
}

bool XDocIncomingRefsVisitorContext::isRefInteresting(const Entity* source, const Entity* target) const {
  return documentOf(target) == m_pDocument && documentOf(source) != m_pDocument;
}

XDocOutgoingRefsVisitorContext::XDocOutgoingRefsVisitorContext(const Document* document, const Documents& toReport,
                                                               const Documents& toIgnore)
    : RefsVisitorContext(nullptr), m_pMyDoc(document), m_toReport(toReport), m_toIgnore(toIgnore) {
  interestedInPassiveRefs(true);
  // The walk is to stay in the document, so it doesn't go on into the target of a recorded
  // reference.
  visitReferencedChildren(false);
  // The other constructor passes null and adds its starts itself.
  for (unsigned i = 0; document && i < document->allAssets(); ++i) startAt(document->allAsset(i));
}

XDocOutgoingRefsVisitorContext::XDocOutgoingRefsVisitorContext(const std::set<StrongRef<Entity>>& entities,
                                                               const Documents& toReport)
    : XDocOutgoingRefsVisitorContext(/*document*/ nullptr, toReport) {
  QV_CHECK(entities.size());
  for (const StrongRef<Entity>& entity : entities) {
    if (!QV_CHECK(entity)) continue;
    // The first entity that has a document sets m_pMyDoc, and the others must be of the same
    // document.
    if (!m_pMyDoc) m_pMyDoc = documentOf(entity.target());
    QV_CHECK(documentOf(entity.target()) == m_pMyDoc, "rEntity->asset()->document() == m_pMyDoc");
    startAt(entity.target());
  }
}

bool XDocOutgoingRefsVisitorContext::isInteresting(const Entity* entity) const {
  return documentOf(entity) == m_pMyDoc;
}

bool XDocOutgoingRefsVisitorContext::isRefInteresting(const Entity* source, const Entity* target) const {
  QV_CHECK(documentOf(source) == m_pMyDoc, "m_pMyDoc == pSrcEntity->asset()->document()");
  const Document* const document = documentOf(target);
  // m_toIgnore wins over m_toReport. If A and B are in m_toReport, a reference into C doesn't
  // count. If it is empty, even a target without a document counts, since null differs from the
  // document in m_pMyDoc.
  if (m_toIgnore.contains(document)) return false;
  return m_toReport.empty() ? document != m_pMyDoc : m_toReport.contains(document);
}
}
