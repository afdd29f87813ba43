// First use of an asset.
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Objects/AddIn.h"

#include <algorithm>
#include <iterator>
#include <list>
#include <unordered_set>

namespace Qv {
// Somebody may have opened the document to which a derived link leads, and the entities that are about to load may own
// some there.
static void bindOpenTargets(const Asset* asset) {
  for (unsigned i = 0; i < asset->refdAssets(); ++i) {
    XAssetRef* const ref = asset->xAssetRef(i);
    const std::shared_ptr<LinkInfo> link = ref->target() ? nullptr : ref->link();
    const Document* const document = link ? link->toDocument() : nullptr;
    if (Asset* const target = document ? document->findInAllAsset(ref->targetAssetGuid()) : nullptr)
      asset->impl()->bindAssetRef(ref, target);
  }
}

void AssetImpl::fullyInitializeIfNeeded(Status& status) {
  if (!QV_CHECK(m_bInitialized)) return reportUninitialized(status);
  if (m_bFullyInitialized || !canInitializeNow() || m_bSilent || m_bClosing || m_pDocument->isClosing()) return;
  if (m_bAddInMissing && Services::ApplicationEditionService::isServerOrCloudTranslator()) return;
  const DocumentImpl::Busy busy(m_pDocument->impl());
  const AutoSaveDisabler noAutoSave(m_pDocument);
  AutoSaveGate::pass(nullptr);  // assets of other documents are loaded with it
  if (m_bAddInMissing) AddInMgr::get()->loadCoreAddIns(status);

  // With it come the assets that it refers to, each before those that refer to it.
  std::vector<Asset*> assets{m_pAsset};
  collectRefdAssetsToLoad(assets, /*skipAuxiliary*/ true);
  std::reverse(assets.begin(), assets.end());
  std::list<Busy> busyAssets;
  OwnedDocuments owned;  // A worker that took one now would also get those whose entities begin to observe it.
  for (const Asset* const asset : assets) {
    const std::wstring refusal = Occupation::refusal(Occupation::eFill, asset->document());
    if (!refusal.empty()) return status.addError(refusal);
    busyAssets.emplace_back(asset->impl());
    if (const TransactionMgr* const history = asset->document()->transactionMgr()) owned.add(history);
  }
  for (const Asset* const asset : assets) bindOpenTargets(asset);
  if (!loadWithAddIns(assets, status)) return;
  std::erase_if(assets, [](const Asset* asset) { return !asset->fullyInitialized(); });  // until a use of their own
  for (Asset* const asset : assets) {
    const Irrevocable irrevocable;  // The assets count as initialised: there would be no second try.
    asset->startTransacting();
    if (asset->adapter()) catchAndAlert([&] { asset->adapter()->postStartTransacting(asset->transactionMgr()); });
    AssetEvent event(asset, Event::eAfter);
    AssetEventSource::get()->fireAssetFullyInitialized(&event);
  }
  AssetDataLoader(assets).finishLoad(status);
  std::vector<Document*> documents;
  for (Asset* const asset : assets) {
    asset->impl()->notifyOutOfContextChange();
    documents.push_back(asset->document());
  }
  busyAssets.clear();                                                  // The migrators of a document may erase assets.
  DocumentMigrators::runIfNeeded(documents, /*force*/ false, status);  // those that are first used by a reference
}

void AssetImpl::reportUninitialized(Status& status) const {
  const std::wstring text =
      formatText(StringTable::getLocalizedString("QvDataModel", "UninitializedAsset",
                                                 "Document : %1%, Asset: %2% is an uninitialized asset!"),
                 Strings::sanitizeName(m_pDocument->displayName()), m_name);
  status.addError(text);
  AppLogMgr::appLogEx(AppLogMgr::eFailure, text, "Qv::AssetImpl::fullyInitializeIfNeeded");
}

// Marks assets while they are being initialised, whatever ends it: a later try must not find them marked. A
// receiver of assetSaving may load an asset that is being copied: meanwhile its blobs are its own, not the copy's.
class AssetImpl::Initializing {
public:
  explicit Initializing(const std::vector<Asset*>& assets) : m_assets(assets), m_contexts(assets.size()) { mark(true); }
  ~Initializing() { mark(false); }
  Initializing(const Initializing&) = delete;
  Initializing& operator=(const Initializing&) = delete;

private:
  void mark(bool initializing) {
    for (std::size_t i = 0; i < m_assets.size(); ++i) {
      m_assets[i]->impl()->m_bFullyInitializing = initializing;
      std::swap(m_assets[i]->impl()->m_pSaveContext, m_contexts[i]);
    }
  }
  const std::vector<Asset*>& m_assets;
  std::vector<SaveContext*> m_contexts;
};

bool AssetImpl::loadWithAddIns(const std::vector<Asset*>& assets, Status& status) {
  const Initializing initializing(assets);
  ScopedStatusMerger loading(status);
  std::unordered_set<const Asset*> loadedBefore;
  std::ranges::copy_if(assets, std::inserter(loadedBefore, loadedBefore.end()), &Asset::segmentsLoaded);
  AssetDataLoader(assets).load(loading);
  if (loading.isError()) {
    QV_ALERT(loading.toString());
    return false;
  }
  // An asset that an add-in can't complete fails the call that loads it, and after that only calls for its own
  // document.
  const Document* const asked = assets.back()->document();
  for (auto asset = assets.begin(); asset != assets.end() && !loading.isError(); ++asset) {
    const Document* const document = (*asset)->document();
    Status completing;
    catchInto(completing, L"Got an unknown exception when loading document.",
              [&] { (*asset)->impl()->completeByAddIn(completing); });
    (*asset)->impl()->m_bFullyInitialized = !completing.isError();
    if (completing.isError() && loadedBefore.contains(*asset) && document != asked)
      loading.addWarning(formatText(L"%1% is not complete: %2%", document->displayName(), completing.toString()));
    else
      loading += completing;
  }
  if (!loading.isError()) return true;
  for (Asset* const asset : assets) asset->impl()->m_bFullyInitialized = false;  // the steps after this one are missing
  return false;
}

template <class Hook>
static Hook* hookOf(const AddIn* addIn) {
  Object* const object = addIn ? addIn->addInInterface() : nullptr;
  return object ? static_cast<Hook*>(object->isSameOrDerivedFrom(Hook::interfaceId())) : nullptr;
}

void AssetImpl::completeByAddIn(Status& status) {
  if (m_pAdapter) m_pAdapter->createSpecialSerializers();
  if (auto* const hook = hookOf<IAddInInitializeAsset>(addIn())) hook->postFullyInitializeAsset(m_pAsset, status);
}

// What it refers to has changed while the asset was not there to take notice.
void AssetImpl::notifyOutOfContextChange() {
  std::vector<Asset*> targets;
  for (const XAssetRef* const ref : m_refdAssets)
    if (ref->needAudit()) targets.push_back(ref->target());
  if (targets.empty()) return;
  if (auto* const hook =
          m_bAddInMissing ? nullptr : hookOf<IAddInOutOfContext>(AddInMgr::get()->addIn(m_pAssetType->addIn())))
    catchAndAlert([&] { hook->outOfContextChange(m_pAsset, targets); });
  const Irrevocable irrevocable;
  AssetEvent event(m_pAsset, Event::eAfter);
  AssetEventSource::get()->fireAssetOutOfContextChange(&event);
}
}
