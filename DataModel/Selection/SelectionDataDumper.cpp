#include "DataModel/Selection/SelectionDataDumper.h"

#include "DataModel/Interfaces/IRenameTarget.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
QvEntitySelectionDumper* QvEntitySelectionDumper::get() {
  static QvEntitySelectionDumper dumper;
  return &dumper;
}

void QvEntitySelectionDumper::dump(StrongRef<LogicalSelection> selection, std::string& out) const {
  const Entity* const entity = selection ? interfaceOf<Entity>(selection->logicalPath().leaf()) : nullptr;
  if (!entity) return;
  const auto* const named = interfaceOf<DataModel::IRenameTarget>(entity);
  out += formatText("======================= %1%: %2% (%3%) =======================\n", entity->metaType()->name(),
                    entity->id(), named ? named->renameText() : std::wstring());
}
}
