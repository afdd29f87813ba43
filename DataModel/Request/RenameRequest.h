#pragma once
#include "DataModel/Interfaces/IRenameTarget.h"
#include "DataModel/Request/Request.h"
#include "Platform/Objects/ObjectPath.h"

namespace Qv {
// Gives each target the name at the same position, as it is. A target that is null or cannot be renamed is passed over,
// and lists of different lengths rename nothing; neither is an error. The request keeps no target alive.
class RenameRequest : public Request {
public:
  // The caller owns the result. The target of a path is its leaf.
  static RenameRequest* make(Asset* asset, const std::vector<ObjectPath>& paths,
                             const std::vector<std::wstring>& names);
  static RenameRequest* make(Asset* asset, std::vector<DataModel::IRenameTarget*> targets,
                             const std::vector<std::wstring>& names);

protected:
  void onExecute(Status& status) override;

private:
  RenameRequest(Asset* asset, const std::vector<std::wstring>& names) : Request(asset), m_names(names) {}
  ~RenameRequest() override = default;

  // A request has only one of the two kinds of target.
  std::vector<const Object*> m_leaves;
  std::vector<DataModel::IRenameTarget*> m_targets;
  const std::vector<std::wstring> m_names;
};
}
