// Checks the registry and the data of open documents.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
namespace {
bool validateEntities(const Document* document, Status& status) {
  for (unsigned i = 0; i < document->assets(); ++i) {
    const Asset* const asset = document->asset(i);
    for (unsigned j = 0; j < asset->segments(); ++j) {
      const Segment* const segment = asset->segment(j);
      std::vector<StrongRef<Entity>> entities;
      segment->entities(entities);
      for (const StrongRef<Entity>& entity : entities)
        if (!entity->isValid(status))
          status.addError(L"Segment: " + ToIString(segment->userName()) + L", Asset: " + asset->name() + L", Entity: " +
                          entity->toString());
    }
  }
  return status.isOk();
}

bool validateDocument(const Document* document, std::wstring& report) {
  const std::wstring path = LinkUtility::trimmedPath(document->path());
  Status status;
  if (!validateEntities(document, status))
    report += L"Invalid entity data found in document: [" + path + L"]. Error: " + status.toString() + L"\r\n";
  std::wstring references;
  if (Utility::validateBackRefs(document, references)) return status.isOk();
  report += L"Invalid cross document references found in document: [" + path + L"]: " + references + L"\r\n";
  AppLogMgr::appLog(AppLogMgr::eTrace, formatText(L"Corrupt Strong/Passive References:\"%1%\" ", report));
  return false;
}
}

bool DocumentMgrImpl::validateIndexes(std::wstring& report) const {
  const auto withoutLineage =
      std::count_if(m_filed.begin(), m_filed.end(), [](const auto& entry) { return entry.second.lineageId.empty(); });
  bool valid = true;
  const auto check = [&](std::size_t size, const wchar_t* index) {
    if (size == m_documents.size()) return;
    report += std::wstring(L"Mismatch between documents and ") + index + L"\r\n";
    valid = false;
  };
  check(m_documentsBySessionWideId.size(), L"documentsBySessionWideId");
  check(m_documentsByUuid.size(), L"documentsByUuid");
  check(m_documentsByLineageId.size() + withoutLineage, L"documentsByLineageId");
  check(m_documentsByUrl.size(), L"documentsByUrl");
  return valid;
}

bool DocumentMgrImpl::validate(bool alsoOpenedForReference, std::wstring& report) const {
  std::wstring text = L"The following data is invalid: \r\n";
  bool valid;
  {
    ScopedLock lock(m_lock, ScopedLock::eReader);
    valid = validateIndexes(text);
  }
  const std::vector<Document*> all = documents();
  for (std::size_t i = 0; i < all.size(); ++i) {
    const Document* const document = all[i];
    // The check of an entity has closed this document.
    if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ false)) {
      text += L"Invalid document [index: " + std::to_wstring(i) + L"]\r\n";
      valid = false;
      continue;
    }
    if (!alsoOpenedForReference && (document->openedForReference() || document->openedForReferenceinXA())) continue;
    const DocumentImpl::Writing reading(document->impl());
    if (Occupation::isWithOtherThread(document)) {
      text += L"Not checked, since another thread works on it: " + document->displayName() + L"\r\n";
      valid = false;
    } else {
      valid &= validateDocument(document, text);
    }
  }
  valid &= AssetDependencyMgr::get().validateAssetDependencies(text);
  report = valid ? std::wstring() : text;
  return valid;
}
}
