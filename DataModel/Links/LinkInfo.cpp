#include "DataModel/Links/LinkInfo.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/Impl/LocalPathLinkResolver.h"
#include "DataModel/Links/Impl/VersionAnswers.h"
#include "DataModel/Links/LinkResolverMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Offline/OfflineFileCache.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/GraphServices.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace Qv {
namespace {
// Serves const and mutable lists alike. The caller must hold m_mutex for as long as it uses the
// iterator, since another thread's insertion or removal could invalidate it.
template <class Attributes>
auto findAttribute(Attributes& attributes, const std::string& key) {
  return std::find_if(attributes.begin(), attributes.end(), [&](const auto& one) { return one.first == key; });
}
}

// ---- Construction ----

LinkInfo::LinkInfo(const std::wstring& name, const std::wstring& fromPath, const std::wstring& toPath, ELinkType type,
                   const std::string& regionId)
    : m_linkType(type), m_name(name), m_fromPath(fromPath), m_toPath(toPath), m_regionId(regionId) {}

LinkInfo::LinkInfo(const std::wstring& name, const std::wstring& fromPath, const std::wstring& toPath, ELinkType type,
                   bool nonVelkornDocLink, const std::string& regionId)
    : LinkInfo(name, fromPath, toPath, type, regionId) {
  m_pathType = EPathType::eNoPath;
  m_bNonVelkornDocLink = nonVelkornDocLink;
}

LinkInfo::LinkInfo(const std::wstring& fromPath, const std::wstring& toPath, const std::wstring& resolvedToPath,
                   EPathType pathType, const std::string& regionId)
    : LinkInfo(L"", fromPath, toPath, ELinkType::eUnknown, regionId) {
  // Has to be set before init, which treats cloud links differently from local ones.
  m_pathType = pathType;
  init(nullptr, resolvedToPath);
}

LinkInfo::LinkInfo(const std::wstring& versionUrn, const std::wstring& resolvedToPath, const std::string& regionId)
    : LinkInfo(nullptr, L"", versionUrn, resolvedToPath, ELinkType::eUnknown, /*persistent*/ false, regionId) {
  QV_CHECK(resolvedToPath.empty() || LinkUtility::fileExists(resolvedToPath),
           "boost::filesystem::exists(resolvedToPath)");
  // The number was taken from the URN by versionUrn. It is 0 if the URN was empty or no number
  // could be read from it.
  QV_CHECK(m_cloudVersionNumber > 0);
}

LinkInfo::LinkInfo(LinkMgr* manager, const std::wstring& name, const std::wstring& toPath,
                   const std::wstring& resolvedToPath, ELinkType type, EPathType pathType, bool persistent,
                   const std::string& regionId)
    : LinkInfo(name, L"", toPath, type, regionId) {
  m_pathType = pathType;
  m_bPersistent = persistent;
  init(manager, resolvedToPath);
}

LinkInfo::LinkInfo(LinkMgr* manager, const std::wstring& name, const std::wstring& versionUrn,
                   const std::wstring& resolvedToPath, ELinkType type, bool persistent, const std::string& regionId)
    : LinkInfo(name, L"", L"", type, regionId) {
  m_bPersistent = persistent;
  // Comes before init, so the URL and the version number are already set when init reads the
  // file's metadata into this link.
  this->versionUrn(versionUrn);
  init(manager, resolvedToPath);
}

LinkInfo::LinkInfo(LinkMgr* manager, const std::wstring& name, Document* target, ELinkType type, EPathType pathType,
                   bool persistent, const std::string& regionId)
    : LinkInfo(name, L"", LinkUtility::originalPathOf(target), type, regionId) {
  QV_CHECK(pathType == EPathType::eCloudFileItem, "ePathType == LinkMgmtType::EPathType::eCloudFileItem");
  m_pathType = pathType;
  m_bPersistent = persistent;
  versionUrn(target->url());
  lineageId(target->lineageId());
  // With the target set first, init takes this document and doesn't search for one by path. It
  // also lets init read the metadata of a configuration member that has no file on disk.
  LinkIndex::setTarget(*this, target);
  init(manager, LinkUtility::filePathOf(target));
}

// The index has been given this object by reference, so it must drop the link before the memory
// goes.
LinkInfo::~LinkInfo() { LinkIndex::forget(*this); }

