#pragma once
// A sample entity whose friends may live in other assets. It forgets the friends whose asset is no longer referenced.
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <memory>
#include <string>

namespace Qv {
class PersonAImpl;

class PersonA : public Entity {
public:
  static StrongRefCreator<PersonA> make(Segment* segment, const std::wstring& name);
  void addFriend(StrongRef<PersonA> person);  // doesn't record a change
  unsigned int getNumberOfFriends() const;

protected:
  PersonA(Segment* segment, const std::wstring& name);
  PersonA(Segment* segment, uint64 id);
  ~PersonA() override;
  std::wstring onToString() override;
  QV_ENTITY_CLASS(PersonA)

private:
  std::unique_ptr<PersonAImpl> m_pImpl;
};
using PersonAMetaType = ConcreteEntityMetaType<PersonA>;
}
