#pragma once
#include "DataModel/Interfaces/IRenameTarget.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Request/Request.h"
#include "Platform/Objects/ObjectPath.h"

namespace Qv {
// Gives each target the name at the same position in the list, unchanged. A target that is null or can't be renamed is
// skipped. Lists of different lengths rename nothing. Neither is an error. The request keeps no target alive: an entity
// that has been deleted meanwhile is skipped, too, and any other object must outlive the request's runs.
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
  // An entity is named by its id, because another one may get its address. At most one of the two is set.
  struct Target {
    PassiveRef<Entity> entity;
    DataModel::IRenameTarget* other = nullptr;
  };
  RenameRequest(Asset* asset, const std::vector<std::wstring>& names) : Request(asset), m_names(names) {}
  ~RenameRequest() override = default;

  std::vector<Target> m_targets;
  const std::vector<std::wstring> m_names;
};
}
