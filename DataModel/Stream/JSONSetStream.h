#pragma once
// A cursor over the objects and arrays of a JSON text, for the members that are set from it.
#include "DataModel/Refs/PassiveRef.h"
#include "Platform/Streams/Json.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class EntityChange;
class VisitorContext;

// Setting members takes two walks over the text. The first only compares and changes nothing. If anything differs, the
// second sets the values, inside one change scope. This is because a collection is emptied before it is filled, and an
// observer may remove a named value.
class JSONSetStream {
public:
  explicit JSONSetStream(const std::string& text);
  ~JSONSetStream();
  JSONSetStream(const JSONSetStream&) = delete;
  JSONSetStream& operator=(const JSONSetStream&) = delete;
  bool makeReady();  // false: the text is no JSON

  // Levels of the text. The value to set is a member or an item of the current level.
  void pushDown();
  void popBack();
  bool hasMember(const std::string& name) const { return currentJSONNode().exists(name); }
  bool hasIndex(unsigned int index) const { return currentJSONNode().isArray() && index < currentJSONNode().size(); }
  void setCurrentMember(const std::string& name) { m_levels.back().member = name; }
  void clearCurrentMember() { m_levels.back().member.clear(); }
  const std::string& currentMember() const { return m_levels.back().member; }
  void setCurrentIndex(unsigned int index) { m_levels.back().index = index; }
  void clearCurrentIndex() { setCurrentIndex(none); }
  unsigned int currentIndex() const { return m_levels.back().index; }  // `none` while a member is set
  const JSONRef& currentJSONNode() const { return m_levels.back().node; }
  JSONRef currentJSONRef() const;
  std::string currentJSONAsText() const { return currentJSONNode().stringify(/*indented*/ false); }

  // Changes. Whoever sets a value opens a change of its entity before, and counts the value and closes the change after
  // it.
  void openChange();
  void closeChange();
  // Opens a change, calls `assign`, and counts and closes the change. While the walk only compares, this only notes the
  // difference.
  template <class Assign>
  void change(Assign&& assign) {
    if (m_bComparing) return noteDifference();
    openChange();
    assign();
    incrementMembersUpdated();
    closeChange();
  }
  void incrementMembersUpdated() { ++m_membersUpdated; }
  unsigned int membersUpdated() const { return m_membersUpdated; }
  void notifyOfChange(bool notify) { m_bNotifyOfChange = notify; }
  bool notifyOfChange() const { return m_bNotifyOfChange; }
  void visitorContext(const VisitorContext* context) { m_pVisitorContext = context; }
  Entity* lastVisitedEntity() const;

  // The walk that only compares.
  void startComparing();
  bool isComparing() const { return m_bComparing; }
  void noteDifference() { m_bDiffers = true; }
  bool endComparing();  // whether anything differs

  // References that have to outlast the emptying of a collection. They are kept until `release`.
  void hold(const StrongRef<Entity>& entity) { m_held.push_back(entity); }
  // These keep a reference whose target is not in memory.
  void keep(const StrongRef<Entity>& ref) { m_keptStrongRefs.emplace(place(), ref); }
  void keep(const PassiveRef<Entity>& ref) { m_keptPassiveRefs.emplace(place(), ref); }
  void restore(StrongRef<Entity>& ref);  // sets the reference that was kept at the current place, if any
  void restore(PassiveRef<Entity>& ref);
  void release();

  static constexpr unsigned int none = ~0u;

private:
  struct Level {
    JSONRef node;
    std::string member;
    unsigned int index = none;
  };
  std::string place() const;  // names the current value within the text

  JSONNode m_node;
  std::vector<Level> m_levels;
  std::vector<StrongRef<Entity>> m_held;
  std::map<std::string, StrongRef<Entity>> m_keptStrongRefs;
  std::map<std::string, PassiveRef<Entity>> m_keptPassiveRefs;
  std::vector<std::unique_ptr<EntityChange>> m_changes;
  unsigned int m_membersUpdated = 0;
  const VisitorContext* m_pVisitorContext = nullptr;
  bool m_bNotifyOfChange = true;
  bool m_bComparing = false;
  bool m_bDiffers = false;
};
}
