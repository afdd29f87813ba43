/*
 * Opens a set of root files together with the files their links lead to, and registers the
 * documents that others reference. Reading goes in rounds: each round collects the targets of the
 * files just read and appends them to m_files, until a round finds nothing new. Failures are then
 * passed up from targets to referrers before anything is connected. Connecting walks depth-first
 * from each root, so a target gets its asset references before its referrer does. File::state
 * carries each file through these phases, and whatever isn't connected at the end is discarded.
 * Roots must be added with addRoot() before open() is called.
 */
#include "DataModel/Document/Impl/DocumentNest.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/ParallelLoad.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"

#include <utility>

namespace Qv {
namespace {
// The innermost open() on this thread, from which m_pOuter leads to the outer ones. Nests arise
// when an open is started during another, for example by a receiver of an event. Another thread
// sees its own value, not this one.
constinit thread_local const DocumentNest* t_pRunningNest = nullptr;

// The path is tried before the key, because a document may be registered under either of them.
Document* registeredDocument(const std::wstring& path, const std::wstring& key) {
  const DocumentMgrImpl* const registry = DocumentMgr::get()->impl();
  Document* const document = registry->documentAt(path);
  return DocumentMgrImpl::unlessOutdated(document ? document : registry->documentAt(key));
}

// The values are inserted after the lookup, so a translated text has to keep placeholders that fit
// them.
template <class... Values>
std::wstring nestMessage(const char* key, const char* text, const Values&... values) {
  return formatText(StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(text)), values...);
}

std::wstring linksToItselfMessage(const Document* document) {
  return nestMessage("DocumentLinksToItSelf", "The document links to itself, which is incorrect, the document: %1%\n",
                     Strings::sanitizeName(document->displayName()));
}

enum class ELacking { eVersion, eAsset, eClosedAsset };

std::wstring lackingMessage(const LinkInfo& link, const Document* document, ELacking lacking) {
  const std::wstring file = LinkUtility::fileName(link.designFilePath());
  const std::wstring name = Strings::sanitizeName(document->displayName());
  if (lacking == ELacking::eClosedAsset)
    return nestMessage("ReferencedAssetIsClosed",
                       "%1% is open without a design that %2% references. Close both to find it again.", file, name);
  if (lacking == ELacking::eAsset)
    return nestMessage("ReferencedDocumentLacksAsset",
                       "%1% lacks a design that %2% references. Either that was deleted there, or the file was "
                       "replaced by an older version or by another document.",
                       file, name);
  return nestMessage("ReferencedDocumentIsOlderVersion",
                     "%1% is older than the version that %2% was saved with, or was changed by somebody who didn't "
                     "have that one. What %2% references there may be missing, or be something else.",
                     file, name);
}

// Links that fail this test get no target while files are read. Unless they are unresolved,
// bindUnfollowed() gives their references another chance at the end.
bool opensItsTarget(const LinkInfo& link) {
  return link.status() != LinkMgmtType::ELinkStatus::eUnresolved &&
         link.linkType() != LinkMgmtType::ELinkType::eAuxiliary && link.linkType() != LinkMgmtType::ELinkType::eDerived;
}

// Reports a link that names no file, or a file that can't be opened for these reasons. The link itself counts as
// resolved.
void reportLinkWithoutFile(const LinkInfo& link, Status& status, const Status& reasons = {}) {
  // A required link ends in an error, with the reasons nested in it. For other links the reasons
  // are added as they are, and an associative one also gets a log entry. Called without reasons, a
  // link of any other type leaves no trace.
  const bool isRequired = link.linkType() == LinkMgmtType::ELinkType::eRequired;
  if (!isRequired) status += reasons;
  if (!isRequired && link.linkType() != LinkMgmtType::ELinkType::eAssociative) return;
  const std::wstring text =
      nestMessage(isRequired ? "CouldNotSetReferencedAssetInfo1" : "CouldNotSetReferencedAssetInfo2",
                  "Could not find referenced document: %1%\n", LinkUtility::fileName(link.designFilePath()));
  QV_ALERT(text);
  if (!isRequired) return AppLogMgr::appLog(AppLogMgr::eWarning, text);
  StatusCode error = StatusCode::makeError(text);
  for (const StatusCode& reason : reasons.topLevelStatusCodes()) error.add(reason);
  status.add(error);
}

// The child nodes of a node in a relationship graph. There is one for each link of the document.
class ChildNodes {
public:
  // If the relationship graph isn't used, both maps stay empty and requestFor() resolves each link
  // by itself. Of several relationships with the same name or lineage, emplace keeps the first.
  explicit ChildNodes(const std::shared_ptr<DocumentNode>& node) {
    if (!node || !Utility::openWithRGEnabled()) return;
    for (const std::shared_ptr<GDX::Relationship>& relationship : node->relationships()) {
      m_byName.emplace(relationship->name(), relationship->docNode());
      if (!relationship->lineageId().empty()) m_byLineage.emplace(relationship->lineageId(), relationship->docNode());
    }
  }

