/*
 * Adds a hire date, a manager, a graphics node and promotion dates to a person. The manager owns
 * the employee through its list, while the employee refers back only passively, so the two don't
 * keep each other alive. After a paste, the callback changes the dates in the map.
 */
#include "DataModel/Cloning/Samples/EmployeeC.h"

#include "DataModel/Cloning/Samples/EmployeeNodeC.h"
#include "DataModel/Cloning/Samples/ManagerC.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// Changes the dates in the map, since no hook is called for the values in a map.
class EmployeeCDMCallback : public DataModelCallback {
  void onPostClonePaste(Entity* entity, CloningStream*, CloningContext*) override {
    // One call fetches the map, so a single change is recorded for all its dates. The hire date
    // has the hook of DateC, and moving it here as well would add two days.
    for (auto& [key, date] : static_cast<EmployeeC*>(entity)->promotionDatesToChange()) date.day(date.day() + 1);
  }
};
}

QV_IMPLEMENT_ENTITY_CLASS(EmployeeC, PersonC, "ADDINID", "6D114FA5-1828-4F91-AB3D-BFB0F6FDACB7", 0)

EmployeeC::EmployeeC(Segment* segment, const std::wstring& name, const DateC& hireDate,
                     const StrongRef<ManagerC>& manager)
    : PersonC(segment, name), m_hireDate(hireDate), m_rManagedBy(manager) {
  initializeMemberSetIfNeeded();
  if (manager) manager->addManages(this);
}

// This constructor leaves the members empty and enters the employee in no manager's list.
EmployeeC::EmployeeC(Segment* segment, uint64 id) : PersonC(segment, id) { initializeMemberSetIfNeeded(); }
EmployeeC::~EmployeeC() = default;

void EmployeeC::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("hireDate", &m_hireDate);
  set->addNewMember("managedBy", &m_rManagedBy, "rManagedBy");
  // The flag keeps a copy from following this strong reference to the node.
  set->addNewMember("graphicsNode", &m_rGraphicsNode, "rGraphicsNode")->set(Member::eNoFollowOnClone);
  set->addNewMember("promotionDates", &m_promotionDates);
  static EmployeeCDMCallback callback;
  callback.performPostClonePaste();
  s_metaType()->dataModelCallback(&callback);
}

void EmployeeC::graphicsNode(const StrongRef<EmployeeNodeC>& node) {
  const EntityChange change(this);
  m_rGraphicsNode = node;
}

EmployeeC::PromotionDates& EmployeeC::promotionDatesToChange() {
  const EntityChange change(this);
  return m_promotionDates;
}

std::wstring EmployeeC::onToString() {
  return formatText(L"EmployeeC hireDate: %1% (Base %2%)", m_hireDate.toString(), Entity::onToString());
}
}
