#pragma once
// Shows a JSON text to the members that are set from it: a cursor over its objects and arrays.
#include "Platform/Streams/Json.h"

#include <memory>
#include <string>
#include <vector>

namespace Qv {
class Entity;
class EntityChange;
class VisitorContext;

class JSONSetStream {
public:
  explicit JSONSetStream(const std::string& text);
  ~JSONSetStream();
  JSONSetStream(const JSONSetStream&) = delete;
  JSONSetStream& operator=(const JSONSetStream&) = delete;
  bool makeReady();  // false: the text is no JSON

  // Levels. The value to set is a member or an item of the current level.
  void pushDown();
  void popBack();
  bool hasMember(const std::string& name) const { return currentJSONNode().exists(name); }
  bool hasIndex(unsigned int index) const { return index < currentJSONNode().size(); }
  void setCurrentMember(const std::string& name) { m_levels.back().member = name; }
  void clearCurrentMember() { setCurrentMember({}); }
  const std::string& currentMember() const { return m_levels.back().member; }
  void setCurrentIndex(unsigned int index) { m_levels.back().index = index; }
  void clearCurrentIndex() { setCurrentIndex(none); }
  unsigned int currentIndex() const { return m_levels.back().index; }  // none: a member is set
  const JSONRef& currentJSONNode() const { return m_levels.back().node; }
  JSONRef currentJSONRef() const;
  std::string currentJSONAsText() const { return currentJSONRef().stringify(/*indented*/ false); }

  // Changes. Whoever sets a value opens a scope of the entity before and counts the value after it.
  void openChange();
  void closeChange();
  void incrementMembersUpdated() { ++m_membersUpdated; }
  unsigned int membersUpdated() const { return m_membersUpdated; }
  void notifyOfChange(bool notify) { m_bNotifyOfChange = notify; }
  bool notifyOfChange() const { return m_bNotifyOfChange; }
  void visitorContext(const VisitorContext* pContext) { m_pVisitorContext = pContext; }
  Entity* lastVisitedEntity() const;

  static constexpr unsigned int none = ~0u;

private:
  struct Level {
    JSONRef node;
    std::string member;
    unsigned int index = none;
  };
  JSONNode m_node;
  std::vector<Level> m_levels;
  std::vector<std::unique_ptr<EntityChange>> m_changes;
  unsigned int m_membersUpdated = 0;
  const VisitorContext* m_pVisitorContext = nullptr;
  bool m_bNotifyOfChange = true;
};
}
