#include "DataModel/Selection/SelectionFilterContext.h"

namespace Qv {
// Converts through StrongRefBase: SceneSelection is a class of the application that derives from Selection, but is only
// declared here.
void SelectionFilterContext::areaSelectionPickResultBeforeFiltering(
    const std::vector<StrongRef<Scene::SceneSelection>>& picked) {
  m_areaPickResult.clear();
  for (const StrongRefBase& selection : picked) m_areaPickResult.emplace_back(static_cast<Selection*>(selection.get()));
}
}
