/*
 * Keeps a reference between two assets in step with the part that an entity points to.
 * addReference makes it and stores its link name and the target's identifier, by which reference()
 * finds it again. Creation and paste add a reference, and deletion removes it. The two change
 * hooks work as a pair: the first remembers the reference of the old state, the second replaces it
 * if the open part now lies in another asset.
 */
#include "Component.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Uuid.h"

#include <utility>

namespace Qv::Examples {
QV_IMPLEMENT_ENTITY_CLASS(Component, Entity, "", "0C4E7B52-3A9D-4D8E-8F1B-62D5A7C3E910", 0)

void Component::initializeMemberSet(std::uint32_t, MemberSet* set) {
  // Static, because the meta type keeps its address for later pastes.
  static struct Pasting : DataModelCallback {
    void onPostClonePaste(Entity* clone, CloningStream*, CloningContext*) override {
      static_cast<Component*>(clone)->m_linkName.clear();  // the name still belongs to the original
      static_cast<Component*>(clone)->addReference();
    }
  } pasting;
  pasting.performPostClonePaste();
  s_metaType()->dataModelCallback(&pasting);
  // m_pFormerReference isn't registered, since it has a meaning only between the two change hooks.
  set->addNewMember("part", &m_part);
  set->addNewMember("linkType", &m_linkType);
  set->addNewMember("pathType", &m_pathType);
  set->addNewMember("partAsset", &m_partAsset);
  set->addNewMember("linkName", &m_linkName);
}

void Component::part(const StrongRef<Entity>& part) {
  // Must exist before the assignment, while m_part still has the old part.
  const EntityChange change(this);
  m_part = part;
}

// Null while the document of the part is closed.
Asset* Component::openPart() const {
  if (m_part) return m_part->asset();
  const XSegEntityRef* const waiting = m_part.xSegRef();
  // A reference with link info gives null here; addReference then makes an unresolved reference
  // from that info.
  const Segment* const segment = waiting && !waiting->linkInfo() ? waiting->targetSegment(/*find*/ true) : nullptr;
  return segment ? segment->asset() : nullptr;
}

void Component::addReference() {
  const XAssetRef* reference = nullptr;
  if (Asset* const part = openPart()) {
    reference = asset()->addAssetRef(part, m_linkName, m_linkType, m_pathType);
  } else if (const XSegEntityRef* const missing = m_part.xSegRef(); missing && missing->linkInfo()) {
    const LinkInfo& link = *missing->linkInfo();
    reference = AssetUtil::addAssetRef(asset(), link.fullToPath(), link.name(), fromString(missing->targetAssetGuid()),
                                       {}, link.versionUrn(), 1, link.linkType(), link.pathType(),
                                       LinkMgmtType::ELinkStatus::eUnresolved, {});
  }
  // An empty name means that there is no reference, and reference() returns null for it.
  // m_partAsset then keeps its last value, which isn't looked at until there is a name again.
  m_linkName = reference ? reference->linkName() : std::wstring();
  if (reference) m_partAsset = reference->targetAssetGuid();
}

// The link may have been renamed, and an undo may bring back an earlier name.
const XAssetRef* Component::reference() const {
  if (m_linkName.empty()) return nullptr;
  if (const XAssetRef* const own = asset()->xAssetRef(m_partAsset, m_linkName)) return own;
  const Asset* const part = openPart();
  return part ? asset()->xAssetRef(part) : asset()->xAssetRef(m_part.xSegRef(), m_partAsset);
}

void Component::onPostCreation(DataChange::ETransact transact) {
  Entity::onPostCreation(transact);
  addReference();
}

void Component::onPreChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) {
  Entity::onPreChange(transact, type, details);
  // Has to be found now: after the change, the members that lead to it may have other values.
  m_pFormerReference = reference();
}

void Component::onPostChange(DataChange::ETransact transact, const DataChange::EChangeType& type, DataChange* details) {
  const XAssetRef* const former = std::exchange(m_pFormerReference, nullptr);
  // Assets are compared, not parts. Another entity of the same document therefore keeps the
  // reference, and so does a change that leaves both sides null.
  if (openPart() != (former ? former->target() : nullptr)) {
    m_linkName.clear();  // the name belongs to the former part
    addReference();
    asset()->removeAssetRef(former, /*force*/ false);
  }
  Entity::onPostChange(transact, type, details);
}

void Component::onPreDeletion(DataChange::ETransact transact) {
  // Comes before the base class, while the members still lead to the reference.
  asset()->removeAssetRef(reference(), /*force*/ false);
  Entity::onPreDeletion(transact);
}
}
