/*
 * Declares a walk that sorts the documents below a root into savable and unsavable ones, and two
 * sets of rules for it. The base class owns the walk, the lists and the outcomes found so far; the
 * derived classes decide through three virtual methods. Call run() once and then read the results,
 * which are references into the object.
 */
#pragma once
#include "DataModel/Document/DocumentSaveVisitor.h"

#include <set>
#include <unordered_map>

namespace Qv {
class IDocumentSaveVisitorImpl {
public:
  using Reasons = IDocumentSaveVisitor::Reasons;

  virtual ~IDocumentSaveVisitorImpl() = default;
  // Nothing is cleared at the start, so a second run would add to the old results.
  void run() { visit(m_pRoot, 0); }
  const Reasons& savable() const { return m_savable; }
  const Reasons& unsavable() const { return m_unsavable; }
  const std::map<const Document*, Reasons>& readOnlyDesigns() const { return m_readOnlyDesigns; }

protected:
  enum EResult {
    eSavable,
    eUnsavable,
    eNothingToSave,
    eSavableForReference,  // the document has no changes, but one that it references will be written
    eAsParent              // The document is new. It can be saved if the document that references it can be saved.
  };
  using Outcome = std::pair<EResult, UnsavableReason>;

  IDocumentSaveVisitorImpl(const Document* root, bool directOnly) : m_bDirectOnly(directOnly), m_pRoot(root) {}
  // Folds the result of one child into that of the children before it. eAsParent doesn't get here,
  // as addChild() holds such children back.
  virtual EResult combine(EResult child, EResult running) const = 0;
  // If this is false, evaluate() isn't called and the document counts as eNothingToSave.
  virtual bool needsEvaluation(const Document*, const Outcome& running) const = 0;
  virtual Outcome evaluate(const Document*, const Outcome& running) const = 0;
  bool isRoot(const Document* document) const { return document == m_pRoot; }

private:
  Outcome visit(const Document*, unsigned depth);
  void addChild(const Document* parent, const Document* child, const Outcome&, Outcome& running);
  void addBlocking(const Document* parent, const Document* child, UnsavableReason);
  void settlePendingChildren(const Document* parent, const Outcome&);

  const bool m_bDirectOnly;  // visit only the root and the documents that it references itself
  const Document* const m_pRoot;
  // An entry is eNothingToSave while its document is being walked, which ends cycles. An eAsParent
  // entry is replaced when a parent is settled.
  std::unordered_map<const Document*, Outcome> m_visited;
  Reasons m_savable;
  Reasons m_unsavable;
  // The key is the parent; its entry is taken out when the parent is settled.
  std::map<const Document*, std::vector<const Document*>> m_pendingChildren;
  std::map<const Document*, Reasons> m_readOnlyDesigns;
};

class DocumentSaveVisitorImpl : public IDocumentSaveVisitorImpl {
public:
  DocumentSaveVisitorImpl(const Document* root, const std::vector<const Document*>& toTreatAsDirty, bool directOnly)
      : IDocumentSaveVisitorImpl(root, directOnly), m_toTreatAsDirty(toTreatAsDirty.begin(), toTreatAsDirty.end()) {}

private:
  EResult combine(EResult child, EResult running) const override;
  bool needsEvaluation(const Document*, const Outcome& running) const override;
  Outcome evaluate(const Document*, const Outcome& running) const override;
  Outcome evaluateOnDisk(const Document*, EResult running) const;

  const std::set<const Document*> m_toTreatAsDirty;
};

class DocumentSaveAsLatestVisitorImpl : public IDocumentSaveVisitorImpl {
public:
  DocumentSaveAsLatestVisitorImpl(const Document* root, bool directOnly) : IDocumentSaveVisitorImpl(root, directOnly) {}

private:
  EResult combine(EResult child, EResult running) const override;
  // The root must reach evaluate() even without changes, because there it is being out of date
  // that makes it savable.
  bool needsEvaluation(const Document*, const Outcome&) const override { return true; }
  Outcome evaluate(const Document*, const Outcome& running) const override;
};
}
