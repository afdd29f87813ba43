#pragma once
// Sets the members and named values of an entity from a JSON object as JSONGetMembersVisitor writes it.
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Visitor/Visitor.h"

#include <string>

namespace Qv {
// Members that the text doesn't name stay as they are. So do members for which the text has an equal value, or one of
// another type. A list is replaced as a whole. It stays as it is when the text has an element of another type. Sets and
// maps are equal only to a text in the order in which JSONGetMembersVisitor writes them. A reference is cleared by
// `null` or `{}`. But if its target is not in memory, `{}` keeps it, since JSONGetMembersVisitor writes such a
// reference in this way. If any other text names nothing to which the entity may refer, the whole member stays as it
// is. The asset is not marked dirty. An exception from an observer ends the walk, and visitorStatus() has its message.
class JSONSetMembersVisitor : public Visitor {
public:
  JSONSetMembersVisitor(Entity* entity, const std::string& text);  // the caller must keep the entity alive
  ~JSONSetMembersVisitor() override = default;

  bool makeReady() { return m_stream.makeReady(); }  // returns false when the text is no JSON
  // Pass false for an entity that is just being made. Then its changes aren't recorded for an undo either.
  void notifyOfChange(bool notify) { m_stream.notifyOfChange(notify); }
  unsigned int setMembers();  // Call this once. It returns the number of values that have changed.
  const JSONSetStream& jsonStream() const { return m_stream; }

private:
  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* map, bool returnPass) override;
  VisitorResult onVisit(NestedMember* member, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet* set, bool returnPass) override;
  VisitorResult onVisit(Entity*, bool) override { return {}; }

  void setNamedValue(NameValueMap* map, const std::string& name);
  void setMember(Member* member);
  void setValue(IVisitable* node, MemberMetaType* meta, void* data);
  void setCollection(Member* member, void* data);
  bool canSetCount(const Member* array, const void* data) const;
  void setCount(const Member* array);
  template <class Walk>
  void changeIfDifferent(Walk&& walk);
  std::string keyOf(const Member* member) const;

  // Whether the text can be set as a value of this type. Both functions also keep the entities alive that the text
  // names.
  bool fits(const JSONRef& json, MemberMetaType* meta, const TemplatizedFunctions* functions, TargetTest test,
            bool inList = false);
  bool fitsStruct(const JSONRef& json, ValueMetaType* type, bool inList);

  Entity* const m_pEntity;
  JSONSetStream m_stream;
  bool m_bTransientAllowed = false;  // true while a member is set that may refer into transient segments
  bool m_bInWholeValue = false;      // true during the two walks over a collection or a named value
};
}
