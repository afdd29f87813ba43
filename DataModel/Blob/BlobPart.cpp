/*
 * Keeps a blob's file either in the package or, for an external part, beside it with a record in
 * the package. Storing, extracting and deleting each branch on hasExternalFile(). An external
 * part's state is spread over the zip part, the record and the record's base path, which have to
 * agree. The base tells whether the record still belongs to the document's present path, and so
 * whether its file may be deleted or must be copied. Loading goes through the serializer for the
 * name's extension.
 */
#include "DataModel/Blob/BlobPart.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobMgr.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/Blob/Impl/BlobSteps.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipFolder.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
BlobPart* BlobPart::make(BlobPartFolder* folder, const std::wstring& path) {
  return new BlobPart(folder, path, /*owner*/ false);
}

BlobPart* BlobPart::make(BlobPartFolder* folder, ZipPart* zipPart) {
  BlobPart* const part = folder->_add(zipPart->getName(), /*owner*/ false);
  if (!part) return nullptr;
  part->m_pZipPart = zipPart;
  // Parts inside the package, and parts of a cloning stream, which have no asset, need no record.
  if (!part->hasExternalFile()) return part;
  const Document* const document = part->asset()->document();
  // This base stays when the record can't be read. The part then counts as stored but has no
  // record, and its next file gets a new name instead of the plain one.
  part->m_recordBase = ExternalRecord::baseOf(document);
  if (const std::optional<ExternalRecord> record = ExternalRecord::read(zipPart)) {
    part->m_pRecord = std::make_unique<const ExternalRecord>(*record);
    part->m_recordBase = document->impl()->externalFiles().storedBaseOf(*record, document);
  }
  return part;
}

const std::wstring& BlobPart::externalSuffix() {
  static const std::wstring suffix = L".lnk";
  return suffix;
}

BlobPart::BlobPart(BlobPartFolder* folder, const std::wstring& path, bool owner)
    : m_pFolder(folder), m_partPath(path), m_bExternal(path.ends_with(externalSuffix())), m_bOwner(owner) {
  // For example, "a\b.png.lnk" gives the path "a/b.png" and the name "b.png". zipPartName() adds
  // the suffix again for the package.
  if (m_bExternal) {
    m_partPath.resize(path.size() - externalSuffix().size());
    std::replace(m_partPath.begin(), m_partPath.end(), L'\\', L'/');
  }
  m_name = BlobPartFolder::lastElement(m_partPath);
}

BlobPart::~BlobPart() {
  // The blob goes first, while the part is still whole, because its destructor writes to m_pBlob.
  // The folder must still exist for the line after it.
  delete m_pBlob;
  m_pFolder->_remove(this);
}

// ---- Names ----

Asset* BlobPart::asset() const { return m_pFolder->asset(); }
std::wstring BlobPart::zipPartName() const { return m_bExternal ? m_name + externalSuffix() : m_name; }

std::wstring BlobPart::pathWithFolder() const {
  std::wstring path = m_pFolder->name() + BlobPartFolder::partSuffix() + L"/" + m_partPath;
  std::replace(path.begin(), path.end(), L'\\', L'/');
  return path;
}

std::wstring BlobPart::extension() const {
  const std::size_t point = m_name.rfind(L'.');
  // "photo.PNG" gives ".PNG", which identifier() turns into ".png". A name without a point gives
  // an empty extension, and so do "." and "..", whose points don't start one.
  return point == std::wstring::npos || m_name == L"." || m_name == L".." ? std::wstring() : m_name.substr(point);
}

std::string BlobPart::identifier() const { return foldedCase(ToHString(extension())); }
const BlobSerializer* BlobPart::blobSerializer() const { return BlobMgr::get()->blobSerializer(identifier()); }

std::wstring BlobPart::toString() const {
  return formatText(L"BlobPart Path: %1%, has Blob: %2%", m_partPath, m_pBlob != nullptr);
}

// ---- Storage ----

bool BlobPart::isLost() const { return m_pZipPart && m_pZipPart->content().isLost(); }

