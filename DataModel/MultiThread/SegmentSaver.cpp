#include "DataModel/MultiThread/SegmentSaver.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/RefMetaPersister.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentationFFManager.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/UniqueString.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/OptionGroups.h"

#include <atomic>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
namespace {
constexpr const wchar_t* unknownException = L"Got an unknown exception when saving segment.";

bool isSideBySide(const Document* document) { return document->isBinary() && !document->needsManualAutoSave(); }

void checkFolderNames(const Asset* asset) {
  std::vector<std::string> names;
  for (unsigned i = 0; i < asset->segments(); ++i)
    if (SegmentSaver::isPersisted(asset->segment(i))) names.push_back(asset->segment(i)->userName());
  if (const std::string folder = SegmentSaver::sharedFolder(names); !folder.empty())
    throw Exception(formatText(L"Two segments of asset %1% would be saved in the folder %2%", asset->name(), folder));
}

EntityTxnStream* historyToSpool(const Document* document) {
  const TransactionMgr* const manager = document ? document->transactionMgr() : nullptr;
  auto* const history = manager ? static_cast<EntityTxnStream*>(manager->txnState()) : nullptr;
  return history && history->hasStatesToSpool() ? history : nullptr;
}

// Sharing isn't worth it for a few entities, since it takes longer to wake the workers than to write them.
bool isWorthSharingSave(const std::vector<Segment*>& segments) {
  std::size_t entities = 0;
  for (const Segment* const segment : segments) entities += segment->impl()->entities();
  return entities > 256;
}

// Runs the step once for each index, on workers of that name or on this thread.
template <class Step>
void forEachIndex(std::size_t count, bool multiThread, const char* workerName, Step step) {
  if (!multiThread) {
    for (std::size_t i = 0; i < count; ++i) step(i);
    return;
  }
  const bool isBackup = AutoSaveGate::isBackupThread();
  parallelFor(IndexRange(0, count), workerName, [&](const IndexRange& range) {
    const AutoSaveGate::BackupThread backupThread(isBackup);
    for (std::size_t i = range.begin(); i != range.end(); ++i) step(i);
  });
}
}

bool SegmentSaver::isToBeSaved(const Asset* asset) {
  if (asset->isDirty(/*askAdapter*/ true) || asset->isSmudge() || asset->impl()->isMigrated() ||
      asset->impl()->isPendingSave())
    return true;
  const ZipFolder* const folder = asset->impl()->packageAssetFolder();
  return !folder || !DocumentStreamer::hasManifest(folder, asset->document()->isBinary());
}

bool SegmentSaver::isPersisted(const Segment* segment) {
  return !segment->isTransient() && SegmentationFFManager::get()->shouldPersistSegment(segment);
}

// The name of a segment's folder consists of the segment's name and its number among the segments of that name. So the
// first "A1" and the eleventh "A" would have the same folder.
std::string SegmentSaver::sharedFolder(const std::vector<std::string>& segmentNames) {
  std::unordered_map<std::string, unsigned> numbers;
  std::unordered_set<std::string> folders;
  for (const std::string& name : segmentNames)
    if (const auto [folder, isNew] = folders.insert(name + std::to_string(++numbers[name])); !isNew) return *folder;
  return {};
}

SegmentSaver::SegmentSaver(Document* document) : m_pDocument(document) {
  for (Asset* const asset : document->impl()->collectAllAssets())
    if (isToBeSaved(asset)) _selectAsset(asset);
  m_bMultiThread = MultiThreadOptionGroup::multiThreadSave() && isSideBySide(document);
}

SegmentSaver::SegmentSaver(SaveContext* context) : m_pSaveContext(context) {
  m_bMultiThread = MultiThreadOptionGroup::multiThreadSave();
  for (Asset* const asset : context->assets()) {
    if (!context->isWritten(asset)) continue;
    _selectAsset(asset);
    m_bMultiThread = m_bMultiThread && isSideBySide(asset->document());
  }
}

// Selects the asset, and its segments that have to be written. A stored segment that was not loaded is in the package
// already.
void SegmentSaver::_selectAsset(Asset* asset) {
  if (!asset->segmentsLoaded() || asset->isAddInMissing()) return;
  m_assets.push_back(asset);
  for (unsigned i = 0; i < asset->segments(); ++i) {
    Segment* const segment = asset->segment(i);
    if (isPersisted(segment) && (segment->isBulkLoaded() || !segment->existsOnDisk())) m_segments.push_back(segment);
  }
}

