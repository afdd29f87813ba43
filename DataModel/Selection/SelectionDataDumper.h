#pragma once
#include "DataModel/Selection/LogicalSelection.h"

#include <string>

namespace Qv {
// Describes selections of one kind in text, for logs. The SelectionDataDumperMgr finds the one for a selection.
class SelectionDataDumper {
public:
  virtual ~SelectionDataDumper() = default;
  virtual void dump(StrongRef<LogicalSelection> selection, std::string& out) const = 0;  // appends
};

// Writes one line with the class, the id and the name of the selected entity, and nothing for any other leaf.
class QvEntitySelectionDumper : public SelectionDataDumper {
public:
  static QvEntitySelectionDumper* get();
  void dump(StrongRef<LogicalSelection> selection, std::string& out) const override;
};
}