// Completes the construction. The stored path of a local link isn't changed, since the document that is open at the
// resolved path may belong to another project.
void LinkInfo::init(LinkMgr* manager, const std::wstring& resolvedToPath) {
  // A base that was given to the constructor stays.
  if (manager && m_fromPath.empty()) m_fromPath = manager->sourceDocPath();
  m_resolvedToPath = resolvedToPath;
  if (manager) LinkIndex::setManager(*this, manager);
  if (!resolvedToPath.empty()) {
    const Document* target = m_pToDocument;
    if (LinkUtility::fileExists(resolvedToPath) || (target && target->isConfigMember()))
      DocumentMetaDataMgr::get()->initLinkInfoFromDisk(resolvedToPath, *this);
    // Only a link without a stored path, or a cloud link, looks for the document open at the
    // resolved path. Any other link without a target goes on with null here and keeps its stored
    // path.
    if (!target && (toPath().empty() || m_pathType == EPathType::eCloudFileItem))
      target = DocumentMgr::get()->document(resolvedToPath);
    const std::wstring original = target ? LinkUtility::originalPathOf(target) : std::wstring();
    // While a document is being recovered, it doesn't know yet that it was a copy, and of which file.
    if (target && (toPath().empty() || !LinkUtility::isReferencedFilePath(original))) designFilePath(original);
  }
  // Only persistent links are checked, since they are saved with the document. A document opened
  // from an archive may store paths of referenced copies.
  const Document* const source = manager ? manager->document() : nullptr;
  if (m_bPersistent && source && !source->impl()->flags().openedFromArchive)
    QV_CHECK(!LinkUtility::isReferencedFilePath(toPath()));
}

// The pointer returned for an unmanaged link has no owner and doesn't prolong its life, so nobody
// may keep it longer than the link exists.
std::shared_ptr<LinkInfo> LinkInfo::getSharedPtrToSelf() {
  if (std::shared_ptr<LinkInfo> self = weak_from_this().lock()) return self;
  return {std::shared_ptr<void>(), this};  // this link isn't managed by a shared pointer, so the result doesn't own it
}

// Backups read only the persistent links of documents. So only a change of these has to stop a backup.
void LinkInfo::passGate() const {
  // All callers come here before they lock m_mutex. A backup that is still reading this link needs
  // that lock to finish.
  const LinkMgr* const manager = m_pLinkMgr;
  if (m_bPersistent && manager && manager->document()) AutoSaveGate::pass(nullptr);
}

void LinkInfo::change(std::wstring& storedField, const std::wstring& value) {
  // Setting the same value again returns before the gate, so it doesn't disturb a backup.
  if (read(storedField) == value) return;
  passGate();
  write(storedField, value);
}

void LinkInfo::pathType(EPathType type) {
  if (type == m_pathType) return;
  passGate();
  m_pathType = type;
}

void LinkInfo::status(ELinkStatus status) {
  // The exchange gives each change of the status to exactly one thread, so the index is asked to
  // reconsider only when the value really differs.
  if (m_status.exchange(status) != status) LinkIndex::reconsider(*this);
}

void LinkInfo::linkType(ELinkType type) {
  if (type == m_linkType) return;
  const LinkMgr* const manager = m_pLinkMgr;
  // The types are ordered, and a link with a source document may normally only rise. A lower type
  // is accepted just while a transaction is being undone, redone or aborted. Otherwise the link
  // stays as it is, and the check fails outside of tests.
  if (const Document* const source = manager && type < m_linkType ? manager->document() : nullptr) {
    const TransactionMgr* const transactions = source->transactionMgr();
    if (!transactions || !transactions->isDoingUndoRedoOrAbort()) {
      QV_CHECK(Qv::Test::TestMgr::testing());
      return;
    }
  }
  passGate();
  m_linkType = type;
  // The new type is already set, so whoever is told of the change from here on sees it and not the
  // former one.
  LinkIndex::reconsider(*this);
  removeAttribute(LinkUtility::IndirectLinkAttribute);
  removeAttribute(LinkUtility::PersistCloudLinkAttribute);
}

// Called when the link may have become an indirect link, or may no longer be one.
void LinkInfo::kindChanged() const {
  // Both removeAttribute methods call this for whatever key they erase, addAttribute only for
  // IndirectLinkAttribute.
  if (const LinkMgr* const manager = m_pLinkMgr) manager->impl()->indirectLinksChanged();
}

