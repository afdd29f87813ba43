// Takes over the data that the readers of a package deliver.
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/Impl/Redirections.h"
#include "DataModel/Links/Impl/RedirectionsStreamLinkResolver.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/ArchiveFolder.h"
#include "DataModel/Utility/ExportedDistributedDesignFile.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Streams/StreamEnd.h"

#include <cstring>
#include <utility>

namespace Qv {
void DocumentImpl::loadPropertiesData(const IBinaryReadStream* stream) {
  std::string text;
  bool isRead = false;
  try {
    isRead = read(stream, text);
  } catch (const std::exception&) {  // the entities of the document may still be good, so the open goes on
    AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"The properties of %1% are damaged.", m_path));
  }
  JSONNode properties(text);
  m_flags.propertiesUnreadable = !isRead || !properties.isValid();
  if (m_flags.propertiesUnreadable) return LinkUtility::repairCopyForNextOpen(m_pDocument);
  if (properties.exists("OldVersionUri")) {
    JSONNode uris;
    uris.makeEmptyArray();
    uris.push_back(properties["OldVersionUri"].asHString());
    properties.remove("OldVersionUri");
    properties["OldVersionUris"] = uris;
  }
  if (properties.exists("OldVersionUris")) m_pMigrators->require();
  this->properties(std::move(properties));
}

void DocumentImpl::loadLinks(const IBinaryReadStream* stream, unsigned version, Status& status) {
  bool hasLinks = false;
  stream->read(hasLinks);
  LinkMgr* const links = LinkMgr::get(m_pDocument);
  if (hasLinks) links->impl()->load(stream, version, status);
  _loadLinks(status);
}

void DocumentImpl::loadLinks(const XMLNode& links, Status& status) {
  LinkMgr::get(m_pDocument)->impl()->load(links, status);
  _loadLinks(status);
}

void DocumentImpl::_loadLinks(Status& status) {
  const auto notify = [this](Event::ETiming timing) {
    DocumentEvent event(m_pDocument, timing);
    event.immediateFiringOnNonUIThread(true);
    DocumentEventSource::get()->fireDocumentLinksLoaded(&event);
  };
  notify(Event::eBefore);
  if (m_pArchiveFolder && m_flags.openedFromArchive)
    resolveLinksInArchive();
  else
    linkMgr()->resolveLinks(status);
  if (const auto node = ContextRGNodeForDocumentOpen::get(); node && Utility::openWithRGEnabled())
    RelationshipGraphUtility::replaceLinksFrom(linkMgr(), node);
  notify(Event::eAfter);
}

// Resolves the links of a document in an archive. Opening the target of a link writes a copy beside it. So no link may
// lead out of the folder of the archive. Such a link is led to the file of the same name beside the document. If that
// is missing, the link is dropped, and the open doesn't fail.
void DocumentImpl::resolveLinksInArchive() {
  for (const auto& [name, link] : linkMgr()->allLinkInfos()) {
    const bool isCloud = link->pathType() == LinkMgmtType::EPathType::eCloudFileItem;
    if (!m_pArchiveFolder->holds(link->resolvedToPath()))
      link->resolvedToPath(isCloud ? LinkUtility::fileName(link->resolvedToPath()) : L"");
    link->status(LinkMgmtType::ELinkStatus::eUnknown);
    if (link->pathType() != LinkMgmtType::EPathType::eNoPath && m_pArchiveFolder->holds(link->fullToPath())) continue;
    link->designFilePath(LinkUtility::fileName(link->toPath()));
    if (!isCloud) link->pathType(LinkMgmtType::EPathType::eRelative);
  }
  Status missing;
  linkMgr()->resolveLinks(missing);
  if (!missing.isOk()) AppLogMgr::appLog(AppLogMgr::eWarning, missing.toString());
  if (const ExportedDistributedDesignFile* const archive = ExportedDistributedDesignFile::get())
    archive->cleanupUnresolvedLinks(*linkMgr());
}

// Format: length u32, then so many bytes of JSON. The text ends at the first zero.
void DocumentImpl::loadRedirectionsStream(const IBinaryReadStream* stream, Status& status) {
  unsigned length = 0;
  if (stream->size() == 0) return;
  if (!stream->read(length) || length > stream->size() - stream->position()) throwCorrupt("redirections");
  std::string text(length, '\0');
  stream->read(text.data(), length);
  text.resize(std::strlen(text.c_str()));
  if (!text.empty()) RedirectionsStreamLinkResolver::get()->load(this, text, status);
}

void DocumentImpl::takeRedirectedIdentity() {
  if (!m_pRedirections) return;
  const auto found = m_pRedirections->designs.find(LinkUtility::fileName(m_path));
  if (found == m_pRedirections->designs.end()) return;
  const Redirections::Design& design = found->second;
  setDocumentNameSilently(formatText(L"%1% v%2%", design.displayName, design.fileVersion));
  lineageUrl(design.lineageUrn);
  url(design.versionUrn);
}
}
