#pragma once
// An optional log of all nodes that a walk visits. Each node gets a line, indented by its depth.
#include "DataModel/Visitor/VisitorContext.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
template <class Node>
void tracePersistence(const VisitorContext& context, const Node& node, const wchar_t* indent = L"  ") {
  if (!PersistenceOptionGroup::dumpPersistenceInfo()) return;
  std::wstring line;
  for (std::size_t i = 0; i < context.currentIndexes().size(); ++i) line += indent;
  AppLogMgr::appLog(AppLogMgr::eTrace, line + node.toString());
}
}
