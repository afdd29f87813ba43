#pragma once
// Sets the members and named values of an entity from a JSON object as JSONGetMembersVisitor writes it.
#include "DataModel/MemberSet/TemplatizedFunctions.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Visitor/Visitor.h"

#include <string>

namespace Qv {
// What the text doesn't name stays as it is, and so does what it names with another type or with an equal value. A list
// is replaced whole, or stays whole when the text has an element of another type. Sets and maps are equal only to a
// text in the order in which JSONGetMembersVisitor writes them. A reference is cleared by `null` or `{}`; `{}` keeps
// one whose target is not in memory, since JSONGetMembersVisitor writes such a reference so. When the text for any
// other reference names nothing that the entity may refer to, the whole member stays as it is. The asset is not marked
// dirty. What an observer throws ends the walk and stands in visitorStatus().
class JSONSetMembersVisitor : public Visitor {
public:
  JSONSetMembersVisitor(Entity* entity, const std::string& text);  // the caller holds the entity
  ~JSONSetMembersVisitor() override = default;

  bool makeReady() { return m_stream.makeReady(); }  // false: the text is no JSON
  // False is for an entity that is just being made: its changes are not recorded for an undo either.
  void notifyOfChange(bool notify) { m_stream.notifyOfChange(notify); }
  unsigned int setMembers();  // once; the number of values that have changed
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

  // Whether the text can be set as such a value. Both also hold the entities that the text names.
  bool fits(const JSONRef& json, MemberMetaType* meta, const TemplatizedFunctions* functions, TargetTest test,
            bool inList = false);
  bool fitsStruct(const JSONRef& json, ValueMetaType* type, bool inList);

  Entity* const m_pEntity;
  JSONSetStream m_stream;
  bool m_bTransientAllowed = false;  // the entity's member that is being set may refer into transient segments
  bool m_bInWholeValue = false;      // inside one of the two walks over a collection or a named value
};
}
