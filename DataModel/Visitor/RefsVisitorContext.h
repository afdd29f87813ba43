#pragma once
// Tells an XDocRefsVisitor where to start, and which references to record.
#include "DataModel/Refs/StrongRef.h"

#include <set>
#include <unordered_set>
#include <vector>

namespace Qv {
class Asset;
class Document;
class IVisitable;

// This class asks for the strong references into a segment from all other segments in memory. The walk starts at the
// roots of a segment, or at all its entities when it has no root. A context doesn't keep these entities alive, so make
// it right before the walk.
class RefsVisitorContext {
public:
  explicit RefsVisitorContext(Segment* segment);  // with null, the walk has no start and finds nothing
  RefsVisitorContext(const RefsVisitorContext&) = default;
  RefsVisitorContext& operator=(const RefsVisitorContext&) = default;
  virtual ~RefsVisitorContext();

  virtual bool isInteresting(const Entity* entity) const;  // whether the walk looks into the entity
  virtual bool isRefInteresting(const Entity* source, const Entity* target) const;
  const std::vector<IVisitable*>& visitables() const { return m_visitables; }

  bool interestedInPassiveRefs() const { return m_bInterestedInPassiveRefs; }
  void interestedInPassiveRefs(bool interested) { m_bInterestedInPassiveRefs = interested; }
  bool interestedInStrongRefs() const { return m_bInterestedInStrongRefs; }
  void interestedInStrongRefs(bool interested) { m_bInterestedInStrongRefs = interested; }
  // Whether the visitor keeps the addresses of the references that it records.
  bool collectRefs() const { return m_bCollectRefs; }
  void collectRefs(bool collect) { m_bCollectRefs = collect; }
  // Whether the walk also looks into the target of a strong reference that it has recorded.
  bool visitReferencedChildren() const { return m_bVisitReferencedChildren; }
  void visitReferencedChildren(bool visit) { m_bVisitReferencedChildren = visit; }

protected:
  static const Document* documentOf(const Entity* entity);  // null for an entity of a standalone or closed segment
  void startAt(const Asset* asset);
  void startAt(Entity* entity);

private:
  Segment* m_pSegment;
  std::vector<IVisitable*> m_visitables;
  bool m_bInterestedInPassiveRefs = false;
  bool m_bInterestedInStrongRefs = true;
  bool m_bCollectRefs = false;
  bool m_bVisitReferencedChildren = true;
};

// Asks for references of both kinds to some entities of a segment, from other segments. The caller keeps the set alive.
class XSegRefsVisitorContext : public RefsVisitorContext {
public:
  XSegRefsVisitorContext(Segment* segment, const std::set<StrongRef<Entity>>& targets);
  bool isRefInteresting(const Entity* source, const Entity* target) const override;

private:
  const std::set<StrongRef<Entity>>* m_pTargets;
};

// Asks for references of both kinds into a document, from all other documents.
class XDocIncomingRefsVisitorContext : public RefsVisitorContext {
public:
  explicit XDocIncomingRefsVisitorContext(const Document* document);
  bool isRefInteresting(const Entity* source, const Entity* target) const override;

private:
  const Document* m_pDocument;
};

// Asks for references of both kinds that lead out of a document, or out of some of its entities and the entities that
// these own. Only references into the given documents are reported. If none are given, references into all other
// documents are.
class XDocOutgoingRefsVisitorContext : public RefsVisitorContext {
public:
  using Documents = std::unordered_set<const Document*>;

  XDocOutgoingRefsVisitorContext(const Document* document, const Documents& toReport, const Documents& toIgnore = {});
  XDocOutgoingRefsVisitorContext(const std::set<StrongRef<Entity>>& entities, const Documents& toReport);
  bool isInteresting(const Entity* entity) const override;
  bool isRefInteresting(const Entity* source, const Entity* target) const override;

private:
  const Document* m_pMyDoc;
  Documents m_toReport;
  Documents m_toIgnore;
};
}