void SegmentSaver::save(Status& status) {
  static const UniqueString* const name = UniqueString::find("Qv::SegmentSaver::save", true);
  const Clock clock(name);
  ScopedStatusMerger saving(status);
  prepare(saving);
  if (!saving.isError()) write(saving);
}

void SegmentSaver::prepare(Status& status) {
  runPass(status, [this](Status&) {
    for (const Asset* const asset : m_assets) checkFolderNames(asset);
    _preSaveEntities();
  });
}

// Segments and blobs share one loop, which balances their work. Meanwhile the history moves older states out of memory,
// since the save needs memory, and users seldom undo changes from before a save.
void SegmentSaver::write(Status& status) {
  runPass(status, [this](Status& written) {
    const std::vector<Blob*> blobs = blobsToWrite();
    std::vector<Status> statuses(m_segments.size() + blobs.size());
    std::atomic<bool> isStopped = false;
    EntityTxnStream* const history = historyToSpool(m_pDocument);
    const bool isShared = m_bMultiThread && (history || !blobs.empty() || isWorthSharingSave(m_segments));
    forEachIndex(statuses.size() + (history ? 1 : 0), isShared, "_segmentSaver", [&](std::size_t i) {
      if (isStopped || isCancelled()) return;
      if (i == statuses.size()) return history->spool();
      Segment* const segment = i < m_segments.size() ? m_segments[i] : nullptr;
      Blob* const blob = segment ? nullptr : blobs[i - m_segments.size()];
      catchInto(statuses[i], unknownException, [&] { segment ? segment->save(statuses[i]) : blob->save(statuses[i]); });
      if (!statuses[i].isError()) return;
      isStopped = true;
      if (segment)
        reportFailure(segment->asset(), ErrorCodeDefMgr::ERROR_SAVING_SEGMENT, L"Segment", statuses[i]);
      else
        reportFailure(blob->asset(), ErrorCodeDefMgr::ERROR_SAVING_BLOBS, L"Blob", statuses[i]);
    });
    for (const Status& one : statuses) written += one;
    if (!written.isError()) tellWhatIsLeft(written);
  });
}

void SegmentSaver::runPass(Status& status, const std::function<void(Status&)>& pass) const {
  const Utility::LocaleSwitchToClassic classicLocale;
  Status ownStatus;
  catchInto(ownStatus, unknownException, [&] { pass(ownStatus); });
  if (isCancelled())
    ownStatus.addError(StringTable::getLocalizedString("QvDataModel", "docSaveCancelled_SegmentSaver",
                                                       "Document save was canceled in SegmentSaver ..."),
                       "DocSaveCancelled");
  else if (ownStatus.isError())
    AppLogMgr::appLogEx(AppLogMgr::eFailure,
                        m_pDocument ? formatText(L"Document : %1%, Error saving Document : %2%",
                                                 m_pDocument->displayName(), ownStatus.toString())
                                    : formatText(L"Error saving Document : %1%", ownStatus.toString()),
                        "Qv::SegmentSaver::save");
  status += ownStatus;
}

// Adds a warning for each thing that the assets hold but the written files lack. Each save and each copy calls this
// once.
void SegmentSaver::tellWhatIsLeft(Status& status) const {
  for (const Asset* const asset : m_pDocument ? m_pDocument->impl()->collectAllAssets() : m_pSaveContext->assets())
    if (asset->impl()->hasUnwritableChanges())
      status.addWarning(
          formatText(L"The changes of asset %1% were not saved in %2%: an add-in that it needs is missing",
                     asset->name(), asset->document()->displayName()));
  if (m_pDocument) tellOfLostReferences(status);
}

namespace {
// Tells why references were saved as null, and what the user can do. If a migrator has made the targets, it makes new
// ones at each open until the migrated file is saved.
std::wstring nullText(const Segment& source, const Segment& target) {
  const Asset &asset = *source.asset(), &other = *target.asset();
  const std::wstring reason =
      asset.isAssetRefd(&other, /*directOnly*/ true)
          ? formatText(
                L"Asset %1% in document %2% refers to entities that the file of asset %3% in document %4% lacks.",
                asset.name(), asset.document()->displayName(), other.name(), other.document()->displayName())
          : RefMetaPersister::undeclaredText(asset, other);
  const std::wstring text = reason + L" References to them were saved as null.";
  if (!other.impl()->isMigrated()) return text;
  return text + formatText(L" Open and save %1% to convert it, then open %2% again and set the references anew.",
                           other.document()->displayName(), asset.document()->displayName());
}

// Logs that an entity is owned only from another segment. A segment saves only what its own roots reach, so the entity
// is gone after the next open. This is no warning to the user, since applications may intend it.
void alertOfUnreached(const Segment& source, const SegmentImpl::ForeignRef& ref) {
  const auto name = [](const Segment& segment) {
    return segment.asset()->name() + L"/" + ToIString(segment.userName());
  };
  QV_ALERT(
      formatText(L"Entity %1% of segment %2% owns, by its member \"%3%\", entity %4% of segment %5%, which is "
                 L"not saved: no root of its own segment reaches it",
                 ref.ownerId, name(source), ref.member ? ref.member->id() : std::string(), ref.targetId,
                 name(*ref.targetSegment)));
}

// The assets of other documents to which the segment refers, but to which its own asset has no reference.
std::set<std::wstring> takeUnreferencedAssets(const Segment& source) {
  std::set<std::wstring> awaited = source.impl()->takeAwaitedAssets();
  for (unsigned i = 0; !awaited.empty() && i < source.asset()->refdAssets(); ++i)
    awaited.erase(fromUuid(source.asset()->xAssetRef(i)->targetAssetGuid()));
  return awaited;
}
}

