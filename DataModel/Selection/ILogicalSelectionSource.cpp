/*
 * Defines the interface's identity and its out-of-line destructor.
 */
#include "DataModel/Selection/ILogicalSelectionSource.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(ILogicalSelectionSource, "Qv::ILogicalSelectionSource")
ILogicalSelectionSource::~ILogicalSelectionSource() = default;
}
