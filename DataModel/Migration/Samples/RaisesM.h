#pragma once
// Sample value that has not changed, but holds values that have.
#include "DataModel/Migration/Samples/RaiseM.h"

#include <vector>

namespace Qv {
class RaisesM final {
public:
  RaisesM();

  const DateM& nextDueRaise() const { return m_nextDueRaise; }
  void nextDueRaise(const DateM& date) { m_nextDueRaise = date; }
  const std::vector<RaiseM>& pastRaises() const { return m_pastRaises; }
  std::vector<RaiseM>& pastRaises() { return m_pastRaises; }
  std::wstring toString() const;
  void* queryMTInterface(const ValueMetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }
  static ConcreteValueMetaType<RaisesM>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  DateM m_nextDueRaise;
  std::vector<RaiseM> m_pastRaises;
};
using RaisesMValueMetaType = ConcreteValueMetaType<RaisesM>;
}
