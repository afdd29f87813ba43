// How an asset loads its entities at its first use.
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
#include "Platform/Base/OS.h"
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
// Gives references their targets when somebody has opened the target's document meanwhile. The entities that are about
// to be loaded may own entities there.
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
  AutoSaveGate::pass(nullptr);  // assets of other documents are loaded too, so this waits for backups of all documents
  if (m_bAddInMissing) AddInMgr::get()->loadCoreAddIns(status);

  // Referenced assets are loaded, too. Each asset is loaded before the assets that reference it.
  std::vector<Asset*> assets{m_pAsset};
  collectRefdAssetsToLoad(assets, /*skipAuxiliary*/ true);
  std::reverse(assets.begin(), assets.end());
  std::list<Busy> busyAssets;
  // No worker may take these documents now, since their entities may begin to observe each other.
  OwnedDocuments owned;
  for (const Asset* const asset : assets) {
    const std::wstring refusal = Occupation::refusal(Occupation::eFill, asset->document());
    if (!refusal.empty()) return status.addError(refusal);
    busyAssets.emplace_back(asset->impl());
    if (const TransactionMgr* const history = asset->document()->transactionMgr()) owned.add(history);
  }
  for (const Asset* const asset : assets) bindOpenTargets(asset);
  if (!loadWithAddIns(assets, status)) return;
  // Some assets couldn't be completed. They are loaded again when somebody uses them.
  std::erase_if(assets, [](const Asset* asset) { return !asset->fullyInitialized(); });
  for (Asset* const asset : assets) {
    // The assets count as initialized from here on. An exception must not end this function, since nothing would run
    // the remaining steps later.
    const Irrevocable irrevocable;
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
  busyAssets.clear();  // the migrators of a document may erase assets
  // Also runs the migrators of documents that are used for the first time here, through a reference.
  DocumentMigrators::runIfNeeded(documents, /*force*/ false, status);
}

void AssetImpl::loadForEdit() {
  if (!OS::platformIsUIThread() || m_bFullyInitialized || !canInitializeNow()) return;
  if (Occupation::isWithOtherThread(m_pDocument)) return;
  Status loading;
  m_pAsset->fullyInitializeIfNeeded(loading);
  if (!loading.isOk()) AppLogMgr::appLogEx(AppLogMgr::eWarning, loading.toString(), "Qv::AssetImpl::loadForEdit");
}

void AssetImpl::reportUninitialized(Status& status) const {
  const std::wstring text =
      formatText(StringTable::getLocalizedString("QvDataModel", "UninitializedAsset",
                                                 "Document : %1%, Asset: %2% is an uninitialized asset!"),
                 Strings::sanitizeName(m_pDocument->displayName()), m_name);
  status.addError(text);
  AppLogMgr::appLogEx(AppLogMgr::eFailure, text, "Qv::AssetImpl::fullyInitializeIfNeeded");
}

// Marks assets while they are being initialized. The destructor removes the marks, even after a failure.
// A receiver of assetSaving may load an asset that is being copied. During this load, the blobs are made in the asset
// itself, not in the copy.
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
  // If an add-in can't complete an asset, the call that loads the asset fails. Later calls fail only when they are for
  // the same document.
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
  // The steps after this one have not run.
  for (Asset* const asset : assets) asset->impl()->m_bFullyInitialized = false;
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

// Tells the add-in and the receivers of events that referenced assets have changed while this asset was not loaded.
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
