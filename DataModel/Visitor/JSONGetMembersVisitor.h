#pragma once
// Writes the members and named values of an entity as one JSON object.
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Visitor/Visitor.h"

#include <string>
#include <vector>

namespace Qv {
// The object begins with "interfaceId" and "segment". Each member's type writes its value.
class JSONGetMembersVisitor : public Visitor {
public:
  explicit JSONGetMembersVisitor(Entity* pEntity);
  ~JSONGetMembersVisitor() override = default;

  void limitTo(const std::string& scriptId) { m_limitTo.push_back(scriptId); }  // may be called for several
  void returnNulls(bool returns) { m_bReturnNulls = returns; }  // also null references, zeros, empty texts
  void customOnly(bool only) { m_bCustomOnly = only; }          // the named values alone
  void noCustom(bool none) { m_bNoCustom = none; }
  const std::string& getMembers();  // once
  const JSONGetStream& jsonStream() const { return m_stream; }

private:
  VisitorResult onVisit(ValueHolder* pHolder, bool returnPass) override;
  VisitorResult onVisit(NameValueMap* pMap, bool returnPass) override;
  VisitorResult onVisit(NestedMember* pMember, bool returnPass) override;
  VisitorResult onVisit(Member* pMember, bool returnPass) override;
  VisitorResult onVisit(MemberSet* pSet, bool returnPass) override;
  VisitorResult onVisit(Entity* pEntity, bool returnPass) override;
  void addKey(const std::string& key);
  std::string keyOf(const Member* pMember) const;

  JSONGetStream m_stream;
  std::vector<std::string> m_limitTo;
  bool m_bReturnNulls = true;
  bool m_bCustomOnly = false;
  bool m_bNoCustom = false;
};
}
