#include "DataModel/RelationshipGraph/Impl/NodeCopy.h"

#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/RelationshipGraph/Impl/LastChanges.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

namespace Qv {
void giveNodeItsCopy(const std::shared_ptr<DocumentNode>& node, bool computed) {
  LastChanges changes(node);
  giveNodeItsCopy(node, computed, changes);
}

void giveNodeItsCopy(const std::shared_ptr<DocumentNode>& node, bool computed, LastChanges& changes) {
  const std::wstring file = node->filePath();
  if (file.empty() || file.ends_with(L'/')) return;  // the path of a description without a file is the cache's folder
  if (!computed) {
    std::wstring copy;
    LinkUtility::redirectFileForReference(file, copy, LinkUtility::contextFolderNameDefault);
    node->xRefFilePath(copy);
    return;
  }
  // Results depend on all that the design uses, so the copy has to be newer than all those files.
  const bool hasResults = ComputeCacheDBHandler::get()->isBUComputeSaved(std::to_wstring(node->hash()));
  const std::optional<std::wstring> copy = LinkUtility::redirectFileToComputedHashFolder(
      node, hasResults ? std::optional(changes.atOrBelow(*node)) : std::nullopt);
  if (!copy) throw Exception(formatText(L"No computed copy can be made of %1%", file));
  node->xRefFilePath(*copy);
}
}
