/*
 * Builds a selection from a path and a derived entity. The factory writes the entity's id into a
 * copy of the path, then the constructor hands path and entity to the base class and keeps the
 * derived entity itself for getDerivedEntity. The display names come from the string table at each
 * call.
 */
#include "DataModel/Selection/DerivedEntitySelection.h"

#include "DataModel/entity/Entity.h"
#include "Platform/Base/Strings.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(DerivedEntitySelection, "Qv::DerivedEntitySelection", LogicalSelection)

namespace {
// Asks by interface id, as a derived entity need not be an Entity; null and a failed query both
// give null.
Entity* entityOf(const CommonData::IDerivedEntity* derived) {
  return derived ? static_cast<Entity*>(derived->isSameOrDerivedFrom(Entity::interfaceId())) : nullptr;
}
}

// The base may thus get a null entity while m_pDerivedEntity is set.
DerivedEntitySelection::DerivedEntitySelection(const ObjectPath& path, CommonData::IDerivedEntity* derived)
    : LogicalSelection(path, entityOf(derived)), m_pDerivedEntity(derived) {}

StrongRefCreator<DerivedEntitySelection> DerivedEntitySelection::make(const ObjectPath& path,
                                                                      CommonData::IDerivedEntity* derived) {
  ObjectPath qualified = path;
  if (const Entity* const entity = entityOf(derived)) qualified.leafQualifier(entity->id());
  return StrongRefCreator<DerivedEntitySelection>(new DerivedEntitySelection(qualified, derived));
}

std::wstring DerivedEntitySelection::onUserName() const {
  return StringTable::getLocalizedString("QvDataModel", "DerivedEntitySelectionUserName",
                                         "DerivedEntitySelectionUserName");
}

std::wstring DerivedEntitySelection::onTypeName() const {
  return StringTable::getLocalizedString("QvDataModel", "SelectionInputDerivedEntityClientType", "IDerivedEntity");
}

std::wstring DerivedEntitySelection::onUserNamePlural() const {
  return StringTable::getLocalizedString("QvDataModel", "DerivedEntitySelectionsId", "IDerivedEntities");
}
}
