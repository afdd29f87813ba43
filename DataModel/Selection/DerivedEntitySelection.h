#pragma once
#include "DataModel/Selection/LogicalSelection.h"
#include "Platform/Graph/Cloud.h"

namespace Qv {
// The selection of a derived entity: a path whose qualifier is that entity's id. The selection also ends with that
// entity.
class DerivedEntitySelection : public LogicalSelection {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  // The result is not interned. When the derived entity is null or no Entity, the path keeps its own qualifier.
  static StrongRefCreator<DerivedEntitySelection> make(const ObjectPath& path, CommonData::IDerivedEntity* derived);
  // Null once the selection is retired.
  CommonData::IDerivedEntity* getDerivedEntity() const { return isRetired() ? nullptr : m_pDerivedEntity; }

protected:
  DerivedEntitySelection(const ObjectPath& path, CommonData::IDerivedEntity* derived);
  std::wstring onUserName() const override;
  std::wstring onTypeName() const override;
  std::wstring onUserNamePlural() const override;

private:
  CommonData::IDerivedEntity* const m_pDerivedEntity;
};
}
