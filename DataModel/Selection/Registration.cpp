/*
 * Passes the selection interfaces to registerInterfaces in three batches: selections with their
 * helpers, then filters, then measurables. The types are template arguments, so the set is fixed
 * at compile time and a new interface has to be added to a list by hand.
 */
#include "DataModel/Registration.h"

#include "DataModel/Selection/DerivedEntitySelection.h"
#include "DataModel/Selection/DerivedEntitySelectionFilter.h"
#include "DataModel/Selection/EnumerableSelectionFilter.h"
#include "DataModel/Selection/GroupSelection.h"
#include "DataModel/Selection/ILogicalSelectionSource.h"
#include "DataModel/Selection/ILogicalSelectionTransform.h"
#include "DataModel/Selection/ISelectionMorpher.h"
#include "DataModel/Selection/ISelectionObserver.h"
#include "DataModel/Selection/Measurable.h"
#include "DataModel/Selection/SelectionSessionBase.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
void registerSelection() {
  // Selection and LogicalSelection have no include of their own here; their declarations arrive
  // through the other headers.
  registerInterfaces<ISelectionMorpher, ISelectionObserver, Selection, LogicalSelection, GroupSelection,
                     DerivedEntitySelection, ILogicalSelectionSource, ILogicalSelectionTransform,
                     SelectionSessionBase>();
  registerInterfaces<SelectionFilter, DerivedEntitySelectionFilter, EnumerableSelectionFilter,
                     SwitchableSelectionFilter>();
  registerInterfaces<IMeasurableCurve, IMeasurablePoint, IMeasurableSurface, Measurable>();
}
}
