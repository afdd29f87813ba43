/*
 * Marks links as up to date or out of date when the design they lead to is saved, and moves them
 * along when a document's path changes. One static receiver gets document events and data-ready
 * events. Designs with a lineage URL go through updateOnDocumentSaveByUri(), the others through
 * updateOnDocumentSaveByUuid(). A local save brings no version number, so it reaches just the
 * direct links, while a data-ready event carries a version URN and can also reach links whose
 * targets use the design.
 */
#include "DataModel/Links/Impl/LinkUpdater.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"
#include "Platform/Graph/GraphServices.h"
#include "Platform/Streams/Json.h"

#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <mutex>
#include <set>
#include <vector>

namespace Qv {
namespace {
// Lies below 0, so the test `version >= 0` tells known versions from unknown ones.
constexpr int unknownVersion = -1;

// Gives the number at the end of a version URN, or unknownVersion if none can be read. An empty
// URN is how callers say that they don't know the version.
int versionAfterEquals(const std::string& urn) {
  std::string start;
  std::uint32_t number = 0;
  return LinkUtility::getVersionStrAndNumber(urn, start, number) ? static_cast<int>(number) : unknownVersion;
}

// The entry for the design in the component reference data of a document. Invalid when there is none.
JSONRef findComponentReference(const JSONNode& data, const std::string& lineageUrn) {
  // The search stops at the first match. Without a match, index ends at arraySize().
  unsigned index = 0;
  while (index < data.arraySize() && data[index]["lineageURN"].asHString() != lineageUrn) ++index;
  return data[index];
}

// Tells whether the document's own component data lists the design at a version below
// savedVersion. With 3 stored and 5 saved this is true, with 5 and 5 it is false.
bool usesOlderVersion(const Document* document, const std::string& lineageUrn, int savedVersion) {
  const std::shared_ptr<const JSONNode> data = document->impl()->componentReferenceData();
  const JSONRef number = findComponentReference(*data, lineageUrn)["versionNumber"];
  // The version number may be stored as a number or as text, so both are tried. If neither gives
  // an integer, the document doesn't count as using an older version.
  int version = 0;
  return (number.get(version) || boost::conversion::try_lexical_convert(number.asHString(), version)) &&
         version < savedVersion;
}

// An entry whose version URN has no readable number yields -1 and so counts as older than any
// known version. A design that isn't listed at all is not older.
bool hasOlderComponent(const JSONNode& data, const std::string& lineageUrn, int savedVersion) {
  const JSONRef component = findComponentReference(data, lineageUrn);
  return component.isValid() && versionAfterEquals(component["versionURN"].asHString()) < savedVersion;
}

using ConcernedLinks = std::vector<std::shared_ptr<LinkInfo>>;

// The links that a save of the design may affect. If the version is known, these are all links of the manager, since
// their targets may use the design. Otherwise only links to the design itself are affected. The index finds them
// quickly, which matters when all parts of an assembly are saved at once.
ConcernedLinks linksConcerned(const LinkMgr& manager, const std::wstring& lineageUrn, bool hasVersion,
                              const Document* saved) {
  // Holds shared pointers, so the links stay alive while the caller changes their state.
  ConcernedLinks concerned;
  if (hasVersion) {
    for (const auto& [name, link] : manager.allLinkInfos()) concerned.push_back(link);
    return concerned;
  }
  std::vector<std::wstring> found = LinkIndex::linkNames(&manager, lineageUrn);
  // A link can be found both by lineage and by document. The set keeps each name once, so no link
  // is handled twice.
  std::set names(found.begin(), found.end());
  if (saved) found = LinkIndex::linkNames(&manager, saved);
  names.insert(found.begin(), found.end());
  for (const std::wstring& name : names)
    if (std::shared_ptr<LinkInfo> link = manager.linkInfo(name)) concerned.push_back(std::move(link));
  return concerned;
}

// Derived links are marked whatever their status, auxiliary links never. The other types must be
// fully resolved.
bool isMarkedOnSave(const LinkInfo& link) {
  if (link.linkType() == LinkMgmtType::ELinkType::eDerived) return true;
  return link.linkType() != LinkMgmtType::ELinkType::eAuxiliary &&
         link.status() == LinkMgmtType::ELinkStatus::eFullyResolved;
}

// True if the saved design has a context folder and either the document owns that context or both
// share the folder. An empty folder name means no context, so two documents without one don't
// match.
bool isEditedInContextOf(const Document* saved, const Document* document) {
  const std::wstring context = saved->contextFolderName();
  const Document* const owner = saved->contextDocumentForRWOpen();
  return !context.empty() && (owner == document || document->contextFolderName() == context);
}
}

LinkUpdater& LinkUpdater::get() {
  static LinkUpdater updater;
  return updater;
}

LinkUpdater::LinkUpdater() {
  // Static objects are destroyed in the reverse order of their construction, so the source has to
  // be complete before this constructor ends.
  DocumentEventSource::get();  // makes sure that the event source is destroyed after this receiver
  DataReadyEventSource::get()->subscribe(this);
}

LinkUpdater::~LinkUpdater() {
  DocumentEventSource::get()->unsubscribe(this);
  DataReadyEventSource::get()->unsubscribe(this);
}

void LinkUpdater::listenToDocuments() {
  static std::once_flag once;
  // The first call also creates the updater through get(), and with it the subscription to
  // data-ready events.
  std::call_once(once, [] { DocumentEventSource::get()->subscribe(&get()); });
}

void LinkUpdater::pathChanged(const Document* document) {
  if (const LinkMgr* const links = LinkMgr::find(document)) links->impl()->rebase();
  const std::wstring path = LinkUtility::filePathOf(document), original = LinkUtility::originalPathOf(document);
  // Without a path there is nothing for the incoming links to follow. The document's own links
  // have been rebased by then.
  if (path.empty()) return;
  LinkIndex::forEachLinkTo(document, [&](LinkInfo& link) {
    if (!LinkUtility::isReferencedFilePath(original)) link.leadTo(original);
    link.write(link.m_resolvedToPath, path);
  });
}

void LinkUpdater::documentPromotedForReadWrite(DocumentEvent* event) {
  if (DocumentMgr::get()->isValid(event->document(), /*acceptOpening*/ false)) pathChanged(event->document());
}

void LinkUpdater::documentSaveAs(DocumentSaveAsEvent* event) {
  // Other kinds of save-as events leave the index as it is.
  if (event->saveAsEventType() == DocumentSaveAsEvent::eUpdateLinks) LinkIndex::forget(event->document());
}

void LinkUpdater::documentSaved(DocumentEvent* event) {
  const Document* const saved = event->document();
  if (!DocumentMgr::get()->isValid(saved, /*acceptOpening*/ false) || saved->isConfigMember()) return;
  // Without a lineage URL, the document's identifier is the only way to find its copies.
  if (saved->lineageUrl().empty()) return updateOnDocumentSaveByUuid(saved);
  // The event tells no version number. So only links to the design itself can be affected.
  for (const Document* const document : LinkIndex::documentsLinkingTo(saved, saved->lineageUrl()))
    if (document != saved) updateOnDocumentSaveByUri(document, saved->lineageUrl(), L"", saved);
}

// Marks links to the saved document as up to date, and links to its copies as out of date.
void LinkUpdater::updateOnDocumentSaveByUuid(const Document* saved, bool onlyInCloudDocuments) {
  if (saved->identifier().is_nil()) return;
  // The copies share one identifier. If A is saved while its copy B is open, links to A become up
  // to date and links to B out of date. Versions with a lineage URL are skipped, as those are
  // marked by URN.
  for (const Document* const version : DocumentMgr::get()->documents(saved->identifier())) {
    if (!version->lineageUrl().empty()) continue;
    LinkIndex::forEachLinkTo(version, [&](LinkInfo& link) {
      const Document* const holder = link.linkMgr() ? link.linkMgr()->document() : nullptr;
      // With onlyInCloudDocuments, a link counts only if its holder is known, is a cloud document
      // and isn't the saved document itself.
      if (onlyInCloudDocuments && !(holder && holder != saved && holder->isCloud())) return;
      if (link.isPersistent() && link.status() == LinkMgmtType::ELinkStatus::eFullyResolved)
        link.isLatestVersion(version == saved);
    });
  }
}

void LinkUpdater::updateOnDocumentSaveByUri(const Document* document, const std::wstring& lineageUrn,
                                            const std::wstring& versionUrn, const Document* saved) {
  const LinkMgr* const links = LinkMgr::find(document);
  if (!links || !QV_CHECK(!lineageUrn.empty())) return;
  const std::string lineage = ToHString(lineageUrn);
  const int version = versionAfterEquals(ToHString(versionUrn));
  // This happens once per call, before the links are examined, and even if none of them turns out
  // to be affected.
  if (version > 0) VersionPluginsService::get()->updateCacheMap(lineage, static_cast<std::uint32_t>(version), 0);
  const bool hasVersion = version >= 0;
  // The shared pointer keeps the data alive for the whole loop, which reads its first entry again.
  const std::shared_ptr<const JSONNode> components = document->impl()->componentReferenceData();
  const bool isOlderComponent = hasVersion && hasOlderComponent(*components, lineage, version);

  for (const std::shared_ptr<LinkInfo>& link : linksConcerned(*links, lineageUrn, hasVersion, saved)) {
    if (!isMarkedOnSave(*link)) continue;
    const Document* const target = link->toDocument();
    // For an ECAD link, the document is looked up by the link's stored path instead of taking the
    // link's target.
    const Document* const file = LinkUtility::isECADLink(link) ? DocumentMgr::get()->document(link->toPath()) : target;
    // A design edited in the context of this document is already shown here in its saved state, so
    // its link is current even though no version is known.
    if (saved && saved == file && isEditedInContextOf(saved, document)) return link->isLatestVersion(true);
    if (link->lineageUrn() == lineageUrn) {
      if (link->isLinkedToConfiguration()) return;
      // With version 5 saved, a link at 3 becomes out of date and a link at 5 or 7 up to date.
      // With an unknown version the link becomes out of date. Version 0 never marks a link as up
      // to date.
      if (!hasVersion || link->cloudFileVersion() < version)
        link->isLatestVersion(false);
      else if (version > 0)
        link->isLatestVersion(true);
      return;
    }
    // From here on the link leads to another design. Whether that one uses an older version can't
    // be decided without a number to compare with.
    if (!hasVersion) continue;
    // If this document's own component data lists the design at an older version, the link to the
    // first listed component is marked. Otherwise each link is judged by the component data of its
    // open target.
    if (isOlderComponent ? ToHString(link->lineageUrn()) == (*components)[0u]["lineageURN"].asHString()
                         : target && usesOlderVersion(target, lineage, version))
      link->isLatestVersion(false);
  }
}

void LinkUpdater::dataReadyNotificationReceived(DataReadyEvent* event) {
  const std::wstring lineage = ToIString(event->lineageUri()), version = ToIString(event->versionUri());
  const FileSavedNotificationEvent notice(L"", L"", event->name(), L"", lineage, version);
  // An adapter may close some of these documents.
  for (const Document* const document : DocumentMgr::get()->impl()->documents()) {
    // Validity is tested anew for each document, just before its use, because the adapter call for
    // an earlier one may have closed it.
    if (!DocumentMgr::get()->isValid(document, /*acceptOpening*/ false) || !document->activeAsset()) continue;
    // The links are marked before the adapter is told, so the adapter finds their new state.
    updateOnDocumentSaveByUri(document, lineage, version, nullptr);
    if (AssetAdapter* const adapter = document->activeAsset()->adapter())
      catchAndAlert([&] { adapter->documentSavedOnServer(&notice); });
  }
}

// Passes neither a version nor a saved document, so only this document's direct links to the
// design can become out of date. The adapter is told afterwards, even if the lineage URN is empty
// and no link was marked. An exception from the adapter reaches the caller.
void Document::finaliseSave(const std::wstring& lineageUrn) {
  LinkUpdater::updateOnDocumentSaveByUri(this, lineageUrn, L"", nullptr);
  const FileSavedNotificationEvent notice(L"", L"", L"", L"", lineageUrn, L"");
  if (AssetAdapter* const adapter = activeAsset() ? activeAsset()->adapter() : nullptr)
    adapter->documentSavedOnServer(&notice);
}
}