  std::shared_ptr<DocumentNode> of(LinkInfo& link) const {
    // The lineage map is filled only along with this one, so it is empty too.
    if (m_byName.empty()) return nullptr;
    if (const auto found = m_byName.find(link.name()); found != m_byName.end()) return found->second;
    const auto found = m_byLineage.find(link.lineageId());
    return found == m_byLineage.end() ? nullptr : found->second;
  }

private:
  std::unordered_map<std::wstring, std::shared_ptr<DocumentNode>> m_byName, m_byLineage;
};

// A node must supply both paths to be used. Otherwise the link is resolved, which can download the
// file, and the path may come back empty; findTargets() handles that. If the path is that of a
// referenced copy, the original is requested along with it.
FileRequest requestFor(LinkInfo& link, const std::shared_ptr<DocumentNode>& node) {
  if (node && !node->xRefFilePath().empty() && !node->filePath().empty())
    return {node->xRefFilePath(), node->filePath(), node};
  const std::wstring path = link.resolvedToPath_downloadIfNeeded();
  return {path, LinkUtility::isReferencedFilePath(path) ? LinkMgrImpl::originalOf(link) : path, node};
}

// The configured design of a recovered configuration member was opened again. After that, the member needs no link to
// it.
void recoverConfiguredDesign(Document* member, const std::wstring& linkName, Document* design) {
  if (!design->isConfiguredDesign(true) || design->assets() == 0) return;
  design->impl()->isRecoveredFile(true);
  Status status;
  design->asset(0u)->fullyInitializeIfNeeded(status);
  // The link is removed only after the asset was initialized without an error. Otherwise the
  // member keeps its way to the design.
  if (QV_CHECK(!status.isError(), "Failed to load design asset from Crash Recovered CD document"))
    LinkMgr::get(member)->removeLink(linkName, /*removeAll*/ true);
}

// Goes down from a failed root through files in eFailedBelow to the unreadable ones that caused
// the failure. Each of these is reported once, for the link that reaches it first. If A references
// B and C, and both reference the unreadable D, D is reported for the link in B.
void collectFailures(const DocumentNest::File& root, Status& status) {
  std::unordered_set<const DocumentNest::File*> visited{&root};
  std::vector<const DocumentNest::File*> failed{&root};
  // An index is needed because the loop body appends to the vector.
  for (std::size_t i = 0; i < failed.size(); ++i)
    for (const DocumentNest::Reference& reference : failed[i]->references) {
      const DocumentNest::File* const target = reference.target;
      if (!target || !visited.insert(target).second) continue;
      if (target->state == DocumentNest::File::eUnreadable)
        reportLinkWithoutFile(*reference.link, status, target->status);
      if (target->state == DocumentNest::File::eFailedBelow) failed.push_back(target);
    }
}
}

const DocumentNest::File& DocumentNest::addRoot(FileRequest request) {
  File& root = fileFor(std::move(request), /*mayBeOpen*/ false);
  root.isRoot = true;
  // Roots occupy the front of m_files, and open() relies on that. A file that is added twice gets
  // a single entry: after a, b and a again, this is 2.
  m_nRoots = m_files.size();
  return root;
}

