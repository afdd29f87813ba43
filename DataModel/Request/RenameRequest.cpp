#include "DataModel/Request/RenameRequest.h"

#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
RenameRequest* RenameRequest::make(Asset* asset, const std::vector<ObjectPath>& paths,
                                   const std::vector<std::wstring>& names) {
  auto* const request = new RenameRequest(asset, names);
  for (const ObjectPath& path : paths) request->m_leaves.push_back(path.leaf());
  return request;
}

RenameRequest* RenameRequest::make(Asset* asset, std::vector<DataModel::IRenameTarget*> targets,
                                   const std::vector<std::wstring>& names) {
  auto* const request = new RenameRequest(asset, names);
  request->m_targets = std::move(targets);
  return request;
}

void RenameRequest::onExecute(Status& status) {
  Request::onExecute(status);
  if (m_leaves.size() + m_targets.size() != m_names.size()) return;
  for (std::size_t i = 0; i < m_names.size(); ++i) {
    auto* const target = m_leaves.empty() ? m_targets[i] : interfaceOf<DataModel::IRenameTarget>(m_leaves[i]);
    if (target && target->canRename()) target->rename(m_names[i]);
  }
}
}
