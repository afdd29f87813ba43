#pragma once
// Finds the values of one type in one member of an entity, for hooks that have to wait until sets and maps are built.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Visitor/Visitor.h"

#include <functional>
#include <string>

namespace Qv {
class ValueMetaType;

class SetMapVisitorWithLambda : public Visitor {
public:
  // The result of the callbacks is not used.
  using CollectionCallback = std::function<bool(void* data, MemberMetaType*, const VisitorContext&)>;
  using ValueCallback = std::function<bool(void* value, ValueMetaType*, const VisitorContext&)>;

  // The value callback is called for each value in the member that is of this type or of one derived from it. If the
  // member is a collection, the collection callback follows.
  SetMapVisitorWithLambda(const PassiveRef<Entity>& entity, const std::string& memberId, ValueMetaType* valueType,
                          CollectionCallback collectionCallback, ValueCallback valueCallback);

private:
  bool isWanted(const MemberMetaType* meta) const;
  VisitorResult onVisit(NestedMember* nested, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity*, bool) override { return {}; }

  PassiveRef<Entity> m_entity;
  std::string m_memberId;
  ValueMetaType* m_pValueType;
  CollectionCallback m_collectionCallback;
  ValueCallback m_valueCallback;
  int m_nInSetMap = 0;  // greater than 0 inside the member
};
}