// ---- Paths ----

void LinkInfo::toPath(const std::wstring& path) {
  QV_CHECK(!m_bPersistent || !LinkUtility::isReferencedFilePath(path),
           "!m_bPersistent || LinkUtility::isReferencedFilePath(toPath) == false");
  designFilePath(path);
}

std::wstring LinkInfo::fullToPath() const {
  // The type, the base and the stored path are read under one lock, so they belong together. With
  // the base "/p/a/main" and the stored path "../b/x", the result leads to "/p/b/x". If no full
  // path can be formed, the stored path is returned unchanged.
  const std::shared_lock lock(m_mutex);
  boost::filesystem::path full;
  if (m_pathType == EPathType::eRelative && PathInfo::getFullPathTo(m_fromPath, m_toPath, full))
    return full.generic_wstring();
  return m_toPath;
}

void LinkInfo::storePath(const std::wstring& original) {
  // An empty relative path means that none could be made, or that the link isn't a relative one.
  // The full path is stored then, and the path type stays.
  const std::wstring relative =
      m_pathType == EPathType::eRelative ? LinkUtility::relativePath(fromPath(), original) : std::wstring();
  write(m_toPath, relative.empty() ? original : relative);
}

void LinkInfo::leadTo(const std::wstring& original) {
  // Written first, because findOriginal below looks for the file with what this link holds.
  // storePath then replaces it by the form that fits the final path type.
  write(m_toPath, original);
  if (m_pathType == EPathType::eNoPath && original.starts_with(L'/')) {
    // If the file is beside the base, its name is enough, even if the file is still to be written.
    const bool isBeside = LinkUtility::relativePath(fromPath(), original) == LinkUtility::fileName(original);
    // With the base "/p/a/main", the original "/p/a/x" is beside it and the type stays. "/q/x"
    // isn't, so unless the search by name finds that very file, the link becomes relative and
    // stores "../../q/x".
    if (!isBeside && !LinkUtility::isSameFile(LocalPathLinkResolver::findOriginal(*this, m_pathType), original))
      m_pathType = EPathType::eRelative;
  }
  storePath(original);
}

void LinkInfo::rebase(const std::wstring& base) {
  const bool isName = m_pathType == EPathType::eNoPath;
  // Must be found before the base changes, since both ways of finding it start from the old base.
  const std::wstring original = isName ? LocalPathLinkResolver::findOriginal(*this, m_pathType) : fullToPath();
  fromPath(base);
  // The file name is kept if it still leads to some file. Otherwise a relative path to the former file replaces it.
  if (isName) {
    // An empty original means that the name led to no file even from the old base, so there is
    // nothing to point to and the name stays.
    if (original.empty() || !LocalPathLinkResolver::findOriginal(*this, m_pathType).empty()) return;
    m_pathType = EPathType::eRelative;
  }
  // A relative link keeps its file but gets a new path. With "x" beside "/p/a/main", a move of the
  // base to "/p/b/main" stores "../a/x".
  storePath(original);
}

void LinkInfo::resolvedToPath(const std::wstring& path) {
  if (path != resolvedToPath()) passGate();
  bool isNew;
  {
    const std::lock_guard lock(m_mutex);
    isNew = path != m_resolvedToPath || m_bResolvedPathIsHint;
    m_resolvedToPath = path;
    m_bResolvedPathIsHint = false;
  }
  // An empty path normally means unresolved. But if the path was already empty and the link has an
  // open target, such as a document without a file, the link stays resolved.
  m_status = path.empty() && (isNew || !m_pToDocument) ? ELinkStatus::eUnresolved : ELinkStatus::eFullyResolved;
  if (!isNew) return;
  LinkIndex::setTarget(*this, nullptr);
  LinkIndex::reconsider(*this);
  toDocument();
}

std::wstring LinkInfo::resolvedToPath_downloadIfNeeded() {
  // Only an unknown status starts the resolvers. After a failure the status is eUnresolved, so
  // later calls return at once and don't repeat a slow search.
  if (m_status == ELinkStatus::eUnknown && !toDocument()) {
    std::wstring path;
    EPathType type = m_pathType;
    if (LinkResolverMgr::get()->getFullPath(getSharedPtrToSelf(), path, type) && !path.empty())
      resolvedToPath(path);
    else
      m_status = ELinkStatus::eUnresolved;
  }
  return resolvedToPath();
}

