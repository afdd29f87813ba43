#pragma once
// Sets the members and named values of an entity from a JSON object as JSONGetMembersVisitor writes it.
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Visitor/Visitor.h"

#include <string>

namespace Qv {
// What the text doesn't name stays as it is, and so does what it names with another type.
class JSONSetMembersVisitor : public Visitor {
public:
  JSONSetMembersVisitor(Entity* pEntity, const std::string& text);
  ~JSONSetMembersVisitor() override = default;

  bool makeReady() { return m_stream.makeReady(); }  // false: the text is no JSON
  void notifyOfChange(bool notify) { m_stream.notifyOfChange(notify); }
  unsigned int setMembers();  // once; the number of values that have changed
  const JSONSetStream& jsonStream() const { return m_stream; }

private:
  VisitorResult onVisit(ValueHolder* pHolder, bool returnPass) override;
  VisitorResult onVisit(NestedMember* pMember, bool returnPass) override;
  VisitorResult onVisit(Member* pMember, bool returnPass) override;
  VisitorResult onVisit(MemberSet* pSet, bool returnPass) override;
  VisitorResult onVisit(Entity*, bool) override { return {}; }
  bool countsOtherArray(const Member* pMember) const;

  JSONSetStream m_stream;
};
}
