#pragma once
// The abstract base of the sample classes for copy and paste.
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <string>

namespace Qv {
class PersonC : public Entity {
  QV_ENTITY_CLASS(PersonC)

public:
  const std::wstring& name() const { return m_name; }

protected:
  PersonC(Segment* segment, const std::wstring& name);
  PersonC(Segment* segment, uint64 id);

private:
  std::wstring m_name;
};
using PersonCMetaType = ConcreteEntityMetaType<PersonC>;
}
