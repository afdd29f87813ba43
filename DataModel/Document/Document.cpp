/*
 * Carries out the public calls on an open document, mostly by passing them to the DocumentImpl
 * that the constructor makes and the destructor deletes. The document's state lives in that
 * object, so two calls that seem unrelated here may read and change the same data. What is decided
 * here is mainly which asset wins a search, which checks come before a change of path or the end
 * of the history, and how several stored values combine into one answer. Cloud and project data
 * are looked up by path in other services, and saves go to DocumentSaver. A successful close()
 * ends the use of the document, so callers must drop their pointers then.
 */
#include "DataModel/Document/Document.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/DocumentSaver.h"
#include "DataModel/Offline/ROInspectors.h"
#include "DataModel/Stream/JsonDocReferenceUrnsStream.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Graph/GraphServices.h"

#include <algorithm>

namespace Qv {
namespace {
DocumentMetaDataMgr* metaData() { return DocumentMetaDataMgr::get(); }

// Returns the first match in the order of the vector, so among assets with equal names or types
// the earlier one wins. The predicates used in this file dereference each asset, so the vector
// must not contain null.
template <class Fits>
Asset* findIn(const std::vector<Asset*>& assets, Fits fits) {
  const auto found = std::find_if(assets.begin(), assets.end(), fits);
  return found == assets.end() ? nullptr : *found;
}

// The lambda holds a reference to the name, not a copy. Use it within the statement that calls
// hasName(), as the callers here do. A stored lambda could outlive the string.
auto hasName(const std::wstring& name) {
  return [&name](const Asset* asset) { return equalIgnoreCase(asset->name(), name); };
}

// Keeps duplicates. The two arguments must be different vectors, because insert() can't take a
// range from the vector that it is changing.
void append(std::vector<Asset*>& assets, const std::vector<Asset*>& more) {
  assets.insert(assets.end(), more.begin(), more.end());
}
}

QV_IMPLEMENT_INTERFACE(Document, "Qv::Document")

const std::wstring Document::defaultDescription =
    StringTable::getLocalizedString("QvDataModel", "DocumentInitialLabel", "Item created");

// Atomic, so that one thread can read the count while another makes or deletes a document.
std::atomic<std::int32_t> Document::s_nObjectCount = 0;
int Document::getObjectCount() { return s_nObjectCount; }

// DocumentImpl receives `this` before the body of the constructor runs, when m_pImpl isn't set
// yet. So its constructor must not call Document methods that go through m_pImpl. The inspectors
// are made afterwards, when such calls work.
Document::Document(DocumentType* type, const std::wstring& path) : m_pImpl(new DocumentImpl(this, type, path)) {
  ROInspectorFactoryManager::get()->createROInspectorsForDocument(this);
}

// onPreDeletion() must come before the delete. Nearly every method goes through m_pImpl, so
// whatever runs in onPreDeletion() can still ask the document about itself only while the
// implementation exists.
Document::~Document() {
  onPreDeletion();
  delete m_pImpl;
}

// The result is never null if classType() isn't. The general class type is used in two cases: the
// document has no type, or its type has no interface id.
const char* Document::factoryId() const {
  const char* const id = documentType() ? documentType()->interfaceId() : nullptr;
  return id ? id : vtok::core::Document::classType();
}

unsigned Document::latestPersistedVersion() { return 20; }

// ---- Identity and state ----

DocumentType* Document::documentType() const { return m_pImpl->documentType(); }
void Document::documentType(DocumentType* type) { m_pImpl->documentType(type); }
const boost::uuids::uuid& Document::identifier() const { return m_pImpl->identifier(); }
void Document::identifier(const boost::uuids::uuid& identifier, bool updateRegistry) {
  m_pImpl->identifier(identifier, updateRegistry);
}
const boost::uuids::uuid& Document::currentVersion() const { return m_pImpl->currentVersion(); }
const std::vector<boost::uuids::uuid>& Document::previouslySavedVersions() const {
  return m_pImpl->previouslySavedVersions();
}
// Looks only at the list of saved versions and doesn't compare currentVersion(). A current version
// that isn't in that list yet gives false.
bool Document::isDescendedFrom(const boost::uuids::uuid& version) const {
  const auto& earlier = m_pImpl->previouslySavedVersions();
  return std::find(earlier.begin(), earlier.end(), version) != earlier.end();
}
unsigned Document::persistedVersion() const { return m_pImpl->persistedVersion(); }
std::uint64_t Document::lastSavedSoftwareVersion() const { return m_pImpl->lastSavedSoftwareVersion(); }
unsigned Document::sessionWideID() const { return m_pImpl->sessionWideID(); }
bool Document::isBinary() const { return m_pImpl->isBinary(); }
bool Document::isOnDisk() const { return m_pImpl->isOnDisk(); }
// The gate is passed before the flag changes, so whatever runs there still sees the old value of
// isOnDisk().
void Document::onDisk(bool onDisk) {
  AutoSaveGate::pass(this);
  m_pImpl->onDisk(onDisk);
}
bool Document::isRecoveredFile() const { return m_pImpl->isRecoveredFile(); }
void Document::clearRecoveryFlag() { m_pImpl->isRecoveredFile(false); }
bool Document::documentOpening() const { return m_pImpl->documentOpening(); }
// The same state as isClosing() under a second name. Change both together, or callers will get
// different answers about one close.
bool Document::documentClosing() const { return m_pImpl->isClosing(); }
bool Document::isClosing() const { return m_pImpl->isClosing(); }
bool Document::documentSaving() const { return m_pImpl->documentSaving(); }
// Makes a getter and a setter with the name `operation` for one field of flags(). The two names
// may differ: isUnlockNeeded() reads `unlockNeeded`. The setter only assigns, and doesn't call
// markChange().
#define QV_FLAG(operation, flag)                                     \
  bool Document::operation() const { return m_pImpl->flags().flag; } \
  void Document::operation(bool newValue) { m_pImpl->flags().flag = newValue; }
QV_FLAG(allowEditsToReadOnly, allowEditsToReadOnly)
QV_FLAG(supportsMultiWindow, supportsMultiWindow)
QV_FLAG(managedByCommand, managedByCommand)
QV_FLAG(openedForTranslation, openedForTranslation)
QV_FLAG(isSkipLoadingRefedAssetInfo, skipLoadingRefedAssetInfo)
QV_FLAG(isUnlockNeeded, unlockNeeded)
QV_FLAG(isNoGraphics, noGraphics)
QV_FLAG(needsManualAutoSave, needsManualAutoSave)
#undef QV_FLAG
bool Document::isNoUI() const { return m_pImpl->flags().noUI || m_pImpl->flags().noGraphics; }
// Sets only `noUI`, while the getter also looks at `noGraphics`. So after isNoGraphics(true) and
// isNoUI(false), isNoUI() still returns true.
void Document::isNoUI(bool noUI) { m_pImpl->flags().noUI = noUI; }
const std::wstring& Document::description() const { return m_pImpl->description(); }
void Document::description(const std::wstring& description) { m_pImpl->description(description); }
std::wstring Document::toString(bool trimmed) const { return m_pImpl->toString(trimmed); }

// ---- Change state ----

EChangeType Document::changeType() const { return m_pImpl->changeType(); }
void Document::markChange(EChangeType type, bool newVersion) { m_pImpl->markChange(type, newVersion); }
void Document::markDirty(bool newVersion) { m_pImpl->markChange(EChangeType::eDirty, newVersion); }
void Document::clearChange(bool newVersion) { m_pImpl->clearChange(newVersion); }
bool Document::isDirty(bool askAdapters) const { return m_pImpl->isDirty(askAdapters); }
bool Document::isSmudge() const { return m_pImpl->isSmudge(); }
bool Document::needsAutoSave() const { return m_pImpl->needsAutoSave(); }

// ---- Named locks ----

void Document::addLock(const std::wstring&) { m_pImpl->use().addOwnLock(); }
// The name is not passed on, neither here nor in addLock(). Releasing "A" is therefore the same
// call as releasing "B", and each caller must release exactly as often as it has locked. Since the
// release of the last lock closes the document, don't use the document afterwards unless another
// lock is known to hold it.
void Document::releaseLock(const std::wstring&) { m_pImpl->use().releaseOwnLock(/*closing*/ true); }
unsigned Document::lockCount() const { return m_pImpl->use().lockCount(); }

// ---- Transactions ----

TransactionMgr* Document::transactionMgr() const { return m_pImpl->transactionMgr(); }
bool Document::isTransacting() const { return m_pImpl->isTransacting(); }
bool Document::startTransacting() { return m_pImpl->startTransacting(); }
bool Document::stopTransacting() {
  // The check comes first, and && skips the rest when it fails. So a document that is occupied
  // keeps its history, and the caller just gets false.
  return Occupation::permits(Occupation::eStopTransacting, this) && m_pImpl->stopTransacting();
}

// ---- Assets ----

unsigned Document::assets() const { return static_cast<unsigned>(m_pImpl->assets().size()); }
// The index isn't checked, and one that is too large is undefined behaviour. Take care with
// assets() - 1: the count is unsigned, so for a document without visible assets this is a huge
// number and not -1.
Asset* Document::asset(unsigned index) const { return m_pImpl->assets()[index]; }
Asset* Document::asset(const boost::uuids::uuid& guid) const { return m_pImpl->asset(guid, /*hidden*/ false); }
Asset* Document::asset(const std::wstring& name) const { return findIn(m_pImpl->assets(), hasName(name)); }
unsigned Document::hiddenAssets() const { return static_cast<unsigned>(m_pImpl->hiddenAssets().size()); }
Asset* Document::hiddenAsset(unsigned index) const { return m_pImpl->hiddenAssets()[index]; }
Asset* Document::hiddenAsset(const boost::uuids::uuid& guid) const { return m_pImpl->asset(guid, /*hidden*/ true); }
Asset* Document::hiddenAsset(const std::wstring& name) const { return findIn(m_pImpl->hiddenAssets(), hasName(name)); }
// The upper limit for allAsset(). With 3 visible and 2 hidden assets the count is 5: indices 0 to
// 2 are visible assets, 3 and 4 hidden ones.
unsigned Document::allAssets() const { return assets() + hiddenAssets(); }
Asset* Document::allAsset(unsigned index) const { return m_pImpl->allAsset(index); }
// The hidden assets are searched only when no visible asset has the identifier.
Asset* Document::findInAllAsset(const boost::uuids::uuid& guid) const {
  Asset* const visible = asset(guid);
  return visible ? visible : hiddenAsset(guid);
}
// Three passes: a visible asset with exactly this name, then a visible one that begins with it,
// then a hidden one that begins with it. Hidden assets get no exact pass. So for "Body", a visible
// "Body_2" wins over a hidden "Body", and among hidden assets the first in the list wins, even if
// a later one matches exactly.
Asset* Document::bestAsset(const std::wstring& start) const {
  if (Asset* const exact = asset(start)) return exact;
  const auto begins = [&](const Asset* asset) { return startsWithIgnoreCase(asset->name(), start); };
  Asset* const visible = findIn(m_pImpl->assets(), begins);
  return visible ? visible : findIn(m_pImpl->hiddenAssets(), begins);
}
Asset* Document::findAsset(const std::string& type) const {
  return findIn(m_pImpl->assets(),
                [&](const Asset* asset) { return equalIgnoreCase(asset->assetTypeIdentifier(), type); });
}
// Compares pointers, whereas the overload above compares identifiers without regard to case. A
// null type isn't rejected: it finds the first visible asset that has no type itself.
Asset* Document::findAsset(const AssetType* type) const {
  return findIn(m_pImpl->assets(), [&](const Asset* asset) { return asset->assetType() == type; });
}
std::vector<Asset*> Document::findAssets(const std::string& type, const std::string& subType) const {
  // The raw pointer to the sub type is needed only during this call. If the manager returns a
  // temporary shared pointer, that lives until the end of the whole statement, and so long enough.
  return m_pImpl->findAssets(AssetTypeMgr::get()->assetType(type), AssetSubTypeMgr::get().assetSubType(subType).get(),
                             /*includeSubTypes*/ true);
}
// The conversion to std::string must stay explicit. If `subType` were passed on as it is, this
// overload would call itself without end. It must not be null, since a std::string can't be made
// from a null pointer.
std::vector<Asset*> Document::findAssets(const std::string& type, const char* subType) const {
  return findAssets(type, std::string(subType));
}
std::vector<Asset*> Document::findAssets(const std::string& type, bool includeSubTypes) const {
  return findAssets(AssetTypeMgr::get()->assetType(type), includeSubTypes);
}
// The result follows the order of `types`, and within one type the order of the single search.
// Nothing removes duplicates: if a type is listed twice, its assets appear twice. An empty list
// gives an empty result.
std::vector<Asset*> Document::findAssets(const std::vector<std::string>& types, bool includeSubTypes) const {
  std::vector<Asset*> found;
  for (const std::string& type : types) append(found, findAssets(type, includeSubTypes));
  return found;
}
std::vector<Asset*> Document::findAssets(const AssetType* type,
                                         const std::shared_ptr<const AssetSubType>& subType) const {
  // get() selects the overload with a plain pointer. An empty shared pointer is passed on as null.
  return findAssets(type, subType.get());
}
std::vector<Asset*> Document::findAssets(const AssetType* type, const AssetSubType* subType) const {
  return m_pImpl->findAssets(type, subType, /*includeSubTypes*/ true);
}
// Takes the default sub type in place of a given one, and lets the caller decide about
// `includeSubTypes`. The overloads that receive a sub type pass true instead.
std::vector<Asset*> Document::findAssets(const AssetType* type, bool includeSubTypes) const {
  return m_pImpl->findAssets(type, AssetSubTypeMgr::get().defaultSubType().get(), includeSubTypes);
}
Asset* Document::findAssetInRefdDocuments(const boost::uuids::uuid& guid) const {
  return m_pImpl->findAssetInRefdDocuments(guid);
}
Asset* Document::activeAsset() const { return m_pImpl->activeAsset(); }
bool Document::activeAsset(Asset* asset) { return m_pImpl->activeAsset(asset); }
bool Document::hasDirtyAsset(bool askAdapters) const { return m_pImpl->hasDirtyAsset(askAdapters); }
bool Document::hasSmudgeAsset() const { return m_pImpl->hasSmudgeAsset(); }
std::wstring Document::uniqueAssetName(const std::wstring& name) const { return m_pImpl->uniqueAssetName(name); }
// Uses the name of the type as the wanted name. For a type named "Body", the second asset gets
// "Body_2". The type must not be null.
std::wstring Document::uniqueAssetName(const AssetType* type) const { return m_pImpl->uniqueAssetName(type->name()); }

// ---- Cloud identity and properties ----

std::wstring Document::lineageId() const { return m_pImpl->lineageId(); }
// The new id is random, so the document no longer shares its lineage id with earlier versions of
// the design.
void Document::resetLineageId() { m_pImpl->lineageId(fromUuid(UuidGenerator::generateRandomUuid())); }
std::wstring Document::lineageUrl() const { return m_pImpl->lineageUrl(); }
void Document::lineageUrl(const std::wstring& url) { m_pImpl->lineageUrl(url); }
std::wstring Document::url() const { return m_pImpl->url(); }
void Document::url(const std::wstring& url) { m_pImpl->url(url); }
bool Document::isCloud() const { return m_pImpl->isCloud(); }
void Document::isCloud(bool cloud) { m_pImpl->isCloud(cloud); }
// Asks the version service about url(), while isTipVersion() asks Utility about the document
// itself. These are separate sources, so don't replace one by the other.
bool Document::isCloudTipVersion() const { return VersionPluginsService::get()->isCloudTip(ToHString(url())); }
bool Document::isTipVersion() const { return !Utility::hasNewerVersion(this); }
// Like the other methods here that use metaData(), this keeps nothing in the document and looks up
// path() at each call. After the path has changed, they answer for the new path, and without a
// path they ask with an empty one.
std::wstring Document::factoryLineageUrl() const { return metaData()->factoryLineageUrl(path()); }
std::wstring Document::factoryVersionUrl() const {
  return IConfigMemberUtil::get()->getConfigDesignVersionUrnFromConfigMember(path(), false);
}
std::wstring Document::factoryLocalPath() const { return metaData()->factoryLocalPath(path()); }
unsigned Document::localFileVersion() const { return metaData()->localFileVersion(path()); }
std::wstring Document::configRowID() const { return metaData()->configRowID(path()); }
std::wstring Document::projectId() const { return metaData()->projectId(path()); }
std::wstring Document::projectName() const { return metaData()->projectName(path()); }
std::wstring Document::parentFolderUrn() const { return m_pImpl->parentFolderUrn(); }
void Document::parentFolderUrn(const std::wstring& urn) { m_pImpl->parentFolderUrn(urn); }
// Makes a getter and a setter for one field of DocumentImpl::Guarded. Access goes through get()
// and set() with a pointer to the member, so don't reach for the field directly. The getter
// returns a copy, which a later set doesn't change. `setter` is the whole signature, and its
// parameter must be called newValue, because the body uses that name.
#define QV_GUARDED(getter, setter, T, value)                                               \
  auto Document::getter() const->T { return m_pImpl->get(&DocumentImpl::Guarded::value); } \
  void Document::setter { m_pImpl->set(&DocumentImpl::Guarded::value, newValue); }
QV_GUARDED(sourceLineageUrn, sourceLineageUrn(const std::string& newValue), std::string, sourceLineageUrn)
QV_GUARDED(sourceVersionUrn, sourceVersionUrn(const std::string& newValue), std::string, sourceVersionUrn)
QV_GUARDED(newRootPartNumber, newRootPartNumber(const std::string& newValue), std::string, newRootPartNumber)
QV_GUARDED(resolutionTime, setResolutionTime(const std::string& newValue), std::string, resolutionTime)
QV_GUARDED(composition, setComposition(eComposition newValue), eComposition, composition)
bool Document::isConfiguredDesign(bool flag) const {
  // Asks the utility at each call. isConfigMember() below is different: it returns what
  // setIsConfigMember() has stored.
  return IConfigMemberUtil::get()->isConfigurationDesign(*this, flag);
}
QV_GUARDED(isConfigMember, setIsConfigMember(bool newValue), bool, configMember)
#undef QV_GUARDED
bool Document::openedAtHistoricalTime() const {
  // One copy is taken for all three tests, so they judge the same value even if it is set again in
  // the meantime.
  const std::string time = resolutionTime();
  // Any other text counts as a historical time, without a check that it is one. The comparison is
  // exact: "NOW" gives false, but "now" would give true.
  return !time.empty() && time != "NOW" && time != "UNDEFINED";
}
// A dirty document only hides the stored flag and doesn't clear it. If a gated document becomes
// dirty and is then marked clean, it is gated again. A smudged document can be gated, since only
// eDirty is excluded.
bool Document::isGated() const {
  return changeType() != EChangeType::eDirty && m_pImpl->get(&DocumentImpl::Guarded::gated);
}
void Document::setGated(bool gated) { m_pImpl->set(&DocumentImpl::Guarded::gated, gated); }
bool Document::nonOrvidaCADFile() const { return metaData()->isNonOrvidaCADFile(path()); }
NonOrvidaDocumentType Document::nonOrvidaCADFileType() const { return m_pImpl->nonOrvidaCADFileType(); }
const std::string& Document::nonOrvidaCADFileMimeType() const { return m_pImpl->nonOrvidaCADFileMimeType(); }
const std::map<std::string, std::string>& Document::customFlags() const { return m_pImpl->customFlags(); }
// An unknown key and a key with an empty value both give an empty string. Search customFlags() to
// tell them apart. find() is used because operator[] would add the missing key.
std::string Document::getCustomFlag(const std::string& key) const {
  const auto found = m_pImpl->customFlags().find(key);
  return found == m_pImpl->customFlags().end() ? std::string() : found->second;
}
// Replaces an earlier value. An empty value doesn't remove the flag: the key stays in
// customFlags() until removeCustomFlag() is called.
void Document::setCustomFlag(const std::string& key, const std::string& value) { m_pImpl->customFlags()[key] = value; }
void Document::removeCustomFlag(const std::string& key) { m_pImpl->customFlags().erase(key); }
const JSONNode& Document::getPropertiesData() const { return *m_pImpl->properties(); }
void Document::setPropertiesData(const JSONNode& data) {
  // Equal data leaves the stored block in place, so references from getPropertiesData() stay valid
  // in that case. This also covers a caller that passes such a reference back.
  if (!(data == getPropertiesData())) m_pImpl->properties(data);
}
// Merges into a copy and then replaces the whole block, so the stored block isn't changed while
// somebody reads it. There is no test for equality as in setPropertiesData(): the block is
// replaced even if `data` adds nothing.
void Document::addPropertiesData(const JSONNode& data) {
  JSONNode all = getPropertiesData();
  all.merge(data);
  m_pImpl->properties(std::move(all));
}
const JSONNode& Document::getComponentReferenceData() const { return *m_pImpl->componentReferenceData(); }
void Document::setComponentReferenceData(const JSONNode& data) {
  if (!(data == getComponentReferenceData())) m_pImpl->componentReferenceData(std::make_shared<const JSONNode>(data));
}
// Stores an empty node and not a null pointer, because getComponentReferenceData() dereferences
// the pointer without a check.
void Document::resetComponentReferenceData() { m_pImpl->componentReferenceData(std::make_shared<const JSONNode>()); }
std::vector<std::string> Document::getComponentReferencedUrns() const {
  return JsonDocReferenceUrnsStream::getUrns(getComponentReferenceData());
}
void Document::syncCloudDocProperties(const std::wstring& path) { m_pImpl->syncCloudDocProperties(path); }

// ---- Read-only status ----

bool Document::isReadOnly() const { return m_pImpl->isReadOnly(); }
bool Document::isReadOnly(ROType type) const { return m_pImpl->isReadOnly(type); }
std::map<ROType, bool> Document::getReadOnlyStatus() const { return m_pImpl->getReadOnlyStatus(); }
// Covers three reasons: the file system, the folder permission and a sample file. A document that
// is read-only for another reason, such as eReservationsOff, gives false here although
// isReadOnly() may be true.
bool Document::isReadOnlyOnDisk() const { return isReadOnly(ROType::eFileSystem) || isReadOnlyCloudFile(); }
bool Document::isReadOnlyCloudFile() const {
  return isReadOnly(ROType::eFolderPermission) || isReadOnly(ROType::eSampleFile);
}
// Whether the document is a copy that no save may write, since the next open of an assembly may replace it. A shared
// copy that was opened on its own doesn't know its original, so its path is checked too. A document that was made in a
// context has no original either. But as soon as it is saved, it has a file of its own.
bool Document::isReadOnlyRefdDoc() const {
  const std::wstring& original = originalPath();
  // For a document that was opened normally, originalPath() equals path(), so the first test fails
  // and the location decides. If the original is "C:\work\a" and the path "C:\refs\a", the first
  // test is enough.
  const bool isCopy = (!original.empty() && original != path()) || LinkUtility::isReferencedFilePath(absolutePath());
  // A document that has stepped aside counts whatever its paths are. Otherwise a copy must have a
  // file and must not be open for editing in a context, or saves of such edits would be blocked.
  return m_pImpl->use().hasSteppedAside() || (isCopy && isOnDisk() && !openedForReferenceinXA());
}
// The read-only state is that of the parent, not of this document. A null parent gives false, and
// so does a read-only parent that isn't among the top-level documents of this one. The const_cast
// is needed because the set holds non-const pointers. count() only compares them.
bool Document::isReadOnlyInParentContext(const Document* parent) const {
  return parent && m_pImpl->topLevelDocumentsContext().count(const_cast<Document*>(parent)) &&
         parent->isReadOnly(ROType::eReservationsOff);
}
void Document::updateReadOnlyFlag() { m_pImpl->updateReadOnlyFlag(); }
bool Document::openedForEdit() const { return m_pImpl->openedForEdit(); }

// ---- Names and paths ----

std::wstring Document::documentName() const { return m_pImpl->documentName(); }
void Document::documentName(const std::wstring& name) { m_pImpl->documentName(name); }
void Document::setDocumentNameSilently(const std::wstring& name) { m_pImpl->setDocumentNameSilently(name); }
std::wstring Document::displayName() const { return m_pImpl->displayName(); }
std::wstring Document::displayNameWithoutVersion() const { return m_pImpl->displayNameWithoutVersion(); }
std::wstring Document::displayVersion() const { return m_pImpl->displayVersion(); }
std::wstring Document::bestPath() const { return path().empty() ? displayName() : path(); }
const std::wstring& Document::path() const { return m_pImpl->path(); }
const std::wstring& Document::absolutePath() const { return m_pImpl->absolutePath(); }
bool Document::path(const std::wstring& path) {
  // Both checks come before any change, so a refusal leaves the document as it was. An empty
  // refusal means that the move may go on. The order matters: makeRoomAt() isn't reached for a
  // document that can't move anyway.
  if (!Occupation::refusal(Occupation::eMove, this).empty() || !DocumentMgr::get()->impl()->makeRoomAt(path, this))
    return false;
  // Concerns a document that is edited in a context and now moves to a path that isn't one for
  // referenced files. This is decided before the path is set, while isOnDisk() still describes the
  // old file.
  if (isOnDisk() && openedForReferenceinXA() && !LinkUtility::isReferencedFilePath(path)) m_pImpl->ceaseToBeCopy();
  // The marks matter: a save skips a document that has a file and no marks, so nothing would be
  // written to the new path.
  m_pImpl->path(path, /*dirtying*/ true);
  return true;
}
void Document::clearPath() {
  if (!Occupation::permits(Occupation::eMove, this)) return;
  // The manager is told first, while path() still returns the old path. After clearPath() the
  // document could no longer say under which path it was known.
  DocumentMgr::get()->impl()->fixDocumentByPath(this, {});
  m_pImpl->clearPath();
}
const std::wstring& Document::originalPath() const { return m_pImpl->originalPath(); }
const std::wstring& Document::previousSavePath() const { return m_pImpl->previousSavePath(); }

// ---- Opening, migration, saving and closing ----

bool Document::openedForReference() const { return m_pImpl->openedForReference(); }
bool Document::openedForReferenceinXA() const { return m_pImpl->openedForReferenceinXA(); }
DocumentMigrator* Document::documentMigrator(const std::string& name) { return m_pImpl->migrators().find(name); }
bool Document::isMigrated() const { return m_pImpl->isMigrated(); }
const std::vector<std::string>& Document::executedMigrators() const { return m_pImpl->migrators().executed(); }
bool Document::save(Status& status, std::shared_ptr<NWReqInfo> reqInfo) {
  // Differs from saveAsLatest() only in `asLatest`, so a change in DocumentSaver::save concerns
  // both.
  return DocumentSaver::save(this, /*asLatest*/ false, status, std::move(reqInfo));
}
bool Document::saveAsLatest(Status& status, std::shared_ptr<NWReqInfo> reqInfo) {
  return DocumentSaver::save(this, /*asLatest*/ true, status, std::move(reqInfo));
}
void Document::saveAs(const std::wstring& path, Status& status) { DocumentSaver::saveAs(this, path, status); }
void Document::saveCopyAs(const std::wstring& path, Status& status, bool omitLinks, bool dropXAssetRefsOutsideSave) {
  // The two flags go on in the reverse order: dropXAssetRefsOutsideSave comes before omitLinks.
  // Both are bool, so the compiler won't notice if they are swapped.
  DocumentMgr::get()->impl()->writeToDiskAsANewDocument(m_pImpl->collectAllAssets(), documentType(), path, status,
                                                        /*includeHidden*/ false, dropXAssetRefsOutsideSave, omitLinks,
                                                        /*whole*/ this);
}
// First tries to keep the document only for the history, and really closes it if that returns
// false. When leaveToHistory() returns true, close() of the occupation isn't called, and the
// document stays in memory. The caller can't tell the two cases apart, so after true it must treat
// the document as deleted.
bool Document::close() { return m_pImpl->use().leaveToHistory() || m_pImpl->use().close(); }

// ---- Contexts and read-write chains ----

Document* Document::contextDocumentForRWOpen() const { return m_pImpl->contextDocumentForRWOpen(); }
std::wstring Document::contextFolderName() const { return m_pImpl->contextFolderName(); }
// Returns a copy of the set. Later changes of the context don't show in it, and a loop over it may
// open or close documents, though its pointers may then be stale.
std::set<Document*> Document::topLevelDocumentsContext() const { return m_pImpl->topLevelDocumentsContext(); }
const std::set<std::vector<Document*>>& Document::refdRWDocChains() const {
  // The method returns a reference, so a document without the entity needs an empty set that
  // outlives the call. All such documents share this one. Callers can't tell a missing entity from
  // one without chains.
  static const DocTransactorEntity::Chains none;
  const auto& entity = m_pImpl->docTransactorEntity();
  // If B was opened for editing through this document A, and C through B, the chain is {A, B, C}.
  // {A, B} shouldn't stand beside it, since validateChains() raises an alert for a chain that is
  // part of another. The result refers to the entity's own set, so copy it before a loop that may
  // add or remove chains.
  return entity ? entity->refdRWDocChains() : none;
}
}
