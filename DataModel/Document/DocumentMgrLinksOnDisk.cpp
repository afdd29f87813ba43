// Changes links and other data at the root of a package, in files that need not be open.
#include "DataModel/Document/DelayDocumentClosing.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Links/Impl/LinkUpdater.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
using LinkUrns = std::unordered_map<std::wstring, std::string>;

// Two results of one rewrite, because callers need both: an edit that finds nothing to change
// still succeeds, while a caller that mirrors the change in memory has to know whether the file
// differs now.
struct Rewritten {
  bool succeeded = false;
  bool changed = false;
};

// Calls edit(link) for each link. The function returns whether it has changed the link. The result is false when the
// manifest can't be read or has no links.
template <class Edit>
bool editLinks(ClosedFileEditor& editor, Edit edit, bool& changed) {
  const DocumentManifest* const manifest = editor.manifest();
  if (!manifest || !manifest->m_bHasLinks) return false;
  // The operator |= doesn't short-circuit, so the edit runs on each link even after an earlier one
  // has changed. `changed` is only ever set here, never cleared, so callers pass it in as false; a
  // leftover true would mark the manifest as changed without reason.
  for (const StoredLink& stored : manifest->m_links) changed |= edit(*stored.link);
  if (changed) editor.manifestChanged();
  return true;
}

template <class Edit>
Rewritten rewriteLinks(const std::wstring& path, Edit edit) {
  ClosedFileEditor editor(path);
  bool changed = false;
  // The commit runs only when the links could be read. An edit that finds no link with its name
  // still counts as a success here, so the result then rests on commit().
  const bool succeeded = editLinks(editor, edit, changed) && editor.commit();
  // Changes that were made in the editor but not committed don't count as changed, since the file
  // doesn't have them.
  return {succeeded, succeeded && changed};
}

// Sets the six values and tells whether the link holds something else than before. Works for any
// type with these member names, so the different list items of the callers can share it.
template <class Values>
bool setLinkValues(LinkInfo& link, const Values& values) {
  // The tuple deduces value types, so it keeps copies. With references, `before` would follow the
  // setters below and the comparison would find no difference.
  const auto stored = [&] {
    return std::tuple(link.versionUrn(), link.lineageUrn(), link.fromPath(), link.toPath(), link.resolvedToPath(),
                      link.attributeValue(LinkUtility::DocDisplayNameAttribute));
  };
  const auto before = stored();
  if (link.versionUrn() != values.versionUrn) link.versionUrn(values.versionUrn);
  if (link.lineageUrn() != values.lineageUrn) link.lineageUrn(values.lineageUrn);
  link.fromPath(values.fromPath);
  link.designFilePath(values.toPath);
  link.resolvedToPath(values.resolvedToPath);
  if (link.attributeValue(LinkUtility::DocDisplayNameAttribute) != values.displayName)
    link.addAttribute(LinkUtility::DocDisplayNameAttribute, values.displayName);
  // Compares what the link returns after the setters, not what was passed in. Setting values that
  // the link has already gives false, and editLinks() then leaves the manifest unmarked.
  return stored() != before;
}

// Makes an edit for editLinks(). It gives each link the values from the first list item with its name.
template <class List>
auto valuesByName(const List& list) {
  // Holds pointers to the items, not copies, so the list has to outlive the returned edit. For
  // this reason callers pass a named list or a parameter, not a temporary.
  std::unordered_map<std::wstring, const typename List::value_type*> byName;
  // emplace() keeps an entry that exists, so with two items named A the second is ignored.
  for (const auto& values : list) byName.emplace(values.linkName, &values);
  return [byName = std::move(byName)](LinkInfo& link) {
    const auto found = byName.find(link.name());
    return found != byName.end() && setLinkValues(link, *found->second);
  };
}

// Returns false both for a link that the map doesn't name and for one that has the URN already, so
// that neither causes a write.
bool setVersionUrn(LinkInfo& link, const LinkUrns& urns) {
  const auto found = urns.find(link.name());
  if (found == urns.end() || link.versionUrn() == ToIString(found->second)) return false;
  link.versionUrn(ToIString(found->second));
  return true;
}

Rewritten rewriteVersionUrns(const std::wstring& path, const LinkUrns& urns) {
  return rewriteLinks(path, [&](LinkInfo& link) { return setVersionUrn(link, urns); });
}

// The counterpart of rewriteVersionUrns() for an open document, but it touches only links to cloud
// files. True means that the document has a link manager, not that a link has changed.
bool setVersionUrnsInMemory(const Document* document, const LinkUrns& urns) {
  const LinkMgr* const links = LinkMgr::find(document);
  if (!links) return false;
  for (const auto& [name, link] : links->allLinkInfos())
    if (link->pathType() == LinkMgmtType::EPathType::eCloudFileItem) setVersionUrn(*link, urns);
  return true;
}

