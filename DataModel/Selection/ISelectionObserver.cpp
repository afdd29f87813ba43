/*
 * Defines the interface's identity, its destructor and an empty default for the notice.
 */
#include "DataModel/Selection/ISelectionObserver.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(ISelectionObserver, "Qv::ISelectionObserver")
ISelectionObserver::~ISelectionObserver() = default;
void ISelectionObserver::onObservedSelectionPreDeletion(const StrongRef<Selection>&) {}
}
