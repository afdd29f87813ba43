#pragma once
// Documents that a sweep could not back up because somebody was at work on them.
#include <chrono>
#include <unordered_map>
#include <vector>

namespace Qv {
class AutoSaveController;
class Document;

// These documents get a second look before the next sweep. Otherwise, a document that somebody changes every few
// seconds would be backed up only if a sweep came just during a pause. Only the auto-save thread uses this class. The
// documents may have closed since.
class PostponedDocuments {
public:
  using SteadyTime = std::chrono::steady_clock::time_point;
  explicit PostponedDocuments(const AutoSaveController& controller) : m_controller(controller) {}

  void add(Document*, bool isHandedOver);
  std::vector<Document*> takeAll();  // call this before a sweep, which looks at all documents
  bool contains(Document* document) const { return m_nextLooks.contains(document); }
  SteadyTime nextLook() const;          // the latest possible time when there are no documents
  std::vector<Document*> takeRested();  // returns the documents whose rest time is over and at which nobody is at work

private:
  const AutoSaveController& m_controller;
  std::unordered_map<Document*, SteadyTime> m_nextLooks;
};
}