// Removes the links with these names, and returns how many it has found. Empty when the manifest can't be read or has
// no links.
std::optional<std::size_t> removeStoredLinks(ClosedFileEditor& editor, std::unordered_set<std::wstring> names) {
  // The names are taken by value because the predicate below uses them up: erase() returns 1 the
  // first time a name is met and 0 after that. With the name A and two links called A, one link
  // goes and the result is 1.
  DocumentManifest* const manifest = editor.manifest();
  if (!manifest || !manifest->m_bHasLinks) return std::nullopt;
  const std::size_t removed =
      std::erase_if(manifest->m_links, [&](const StoredLink& stored) { return names.erase(stored.link->name()); });
  if (removed != 0) editor.manifestChanged();
  return removed;
}
}

bool DocumentMgr::updateLinkInfoOnDisk(const std::wstring& path, const std::wstring& linkName,
                                       const std::wstring& fromPath, const std::wstring& toPath,
                                       const std::wstring& resolvedToPath, const std::wstring& versionUrn,
                                       const std::wstring& lineageUrn, const std::wstring& displayName) {
  const std::vector<UpdateLinkInfo> update{
      {linkName, fromPath, toPath, resolvedToPath, versionUrn, lineageUrn, displayName}};
  return ClosedFileEditor::isWritable(path) && rewriteLinks(path, valuesByName(update)).succeeded;
}

bool DocumentMgr::updateLinkInfoOnDisk(const std::wstring& path, const std::unordered_set<std::wstring>& linksToRemove,
                                       const std::unordered_set<UpdateLinkInfo>& updates, bool removeRedirections,
                                       const std::optional<std::string>& properties) {
  if (!ClosedFileEditor::isWritable(path)) return false;
  ClosedFileEditor editor(path);
  // Only an empty optional fails here. If a name matches no link, the count is 0, but the optional
  // has a value and the other edits go on.
  if (!linksToRemove.empty() && !removeStoredLinks(editor, linksToRemove)) return false;
  if (removeRedirections) editor.removeRedirections();
  if (properties) editor.setProperties(*properties);
  if (!updates.empty()) {
    // Returning before the commit drops the removals and other edits made above, so the file gets
    // all of them or none.
    if (!editor.manifest()) return false;
    bool changed = false;
    // The manifest is known to be readable at this point, so the check fails only when there are
    // no links. Its result is ignored on purpose: the other edits are still committed.
    QV_CHECK(editLinks(editor, valuesByName(updates), changed), "docManifest.m_numLinks > 0");
  }
  return editor.commit();
}

bool DocumentMgr::updateAttributeForLinkInfoOnDisk(const std::wstring& path, const std::wstring& linkName,
                                                   const std::vector<std::pair<std::string, std::wstring>>& attributes,
                                                   bool remove) {
  const auto edit = [&](LinkInfo& link) {
    if (link.name() != linkName) return false;
    for (const auto& [key, value] : attributes) {
      // Removing goes by the key alone; the values in the list are then ignored.
      if (remove)
        link.removeAttribute(key);
      else
        link.addAttribute(key, value);
    }
    return true;
  };
  return ClosedFileEditor::isWritable(path) && rewriteLinks(path, edit).succeeded;
}

bool DocumentMgr::updateUriForLinkInfoOndisk(const std::wstring& path, const std::wstring& linkName,
                                             const std::wstring& versionUrn) {
  // An unwritable file returns false before the check is reached, so it raises no alert, unlike a
  // rewrite that fails.
  return ClosedFileEditor::isWritable(path) &&
         QV_CHECK(rewriteVersionUrns(path, {{linkName, ToHString(versionUrn)}}).succeeded, "bSuccess");
}

bool DocumentMgr::updateDocManifestLinkInfo(const std::wstring& first, const std::wstring& documentPath,
                                            const std::wstring& third, const std::wstring& linkName,
                                            const std::wstring& versionUrn) {
  return updateDocManifestLinkInfos(first, documentPath, third, {{linkName, ToHString(versionUrn)}});
}

bool DocumentMgr::updateDocManifestLinkInfos(const std::wstring& first, const std::wstring& documentPath,
                                             const std::wstring& third, const LinkUrns& versionUrns) {
  // A missing file is skipped, but one that can't be rewritten ends the function. The first file
  // may have its new URNs by then, and they are not taken back.
  for (const std::wstring& path : {first, third})
    if (LinkUtility::fileExists(path) && !QV_CHECK(rewriteVersionUrns(path, versionUrns).succeeded, "bSuccess"))
      return false;
  if (!LinkUtility::fileExists(documentPath)) return true;
  Document* const open = document(documentPath);
  // Declared outside the condition so that the document is held open until the function returns,
  // which covers the changes in memory below. It stays empty when no document is open.
  std::optional<DelayDocumentClosing> delay;
  if (!open || !delay.emplace(open).documentCloseDelayed())
    return rewriteVersionUrns(documentPath, versionUrns).succeeded;
  // A dirty document gets the URNs in memory only, and its next save writes them.
  if (open->isDirty(/*askAdapters*/ false))
    return Occupation::permits(Occupation::eRelink, open) && setVersionUrnsInMemory(open, versionUrns);
  const Rewritten file = rewriteVersionUrns(documentPath, versionUrns);
  // Memory follows the file: after a failed rewrite, or when the file had these URNs already, the
  // open document is not touched.
  return file.changed ? setVersionUrnsInMemory(open, versionUrns) : file.succeeded;
}