std::uint64_t LinkInfo::resolvedToPathHash() const { return LinkUtility::filePathHash(resolvedToPath()); }

// ---- The open target ----

Document* LinkInfo::toDocument() const {
  // The target is looked up by path only once and then kept, although the method is const. That is
  // why the link is cast to mutable for the index below.
  if (Document* const target = m_pToDocument) return target;
  if (m_status == ELinkStatus::eUnresolved || read(m_bResolvedPathIsHint)) return nullptr;
  Document* const target = DocumentMgr::get()->impl()->documentAt(resolvedToPath());
  // The document may have begun to close since it was found. The index then refuses it, and the
  // status stays unchanged.
  if (!target || !LinkIndex::setTargetIfOpen(const_cast<LinkInfo&>(*this), target)) return nullptr;
  m_status = ELinkStatus::eFullyResolved;
  return target;
}

void LinkInfo::toDocument(const Document* target) {
  // A closing document is treated like none. The status becomes eUnknown and not eUnresolved, so
  // the link may be resolved again later.
  const bool isOpen = target && !target->isClosing();
  LinkIndex::setTarget(*this, isOpen ? const_cast<Document*>(target) : nullptr);
  m_status = isOpen ? ELinkStatus::eFullyResolved : ELinkStatus::eUnknown;
  if (!isOpen) LinkIndex::reconsider(*this);
}

void LinkInfo::pointAt(const Document* target) {
  std::wstring path = LinkUtility::filePathOf(target);
  {
    const std::lock_guard lock(m_mutex);
    m_resolvedToPath = std::move(path);
    m_bResolvedPathIsHint = false;
  }
  toDocument(target);
}

Document* LinkInfo::resolveToDocument() {
  if (Document* const target = toDocument()) return target;
  const Document* target = read(m_bResolvedPathIsHint) ? nullptr : DocumentMgr::get()->document(resolvedToPath());
  // A local file and its copies elsewhere have the same lineage. So only for a cloud link, the lineage identifies the
  // document.
  if (!target && m_pathType == EPathType::eCloudFileItem && !lineageId().empty()) {
    std::vector<Document*> versions;
    DocumentMgr::get()->documentsByLineage(lineageId(), &versions, /*includeOpening*/ false,
                                           /*skipOpenedForReference*/ false);
    // With two or more open versions of the lineage, it isn't clear which one is meant, so the
    // link stays without a target.
    if (versions.size() == 1) target = versions.front();
  }
  if (target) pointAt(target);
  return m_pToDocument;
}

// ---- Versions ----

EOutOfDateType LinkInfo::getOODState() {
  const IOfflineFileStatus* const offline = IOfflineFileStatus::instance();
  if (!offline) return EOutOfDateType::eUpToDate;
  const DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
  const std::wstring path = resolvedToPath();
  // The largest unsigned value is passed as the local version when the target is neither open nor
  // on disk.
  const unsigned localVersion = toDocument() || LinkUtility::fileExists(path) ? metaData->localFileVersion(path) : ~0u;
  if (VersionPluginsService::get()->isOutOfDate(ToHString(lineageId()), static_cast<unsigned>(cloudFileVersion()),
                                                localVersion) == EOutOfDateType::eOutOfDate)
    return EOutOfDateType::eOutOfDate;
  if (Utility::isConfigVersionsOnDemandEnabled() && metaData->isConfigMember(path)) {
    const bool online = offline->offlineStatus() != IOfflineFileStatus::eOffline;
    if (!IConfigMemberUtil::get()->isConfigMemberOOD(path, online).isUpToDate) return EOutOfDateType::eOutOfDate;
  }
  // Comes last, since it may block. When the time runs out, the failure is logged and the answer
  // from before the lookup is used.
  if (!QV_CHECK(waitForVersionAnswer(),
                "Aborting wait in LinkInfo::isLatestVersion(). This might happen because of network issue. If Problem "
                "persist report!!"))
    AppLogMgr::appLog(AppLogMgr::eFailure, "Aborting wait in LinkInfo::isLatestVersion()");
  return m_bLatestVersion ? EOutOfDateType::eUpToDate : EOutOfDateType::eOutOfDate;
}

