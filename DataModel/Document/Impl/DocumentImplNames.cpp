// Read-only status, names and paths of a document.
#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Links/Impl/LinkUpdater.h"
#include "DataModel/Offline/ROInspectors.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"

#include <boost/filesystem/path.hpp>

namespace Qv {
namespace {
std::wstring fileName(const std::wstring& path) { return boost::filesystem::path(path).filename().generic_wstring(); }
boost::filesystem::path folderOf(const std::wstring& path) { return boost::filesystem::path(path).parent_path(); }
}

// ---- Read-only status ----

bool DocumentImpl::isReadOnly() const {
  return std::any_of(m_readOnlyInspectors.begin(), m_readOnlyInspectors.end(),
                     [](const auto& inspector) { return inspector->isReadOnly(); });
}

bool DocumentImpl::isReadOnly(ROType type) const {
  for (const auto& inspector : m_readOnlyInspectors)
    if (inspector->roType() == type) return inspector->isReadOnly();
  return false;
}

std::map<ROType, bool> DocumentImpl::getReadOnlyStatus() const {
  std::map<ROType, bool> status;
  for (const auto& inspector : m_readOnlyInspectors)
    if (!status.count(inspector->roType())) status.emplace(inspector->roType(), inspector->isReadOnly());
  return status;
}

void DocumentImpl::updateReadOnlyFlag() {
  for (const auto& inspector : m_readOnlyInspectors) inspector->refresh();
}

bool DocumentImpl::openedForEdit() const {
  if (!m_bOnDisk) return true;
  if (m_pDocument->isReadOnlyOnDisk()) return false;
  return !openedForReference() || openedForReferenceinXA();
}

// ---- Names ----

void DocumentImpl::setDocumentNameSilently(const std::wstring& name) {
  AutoSaveGate::pass(m_pDocument);
  m_bNameFromPath = false;
  if (name == m_documentName) return;
  setText(m_documentName, name);
  noteLastingChange();
  if (OS::platformIsUIThread() || !m_bCloud) return;
  // If a worker renames a cloud document, the new name comes from the cloud, together with a new version.
  syncUrls(m_path);
}

void DocumentImpl::documentName(const std::wstring& name) {
  const bool renamed = name != m_documentName;
  setDocumentNameSilently(name);
  if (!renamed) return;
  const Irrevocable irrevocable;
  DocumentEvent event(m_pDocument, Event::eAfter);
  DocumentEventSource::get()->fireDocumentRenamed(&event);
}

std::wstring DocumentNames::displayName() const {
  if (isCloud && !path.empty() && !Utility::isVersionRebrandingEnabled()) {
    const std::wstring version = DocumentMetaDataMgr::get()->fileVersion(path);
    if (!version.empty()) return formatText(isRecovered ? L"%1% (v%2%~recovered)" : L"%1% v%2%", name, version);
  }
  return displayNameWithoutVersion();
}

std::wstring DocumentNames::displayNameWithoutVersion() const {
  return isRecovered ? formatText(L"%1% (~recovered)", name) : name;
}

std::wstring DocumentImpl::displayVersion() const {
  const std::wstring version = m_bCloud && !m_path.empty() ? DocumentMetaDataMgr::get()->fileVersion(m_path) : L"";
  return version.empty() ? version : formatText(m_bRecovered ? L"(v%1%~recovered)" : L"v%1%", version);
}

// ---- Paths ----

void DocumentImpl::path(const std::wstring& path, bool dirtying) {
  AutoSaveGate::pass(nullptr);
  QV_CHECK(!path.empty());
  const std::wstring absolute = absolutePathOf(path);
  if (path == m_path && absolute == m_absolutePath) return;
  const std::wstring newName = fileName(path);
  const bool renamed = newName != fileName(m_path);
  DocumentMgr::get()->impl()->fixDocumentByPath(m_pDocument, path);
  if (folderOf(absolute) != folderOf(m_absolutePath)) leaveArchive();
  // The files that should be deleted after the next save are kept, since the old document file still uses them.
  if (absolute != m_absolutePath) DocumentStreamer::clearPendingFileDeletions(m_pDocument);
  setText(m_path, path);
  m_absolutePath = absolute;
  m_bPathNew = true;
  m_bPathOfEndedContext = false;
  // If the former file is opened again, it becomes another design.
  if (m_originalPath.empty()) m_pIdentifierOfCopy.reset();
  LinkUpdater::pathChanged(m_pDocument);
  if (m_bNameFromPath && renamed) setText(m_documentName, newName);
  if (!path.empty()) syncFromMetaData(path);
  updateReadOnlyFlag();
  if (m_pZipPackage) m_pZipPackage->setFilePath(absolute);
  if (dirtying) {
    markChange(EChangeType::eDirty, /*newVersion*/ true);
    forEachAsset([](Asset* asset) {
      if (!asset->isAddInMissing()) asset->markDirty(/*newRevision*/ true);
    });
  }
  if (!renamed) return;
  const Irrevocable irrevocable;
  DocumentEvent event(m_pDocument, Event::eAfter);
  event.renamedDueToPathChange(true);
  DocumentEventSource::get()->fireDocumentRenamed(&event);
}

void DocumentImpl::clearPath() {
  AutoSaveGate::pass(nullptr);
  m_previousSavePath = m_path;
  if (!m_path.empty()) m_currentVersion = UuidGenerator::generateRandomUuid();
  setText(m_path, {});
  m_absolutePath.clear();
  setText(m_originalPath, {});
  LinkUpdater::pathChanged(m_pDocument);
  m_bOnDisk = false;
  m_eChangeType = EChangeType::eDirty;
  m_description = Document::defaultDescription;
  if (m_pZipPackage) m_pZipPackage->setFilePath(nullptr);
  markNeedsAutoSave();
}

void DocumentImpl::originalPath(const std::wstring& path) {
  AutoSaveGate::pass(m_pDocument);
  QV_CHECK(!PersistenceOptionGroup::get()->referenceSpecificVersion() || m_path != path);
  setText(m_originalPath, path);
  LinkUpdater::pathChanged(m_pDocument);
}

void DocumentImpl::ceaseToBeCopy() {
  AutoSaveGate::pass(m_pDocument);
  setText(m_originalPath, {});
  setText(m_contextFolderName, {});
  m_use.comeBack();
}

void DocumentImpl::updatePaths(const std::wstring& originalPath, const std::wstring& path, bool dirtying) {
  AutoSaveGate::pass(m_pDocument);
  QV_CHECK(originalPath != path);
  setText(m_originalPath, originalPath);
  LinkUpdater::pathChanged(m_pDocument);
  this->path(path, dirtying);
}
}
