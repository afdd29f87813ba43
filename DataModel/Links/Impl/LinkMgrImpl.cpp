// links = n u32, link{n}, in the order of their names. Readers take any order.
#include "DataModel/Links/Impl/LinkMgrImpl.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkPersistence.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Graph/Cloud.h"
#include "Platform/Streams/Streams.h"

#include <algorithm>

namespace Qv {
namespace {
// What precedes the version in the URN of one version of a design; empty when it names none.
std::wstring withoutVersion(const std::wstring& urn) {
  const auto version = urn.find(L"version=");
  return version == std::wstring::npos ? std::wstring() : urn.substr(0, version);
}
}

std::shared_ptr<LinkInfo> LinkMgrImpl::linkInfo(const std::wstring& name) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader, 0, 0);
  const auto found = m_links.find(name);
  return found == m_links.end() ? nullptr : found->second;
}

std::shared_ptr<LinkInfo> LinkMgrImpl::linkInfo(const Document* target) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader, 0, 0);
  const auto found = std::find_if(m_links.begin(), m_links.end(),
                                  [&](const auto& link) { return link.second->toDocument() == target; });
  return found == m_links.end() ? nullptr : found->second;
}

unsigned LinkMgrImpl::numLinks() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader, 0, 0);
  return static_cast<unsigned>(m_links.size());
}

bool LinkMgrImpl::removeLink(const std::wstring& name, bool removeAll) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter, 0, 0);
  const auto found = m_links.find(name);
  if (found == m_links.end()) return false;
  LinkInfo& link = *found->second;
  if (link.m_useCount > 0) --link.m_useCount;
  if (removeAll || link.m_useCount == 0) m_links.erase(found);
  return true;
}

std::map<std::wstring, std::shared_ptr<LinkInfo>> LinkMgrImpl::sortedLinks() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader, 0, 0);
  return {m_links.begin(), m_links.end()};
}

void LinkMgrImpl::save(IBinaryWriteStream* stream, unsigned version) const {
  const auto links = sortedLinks();
  stream->write(static_cast<unsigned>(links.size()));
  for (const auto& [name, link] : links) Link::save(link, stream, version);
}

void LinkMgrImpl::load(const IBinaryReadStream* stream, unsigned version, Status&) {
  const DocumentType* const type = m_pDocument->documentType();
  const std::string typeId = type ? type->identifier() : std::string();
  const std::string region = ICloudBrowserUtilities::get()->regionId(m_pDocument->path());
  unsigned count = 0;
  for (stream->read(count); count > 0; --count) addLoaded(Link::load(stream, typeId, version), region);
}

void LinkMgrImpl::save(const XMLNode& links) const {
  for (const auto& [name, link] : sortedLinks())
    Link::save(link, XMLNode(links).appendChild(XmlManifestStream::linkKey().narrow()));
}

void LinkMgrImpl::load(const XMLNode& links, Status&) {
  for (const XMLNode& node : links.getChildren()) {
    const std::shared_ptr<LinkInfo> link = Link::load(node);
    addLoaded(link, ICloudBrowserUtilities::get()->regionId(link->fromPath()));
  }
}

void LinkMgrImpl::addLoaded(const std::shared_ptr<LinkInfo>& link, const std::string& region) {
  link->m_pLinkMgr = m_pLinkMgr;
  link->m_fromPath = m_pDocument->path();
  link->m_regionId = region;
  if (doesDocumentLinkToItself(*link))
    QV_ALERT("false && \"Document links to itself, might be a legacy file!\"");
  else
    m_links.emplace(link->name(), link);
}

bool LinkMgrImpl::doesDocumentLinkToItself(const LinkInfo& link) const {
  const std::wstring lineage = link.lineageUrn();
  if (!lineage.empty()) return lineage == m_pDocument->lineageUrl();
  const std::wstring target = withoutVersion(link.versionUrn());
  return !target.empty() && target == withoutVersion(m_pDocument->url());
}
}
