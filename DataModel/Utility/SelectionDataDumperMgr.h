#pragma once
#include "DataModel/Selection/SelectionDataDumper.h"

#include <map>

namespace Qv {
// The dumper for each kind of selection, by interface id. It owns none of them, and knows the one for entities from the
// start. The application registers its own at start-up and asks on the UI thread.
class SelectionDataDumperMgr {
public:
  static SelectionDataDumperMgr* get();
  void registerDumper(const UniqueString* id, SelectionDataDumper* dumper) { m_dumpers[id] = dumper; }
  void unregisterDumper(const UniqueString* id) { m_dumpers.erase(id); }
  SelectionDataDumper* queryDumper(const UniqueString* id) const;  // null when there is none
  // The dumper of the selection's own class; else, when an entity is selected, the one for entities; else null.
  SelectionDataDumper* queryDumper(StrongRef<Selection> selection) const;

protected:
  SelectionDataDumperMgr();

private:
  std::map<const UniqueString*, SelectionDataDumper*> m_dumpers;
};
}
