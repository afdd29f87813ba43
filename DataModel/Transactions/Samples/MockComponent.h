/*
 * Declares an entity with a visibility flag that starts as true. Callers get one through make(),
 * since the constructors are protected; so is the destructor, which keeps outside code from
 * deleting an instance directly.
 */
#pragma once
// The smallest sample entity that has a member.
#include "DataModel/entity/ConcreteEntityMetaType.h"

namespace Qv {
class MockComponent : public Entity {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  static StrongRefCreator<MockComponent> make(Segment* segment);
  bool visible() const { return m_bVisible; }
  void visible(bool visible);

protected:
  explicit MockComponent(Segment* segment);
  MockComponent(Segment* segment, uint64 id);
  ~MockComponent() override = default;
  std::wstring onToString() override { return L"MockComponent"; }
  void onPreDeletion(DataChange::ETransact transact) override;
  QV_ENTITY_CLASS(MockComponent)

private:
  bool m_bVisible = true;
};
using MockComponentMetaType = ConcreteEntityMetaType<MockComponent>;
}
