#pragma once
// Functions over documents and assets.
#include "DataModel/Request/ChangeType.h"
#include "Platform/Graph/Graph.h"

#include <string>

namespace Qv::Utility {
std::wstring ChangeTypeToString(EChangeType);
eComposition getDefaultComposition();  // of new documents
}
