#pragma once
// Writes the members and named values of an entity as one JSON object. A named value is left out when its class has got
// a member of that name since: the key stands for the member.
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Visitor/Visitor.h"

#include <string>
#include <vector>

namespace Qv {
// The object begins with "interfaceId" and "segment". Each member's type writes its value; a number that is not finite
// is null. When strong references are followed, each target in the entity's segment is written as an object of this
// kind where the walk meets it first, and by its name (EntityRefConvertor) afterwards. After an error in
// visitorStatus() the text is incomplete.
class JSONGetMembersVisitor : public Visitor {
public:
  explicit JSONGetMembersVisitor(Entity* entity);
  ~JSONGetMembersVisitor() override = default;

  void limitTo(const std::string& scriptId) { m_limitTo.push_back(scriptId); }  // names one of the entities' members
  void returnNulls(bool returns) { m_bReturnNulls = returns; }  // also null references, zeros, empty texts
  void customOnly(bool only) { m_bCustomOnly = only; }          // the named values alone
  void noCustom(bool none) { m_bNoCustom = none; }
  const std::string& getMembers();  // call it once
  const JSONGetStream& jsonStream() const { return m_stream; }

  // The member's script id. Where classes derived from the member's own use it too, their number is appended.
  static std::string keyOf(const Member* member, const Entity* entity);
  static bool isKeyOfClass(const std::string& key, const Entity* entity);  // whether the class itself uses the key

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