// Finds or makes the entry for a file, so that two paths to one file share a document. The path is
// looked up first, which saves computing the key for a known path. References into the map and
// pointers into m_files are held across insertions, so both containers must leave their elements
// in place.
DocumentNest::File& DocumentNest::fileFor(FileRequest request, bool mayBeOpen) {
  File*& byPath = m_filesByPath[request.path];
  if (byPath) return *byPath;
  const std::wstring key = DocumentMgrImpl::fileKey(request.path);
  File*& byKey = m_filesByPath[key];
  if (!byKey) {
    byKey = &m_files.emplace_back();
    if (Document* const open = mayBeOpen ? registeredDocument(request.path, key) : nullptr) {
      takeOpenDocument(*byKey, open);
    } else if (isHeldByOuterNest(key)) {
      // In this state the file isn't read a second time, and its referrers fail with it.
      byKey->state = File::eUnreadable;
      byKey->status.addError(formatText(L"%1% is being opened already.", request.originalPath));
    }
    byKey->key = key;
    byKey->request = std::move(request);
  }
  byPath = byKey;
  return *byKey;
}

// Replaces what this nest has read, if anything, by a document that is already open. Such a
// document has its references, so those collected for the discarded one are cleared, and
// eConnected keeps connect() from entering it.
void DocumentNest::takeOpenDocument(File& file, Document* open) {
  Document* const own = std::exchange(file.document, open);
  file.isRegistered = true;
  file.state = File::eConnected;
  file.references.clear();
  // This also releases the hold on the nest's own document, which has to happen before that is
  // discarded below.
  file.busy.emplace(open->impl());
  if (own) own->impl()->discardOpening();
}

// During open() the search begins with this nest itself. There it meets the entry that fileFor()
// has just made, which is no root and still in eRead, so it is passed over.
bool DocumentNest::isHeldByOuterNest(const std::wstring& key) {
  for (const DocumentNest* nest = t_pRunningNest; nest; nest = nest->m_pOuter) {
    const auto found = nest->m_filesByPath.find(key);
    const File* const file = found == nest->m_filesByPath.end() ? nullptr : found->second;
    // This file can be replaced by the document that a receiver opens.
    if (!file || (!file->isRoot && file->state == File::eRead)) continue;
    // Once a document is registered, an inner open can share it. Before that, as while its
    // references are being connected, the file is held. An entry that couldn't be read has no
    // document and holds nothing, so the search goes on outwards.
    if (file->document || file->state == File::eRead) return !file->isRegistered;
  }
  return false;
}

void DocumentNest::open() {
  AutoSaveGate::pass(nullptr);
  m_pOuter = std::exchange(t_pRunningNest, this);
  // The destructor restores the outer nest even if an exception leaves this method.
  const struct Running {
    const DocumentNest* outer;
    ~Running() { t_pRunningNest = outer; }
  } running{m_pOuter};
  readFiles(0, m_nRoots);
  std::set<Document*> roots;
  // So far m_files contains nothing but the roots.
  for (const File& root : m_files)
    if (root.document) roots.insert(root.document);
  const TopLevelDocumentBeingOpened topLevel(roots);
  const Irrevocable irrevocable;
  // Each pass handles the files that the previous one appended. If one root references two files,
  // and one of these a further file, the ranges are [0,1), [1,3) and [3,4). Then begin equals end
  // at 4 and the loop stops. Links back to known files append nothing, so cycles end too.
  for (std::size_t begin = 0, end = m_nRoots; begin != end; begin = std::exchange(end, m_files.size())) {
    for (std::size_t i = begin; i != end; ++i) {
      File& file = m_files[i];
      if (file.state != File::eRead) continue;
      catchInto(file.status, unknownException, [&] { findTargets(file); });
      // This also catches a file that yielded a document but left an error in its status when it
      // was read.
      if (file.status.isError()) file.state = File::eUnreadable;
    }
    readFiles(end, m_files.size());
  }
  // This has to come before connecting, so that no document is registered for a root that fails
  // anyway.
  spreadFailures();
  // A root that an earlier root references is in eConnected by now and is skipped.
  for (std::size_t i = 0; i < m_nRoots; ++i)
    if (m_files[i].state == File::eRead) connect(m_files[i]);
  // This waits for the last root, because connecting any of them may open a target that is looked
  // for here.
  bindUnfollowed();
  dropUnconnected();
}

