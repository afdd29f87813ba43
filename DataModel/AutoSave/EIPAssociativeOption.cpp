/*
 * Passes the static calls about associative editing on to the instance in s_this, with neutral
 * results while there is none.
 */
#include "DataModel/AutoSave/EIPAssociativeOption.h"

namespace Qv {
// Constant initialization sets this before any constructor runs, so an early registration isn't
// overwritten.
EIPAssociativeOption* EIPAssociativeOption::s_this = nullptr;

EIPAssociativeOption* EIPAssociativeOption::get() { return s_this; }

void EIPAssociativeOption::associativeEIP(bool on) {
  if (s_this) s_this->onAssociativeEIP(on);
}

bool EIPAssociativeOption::associativeEIP() { return s_this && s_this->onAssociativeEIP(); }

EIPAssociativeOption::EIPAssociativeRequirement EIPAssociativeOption::hasAssociativeModeRequirement(
    const Asset* first, const Asset* second) {
  return s_this ? s_this->onHasAssociativeModeRequirement(first, second) : eNoRequirement;
}
}
