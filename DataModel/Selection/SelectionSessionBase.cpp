#include "DataModel/Selection/SelectionSessionBase.h"

#include "Platform/Base/CatchInto.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(SelectionSessionBase, "Qv::SelectionSessionBase", Object)
SelectionSessionBase::~SelectionSessionBase() = default;

void SelectionSessionBase::destroy() {
  catchAndAlert([this] { onPreDelete(); });
  delete this;
}
}
