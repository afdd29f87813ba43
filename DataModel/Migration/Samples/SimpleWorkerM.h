#pragma once
// Sample entity that gained a member with a default, and needs no conversion.
#include "DataModel/Migration/Samples/EmployeeM.h"

namespace Qv {
class SimpleWorkerM : public EmployeeM {
public:
  unsigned short experience() const { return m_experience; }

protected:
  SimpleWorkerM(Segment* segment, uint64 id);
  QV_ENTITY_CLASS(SimpleWorkerM)

private:
  unsigned short m_experience = 21;
};
using SimpleWorkerMMetaType = ConcreteEntityMetaType<SimpleWorkerM>;
}