// ---- Reading ----

void DocumentNest::readFiles(std::size_t begin, std::size_t end) {
  // Threads may share this work because read() changes only the entry it is given, and m_files
  // doesn't grow meanwhile.
  const auto readRange = [this](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i)
      if (m_files[i].state == File::eRead) read(m_files[i]);
  };
  if (m_bParallel && end - begin > 1 && canLoadInParallel())
    parallelFor(IndexRange(begin, end), "_DocumentOpener", readRange);
  else
    readRange(IndexRange(begin, end));
}

void DocumentNest::read(File& file) {
  const FileRequest& request = file.request;
  const auto readOnce = [&] {
    // Without this, the errors of a failed first attempt would remain after a repaired copy was
    // read successfully.
    file.status.clear();
    catchInto(file.status, unknownException,
              [&] { file.document = DocumentImpl::readFile(request, file.key, file.status); });
  };
  readOnce();
  if (!file.document && LinkUtility::repairCopy(request.originalPath, request.path)) readOnce();
  if (file.document) {
    file.busy.emplace(file.document->impl());
    const bool isCopy = request.originalPath != request.path;
    // For a copy this is the path of its source, so that isCycle() can recognize a copy of a
    // document that is on the current path.
    file.original = isCopy ? LinkMgr::get(file.document)->sourceDocPath() : file.key;
    return;
  }
  file.state = File::eUnreadable;
  if (std::string build; Utility::isDocumentCompatibilityError(file.status, build))
    AppLogMgr::appLog(AppLogMgr::eTrace,
                      formatText(L"Failed to load \"%1%\" saved in build: %2%", request.originalPath, build));
}

void DocumentNest::findTargets(File& file) {
  Document* const document = file.document;
  const LinkMgr* const links = LinkMgr::get(document);
  const ChildNodes nodes(file.request.node);
  const auto follow = [&](Reference& reference, FileRequest request) {
    if (request.path.empty()) return reportLinkWithoutFile(*reference.link, file.status);
    reference.target = &fileFor(std::move(request), /*mayBeOpen*/ true);
    // spreadFailures() follows these pointers upwards. They are recorded for each type of link
    // that is followed, so an unreadable target fails its referrer even if the link isn't
    // required.
    reference.target->referrers.push_back(&file);
  };
  // Each stored entry becomes a Reference, even if its link isn't followed, because bind() makes
  // the asset references from this list. An entry without a link is later looked up in the
  // document itself.
  for (auto& stored : std::exchange(document->impl()->pendingRefdAssetInfos(), {})) {
    const std::shared_ptr<LinkInfo> link = links->linkInfo(stored.linkName);
    Reference& reference = file.references.emplace_back(Reference{std::move(stored), link});
    if (!link || !opensItsTarget(*link)) continue;
    if (Document* const recovered = link->toDocument(); recovered && recovered->path().empty()) {
      reference.target = &m_files.emplace_back();  // the document was made in a context, and has no file
      takeOpenDocument(*reference.target, recovered);
      continue;
    }
    follow(reference, requestFor(*link, nodes.of(*link)));
  }
  const DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
  document->setIsConfigMember(metaData->isConfigMember(document->path()));
  // These links have no stored asset reference. Their Reference therefore has no source, by which
  // bind() recognizes them and calls recoverConfiguredDesign().
  if (document->isConfigMember() && document->openedForReferenceinXA())
    for (const auto& [name, link] : links->allLinkInfos())
      if (const std::wstring path = link->resolvedToPath();
          LinkUtility::isRecoveryCDLink(link) && LinkUtility::fileExists(path))
        follow(file.references.emplace_back(Reference{{}, link}), {path, metaData->designFilePath(path)});
}

