#pragma once
#include "DataModel/Selection/SelectionDataDumper.h"

#include <map>

namespace Qv {
// Finds the dumper for each kind of selection, by interface id. It owns no dumper, and knows that for entities from the
// start. The application registers its own dumpers at start-up, and uses this class on the UI thread.
class SelectionDataDumperMgr {
public:
  static SelectionDataDumperMgr* get();
  void registerDumper(const UniqueString* id, SelectionDataDumper* dumper) { m_dumpers[id] = dumper; }
  void unregisterDumper(const UniqueString* id) { m_dumpers.erase(id); }
  SelectionDataDumper* queryDumper(const UniqueString* id) const;  // null when there is none
  // The dumper for the selection's own class. If there is none and an entity is selected, that for entities; else null.
  SelectionDataDumper* queryDumper(StrongRef<Selection> selection) const;

protected:
  SelectionDataDumperMgr();

private:
  std::map<const UniqueString*, SelectionDataDumper*> m_dumpers;
};
}
