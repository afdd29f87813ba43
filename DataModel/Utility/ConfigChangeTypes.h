#pragma once
// The kinds of change that the application's configuration features report. Each id is its constant's name without the
// leading "e". Documents store the ids, so their spelling must stay as it is.
#include "Platform/Objects/DataChange.h"

namespace Qv {
struct EConfiguredChangeType {
  static const DataChange::EChangeType& eConfigured;
  static const DataChange::EChangeType& eUnConfigured;
};

struct EDConfigTableChangeType {
  static const DataChange::EChangeType& eDConfigActiveRowChanged;
  static const DataChange::EChangeType& eDConfigBulkRowsAddedd;
  static const DataChange::EChangeType& eDConfigBulkRowsRemoved;
  static const DataChange::EChangeType& eDConfigColumnStructureChanged;
  static const DataChange::EChangeType& eDConfigPropertiesStructure;
  static const DataChange::EChangeType& eDConfigRowStructureChanged;
  static const DataChange::EChangeType& eDconfigColumnMovedLeftOrRight;
  static const DataChange::EChangeType& eDconfigRowMovedUpOrDown;
};

struct EDConfigFeatureAspectChangeType {
  static const DataChange::EChangeType& eOptionsChanged;
  static const DataChange::EChangeType& eValueChanged;
  static const DataChange::EChangeType& eValueIdentifierChanged;
};

// Gives the constants their values; the library calls it while it loads.
void registerConfigChangeTypes();
}
