/*
 * Keeps the reference from an instance's asset to its part's asset in step with the life of the
 * instance. Creation and pasting both run addReference, which makes the reference and stores its
 * link name and target asset in the members. Deletion looks the reference up again by that pair
 * and removes it, so the two members have to match the reference until then.
 */
#include "Tests/DataModel/Links/Component.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Uuid.h"

namespace Qv::AssemblyTests {
QV_IMPLEMENT_ENTITY_CLASS(Component, Entity, "", "0C4E7B52-3A9D-4D8E-8F1B-62D5A7C3E910", 0)

void Component::initializeMemberSet(std::uint32_t, MemberSet* set) {
  static struct Pasting : DataModelCallback {
    void onPostClonePaste(Entity* clone, CloningStream*, CloningContext*) override {
      static_cast<Component*>(clone)->m_linkName.clear();  // that of the original
      static_cast<Component*>(clone)->addReference();
    }
  } pasting;
  pasting.performPostClonePaste();
  s_metaType()->dataModelCallback(&pasting);
  set->addNewMember("part", &m_part);
  set->addNewMember("linkType", &m_linkType);
  set->addNewMember("pathType", &m_pathType);
  set->addNewMember("partAsset", &m_partAsset);
  set->addNewMember("linkName", &m_linkName);
}

void Component::addReference() {
  // A part that is present gives its segment directly. While it is missing, its pending reference
  // is asked for a link first. Only without a link is the target segment fetched, and with one the
  // reference is made from the link's own data and marked unresolved.
  XSegEntityRef* const waiting = m_part ? nullptr : const_cast<XSegEntityRef*>(m_part.xSegRef());
  const std::shared_ptr<LinkInfo> link = waiting ? waiting->linkInfo() : nullptr;
  const Segment* const segment = m_part ? m_part->segment() : waiting && !link ? waiting->targetSegment(true) : nullptr;
  const XAssetRef* reference = nullptr;
  if (segment)
    reference = asset()->addAssetRef(segment->asset(), m_linkName, m_linkType, m_pathType);
  else if (link)
    reference =
        AssetUtil::addAssetRef(asset(), link->fullToPath(), link->name(), fromString(waiting->targetAssetGuid()), {},
                               L"", 1, link->linkType(), link->pathType(), LinkMgmtType::ELinkStatus::eUnresolved, {});
  // Without a reference the name becomes empty, which reference() reads as none, while m_partAsset
  // keeps its old value.
  m_linkName = reference ? reference->linkName() : std::wstring();
  if (reference) m_partAsset = reference->targetAssetGuid();
}

const XAssetRef* Component::reference() const {
  return m_linkName.empty() ? nullptr : asset()->xAssetRef(m_partAsset, m_linkName);
}

void Component::onPreDeletion(DataChange::ETransact transact) {
  asset()->removeAssetRef(reference(), /*force*/ false);
  Entity::onPreDeletion(transact);
}
}
