#pragma once
// Which document is backed up next.
#include "DataModel/AutoSave/Impl/AutoSaveTask.h"
#include "DataModel/AutoSave/Impl/PostponedDocuments.h"

#include <deque>
#include <unordered_set>
#include <vector>

namespace Qv {
// One round through the documents that need a backup. They are listed first, and each is tested again at its turn. If
// any was backed up, the documents that have changed meanwhile are listed next. A second look goes only through the
// documents that an earlier round has postponed, and counts no failures. Only the auto-save thread uses this class.
class AutoSaveSweep {
public:
  struct Turn {
    Document* document = nullptr;  // null: the sweep is over
    AutoSaveTask::Chain chain;
    std::vector<Document*> documentsToLend;  // the document and all below it; referenced ones come first
  };

  AutoSaveSweep(AutoSaveController&, AutoSaveTask&, PostponedDocuments&);
  AutoSaveSweep(AutoSaveController&, AutoSaveTask&, PostponedDocuments&, const std::vector<Document*>& secondLookAt);
  // The document together with which a changed one is backed up: the one in whose context it is edited, if that
  // references it, else itself.
  static Document* topLevelOf(Document*);
  Turn nextDocumentToAutoSave();  // call this only while the UI thread is parked
  void finished(Document*, bool succeeded);
  void postpone(Document* document, bool isHandedOver = false) { m_postponed.add(document, isHandedOver); }
  bool hasMore() const { return !m_candidates.empty(); }

private:
  void listCandidates();
  void forgetCandidatesIn(Document* context);
  Turn consider(Document* candidate);
  bool isBackedUpWith(const Document* topLevel, const Document* dependent) const;
  std::deque<Document*> sortedDirtyChildren(Document* topLevel) const;  // referenced documents come first
  Turn continueChain(const AutoSaveTask::Chain&, bool hasPermission);
  void reportFailures();

  AutoSaveController& m_controller;
  AutoSaveTask& m_task;
  PostponedDocuments& m_postponed;
  const bool m_bSecondLook;
  std::deque<Document*> m_candidates;
  bool m_bListAgain;
  std::unordered_set<const Document*> m_backedUp;
  std::unordered_set<const Document*> m_passedOver;  // these documents wait for the next sweep
  std::vector<Document*> m_failed;                   // documents whose failure isn't reported yet
};
}
