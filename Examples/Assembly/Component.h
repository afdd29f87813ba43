#pragma once
// An instance of a part, whose asset references that of the part. It does what Asset.h asks of such a class.
#include "DataModel/Links/LinkMgmtType.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <boost/uuid/uuid.hpp>

namespace Qv {
class XAssetRef;
}

namespace Qv::Examples {
class Component : public Entity {
  QV_ENTITY_CLASS(Component)

public:
  using ELinkType = LinkMgmtType::ELinkType;
  using EPathType = LinkMgmtType::EPathType;
  static StrongRefCreator<Component> make(Segment* segment, const StrongRef<Entity>& part,
                                          ELinkType linkType = ELinkType::eRequired,
                                          EPathType pathType = EPathType::eRelative) {
    return created(new Component(segment, part, linkType, pathType));
  }
  Component(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  const StrongRef<Entity>& part() const { return m_part; }
  void part(const StrongRef<Entity>&);
  const XAssetRef* reference() const;

private:
  Component(Segment* segment, const StrongRef<Entity>& part, ELinkType linkType, EPathType pathType)
      : Entity(segment), m_part(part), m_linkType(linkType), m_pathType(pathType) {
    initializeMemberSetIfNeeded();
  }
  std::wstring onToString() override { return {}; }
  void onPostCreation(DataChange::ETransact) override;
  void onPreChange(DataChange::ETransact, const DataChange::EChangeType&, DataChange*) override;
  void onPostChange(DataChange::ETransact, const DataChange::EChangeType&, DataChange*) override;
  void onPreDeletion(DataChange::ETransact) override;
  Asset* openPart() const;
  void addReference();

  StrongRef<Entity> m_part;  // null while it is missing
  ELinkType m_linkType = ELinkType::eRequired;
  EPathType m_pathType = EPathType::eRelative;
  boost::uuids::uuid m_partAsset{};
  std::wstring m_linkName;
  const XAssetRef* m_pFormerReference = nullptr;  // during a change
};
}
