// Data about a document that comes from a cloud service or the application. Values are changed under the lock.
// Receivers are told after it is released, when the registry knows the new value.
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Offline/ROInspectors.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Uuid.h"

namespace Qv {
std::wstring DocumentImpl::lineageId() const {
  ScopedLock lock(m_lockWord, ScopedLock::eReader);
  return m_lineageId;
}

void DocumentImpl::lineageId(const std::wstring& id) {
  std::wstring before = id;
  {
    ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    m_lineageId.swap(before);
  }
  if (before == id) return;
  DocumentMgr::get()->impl()->fixDocumentByLineageId(m_pDocument, id);
  if (before.empty() || id.empty()) return;
  DocLineageIdChangeEvent event(m_pDocument, id, before, Event::eNone);
  event.immediateFiringOnNonUIThread(true);
  DocumentEventSource::get()->fireDocumentLineageIdChange(&event);
}

std::wstring DocumentImpl::lineageUrl() const {
  ScopedLock lock(m_lockWord, ScopedLock::eReader);
  return m_lineageUrl;
}

void DocumentImpl::lineageUrl(const std::wstring& url) {
  {
    ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    if (m_lineageUrl == url) return;
    m_lineageUrl = url;
  }
  lineageId(url);
}

std::wstring DocumentImpl::url() const {
  ScopedLock lock(m_lockWord, ScopedLock::eReader);
  return m_url;
}

void DocumentImpl::url(const std::wstring& url) {
  AutoSaveGate::pass(m_pDocument);
  std::wstring before = url;
  {
    ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    m_url.swap(before);
    if (url.empty()) m_lineageUrl.clear();
  }
  if (before == url) return;
  DocumentMgr::get()->impl()->fixDocumentByUrl(m_pDocument);
  DocVersionUrnChangeEvent event(m_pDocument, url, before, Event::eNone);
  DocumentEventSource::get()->fireDocumentVersionUrnChange(&event);
}

std::wstring DocumentImpl::parentFolderUrn() const {
  return m_path.empty() ? m_parentFolderUrn : DocumentMetaDataMgr::get()->parentFolderUrn(m_path);
}

void DocumentImpl::parentFolderUrn(const std::wstring& folderUrl) {
  QV_CHECK(!folderUrl.empty());
  m_parentFolderUrn = folderUrl;
  if (!folderUrl.empty() && !m_path.empty()) DocumentMetaDataMgr::get()->parentFolderUrn(m_path, folderUrl);
}

void DocumentImpl::syncCloudDocProperties(const std::wstring& path) {
  if (QV_CHECK(!path.empty())) syncFromMetaData(path);
}

void DocumentImpl::syncUrls(const std::wstring& path) {
  const std::wstring versionUri = DocumentMetaDataMgr::get()->versionUri(path);
  {
    ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    m_url = versionUri;
  }
  DocumentMgr::get()->impl()->fixDocumentByUrl(m_pDocument);
  lineageUrl(DocumentMetaDataMgr::get()->lineageUri(m_path));
}

void DocumentImpl::syncFromMetaData(const std::wstring& path) {
  AutoSaveGate::pass(m_pDocument);
  DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
  if (!path.empty()) m_bCloud = metaData->isCloudFile(path);
  if (!path.empty() && m_bCloud) {
    syncUrls(path);
    if (lineageUrl().empty() && lineageId().empty()) lineageId(metaData->lineageId(path));
    m_eNonOrvidaCADFileType = metaData->nonOrvidaCADFileType(path);
    m_nonOrvidaCADFileMimeType = metaData->nonOrvidaCADFileMimeType(path);
    updateReadOnlyFlag();
  }
  if (lineageId().empty()) lineageId(fromUuid(m_bCloud ? UuidGenerator::generateRandomUuid() : m_identifier));
}

void DocumentImpl::componentReferenceData(std::shared_ptr<const JSONNode> data) {
  {
    ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    m_pComponentReferenceData.swap(data);
  }
  DocumentEvent event(m_pDocument, Event::eNone);
  DocumentEventSource::get()->fireDocumentLinksUpdated(&event);
}
}
