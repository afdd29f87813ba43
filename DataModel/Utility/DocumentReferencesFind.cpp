// Finds the open document that belongs to a stored version, or that is the factory of a member.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Streams/Json.h"

namespace Qv::Utility {
Document* findChildDoc(Document* document, const std::wstring& versionUri) {
  if (versionUri.empty()) return nullptr;
  const std::wstring lineage = LinkUtility::versionURItoLineageURI(versionUri);
  // When no document of the lineage is found, no version of it can be below this one, and the
  // search is skipped.
  if (DocumentMgr::get()->documentsByLineage(lineage, nullptr, true, false) == 0) return nullptr;
  // Documents are compared by the converted form of the URI, not by the form in which it was
  // passed.
  const std::wstring url = DocumentMetaDataMgr::get()->convertVersionUriToWipV3(versionUri);
  for (const Document* const child : AssetDependencyMgr::get().refdDocumentsAll(document))
    if (child->url() == url) return const_cast<Document*>(child);
  return nullptr;
}

Document* findChildDoc(Asset* asset, const boost::uuids::uuid& documentId, const std::wstring& versionUri,
                       const boost::uuids::uuid& assetGuid) {
  // A nil guid raises an alert and finds nothing.
  if (!QV_CHECK(!assetGuid.is_nil())) return nullptr;
  const AssetDependencyMgr& dependencies = AssetDependencyMgr::get();
  // Several documents can hold an asset with the same guid, so the id, the references and the
  // version have to pick one of them.
  const std::vector<Asset*> namesakes = AssetUtil::assetsInMemoryWithGuid(assetGuid, /*inUseOnly*/ true);
  // An empty URI is not converted. It stays empty and then matches any version below.
  const std::wstring url =
      versionUri.empty() ? versionUri : DocumentMetaDataMgr::get()->convertVersionUriToWipV3(versionUri);
  Document* candidate = nullptr;
  for (const Asset* const namesake : namesakes) {
    Document* const document = namesake->document();
    if (!documentId.is_nil() && document->identifier() != documentId) continue;
    if (!dependencies.isAssetReferenced(asset, namesake)) continue;
    // The order matters: findChildDocInO3Z may set the candidate, and runs only when the cheaper
    // tests have failed. An exact match returns at once, while a candidate waits until the other
    // namesakes have been tried.
    if (url.empty() || document->url().empty() || document->url() == url ||
        findChildDocInO3Z(LinkUtility::versionURItoLineageURI(url), url, document, candidate))
      return document;
  }
  // With two namesakes and no candidate the choice would be ambiguous, so the result is null.
  if (candidate || namesakes.size() != 1) return candidate;
  // The single namesake failed a test above, and its id and version aren't asked about again. It
  // is enough that it lies in another document to which the first asset's document leads.
  Document* const only = namesakes.front()->document();
  return only != asset->document() && dependencies.isInConeOfReference(asset->document(), only) ? only : nullptr;
}

bool findChildDocInO3Z(const std::wstring& lineageUri, const std::wstring& targetUrl, Document* document,
                       Document*& candidate) {
  const JSONNode& properties = document->getPropertiesData();
  // The older property raises an alert, but its result isn't used and the search goes on.
  QV_CHECK(!properties.exists("OldVersionUri"));
  if (!properties.exists("OldVersionUris")) {
    // Without stored versions the document's own lineage decides. The first candidate is kept;
    // later documents don't replace it.
    if (!candidate && LinkUtility::versionURItoLineageURI(document->url()) == lineageUri) candidate = document;
    return false;
  }
  const JSONRef uris = properties["OldVersionUris"];
  bool isFound = false;
  for (unsigned i = 0; i < uris.size() && !isFound; ++i) {
    const std::wstring uri = uris[i].asIString();
    isFound = uri == targetUrl;
    if (isFound || LinkUtility::versionURItoLineageURI(uri) != lineageUri) continue;
    candidate = document;
    break;
  }
  Analytics::Report report(L"findChildDocInO3Z");
  report.add(L"OldVersionUris", isFound ? L"Found" : L"Not Found");
  Analytics::trackEvent(report);
  return isFound;
}

Document* editedFactoryDocForSave(const Document* member) {
  // The factory must share this context. getTopologicallySortedChildren asks only about members
  // that have one.
  const Document* const context = member->contextDocumentForRWOpen();
  Document* const byPath = DocumentMgr::get()->document(member->factoryLocalPath());
  // The document at the expected path is taken only if it is edited in the same context. Otherwise
  // the search goes on by lineage.
  if (byPath && context && byPath->contextDocumentForRWOpen() == context) return byPath;
  std::vector<Document*> factories;
  DocumentMgr::get()->documentsByLineage(member->factoryLineageUrl(), &factories, false, false);
  // The lineage may also have documents that are open in other contexts or in none; they must not
  // be taken for the one edited here.
  std::erase_if(factories, [&](const Document* factory) { return factory->contextDocumentForRWOpen() != context; });
  if (factories.size() == 1) return factories.front();
  // Two or more matches raise an alert in any case, none only while the feature is off. Both give
  // null, so the caller goes on without a factory.
  QV_CHECK(
      factories.empty() && isConfigVersionsOnDemandEnabled(),
      formatText(L"Found %1% matching factory docs for Member document at path:%2%", factories.size(), member->path()));
  return nullptr;
}
}