// Waits until the application has answered whether the target is the latest version. False when the answer didn't come
// in time. Then the previous answer counts until the next lookup begins.
bool LinkInfo::waitForVersionAnswer() {
  VersionAnswers& answers = VersionAnswers::get();
  std::unique_lock lock(answers.mutex);
  const auto question = m_versionQuestion;
  // The time counts from the beginning of the lookup, not from this call. With the usual limit of
  // 20 seconds, a thread that arrives after 15 waits 5 at most, and one that arrives after 25
  // doesn't wait.
  const bool isAnswered =
      answers.arrived.wait_until(lock, question + answers.longestWait, [this] { return m_bLatestVersionReady.load(); });
  // After a timeout, this keeps later callers from waiting for the same answer. The mutex is
  // released during the wait, so a new lookup may have begun meanwhile. That one must stay open,
  // hence the comparison.
  if (m_versionQuestion == question) m_bLatestVersionReady = true;
  return isAnswered;
}

bool LinkInfo::isLatestVersion() { return getOODState() != EOutOfDateType::eOutOfDate; }

void LinkInfo::isLatestVersion(bool latest) {
  // Stored before the ready flag is raised, so a thread that sees the flag also finds the new
  // answer.
  m_bLatestVersion = latest;
  if (m_bLatestVersionReady.exchange(true)) return;
  // The flag was raised without the mutex. Taking it now ensures that a waiter which has just seen
  // the old flag is already asleep when the notification comes. Otherwise it would sleep until its
  // time runs out.
  const std::lock_guard lock(VersionAnswers::get().mutex);
  VersionAnswers::get().arrived.notify_all();
}

void LinkInfo::isLatestVersionReady(bool ready) {
  // Ending a lookup without a new answer confirms the previous one and wakes the waiting threads.
  if (ready) return isLatestVersion(m_bLatestVersion);
  // The start time and the flag change together under the mutex, so a waiter can't combine a new
  // lookup with an old deadline.
  const std::lock_guard lock(VersionAnswers::get().mutex);
  m_versionQuestion = std::chrono::steady_clock::now();
  m_bLatestVersionReady = false;
}

static bool awaitsEntities(const Document* document) {
  for (const Asset* const asset : document->impl()->collectAllAssets())
    for (unsigned i = 0; i < asset->segments(); ++i)
      if (asset->segment(i)->impl()->awaitsAny()) return true;
  return false;
}

// Whether all assets are loaded, so that all references are known. Assets that aren't loaded, or are closed, may still
// need a later version of the target.
static bool isLoaded(const LinkMgr* links) {
  const Document* const document = links ? links->document() : nullptr;
  // A link without a manager or document has no assets that could still wait for something, so it
  // counts as loaded.
  return !document || (document->impl()->closedAssets().all().empty() &&
                       std::ranges::all_of(document->impl()->collectAllAssets(), &Asset::fullyInitialized));
}

static std::uint32_t shortened(const boost::uuids::uuid& version) {
  // Takes the first four bytes in the byte order of the machine. The copy avoids reading the bytes
  // through a pointer of another type.
  std::uint32_t start;
  std::memcpy(&start, version.data, sizeof start);
  return start;
}

// Whether the target is older than the saved version: it neither is that version nor was made from it. A copied
// document begins a new list of versions. So if the first versions differ, nothing can be said, and the result is
// false.
static bool lacks(const Document* target, std::uint64_t savedVersion) {
  // The upper half of savedVersion is the shortened first version, the lower half the shortened
  // last one. If A and C were saved, a target with the versions A, B lacks C, so the result is
  // true. With A, B, C, D it is false, since C is among them. A target that begins with another
  // version than A gives false too.
  const std::vector<boost::uuids::uuid>& versions = target->previouslySavedVersions();
  const auto isLast = [last = static_cast<std::uint32_t>(savedVersion)](const boost::uuids::uuid& version) {
    return shortened(version) == last;
  };
  // The search begins at the end, since the version is usually one of the last.
  return !versions.empty() && shortened(versions.front()) == savedVersion >> 32 &&
         std::none_of(versions.rbegin(), versions.rend(), isLast);
}