bool BlobPart::createZipPartFromFile(const std::wstring& sourceFile) {
  if (!m_pFolder->zipFolder()) return false;
  if (hasExternalFile()) return storeExternally(sourceFile);
  ZipPart* const stored = storeBlobFile(asset(), *m_pFolder->zipFolder(), sourceFile, zipPartName());
  // After a failure the old zip part stays, so the part keeps its former content.
  if (stored) m_pZipPart = stored;
  return stored;
}

bool BlobPart::storeExternally(const std::wstring& sourceFile) {
  // During a save, the context supplies the path, files and asset name to use, which can differ
  // from those of the open document. Outside a save, the document's own values apply.
  const SaveContext* const context = asset()->impl()->saveContext();
  const std::wstring base = context ? context->externalBlobsBase() : ExternalRecord::baseOf(asset()->document());
  ExternalFiles& files = context ? context->externalFiles() : asset()->document()->impl()->externalFiles();
  const std::wstring& assetName = context ? context->assetName(asset()) : asset()->name();
  const ExternalRecord record = files.reserve(newRecord(base, assetName, sourceFile), base);
  // Up to this point the part is unchanged, so a failed store leaves the old record and file in
  // use.
  if (!files.store(sourceFile, record, base)) return false;
  // This must come before writeRecord(), because it reads the old record and base to find the file
  // to delete.
  deleteExternalFileAfterSave();
  writeRecord(record, base);
  return true;
}

// The record for new bytes of this part. Its first file has the plain name, and later files get another name each time.
// Older versions of the package may still refer to the first file, and must never find other bytes there.
ExternalRecord BlobPart::newRecord(const std::wstring& base, const std::wstring& assetName,
                                   const std::wstring& sourceFile) const {
  const ExternalRecord first(base, assetName, m_name, sourceFile);
  boost::system::error_code error;
  // An empty base means that nothing was stored yet, so the plain name is free. With the same base
  // as before, the name is always changed. With another base, the plain name is used only if no
  // document exists at that path. The error code keeps exists() from throwing; a failed query
  // counts as no document.
  const bool isFirst = m_recordBase.empty() || (m_recordBase != base && !boost::filesystem::exists(base, error));
  return isFirst ? first : first.renamed();
}

void BlobPart::writeRecord(const ExternalRecord& record, const std::wstring& base) {
  // Zip part, record and base change together, since externalSource() resolves the record's place
  // against m_recordBase.
  m_pZipPart = record.write(*m_pFolder->zipFolder(), zipPartName());
  m_pRecord = std::make_unique<const ExternalRecord>(record);
  m_recordBase = base;
}

bool BlobPart::extractZipPartToFile(const std::wstring& targetFile) const {
  const ZipFolder* const folder = m_pFolder->zipFolder();
  if (!folder) return false;
  if (!hasExternalFile()) return extractBlobFile(asset(), *folder, zipPartName(), targetFile);
  const std::optional<ExternalRecord> record = externalRecord();
  // Stored data without a readable record means that the record is damaged. A repair is requested
  // for the next opening, and this call returns false.
  if (isStored() && !record) LinkUtility::repairCopyForNextOpen(asset()->document());
  return record && record->copyOut(externalSource(*record).path, targetFile);
}

std::optional<ExternalRecord> BlobPart::externalRecord() const {
  // The record alone isn't enough: releaseStorage() clears only the zip part and leaves the old
  // record and base behind.
  return m_pZipPart && m_pRecord ? std::optional(*m_pRecord) : std::nullopt;
}

ExternalSource BlobPart::externalSource(const ExternalRecord& record) const {
  return asset()->document()->impl()->externalFiles().sourceOf(record, m_recordBase);
}

bool BlobPart::shareContent(const BlobPart& other) {
  // Works only between parts that keep their bytes in the package. An external part's zip part
  // holds just a record, whose place depends on its document.
  if (!other.m_pZipPart || other.hasExternalFile() || hasExternalFile() || !m_pFolder->zipFolder()) return false;
  m_pZipPart = m_pFolder->zipFolder()->createPart(zipPartName(), other.m_pZipPart->content());
  return m_pZipPart;
}

