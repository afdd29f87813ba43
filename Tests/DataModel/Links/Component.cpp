#include "Tests/DataModel/Links/Component.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Refs/XAssetRef.h"

namespace Qv::AssemblyTests {
QV_IMPLEMENT_ENTITY_CLASS(Component, Entity, "", "0C4E7B52-3A9D-4D8E-8F1B-62D5A7C3E910", 0)

void Component::initializeMemberSet(std::uint32_t, MemberSet* set) {
  static struct Pasting : DataModelCallback {
    void onPostClonePaste(Entity* clone, CloningStream*, CloningContext*) override {
      static_cast<Component*>(clone)->addReference();
    }
  } pasting;
  pasting.performPostClonePaste();
  s_metaType()->dataModelCallback(&pasting);
  set->addNewMember("part", &m_part);
  set->addNewMember("partAsset", &m_partAsset);
  set->addNewMember("linkName", &m_linkName);
}

void Component::addReference() {
  m_linkName.clear();  // that of the original in a clone
  if (!m_part) return;
  const XAssetRef* const reference =
      asset()->addAssetRef(m_part->asset(), LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eRelative);
  if (!reference) return;
  m_partAsset = reference->targetAssetGuid();
  m_linkName = reference->linkName();
}

void Component::onPreDeletion(DataChange::ETransact transact) {
  if (!m_linkName.empty()) asset()->removeAssetRef(asset()->xAssetRef(m_partAsset, m_linkName), /*force*/ false);
  Entity::onPreDeletion(transact);
}
}
