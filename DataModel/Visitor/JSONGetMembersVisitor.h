#pragma once
// Writes the members and named values of an entity as one JSON object. A named value is left out if the entity's class
// now has a member of that name, since the key then stands for the member.
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Visitor/Visitor.h"

#include <string>
#include <vector>

namespace Qv {
// The object begins with "interfaceId" and "segment". Each member's type writes its value; a number that is not finite
// is written as null. When strong references are followed, each target in the entity's segment is written as such an
// object at the first place, and by its name (EntityRefConvertor) at all others. After an error in visitorStatus() the
// text is incomplete.
class JSONGetMembersVisitor : public Visitor {
public:
  explicit JSONGetMembersVisitor(Entity* entity);
  ~JSONGetMembersVisitor() override = default;

  // Writes only the members that are named in this way.
  void limitTo(const std::string& scriptId) { m_limitTo.push_back(scriptId); }
  // With true, null references, zeros and empty texts are written, too.
  void returnNulls(bool returns) { m_bReturnNulls = returns; }
  void customOnly(bool only) { m_bCustomOnly = only; }  // with true, only the named values are written
  void noCustom(bool none) { m_bNoCustom = none; }
  const std::string& getMembers();  // call this once
  const JSONGetStream& jsonStream() const { return m_stream; }

  // The member's script id. If derived classes use the same id, their number is appended.
  static std::string keyOf(const Member* member, const Entity* entity);
  // True when the key stands for a member of the entity's class.
  static bool isKeyOfClass(const std::string& key, const Entity* entity);

private:
  VisitorResult onVisit(ValueHolder* holder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* map, bool returnPass) override;
  VisitorResult onVisit(NestedMember* member, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet* set, bool returnPass) override;
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  void addKey(const std::string& key);

  JSONGetStream m_stream;
  std::vector<std::string> m_limitTo;
  bool m_bReturnNulls = true;
  bool m_bCustomOnly = false;
  bool m_bNoCustom = false;
};
}