std::optional<ExternalCopy> BlobPart::externalCopyFor(const std::wstring& documentPath, ExternalFiles& files,
                                                      std::vector<std::wstring>& missing) const {
  const std::optional<ExternalRecord> record = externalRecord();
  if (!record) return std::nullopt;
  const ExternalSource source = externalSource(*record);
  const std::wstring place = record->place(m_recordBase);
  if (source.path.empty()) missing.push_back(place);
  // A file that already lies at the wanted document needs no copy, unless its source is marked as
  // held. A missing file gives no copy either, but its place has been added to the list.
  if (source.path.empty() || (m_recordBase == documentPath && !source.held)) return std::nullopt;
  // Naming follows the same rule as for new bytes. If a document already exists at another target
  // path, the copy gets a changed name and doesn't take the plain one.
  const ExternalRecord wanted = newRecord(documentPath, asset()->name(), record->sourcePath());
  return ExternalCopy{source, files.reserve(wanted, documentPath), documentPath};
}

void BlobPart::deleteFromDisk() {
  // The pointer is kept here because releaseStorage() clears the member. Deleting null is harmless
  // if nothing was stored.
  ZipPart* const stored = m_pZipPart;
  releaseStorage();
  delete stored;
}

// Gives up the data that the part has stored. The caller removes the zip part from the package. An external file is
// deleted only after the next save, since the saved document still needs it.
void BlobPart::releaseStorage() {
  // Has to run while m_pZipPart is still set, as externalRecord() is empty without it and the file
  // would never be released.
  if (m_bOwner) deleteExternalFileAfterSave();
  m_pZipPart = nullptr;
}

// If the record has not followed the document to its new path, it names a file of the old document. That file stays.
void BlobPart::deleteExternalFileAfterSave() const {
  if (!hasExternalFile() || m_recordBase != ExternalRecord::baseOf(asset()->document())) return;
  if (const std::optional<ExternalRecord> record = externalRecord())
    asset()->document()->impl()->externalFiles().release(*record, m_recordBase);
}

void BlobPart::clearZipCache() {
  // Looks the zip part up again by name, since the old pointer may no longer be valid. If it isn't
  // found, the part counts as not stored.
  if (m_pZipPart) m_pZipPart = m_pFolder->zipFolder() ? m_pFolder->zipFolder()->getPart(zipPartName()) : nullptr;
}

// Callers delete this file. So the result is empty when the stored record names a file outside of the document's own
// folder of blobs.
std::wstring BlobPart::externalFilePath() const {
  if (!hasExternalFile() || asset()->document()->path().empty()) return {};
  const std::wstring base = ExternalRecord::baseOf(asset()->document());
  const std::optional<ExternalRecord> stored = externalRecord();
  // With no stored record beside the document, the result is the place where a first file with the
  // plain name would lie.
  return (stored && stored->isBeside(base) ? *stored : ExternalRecord(base, asset()->name(), m_name, {})).place(base);
}

void BlobPart::loadData(Status& status) {
  // The mutex isn't taken here, so threads that may load the same part must lock it before this
  // check.
  if (m_pBlob) return;
  ScopedStatusMerger loading(status);
  if (const BlobSerializer* const serializer = blobSerializer())
    serializer->load(asset(), this, loading);
  else
    loading.addError(L"Could not find blob serializer for extension: " + extension());
  if (loading.isError()) {
    trackBlobLoadError(asset(), ErrorCodeDefMgr::ERROR_LOADING_BLOBPART);
    QV_ALERT(blobLoadReport(asset(), L"Error loading BlobPart", loading));
  } else if (loading.isWarning()) {
    AppLogMgr::appLogEx(AppLogMgr::eWarning, blobLoadReport(asset(), L"Warning loading BlobPart", loading),
                        "Qv::BlobPart::loadData");
  }
}
}
