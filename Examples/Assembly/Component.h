#pragma once
// A part in its place in an assembly: an entity that refers to one of another document. It keeps the reference between
// the two assets, also through undo, copy and paste; Asset.h tells what each of its hooks is for.
//
// An application copies this class, and changes only
// - the namespace, which needs "using namespace Qv;" when it lies outside Qv;
// - in QV_IMPLEMENT_ENTITY_CLASS the add-in and the identifier, a new UUID;
// - its members: the place of the part, for instance. initializeMemberSet registers them beside the others.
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
  // An assembly opens without an associative part, but not without a required one. A relative path lets both be moved.
  static StrongRefCreator<Component> make(Segment* segment, const StrongRef<Entity>& part,
                                          ELinkType linkType = ELinkType::eRequired,
                                          EPathType pathType = EPathType::eRelative) {
    return created(new Component(segment, part, linkType, pathType));
  }
  Component(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  const StrongRef<Entity>& part() const { return m_part; }  // null while the part is missing
  void part(const StrongRef<Entity>&);
  // Null when there is no part, and for a part that has no file, lies in this document, or uses this assembly itself.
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

  StrongRef<Entity> m_part;
  ELinkType m_linkType = ELinkType::eRequired;
  EPathType m_pathType = EPathType::eRelative;
  boost::uuids::uuid m_partAsset{};
  std::wstring m_linkName;
  const XAssetRef* m_pFormerReference = nullptr;  // set only during a change
};
}