// If the target lacks entities that references wait for, the link still names the versions that had them.
LinkInfo::TargetVersions LinkInfo::targetVersionsToSave() const {
  const Document* const target = toDocument();
  // Without an open target, or while another thread works with it, its versions can't be read
  // here. The versions from the last time are passed on unchanged.
  if (!target || Occupation::isWithOtherThread(target)) return m_targetVersions;
  const std::vector<boost::uuids::uuid>& versions = target->previouslySavedVersions();
  if (versions.empty()) return {};
  TargetVersions needed;
  // If A and C were saved and the target now has only A, B, the entry for C is kept as long as
  // references wait for entities or assets are still unloaded. The entry for B is added below in
  // any case. Once everything is loaded and nothing waits, the entry for B alone remains.
  if (wasSavedWithLaterVersion(target) && (awaitsEntities(target) || !isLoaded(m_pLinkMgr)))
    std::ranges::copy_if(m_targetVersions, std::back_inserter(needed),
                         [target](std::uint64_t version) { return lacks(target, version); });
  needed.push_back(std::uint64_t{shortened(versions.front())} << 32 | shortened(versions.back()));
  return needed;
}

bool LinkInfo::wasSavedWithLaterVersion(const Document* target) const {
  return std::ranges::any_of(m_targetVersions, [target](std::uint64_t version) { return lacks(target, version); });
}

bool LinkInfo::linkedFileModified() { return LinkResolverMgr::get()->linkedFileModified(getSharedPtrToSelf()); }
void LinkInfo::updateLinkToLatestVersion() { LinkResolverMgr::get()->updateLinkToLatestVersion(getSharedPtrToSelf()); }

// ---- Attributes ----

std::size_t LinkInfo::numAttributes() const {
  const std::shared_lock lock(m_mutex);
  return m_attributeVec.size();
}

std::string LinkInfo::attributeKey(std::size_t index) const {
  // Works on one list from the check to the access, so a removal by another thread can't come
  // between them.
  const Attributes all = attributes();
  return QV_CHECK(index < all.size(), "index < m_attributeVec.size()") ? all[index].first : std::string();
}

std::wstring LinkInfo::attributeValue(std::size_t index) const {
  const Attributes all = attributes();
  return QV_CHECK(index < all.size(), "index < m_attributeVec.size()") ? all[index].second : std::wstring();
}

std::wstring LinkInfo::attributeValue(const std::string& key) const {
  QV_CHECK(!key.empty());
  const std::shared_lock lock(m_mutex);
  const auto found = findAttribute(m_attributeVec, key);
  return found == m_attributeVec.end() ? std::wstring() : found->second;
}

bool LinkInfo::attributeExists(const std::string& key) const {
  QV_CHECK(!key.empty());
  const std::shared_lock lock(m_mutex);
  return findAttribute(m_attributeVec, key) != m_attributeVec.end();
}

void LinkInfo::takeAttributes(const LinkInfo& source) {
  // Adds and replaces only. Attributes that the source doesn't have stay in this link.
  for (const auto& [key, value] : source.attributes()) addAttribute(key, value);
  m_targetVersions = source.m_targetVersions;
}

void LinkInfo::addAttribute(const std::string& key, const std::wstring& value) {
  if (attributeExists(key) && attributeValue(key) == value) return;
  passGate();
  std::unique_lock lock(m_mutex);
  // Searched again under the exclusive lock, since another thread may have added or removed the
  // key after the test above.
  const auto found = findAttribute(m_attributeVec, key);
  if (found == m_attributeVec.end())
    m_attributeVec.emplace_back(key, value);
  else
    found->second = value;
  // Unlocked before the index and the manager are told, because they may read the attributes of
  // this link, which takes the same mutex.
  lock.unlock();
  if (key == LinkUtility::IndirectLinkAttribute) kindChanged();
  if (key == "LineageUrn") LinkIndex::noteLineage(*this);
}

void LinkInfo::removeAttribute(const std::string& key) {
  if (!attributeExists(key)) return;
  passGate();
  const std::lock_guard lock(m_mutex);
  // The key may have disappeared between the first test and this lock.
  const auto found = findAttribute(m_attributeVec, key);
  if (found == m_attributeVec.end()) return;
  m_attributeVec.erase(found);
  kindChanged();
}

void LinkInfo::removeAttribute(std::size_t index) {
  passGate();
  std::unique_lock lock(m_mutex);
  const bool exists = index < m_attributeVec.size();
  if (exists) m_attributeVec.erase(m_attributeVec.begin() + static_cast<std::ptrdiff_t>(index));
  lock.unlock();
  if (QV_CHECK(exists, "index < m_attributeVec.size()")) kindChanged();
}

