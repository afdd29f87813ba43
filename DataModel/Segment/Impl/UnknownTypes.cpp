#include "DataModel/Segment/Impl/UnknownTypes.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/MetaType.h"

#include <algorithm>
#include <utility>

namespace Qv {
namespace {
// Describes a type that isn't known here. Files name it only by its identifier, so its base and its add-in help users
// to recognise it.
std::wstring describe(const UniqueString* identifier, const std::vector<MetaTypeRecord>& records) {
  std::string text = identifier->name();
  const auto record = std::find_if(records.begin(), records.end(),
                                   [=](const MetaTypeRecord& one) { return one.identifier == identifier; });
  if (record == records.end()) return ToIString(text);
  if (const MetaType* const base = MetaTypeMgr::get()->metaType(record->baseIdentifier))
    text += ", derived from " + base->name();
  if (!record->addInIdentifier.empty()) text += ", of the add-in " + record->addInIdentifier;
  return ToIString(text);
}
}

// Whether the segment reads a file outside the package. The data in that file is copied into the asset. Since a copy
// can't include data of an unknown type, such data is an error.
bool UnknownTypes::isFromOutside() const { return m_pSegment->impl()->segmentTestor(); }

void UnknownTypes::add(const UniqueString* identifier) {
  if (!isFromOutside()) m_pSegment->asset()->impl()->isAddInMissing(true);
  const std::lock_guard guard(m_mutex);
  ++m_objects[identifier];
}

void UnknownTypes::report(Status& status) {
  const std::lock_guard guard(m_mutex);
  for (const auto& [identifier, count] : std::exchange(m_objects, {})) {
    const std::wstring text = formatText(L"In %1%, the asset %2% has %3% entities with data of an unknown type (%4%).",
                                         m_pSegment->document()->displayName(), m_pSegment->asset()->name(), count,
                                         describe(identifier, m_pSegment->impl()->persistedMetaTypes()));
    if (isFromOutside())
      status.addError(text);
    else
      status.addWarning(text + L" It stays as it is stored: no save will change it.");
  }
}
}