// Passes failures from targets to referrers, level by level. If A references B and B references
// the unreadable C, first B and then A becomes eFailedBelow. Only files in eRead change, so each
// is added once, and a cycle can't keep the loop going. Documents that were open before stay
// untouched.
void DocumentNest::spreadFailures() {
  std::vector<File*> failed;
  for (File& file : m_files)
    if (file.state == File::eUnreadable) failed.push_back(&file);
  for (std::size_t i = 0; i < failed.size(); ++i)
    for (File* const referrer : failed[i]->referrers)
      if (referrer->state == File::eRead) {
        referrer->state = File::eFailedBelow;
        failed.push_back(referrer);
      }
  // The reasons are collected when all states are final. An unreadable root has its own errors
  // already.
  for (std::size_t i = 0; i < m_nRoots; ++i)
    if (m_files[i].state == File::eFailedBelow) collectFailures(m_files[i], m_files[i].status);
}

// ---- Connecting ----

// Whether a reference to the target would close a cycle. A copy is treated like its original. Cloud designs are an
// exception, because they may use older versions of themselves.
bool DocumentNest::isCycle(const File& target) const {
  // A file that is itself on the path closes a cycle, even a cloud design. The exception below
  // concerns only a different file with the same original.
  if (target.state != File::eRead) return target.state == File::eOnPath;
  return !target.document->isCloud() && m_originalsOnPath.contains(target.original);
}

// Walks the references with an explicit stack instead of recursion, so long chains of documents
// don't use up the call stack. A file is bound and then registered when its last reference has
// been handled, hence after its targets. The files it enters have no failed targets, since
// spreadFailures() has taken such referrers out of eRead.
void DocumentNest::connect(File& root) {
  struct Step {
    File* file;
    std::size_t next;
  };
  std::vector<Step> path;
  const auto enter = [&](File& file) {
    file.state = File::eOnPath;
    path.push_back({&file, 0});
    m_originalsOnPath.insert(file.original);
  };
  enter(root);
  while (!path.empty()) {
    File& file = *path.back().file;
    if (path.back().next == file.references.size()) {
      // Erasing by iterator removes a single entry. Two versions of a cloud design can be on the
      // path with the same original, and erasing by value would drop both.
      m_originalsOnPath.erase(m_originalsOnPath.find(file.original));
      path.pop_back();
      bind(file);
      // The root that the walk started from isn't registered here.
      if (&file != &root) use(file);
      continue;
    }
    Reference& reference = file.references[path.back().next++];
    File* const target = reference.target;
    if (!target) continue;
    // Receivers of events may have opened this file since it was read. Then their document is
    // used, and the one read here is discarded.
    if (target->state == File::eRead)
      if (Document* const open = target->isRoot ? nullptr : registeredDocument(target->request.path, target->key))
        takeOpenDocument(*target, open);
    if (isCycle(*target)) {
      root.status.addWarning(linksToItselfMessage(file.document));
      // The target stays set in the reference, which tells bind() that this unresolved link has
      // been reported already.
      LinkMgrImpl::setUnresolved(*reference.link);
      continue;
    }
    reference.asset = target->document->findInAllAsset(reference.stored.targetAsset);
    const bool isAssetMissing = !reference.asset && reference.stored.source;
    // A missing asset takes precedence over a later version in the message. The flag belongs to
    // the target, so it gets one such warning even if several references or roots lead to it.
    if (!target->isVersionTold && (isAssetMissing || reference.link->wasSavedWithLaterVersion(target->document))) {
      const ClosedAssets& closed = target->document->impl()->closedAssets();
      const ELacking lacking = !isAssetMissing                                 ? ELacking::eVersion
                               : closed.contains(reference.stored.targetAsset) ? ELacking::eClosedAsset
                                                                               : ELacking::eAsset;
      root.status.addWarning(lackingMessage(*reference.link, file.document, lacking));
      target->isVersionTold = true;
    }
    if (isAssetMissing) continue;  // without the asset, nothing would lock the document
    // A file entered here is used when the walk leaves it. One that is connected already is used
    // at once, for each further reference.
    if (target->state == File::eRead)
      enter(*target);
    else
      use(*target);
  }
}

