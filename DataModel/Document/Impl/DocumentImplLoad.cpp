// What the readers of a package hand over.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "Platform/Base/BugAlert.h"

#include <utility>

namespace Qv {
void DocumentImpl::loadPropertiesData(const IBinaryReadStream* stream) {
  std::string text;
  const bool isRead = read(stream, text);
  JSONNode properties(text);
  m_flags.propertiesUnreadable = !isRead || !properties.isValid();
  if (m_flags.propertiesUnreadable) return;
  if (properties.exists("OldVersionUri")) {
    JSONNode uris;
    uris.makeEmptyArray();
    uris.push_back(properties["OldVersionUri"].asHString());
    properties.remove("OldVersionUri");
    properties["OldVersionUris"] = uris;
  }
  if (properties.exists("OldVersionUris")) m_bNeedsMigration = true;
  this->properties(std::move(properties));
}

void DocumentImpl::loadLinks(const IBinaryReadStream* stream, unsigned version, Status& status) {
  bool hasLinks = false;
  stream->read(hasLinks);
  LinkMgr* const links = LinkMgr::get(m_pDocument);
  if (hasLinks) links->impl()->load(stream, version, status);
  notifyOfLoadedLinks();
}

void DocumentImpl::loadLinks(const XMLNode& links, Status& status) {
  LinkMgr::get(m_pDocument)->impl()->load(links, status);
  notifyOfLoadedLinks();
}

void DocumentImpl::notifyOfLoadedLinks() const {
  for (const Event::ETiming timing : {Event::eBefore, Event::eAfter}) {
    DocumentEvent event(m_pDocument, timing);
    event.immediateFiringOnNonUIThread(true);
    DocumentEventSource::get()->fireDocumentLinksLoaded(&event);
  }
}

// Those into other documents wait until these are open.
void DocumentImpl::_createXAssetRefs() {
  std::vector<PendingRefdAssetInfo> waiting;
  for (const PendingRefdAssetInfo& info : std::exchange(m_pendingRefdAssetInfos, {})) {
    if (!info.linkName.empty())
      waiting.push_back(info);
    else
      QV_CHECK(info.source->impl()->addAssetRef(m_pDocument->findInAllAsset(info.targetAsset), /*link*/ nullptr,
                                                info.targetAsset, info.targetRevision, info.useCount, info.linkType,
                                                info.physicalChange));
  }
  m_pendingRefdAssetInfos = std::move(waiting);
}
}
