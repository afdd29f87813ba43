#include "DataModel/Utility/DataModelUtil.h"

#include "Platform/Events/FeatureFlags.h"

namespace Qv::Utility {
std::wstring ChangeTypeToString(EChangeType type) {
  switch (type) {
    case EChangeType::eDirty: return L"Dirty";
    case EChangeType::eSmudge: return L"Smudge";
    default: return L"Clean";
  }
}

eComposition getDefaultComposition() { return openAsLatestEnabled() ? eComposition::eWorking : eComposition::eAsSaved; }
}