std::wstring LinkInfo::lineageId() {
  const std::wstring urn = lineageUrn();
  if (urn.empty()) return attributeValue("LineageId");
  // Copies the URN into the older attribute, although this is a getter. While something is lent to
  // a backup the copy is left out, because the setter would have to pass the gate. The result is
  // the same either way.
  if (!AutoSaveGate::isAnythingLent()) lineageId(urn);
  return urn;
}

void LinkInfo::versionUrn(const std::wstring& url) {
  if (url == versionUrn()) return;
  QV_CHECK(url.empty() || foldedCase(url).find(L"version") != std::wstring::npos,
           "url.empty() || boost::icontains(url, _DNGH(\"version\")) == true");
  // An open document with another URL is a different version, so it can't stay the target of this
  // link.
  if (const Document* const target = m_pToDocument; target && target->url() != url)
    LinkIndex::setTarget(*this, nullptr);
  addAttribute("URL", url);
  takeVersionNumber(url);
}

void LinkInfo::takeVersionNumber(const std::wstring& versionUrn) {
  // Stays 0 when the URN is empty or can't be read. The failures of the standard number
  // conversions are logic errors, so such a URN only leads to a warning.
  m_cloudVersionNumber = 0;
  if (versionUrn.empty()) return;
  try {
    m_cloudVersionNumber = static_cast<int>(LinkUtility::versionNumFromVersionURI(ToHString(versionUrn)));
  } catch (const std::logic_error&) {
    AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"Failed to extract version from uri: %1%", versionUrn));
  }
}

boost::uuids::uuid LinkInfo::linkedAssetGUID() const {
  const std::wstring text = attributeValue("linkedAssetGUID");
  // Missing or malformed text gives the nil UUID, so callers needn't expect an exception.
  return isValidUUID(text) ? fromString(text) : boost::uuids::uuid();
}

void LinkInfo::setLinkedAssetGUID(const boost::uuids::uuid& guid) { addAttribute("linkedAssetGUID", fromUuid(guid)); }

void LinkInfo::setLinkedConfigRowId(const std::wstring& id) {
  if (id.empty())
    removeAttribute(LinkedToConfigurationAttribute);
  else
    addAttribute(LinkedToConfigurationAttribute, id);
}

std::wstring LinkInfo::linkedFactoryLineageUrl() {
  std::wstring url = attributeValue(LinkedFactoryLineageUrlAttribute);
  if (!url.empty() || !isLinkedToConfiguration()) return url;
  // A URL that was found is stored as an attribute, so the next call returns it without asking
  // again. After a failure nothing is stored, and the next call tries once more.
  if (!IConfigMemberUtil::get()->getLinkedFactoryLineageUrl(this, url)) return {};
  setLinkedFactoryLineageUrl(url);
  return url;
}

void LinkInfo::setLinkedFactoryLineageUrl(const std::wstring& url) {
  if (url.empty()) return removeAttribute(LinkedFactoryLineageUrlAttribute);
  addAttribute(LinkedFactoryLineageUrlAttribute, url);
  // With a current URL, the note that resetLinkedFactoryLineageUrl left about the former one is
  // obsolete.
  removeAttribute(OldLinkedFactoryLineageIdAttribute);
}

void LinkInfo::resetLinkedFactoryLineageUrl() {
  const std::wstring url = attributeValue(LinkedFactoryLineageUrlAttribute);
  if (url.empty()) return;
  // Keeps only what follows the last colon: "urn:a:b7" becomes "OldFactoryLineageId_b7". Without a
  // colon, rfind returns npos, adding 1 gives 0, and the whole URL is kept.
  addAttribute(OldLinkedFactoryLineageIdAttribute, L"OldFactoryLineageId_" + url.substr(url.rfind(L':') + 1));
  removeAttribute(LinkedFactoryLineageUrlAttribute);
}

MissingXRefUtil::MissingLinkData LinkInfo::unresolvedLinkReasonAndDetails() const {
  return MissingXRefUtil::MissingLinkData(attributeValue(MissingXRefUtil::unresolvedLinkReasonAndDetailsAttribute()));
}

void LinkInfo::unresolvedLinkReasonAndDetails(const MissingXRefUtil::MissingLinkData& data) {
  addAttribute(MissingXRefUtil::unresolvedLinkReasonAndDetailsAttribute(), ToIString(data.convertToStr()));
}
}
