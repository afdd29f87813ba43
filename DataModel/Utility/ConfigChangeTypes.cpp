/*
 * Defines the change-type constants and gives them their values, both from one list, so that a row
 * added there is defined and registered together. The constants are bound to variables of this
 * file at compile time, and registerConfigChangeTypes assigns those variables later. Code must not
 * rely on a constant before that call, because until then it shows a default value.
 */
#include "DataModel/Utility/ConfigChangeTypes.h"

// X(class, constant, id)
#define QV_CONFIG_CHANGE_TYPES(X)                                                             \
  X(EConfiguredChangeType, eConfigured, "Configured")                                         \
  X(EConfiguredChangeType, eUnConfigured, "UnConfigured")                                     \
  X(EDConfigTableChangeType, eDConfigActiveRowChanged, "DConfigActiveRowChanged")             \
  X(EDConfigTableChangeType, eDConfigBulkRowsAddedd, "DConfigBulkRowsAddedd")                 \
  X(EDConfigTableChangeType, eDConfigBulkRowsRemoved, "DConfigBulkRowsRemoved")               \
  X(EDConfigTableChangeType, eDConfigColumnStructureChanged, "DConfigColumnStructureChanged") \
  X(EDConfigTableChangeType, eDConfigPropertiesStructure, "DConfigPropertiesStructure")       \
  X(EDConfigTableChangeType, eDConfigRowStructureChanged, "DConfigRowStructureChanged")       \
  X(EDConfigTableChangeType, eDconfigColumnMovedLeftOrRight, "DconfigColumnMovedLeftOrRight") \
  X(EDConfigTableChangeType, eDconfigRowMovedUpOrDown, "DconfigRowMovedUpOrDown")             \
  X(EDConfigFeatureAspectChangeType, eOptionsChanged, "OptionsChanged")                       \
  X(EDConfigFeatureAspectChangeType, eValueChanged, "ValueChanged")                           \
  X(EDConfigFeatureAspectChangeType, eValueIdentifierChanged, "ValueIdentifierChanged")

namespace Qv {
// Each kind gets its bit at run time, but no global object may have a constructor. So each constant is a reference to a
// variable that is set later.
#define QV_DEFINE(Class, constant, id)                      \
  static constinit DataChange::EChangeType constant##Value; \
  constinit const DataChange::EChangeType& Class::constant = constant##Value;
// The first row, for example, makes the variable eConfiguredValue and binds
// EConfiguredChangeType::eConfigured to it. The variable's name leaves out the class, so a
// constant's name must be unique in the whole list.
QV_CONFIG_CHANGE_TYPES(QV_DEFINE)

void registerConfigChangeTypes() {
// Assigns to the variable, as the constant is a reference to const. Whoever uses the constant then
// sees the new value, but a copy taken earlier keeps the old one.
#define QV_REGISTER(Class, constant, id) constant##Value = DataChange::EChangeType(id, false);
  QV_CONFIG_CHANGE_TYPES(QV_REGISTER)
}
}