// Gives only one warning for each pair of assets, however many references there are between them.
void SegmentSaver::tellOfLostReferences(Status& status) const {
  const std::unordered_set<const Segment*> saved(m_segments.begin(), m_segments.end());
  std::set<std::wstring> texts;
  for (const Segment* const segment : m_segments) {
    std::set<const Segment*> targetsOfNull;
    for (const SegmentImpl::ForeignRef& ref : segment->impl()->takeWrittenForeignRefs()) {
      // If the file of the target was saved before the entity was made, this asset has to be saved again after the next
      // save of that file. Otherwise the reference is null for another reason, which no save removes.
      const Segment& target = *ref.targetSegment;
      if (ref.isNull && isPersisted(&target) && ref.targetId >= target.impl()->persistedHighestId() &&
          target.document() != m_pDocument)
        target.document()->impl()->addUserToComplete(segment->asset());
      if (!ref.isStrong) continue;
      if (ref.isNull)
        targetsOfNull.insert(ref.targetSegment);
      else if (saved.contains(&target) && !target.impl()->isPersisted(ref.targetId) &&
               target.impl()->_entity(ref.targetId))  // a deleted target may come back by an undo
        alertOfUnreached(*segment, ref);
    }
    for (const Segment* const target : targetsOfNull)
      if (isPersisted(target)) texts.insert(nullText(*segment, *target));
    for (const std::wstring& guid : takeUnreferencedAssets(*segment))
      texts.insert(
          formatText(L"Asset %1% in document %2% refers to entities of the asset %3% of another document. "
                     L"They will not be found before it references that asset.",
                     segment->asset()->name(), segment->document()->displayName(), guid));
  }
  for (const std::wstring& text : texts) status.addWarning(text);
}

bool SegmentSaver::isCancelled() const {
  return m_pSaveContext && m_pSaveContext->isAutoSaving() && AutoSaveGate::isCancelling();
}

// Calls the hook preSegmentSave. Few classes ask for it, so the entities are looked at only when there is such a class.
void SegmentSaver::_preSaveEntities() {
  if (!DataModelCallback::performsPreSegmentSave()) return;
  std::vector<StrongRef<Entity>> asking;
  for (const Segment* const segment : m_segments) segment->impl()->entitiesAskingForPreSave(asking);
  forEachIndex(asking.size(), m_bMultiThread, "_entityPreparer", [&](std::size_t i) {
    if (!isCancelled()) asking[i]->metaType()->preSaveSegment(asking[i].target());
  });
}

std::vector<Blob*> SegmentSaver::blobsToWrite() const {
  if (m_pSaveContext) return m_pSaveContext->blobLists().blobs();
  std::vector<Blob*> blobs;
  for (const Asset* const asset : m_assets)
    for (Blob* const blob : asset->impl()->ownBlobLists().blobs())
      if (blob->isUsed() && blob->isDirtyForSave(/*choosing*/ true)) blobs.push_back(blob);
  return blobs;
}

void SegmentSaver::reportFailure(const Asset* asset, const char* errorCode, const wchar_t* what,
                                 const Status& status) const {
  if (isCancelled()) return;
  Utility::trackErrorCodes(L"AssetInitializationErrorSave", L"AssetType", asset->name(), "");
  Utility::trackErrorCodes(L"DocumentSave", L"ErrorCode", L"", errorCode);
  AppLogMgr::appLogEx(AppLogMgr::eFailure,
                      formatText(L"Document : %1%, Asset : %2%, Error saving %3% : %4%",
                                 asset->document()->displayName(), asset->name(), what, status.toString()),
                      "_segmentSaver::operator ()");
}
}
