#include "DataModel/MultiThread/SegmentSaver.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentStreamer.h"
#include "DataModel/Document/Impl/SaveContext.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentationFFManager.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/UniqueString.h"
#include "Platform/Events/OptionGroups.h"

#include <atomic>

namespace Qv {
namespace {
constexpr const wchar_t* unknownException = L"Got an unknown exception when saving segment.";

bool isSideBySide(const Document* document) { return document->isBinary() && !document->needsManualAutoSave(); }

// Each index once, on workers of that name or on this thread.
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
  return folder && !DocumentStreamer::hasManifest(folder, asset->document()->isBinary());
}

bool SegmentSaver::isPersisted(const Segment* segment) {
  return !segment->isTransient() && SegmentationFFManager::get()->shouldPersistSegment(segment);
}

SegmentSaver::SegmentSaver(Document* document) : m_pDocument(document) {
  for (Asset* const asset : document->impl()->collectAllAssets())
    if (isToBeSaved(asset)) _selectAsset(asset);
  m_bMultiThread = MultiThreadOptionGroup::multiThreadSave() && isSideBySide(document);
}

SegmentSaver::SegmentSaver(SaveContext* context) : m_pSaveContext(context) {
  m_bMultiThread = MultiThreadOptionGroup::multiThreadSave();
  for (Asset* const asset : context->assets()) {
    if (context->isAutoSaving() && asset->isOnDisk() && !asset->needsAutoSave()) continue;
    _selectAsset(asset);
    m_bMultiThread = m_bMultiThread && isSideBySide(asset->document());
  }
}

// A segment on disk that was not loaded is in the package as it should be.
void SegmentSaver::_selectAsset(Asset* asset) {
  if (!asset->segmentsLoaded() || asset->isAddInMissing()) return;
  for (unsigned i = 0; i < asset->segments(); ++i) {
    Segment* const segment = asset->segment(i);
    if (isPersisted(segment) && (segment->isBulkLoaded() || !segment->existsOnDisk())) m_segments.push_back(segment);
  }
}

void SegmentSaver::save(Status& status) {
  static const UniqueString* const name = UniqueString::find("Qv::SegmentSaver::save", true);
  const Clock clock(name);
  const Utility::LocaleSwitchToClassic classicLocale;
  Status ownStatus;
  catchInto(ownStatus, unknownException, [this] {
    m_segmentStatuses.resize(m_segments.size());
    _preSaveEntities();
    saveSegments();
  });
  for (const Status& segmentStatus : m_segmentStatuses) ownStatus += segmentStatus;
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

bool SegmentSaver::isCancelled() const {
  return m_pSaveContext && m_pSaveContext->isAutoSaving() && AutoSaveGate::isCancelling();
}

// Hardly any class wants the call, so the entities are only looked at when one does.
void SegmentSaver::_preSaveEntities() {
  if (!DataModelCallback::performsPreSegmentSave()) return;
  std::vector<StrongRef<Entity>> all, asking;
  for (const Segment* const segment : m_segments) segment->entities(all);
  for (StrongRef<Entity>& entity : all)
    if (entity->metaType()->needsPreSaveSegment()) asking.push_back(std::move(entity));
  forEachIndex(asking.size(), m_bMultiThread, "_entityPreparer", [&](std::size_t i) {
    if (!isCancelled()) asking[i]->metaType()->preSaveSegment(asking[i].target());
  });
}

void SegmentSaver::saveSegments() {
  std::atomic<bool> isStopped = false;
  forEachIndex(m_segments.size(), m_bMultiThread, "_segmentSaver", [&](std::size_t i) {
    if (isStopped || isCancelled()) return;
    saveSegment(i);
    if (m_segmentStatuses[i].isError()) isStopped = true;
  });
}

void SegmentSaver::saveSegment(std::size_t index) {
  Segment* const segment = m_segments[index];
  Status& status = m_segmentStatuses[index];
  catchInto(status, unknownException, [&] { segment->save(status); });
  if (!status.isError() || isCancelled()) return;
  const std::wstring& asset = segment->asset()->name();
  Utility::trackErrorCodes(L"AssetInitializationErrorSave", L"AssetType", asset, "");
  Utility::trackErrorCodes(L"DocumentSave", L"ErrorCode", L"", ErrorCodeDefMgr::ERROR_SAVING_SEGMENT);
  AppLogMgr::appLogEx(AppLogMgr::eFailure,
                      formatText(L"Document : %1%, Asset : %2%, Error saving Segment : %3%",
                                 segment->document()->displayName(), asset, status.toString()),
                      "_segmentSaver::operator ()");
}
}
