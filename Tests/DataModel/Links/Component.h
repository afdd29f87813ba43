#pragma once
// An instance of a part, whose asset references that of the part as long as the instance lives. It keeps to the rules
// of Asset::addAssetRef.
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <boost/uuid/uuid.hpp>

namespace Qv::AssemblyTests {
class Component : public Entity {
  QV_ENTITY_CLASS(Component)

public:
  static StrongRefCreator<Component> make(Segment* segment, const StrongRef<Entity>& part) {
    return created(new Component(segment, part));
  }
  Component(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  const StrongRef<Entity>& part() const { return m_part; }

private:
  Component(Segment* segment, const StrongRef<Entity>& part) : Entity(segment), m_part(part) {
    initializeMemberSetIfNeeded();
  }
  std::wstring onToString() override { return {}; }
  void onPostCreation(DataChange::ETransact) override { addReference(); }
  void onPreDeletion(DataChange::ETransact) override;
  void addReference();

  StrongRef<Entity> m_part;  // null while it is missing
  boost::uuids::uuid m_partAsset{};
  std::wstring m_linkName;
};
}
