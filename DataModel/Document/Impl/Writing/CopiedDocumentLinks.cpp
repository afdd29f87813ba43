/*
 * Redirects auxiliary links to the copied documents after a cloud copy. A non-auxiliary link that
 * remembers the version it pointed to before the copy shows where that version went; auxiliary
 * links still at the old version take over its new target. Changes are made in memory first, then
 * saved once per link manager, and for documents opened for reference also in their original file.
 */
#include "DataModel/Document/Impl/Writing/CopiedDocumentLinks.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
namespace {
using LinkRecords = std::vector<std::shared_ptr<LinkInfo>>;

void followCopiedTarget(LinkInfo& auxiliary, const LinkInfo& leading) {
  const std::wstring lineage = LinkUtility::versionURItoLineageURI(leading.versionUrn());
  auxiliary.versionUrn(leading.versionUrn());
  auxiliary.lineageUrn(lineage);
  auxiliary.lineageId(lineage);
  auxiliary.toPath(leading.designFilePath());
  auxiliary.resolvedToPath(leading.resolvedToPath());
}

// Updates the same links in the original file of a document that was opened for reference. These links keep their
// paths.
void updateOriginalFile(const Document& document, const LinkRecords& changed) {
  const std::wstring& original = document.originalPath();
  LinkRecords stored;
  if (!QV_CHECK(LinkMgr::readLinksFromDisk(original, stored),
                L"Failed to read Links on Disk for document at path:" + document.bestPath()))
    return;
  // Each update joins two sources by link name: paths and display name from the stored record,
  // version and lineage from the changed link.
  std::unordered_set<UpdateLinkInfo> updates;
  for (const std::shared_ptr<LinkInfo>& link : changed)
    for (const std::shared_ptr<LinkInfo>& record : stored)
      if (record->name() == link->name())
        updates.insert({record->name(), original, record->designFilePath(), record->resolvedToPath(),
                        link->versionUrn(), link->lineageUrn(),
                        record->attributeValue(LinkUtility::DocDisplayNameAttribute)});
  if (!QV_CHECK(!updates.empty(),
                L"Links updated for XRef file but no link was updated in F folder for document at path:" +
                    document.bestPath()))
    return;
  QV_CHECK(DocumentMgr::get()->updateLinkInfoOnDisk(original, {}, updates, /*removeRedirections*/ false, std::nullopt),
           L"Failed to Update Link on Disk for document at path:" + document.bestPath());
}
}

void fixAuxLinksForCloudCopy(const Document* document) {
  const LinkRecords links = LinkUtility::getLinksFromDocumentRecursively(document, [](const auto&) { return true; });
  const auto isAuxiliary = [](const auto& link) { return link->linkType() == LinkMgmtType::ELinkType::eAuxiliary; };
  // The key is the version before the copy. If a leading link went from v1 to v7, an auxiliary
  // link still at v1 finds it here and gets v7. When two leading links share a key, the later one
  // in the list wins.
  std::unordered_map<std::wstring, std::shared_ptr<LinkInfo>> byFormerTarget;
  for (const std::shared_ptr<LinkInfo>& link : links)
    if (!isAuxiliary(link) && link->attributeExists(LinkInfo::TargetVersionUrnBeforeCopy))
      byFormerTarget[link->attributeValue(LinkInfo::TargetVersionUrnBeforeCopy)] = link;
  std::map<LinkMgr*, LinkRecords> changedByManager;
  for (const std::shared_ptr<LinkInfo>& link : links) {
    const auto leading = byFormerTarget.find(link->versionUrn());
    // An empty version would match a leading link whose remembered version is empty, so that key
    // is ignored.
    if (!isAuxiliary(link) || leading == byFormerTarget.end() || leading->first.empty()) continue;
    followCopiedTarget(*link, *leading->second);
    changedByManager[link->linkMgr()].push_back(link);
  }
  for (const auto& [manager, changed] : changedByManager) {
    const Document& owner = *manager->document();
    // The original file is touched only after the document's own links were written.
    if (QV_CHECK(manager->updateLinksOnDisk(/*checkDocument*/ false),
                 L"Failed to Update Link on Disk for document at path:" + owner.bestPath()) &&
        owner.openedForReference())
      updateOriginalFile(owner, changed);
  }
}
}
