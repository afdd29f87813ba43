#pragma once
// Documents that a sweep could not back up because somebody was at work on them.
#include <chrono>
#include <unordered_map>
#include <vector>

namespace Qv {
class AutoSaveController;
class Document;

// They are looked at again before the next sweep. Else a document that somebody changes every few seconds would be
// backed up only if he rested just when a sweep came. For the auto-save thread. Documents may have closed since.
class PostponedDocuments {
public:
  using SteadyTime = std::chrono::steady_clock::time_point;
  explicit PostponedDocuments(const AutoSaveController& controller) : m_controller(controller) {}

  void add(Document*, bool isHandedOver);
  std::vector<Document*> takeAll();  // before a sweep, which looks at all documents
  bool contains(Document* document) const { return m_nextLooks.contains(document); }
  SteadyTime nextLook() const;          // the latest time there is when there are no documents
  std::vector<Document*> takeRested();  // whose time has come, and at which nobody is at work

private:
  const AutoSaveController& m_controller;
  std::unordered_map<Document*, SteadyTime> m_nextLooks;
};
}