// Turns the stored entries into asset references. The targets have been handled by then, except
// those of links that weren't followed or that close a cycle.
void DocumentNest::bind(File& file) {
  Document* const document = file.document;
  for (Reference& reference : file.references) {
    auto& stored = reference.stored;
    if (!stored.source) {
      if (reference.target && reference.target->isRegistered)
        catchAndAlert([&] { recoverConfiguredDesign(document, reference.link->name(), reference.target->document); });
      continue;
    }
    // Receivers of events may have erased the asset.
    if (!DocumentMgr::get()->impl()->isAssetInMemory(stored.source)) continue;
    if (reference.link) {
      // The asset found by connect() may have been closed by a receiver since then, so it is
      // looked up again.
      if (reference.asset) reference.asset = reference.target->document->findInAllAsset(stored.targetAsset);
      stored.linkName = reference.link->name();
      stored.linkType = reference.link->linkType();
    } else {
      reference.asset = document->findInAllAsset(stored.targetAsset);
      // The stored name matches no link, but the asset is in this document. The reference then
      // becomes an internal one: its link name is cleared, which also prevents the warning about a
      // missing document below.
      if (reference.asset && !std::exchange(stored.linkName, {}).empty())
        AppLogMgr::appLog(AppLogMgr::eWarning, linksToItselfMessage(document));
    }
    const bool isMissing = !reference.link || reference.link->status() == LinkMgmtType::ELinkStatus::eUnresolved;
    if (isMissing && !reference.target && !stored.linkName.empty())  // a cycle causes a warning of its own
      AppLogMgr::appLog(AppLogMgr::eWarning,
                        nestMessage("CouldNotSetReferencedAssetInfo3", "Could not find referenced document\n"));
    // The reference is added even without an asset. It keeps the stored names and revision, by
    // which bindUnfollowed() can find it again.
    XAssetRef* const added =
        stored.source->impl()->addAssetRef(reference.asset, stored.linkName, stored.targetAsset, stored.targetRevision,
                                           stored.useCount, stored.linkType, stored.physicalChange);
    if (QV_CHECK(added, "pXAssetRef") && !isMissing && !reference.target)
      m_unfollowed.push_back({stored.source, stored.linkName, stored.targetAsset});
  }
  file.state = File::eConnected;
  document->impl()->finishOpening();
}

// The first call registers the document and finishes its opening; later calls only announce that
// it is shared. The flag is set before the events are fired, so an open started by a receiver no
// longer finds the file held by this nest.
void DocumentNest::use(File& file) const {
  DocumentEvent event(file.document, Event::eAfter);
  if (std::exchange(file.isRegistered, true)) return DocumentEventSource::get()->fireDocumentSharedForRead(&event);
  if (!file.isRoot) file.document->impl()->use().leaveWindow();
  DocumentMgr::get()->impl()->addDocument(file.document, &file.request.path, /*newIdentity*/ false, /*timeStamp*/ {});
  if (m_bParallel) DocumentEventSource::get()->fireDocumentOpenedInBackground(&event);
  catchAndAlert([&] { file.document->impl()->postOpen(/*isRoot*/ false); });
}

// Some links aren't followed by an open. But if their target is open anyway, the references get it here. Receivers of
// events may have removed some references meanwhile.
void DocumentNest::bindUnfollowed() {
  for (const Unfollowed& one : m_unfollowed) {
    if (!DocumentMgr::get()->impl()->isAssetInMemory(one.source)) continue;
    XAssetRef* const reference = one.source->xAssetRef(one.targetAsset, one.linkName);
    const std::shared_ptr<LinkInfo> link = reference ? reference->link() : nullptr;
    const Document* const document = link ? link->toDocument() : nullptr;
    // If the target isn't open, or lacks the asset, the reference stays unbound.
    if (Asset* const target = document ? document->findInAllAsset(one.targetAsset) : nullptr)
      one.source->impl()->bindAssetRef(reference, target);
  }
}

// Releases the hold on each document, then gets rid of those that weren't connected. A file still
// in eRead was read without trouble but isn't needed, because its root failed or the referenced
// assets are missing in it. The others are closed with their status as the reason. Their entries
// end up without a document.
void DocumentNest::dropUnconnected() {
  for (auto file = m_files.rbegin(); file != m_files.rend(); ++file) {
    file->busy.reset();
    if (!file->document || file->state == File::eConnected) continue;
    DocumentImpl* const document = std::exchange(file->document, nullptr)->impl();
    if (file->state == File::eRead)
      document->discardOpening();
    else
      document->failOpening(file->status, DocumentImpl::timeStamp(file->request.node));
  }
}
}
