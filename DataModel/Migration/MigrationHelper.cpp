/*
 * Links a helper with the slot of its object and with the segment that owns it, and undoes these
 * links from either side. registerHelper() sets them, and then the helper's destructor or
 * unregister() clears them.
 */
#include "DataModel/Migration/MigrationHelper.h"

#include "DataModel/Segment/Segment.h"

#include <utility>

namespace Qv {
// The slot and the key stay, because they describe where this helper itself is registered.
MigrationHelper& MigrationHelper::operator=(const MigrationHelper& other) {
  m_pSegment = other.m_pSegment;
  return *this;
}

MigrationHelper::~MigrationHelper() {
  if (!m_pSlot) return;
  m_pSlot->m_bOwnHelper = false;
  m_pSlot->m_pHelper = nullptr;
}

void* MigrationHelper::queryMTInterface(const MetaType*) { return nullptr; }

MigrationHelperSlotBase& MigrationHelperSlotBase::operator=(const MigrationHelperSlotBase& other) {
  // A slot with its own helper keeps it, or it could no longer unregister it.
  if (!m_bOwnHelper) m_pHelper = other.m_pHelper;
  return *this;
}

void MigrationHelperSlotBase::registerHelper(void* instance, MetaType* metaType, MigrationHelper* helper) {
  helper->m_pSlot = this;
  helper->m_pInstance = instance;
  helper->m_pMetaType = metaType;
  m_pHelper = helper;
  m_bOwnHelper = true;
  helper->segment()->registerMigrationHelper(instance, metaType, helper);
}

bool MigrationHelperSlotBase::unregister() {
  MigrationHelper* const helper = std::exchange(m_pHelper, nullptr);
  m_bOwnHelper = false;
  // Cut first, so that the helper's destructor doesn't reach back into this slot.
  helper->m_pSlot = nullptr;
  helper->segment()->unregisterMigrationHelper(helper->m_pInstance, helper->m_pMetaType);
  return true;
}
}
