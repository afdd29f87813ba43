// Loading and saving. A load reads the meta stream first and then the entities. A save writes them in reverse order.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Impl/SegmentXmlMetaStreamer.h"
#include "DataModel/Segment/SegmentTestor.h"
#include "DataModel/Stream/BinaryBulkLoadVisitor.h"
#include "DataModel/Stream/BinaryBulkSaveVisitor.h"
#include "DataModel/Stream/XmlBulkLoadVisitor.h"
#include "DataModel/Stream/XmlBulkSaveVisitor.h"
#include "DataModel/Stream/XmlMetaStream.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/ReportingStep.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>

namespace Qv {
// Gives a save a new description of the segment's streams to fill in. At the end of the scope the description of the
// package comes back, unless the save has succeeded and written to the package.
class SegmentImpl::ExchangedStored {
public:
  // next() is evaluated before the exchange, so the new description starts with the reference
  // keys, versions, id counter and bulk size of the old one. Its meta-type records and positions
  // start empty.
  explicit ExchangedStored(SegmentImpl& segment)
      : m_segment(segment), m_ofPackage(std::exchange(segment.m_stored, segment.m_stored.next())) {}
  ~ExchangedStored() {
    // This also runs when an exception leaves the scope, so a save that throws halfway leaves the
    // description of the package as it was.
    if (!m_bKeepNew) m_segment.m_stored = std::move(m_ofPackage);
  }
  // A copy would put the old description back a second time, after it has been moved from.
  ExchangedStored(const ExchangedStored&) = delete;
  ExchangedStored& operator=(const ExchangedStored&) = delete;
  void keepNew() { m_bKeepNew = true; }

private:
  SegmentImpl& m_segment;
  StoredSegment m_ofPackage;
  bool m_bKeepNew = false;
};

bool SegmentImpl::isBinary() const {
  // With a testor the option below decides the form, not a save context. The check reports a
  // testor that is in use while a document is being saved.
  QV_CHECK(!(m_pSegmentTestor && OperationContext::isOperationActive(OperationContext::eDocumentSaving)));
  if (m_pSegmentTestor) return PersistenceOptionGroup::binaryPersistence();
  // During a save the context decides, because the form being written may differ from that of the
  // document. Without a context the document's own form counts.
  const SaveContext* const context = m_pAsset->impl()->saveContext();
  return context ? context->isBinary() : m_pAsset->document()->isBinary();
}

bool SegmentImpl::isStoredInBinary() {
  if (m_pSegmentTestor) return isBinary();
  const ZipFolder* const folder = storedFolder();
  // The XML meta part alone decides the form. A segment without a folder counts as binary. A save
  // in binary must therefore delete an old XML meta part, or the next load would take the segment
  // for XML.
  return !folder || !folder->getPart(XmlMetaStream::metaStreamPartName());
}

// The folder from which the segment is read. That is never the folder to which a save context writes, since the segment
// may be loaded during that save.
const ZipFolder* SegmentImpl::storedFolder() {
  if (m_pSegmentTestor) return streamFolder();
  const ZipFolder* const folder = m_pAsset->impl()->packageAssetFolder();
  return folder ? folder->getFolder(uniqueName()) : nullptr;
}

ZipFolder* SegmentImpl::streamFolder() {
  if (!m_pSegmentTestor) return m_pAsset->impl()->segmentFolder(m_pInterface);
  const auto& package = m_pSegmentTestor->zipPackage();
  return QV_CHECK(package, "pPackage") ? package->getRoot() : nullptr;
}

// ---- loading ----

void SegmentImpl::reportLoadError(const char* scope, const wchar_t* event, const std::string& errorCode,
                                  const std::wstring& text) const {
  const std::wstring& typeName = m_pAsset->assetType()->name();
  // One failure is tracked twice, once by its error code under the given event and once by the
  // asset type. The log entry then adds the document and the text.
  Utility::trackErrorCodes(event, L"ErrorCode", {}, errorCode);
  Utility::trackErrorCodes(L"AssetInitializationError", L"AssetType", typeName, {});
  AppLogMgr::appLogEx(AppLogMgr::eFailure,
                      formatText(std::wstring(L"Document : %1%, Asset : %2%, Error loading Segment : %3%"),
                                 m_pAsset->document()->displayName(), typeName, text),
                      scope);
}

void SegmentImpl::loadMeta(Status& status) {
  AutoSaveGate::pass(nullptr);
  if (!QV_CHECK(!m_bStandalone)) return status.addError(L"A standalone segment cannot be loaded.");
  const auto report = [this](const std::wstring& text) {
    reportLoadError("Qv::SegmentImpl::loadMeta", L"SegmentManifest", ErrorCodeDefMgr::ERROR_LOADING_SEGMENT_MANIFEST,
                    text);
  };
  const auto load = [&] {
    // The form is taken from what is stored, not from isBinary(), which answers for the form to be
    // written.
    if (isStoredInBinary())
      SegmentBinaryMetaStreamer(m_pInterface).load(status);
    else
      SegmentXmlMetaStreamer(m_pInterface).load(status);
  };
  reportingStep(L"Got an unknown exception when loading segment meta data.", report, load,
                /*unreported*/ "Migration is not supported!");
  // An error that the status already held on entry counts here too. In that case the segment isn't
  // marked as loaded, even if the streamer succeeded.
  if (status.isError())
    report(status.toString());
  else
    m_bMetaLoaded = true;
}

void SegmentImpl::loadBulk(Status& status) {
  AutoSaveGate::pass(nullptr);
  constexpr const char* scope = "Qv::SegmentImpl::loadBulk";
  static const UniqueString* const timer = UniqueString::find(scope, true);
  const Clock clock(timer);
  QV_CHECK(!m_bStandalone);
  // A second load would read the entities again into a filled segment, so it ends with a warning
  // and changes nothing.
  if (m_bBulkLoaded) {
    const std::wstring text =
        formatText(StringTable::getLocalizedString("QvDataModel", "dataOfSegLoaded",
                                                   "Bulk data of segment %1% was already loaded..."),
                   m_userName);
    status.addWarning(text);
    return AppLogMgr::appLogEx(AppLogMgr::eWarning, text, scope);
  }
  m_bBulkLoading = m_bExistsOnDisk = true;
  // The load has a status of its own, so that an earlier error in the caller's status doesn't make
  // this load count as failed and drop its entities.
  Status loading;
  try {
    if (isStoredInBinary()) {
      BinaryBulkLoadVisitor visitor(m_pInterface);
      visitor.load(loading);
      // Only the binary stream reports its size. After an XML load, bulkSize keeps its former
      // value.
      if (!loading.isError()) m_stored.bulkSize = visitor.streamSize();
    } else {
      XmlBulkLoadVisitor(m_pInterface).load(loading);
    }
  } catch (const std::exception& e) {
    loading.add(StatusCode::makeError(e));
  } catch (...) {
    loading.addError(L"Got an unknown exception when loading segment bulk data.");
  }
  // This must come before the test for errors. For a file outside the package, unknown types are
  // errors, and the entities are then dropped. Within the package they are only warnings, and the
  // load succeeds.
  m_unknownTypes.report(loading);
  if (loading.isError()) dropEntities();
  m_bBulkLoading = false;
  m_bBulkLoaded = !loading.isError();
  // The caller gets the warnings as well, so this is done for a successful load too.
  status += loading;
  if (m_bBulkLoaded) return;
  reportLoadError(scope, L"DocumentOpen", ErrorCodeDefMgr::ERROR_LOADING_BULKSTREAM, loading.toString());
}

// Drops the entities. The asset must be loaded anew before it is used again.
void SegmentImpl::unloadBulk() {
  // The checks stop at the first that fails, and then nothing is released. Entities are given up
  // only when they exist on disk and both streams have been loaded, since otherwise they couldn't
  // be read again.
  if (QV_CHECK(!m_bStandalone) && QV_CHECK(m_bExistsOnDisk) && QV_CHECK(m_bMetaLoaded) && QV_CHECK(m_bBulkLoaded))
    releaseEntities();
}

void SegmentImpl::addUncheckedRef(UncheckedRef ref) {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  m_uncheckedRefs.push_back(std::move(ref));
}

std::vector<SegmentImpl::UncheckedRef> SegmentImpl::takeUncheckedRefs() {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  // The list is emptied under the same lock, so each reference is handed out once, even when other
  // threads add more meanwhile.
  return std::exchange(m_uncheckedRefs, {});
}

// ---- saving ----

void SegmentImpl::addWrittenForeignRef(const ForeignRef& ref) {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  m_writtenForeignRefs.push_back(ref);
}

void SegmentImpl::addAwaitedAsset(const std::wstring& guid) {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  m_awaitedAssets.insert(guid);
}

bool SegmentImpl::isPersisted(uint64 entityId) const {
  return std::any_of(m_stored.metaTypes.begin(), m_stored.metaTypes.end(), [&](const MetaTypeRecord& record) {
    // The binary search needs ascending ids within each record, but the records themselves may be
    // in any order. With the records {3, 7, 9} and {4, 8}, the id 8 is found in the second, and 5
    // in neither.
    return std::binary_search(record.entityIds.begin(), record.entityIds.end(), entityId);
  });
}

void SegmentImpl::save(Status& status) {
  AutoSaveGate::pass(nullptr);
  static const UniqueString* const timer = UniqueString::find("Qv::SegmentImpl::save", true);
  const Clock clock(timer);
  if (!QV_CHECK(!m_bStandalone)) return status.addError(L"A standalone segment cannot be saved.");
  // From here on, m_stored is the new description, and all that follows fills it in. Whatever must
  // survive from the old one has to be copied by StoredSegment::next().
  ExchangedStored stored(*this);
  m_stored.softwareVersion = SoftwareVersion::versionInfo(SoftwareVersion::currentSoftwareVersion());
  updatePersistedHighestId(highestIdToSave());
  // All reference keys count as unused until XSegRefTable::findOrAdd() marks them again.
  // purgeUnused() later removes those left unmarked, so the reset must precede the writing of
  // entities.
  m_stored.xSegRefTable.resetUsed();
  m_writtenForeignRefs.clear();
  m_awaitedAssets.clear();
  if (isBinary())
    saveBinary(status);
  else
    saveXml(status);
  // The return comes before keepNew(), so a save through a testor never replaces the description
  // of the package.
  if (m_pSegmentTestor) return m_pSegmentTestor->save(status);
  if (m_pAsset->isAutoSaving() && !status.isError()) m_backedUpHighestId = getHighestId();
  // With a save context the streams go to another folder than the one the segment is read from.
  // The old description must then come back, just as after an error, because it still matches the
  // stored data.
  if (m_pAsset->impl()->saveContext() || status.isError()) return;
  m_bExistsOnDisk = true;
  stored.keepNew();
}

void SegmentImpl::saveBinary(Status& status) {
  // The entities are written first, since this builds the meta-type records that the meta stream
  // lists.
  BinaryBulkSaveVisitor(m_pInterface, nullptr).save(status);
  // A stopped backup does no more work, since somebody may be waiting for its end.
  if (status.isError() && m_pAsset->isAutoSaving()) return;
  // This belongs between the two streams: before the entities are written, no key is marked as
  // used, and after the meta stream it would be too late to keep old keys out of it.
  m_stored.xSegRefTable.purgeUnused();
  SegmentBinaryMetaStreamer(m_pInterface).save(status);
  deleteParts({XmlMetaStream::metaStreamPartName(), XmlBulkStream::bulkStreamPartName()}, status);
}

void SegmentImpl::saveXml(Status& status) {
  XmlBulkSaveVisitor(m_pInterface, nullptr).save(status);
  // Only a backup stops here. An ordinary save goes on with its error to the meta stream, and
  // deleteParts() then leaves the other form alone.
  if (status.isError() && m_pAsset->isAutoSaving()) return;
  m_stored.xSegRefTable.purgeUnused();
  SegmentXmlMetaStreamer(m_pInterface).save(status);
  deleteParts({SegmentBinaryMetaStreamer::metaStreamPartName(), BinaryBulkSaveVisitor::bulkStreamPartName()}, status);
}

// Deletes the parts of the other form, binary or XML, which a save has made out of date.
void SegmentImpl::deleteParts(const std::vector<std::wstring>& names, const Status& status) {
  // After an error the parts of the other form stay, since they may be the only complete data. A
  // testor writes to its own package, where nothing is deleted.
  if (status.isError() || m_pSegmentTestor) return;
  ZipFolder* const folder = streamFolder();
  for (const std::wstring& name : names) folder->deletePart(name);
}

// ---- files outside the package ----

void SegmentImpl::loadFromFile(const std::wstring& path, bool withEntities, Status& status) {
  // The load overwrites these members with values from the file, but the segment keeps its own
  // identity in its asset. They aren't part of m_stored, so ExchangedStored doesn't bring them
  // back.
  const unsigned int id = m_id;
  const std::string userName = m_userName;
  const StoredType unknownType = m_unknownType;
  const bool existsOnDisk = m_bExistsOnDisk;
  const MaxMigratorNumbers migratorNumbers = m_persistedMaxMigratorNumbers;
  {
    // keepNew() is never called here, so the description of the file is dropped at the end of the
    // block. The testor is declared later and so is destroyed before that.
    const ExchangedStored stored(*this);
    SegmentTestor testor(m_pInterface, path, /*load*/ true);
    // Entities of older versions would ask for migrators, but only the load of an asset makes these.
    testor.refuseOlderFiles();
    if (isBinary() && !testor.zipPackage()) status.addError(formatText(L"The file \"%1%\" holds no segment.", path));
    catchInto(status, L"Got an unknown exception when loading segment.", [&] {
      if (!status.isError()) loadMeta(status);
      m_id = id;  // the asset and its other segments know the segment by this id
      if (withEntities && !status.isError()) SegmentDataLoader({m_pInterface}, /*multiThreaded*/ false).load(status);
    });
  }
  // The id is set again because the line in the block isn't reached when loadMeta() throws.
  m_id = id;
  m_userName = userName;
  m_unknownType = unknownType;
  // loadBulk() sets this flag, but a file outside the package doesn't put the segment on disk.
  m_bExistsOnDisk = existsOnDisk;
  // The numbers from the file describe its entities. They are kept only if those entities were
  // requested and loaded without an error.
  if (status.isError() || !withEntities) m_persistedMaxMigratorNumbers = migratorNumbers;
  m_bMetaLoaded = m_bBulkLoaded = true;
}

void SegmentImpl::saveToSimpleFile(const std::wstring& path, bool binary, bool append, Status& status) {
  const ExchangedStored stored(*this);
  bool isWritten = false;
  if (binary) {
    BinaryFile file(path, false, append);
    // The used marks are neither reset nor purged here, so the meta stream lists the whole table
    // of references. In this form the entities precede the meta data in the file, while in XML
    // they follow it.
    BinaryBulkSaveVisitor(m_pInterface, file.writeStream()).save(status);
    SegmentBinaryMetaStreamer(m_pInterface, file.writeStream()).save(status);
    // The result is taken here because the file object ends with this branch.
    isWritten = file.flush();
  } else {
    TextFile file(path, false, append);
    XmlBulkSaveVisitor entities(m_pInterface, file.writeStream());  // makes the records that the meta stream lists
    SegmentXmlMetaStreamer(m_pInterface, file.writeStream()).save(status);
    entities.save(status);
    isWritten = file.flush();
  }
  if (!isWritten) status.addError(formatText(L"The file \"%1%\" cannot be written.", path));
}
}