bool DocumentMgr::updateLinkInfoOnDiskRemoveContextPaths(const std::wstring& path) {
  const Document* const open = ClosedFileEditor::isWritable(path) ? document(path) : nullptr;
  if (!open) return false;
  const LinkMgr* const links = LinkMgr::find(open);
  if (!links) return true;
  std::vector<UpdateLinkInfo> updates;
  // The links are read from the open document, but the edit goes to its file. All values except
  // the resolved path are passed on as they are in memory.
  for (const auto& [name, link] : links->allLinkInfos()) {
    if (link->linkType() == LinkMgmtType::ELinkType::eAuxiliary && !LinkUtility::isIndirectLink(link)) continue;
    if (LinkUtility::getContextFolderFilePath(link->resolvedToPath()).empty()) continue;
    const int version = static_cast<int>(DocumentMetaDataMgr::get()->localFileVersion(link->resolvedToPath()));
    const std::wstring shared =
        LinkUtility::getXrefFileByLocalVersion(link->fullToPath(), version, /*contextFolderName*/ {},
                                               link->pathType() == LinkMgmtType::EPathType::eCloudFileItem);
    // Without a shared copy the link is left out of the updates and keeps its path into the
    // context folder.
    if (!shared.empty())
      updates.push_back({name, link->fromPath(), link->toPath(), shared, link->versionUrn(), link->lineageUrn(),
                         link->attributeValue(LinkUtility::DocDisplayNameAttribute)});
  }
  return !updates.empty() && rewriteLinks(path, valuesByName(updates)).changed;
}

bool DocumentMgr::bulkUpdateLinkInfoOnDisk(const std::map<std::wstring, std::vector<LinkInfoDelta>>& deltasByPath) {
  bool changed = false;
  for (const auto& [path, deltas] : deltasByPath) {
    ClosedFileEditor editor(path);
    if (!editor.manifest()) return false;
    // Reset for each file, because editLinks() only adds to it. Otherwise a change in one file
    // would mark the manifest of the next one as changed too.
    changed = false;
    QV_CHECK(editLinks(editor, valuesByName(deltas), changed), "bSuccess");
    // Each file is committed on its own, so files earlier in path order keep their changes when a
    // later one fails.
    if (!QV_CHECK(editor.commit(), "bSuccess")) return false;
  }
  return changed;
}

bool DocumentMgr::removeLinkInfoOnDisk(const std::wstring& path, const std::wstring& linkName) {
  if (!ClosedFileEditor::isWritable(path)) return false;
  ClosedFileEditor editor(path);
  // An unreadable manifest, a file without links and an unknown name all end up as 0 here, so
  // nothing is committed and the result is false.
  return removeStoredLinks(editor, {linkName}).value_or(0) != 0 && editor.commit();
}

bool DocumentMgr::updateLineageSnapshotOnDisk(const std::wstring& path, const std::wstring& snapshot) {
  if (snapshot.empty() || !LinkUtility::fileExists(path)) return false;
  if (!QV_CHECK(!OS::platformIsReadOnly(path), "Cannot update lineage on read-only file")) return false;
  ClosedFileEditor editor(path);
  if (!QV_CHECK(editor.isOpen(), "Failed to open package for updating lineage")) return false;
  if (!QV_CHECK(editor.hasManifestPart(), "Manifest part not found in package for updating lineage")) return false;
  DocumentManifest* const manifest = editor.manifest();
  if (!QV_CHECK(manifest, "Failed to load document manifest part")) return false;
  constexpr unsigned firstVersionWithSnapshot = 20;
  // Both cases count as success without a write. A manifest of version 19 is left as it is,
  // whatever the snapshot; one of version 20 is written only if its snapshot differs.
  if (manifest->m_nPersistedVersion < firstVersionWithSnapshot || manifest->m_lineageSnapshot == snapshot) return true;
  manifest->m_lineageSnapshot = snapshot;
  editor.manifestChanged();
  return editor.commit();
}

void DocumentMgr::updateLinkOnDocumentSaved(const Document* saved) {
  if (saved) LinkUpdater::updateOnDocumentSaveByUuid(saved, /*onlyInCloudDocuments*/ true);
}
}
