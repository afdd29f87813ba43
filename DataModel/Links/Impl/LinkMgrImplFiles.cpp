// The list of links in a document's manifest, and the search for the files to which the links lead.
//
// links = n u32, link{n}, in the order of their names. Readers accept any order.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/Impl/LocalPathLinkResolver.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkPersistence.h"
#include "DataModel/Links/LinkResolverMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/Cloud.h"
#include "Platform/Streams/Streams.h"

#include <climits>
#include <cwchar>

namespace Qv {
namespace {
// The beginning of a version URN, which identifies the design. Empty when the URN contains no version.
std::wstring urnWithoutVersion(const std::wstring& urn) {
  const auto version = urn.find(L"version=");
  return version == std::wstring::npos ? std::wstring() : urn.substr(0, version);
}

// The folder of the file. For a file in "_XRef_", the folder that contains "_XRef_". Only the names of the folders are
// checked here, since a cloud cache has folders in "_XRef_" that LinkUtility::folderOfOriginal may not recognise.
boost::filesystem::path rootOfCloudPaths(const std::wstring& file) {
  boost::filesystem::path root = boost::filesystem::path(file).parent_path();
  const auto lastName = [&] { return foldedCase(root.filename().wstring()); };
  if (foldedCase(root.wstring()).find(L"_xref_") == std::wstring::npos) return root;
  if (lastName() != L"_xref_") root = root.parent_path();
  if (lastName().find(L"computed") != std::wstring::npos) root = root.parent_path();
  return lastName() == L"_xref_" ? root.parent_path() : root;
}

// A path outside the document's own folder tree belongs to the cache of another machine. Only its file name is kept.
void dropForeignCloudPaths(LinkInfo& link) {
  if (link.versionUrn().empty()) return;
  const boost::filesystem::path root = rootOfCloudPaths(link.fromPath());
  const std::wstring target = link.toPath();
  const boost::filesystem::path folder =
      boost::filesystem::path(target.starts_with(L'/') ? LinkUtility::realPath(target) : target).parent_path();
  const std::wstring recovery = foldedCase(LinkUtility::realPath(AutoSaveOptionsGroup::get()->crashRecoveryLocation()));
  if (recovery.find(foldedCase(root.generic_wstring())) != std::wstring::npos ||
      PathInfo::twoPathsEqual(root, folder) || PathInfo::subDirectoryOf(root, folder))
    return;
  link.toPath(LinkUtility::fileName(link.toPath()));
  const LinkMgmtType::ELinkStatus status = link.status();
  link.resolvedToPath(LinkUtility::fileName(link.resolvedToPath()));
  link.status(status);
}

void reportUnresolved(const LinkInfo& link, Status& status) {
  using Services::ApplicationEditionService;
  const auto* const edition = Services::ServiceMgr::get()->getActiveService(ApplicationEditionService::getType());
  const std::wstring text =
      formatText(StringTable::getLocalizedString("QvDataModel", "ErrorResolving",
                                                 "The referenced design can't be found at this time. \nIf this problem "
                                                 "persists, please contact %1% support."),
                 edition ? edition->productNameWithVersion() : std::string("Orvida"));
  const auto make = [&](const std::wstring& message) {
    return link.linkType() == LinkMgmtType::ELinkType::eRequired ? StatusCode::makeError(message)
                                                                 : StatusCode::makeWarning(message);
  };
  status.add(make(text).add(make(formatText(L"Could not find referenced document: %1%", link.fullToPath()))));
}

void resolveFollowedLink(const std::shared_ptr<LinkInfo>& link, Status& status) {
  std::wstring path;
  const bool isResolved = (link->isLinkedToConfiguration() && Utility::openAsLatestEnabled()) ||
                          LinkResolverMgr::get()->canBeResolved(link, path);
  link->status(isResolved ? LinkMgmtType::ELinkStatus::eFullyResolved : LinkMgmtType::ELinkStatus::eUnresolved);
  // A recovered configuration member can do without its configured design for now.
  if (!isResolved && !LinkUtility::isRecoveryCDLink(link)) reportUnresolved(*link, status);
}

// The target of the link if it is recovered before the documents that use it. Otherwise null. Such targets are parts
// that were edited or created in a context, and documents that were recovered after an earlier crash and have no file
// yet.
const Document* recoveredTargetOf(LinkInfo& link) {
  std::vector<Document*> candidates;
  if (link.toPath().empty())
    DocumentMgr::get()->documentsByLineage(link.lineageId(), &candidates, /*includeOpening*/ false,
                                           /*skipOpenedForReference*/ false);
  else if (Document* const atPath = DocumentMgr::get()->document(link.resolvedToPath()))
    candidates.push_back(atPath);
  for (const Document* const candidate : candidates)
    if (candidate->impl()->awaitsRecoveredContext() ||
        (candidate->isRecoveredFile() && !LinkUtility::fileExists(candidate->absolutePath())))
      return candidate;
  return nullptr;
}

void completeDerivedCloudLink(LinkInfo& link) {
  const std::wstring path = link.resolvedToPath();
  if (link.versionUrn().empty() && !path.empty()) {
    link.versionUrn(DocumentMetaDataMgr::get()->versionUri(path));
    const std::wstring text = DocumentMetaDataMgr::get()->fileVersion(path);
    wchar_t* end = nullptr;
    const long number = std::wcstol(text.c_str(), &end, 10);
    if (end != text.c_str() && number >= INT_MIN && number <= INT_MAX)
      link.cloudFileVersion(static_cast<int>(number));
    else
      AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"Failed to extract version from uri: %1%", path));
  }
  link.lineageUrn(LinkUtility::versionURItoLineageURI(link.versionUrn()));
}
}

// ---- The list in a manifest ----

void LinkMgrImpl::save(IBinaryWriteStream* stream, unsigned version) const {
  const std::vector<StoredLink> links = linksToStore();
  stream->write(static_cast<unsigned>(links.size()));
  for (const auto& [link, useCount] : links) Link::save(link, useCount, stream, version);
}

void LinkMgrImpl::load(const IBinaryReadStream* stream, unsigned version, Status&) {
  const DocumentType* const type = m_pDocument->documentType();
  const std::string typeId = type ? type->identifier() : std::string();
  const std::string region = ICloudBrowserUtilities::get()->regionId(m_pDocument->path());
  const std::wstring base = sourceDocPath();
  unsigned count = 0;
  for (stream->read(count); count > 0; --count) addLoaded(Link::load(stream, typeId, version), base, region);
}

void LinkMgrImpl::save(const XMLNode& links) const {
  for (const auto& [link, useCount] : linksToStore())
    Link::save(link, useCount, XMLNode(links).appendChild(XmlManifestStream::linkKey().narrow()));
}

void LinkMgrImpl::load(const XMLNode& links, Status&) {
  const std::wstring base = sourceDocPath();
  for (const XMLNode& node : links.getChildren()) {
    const LinkPtr link = Link::load(node);
    addLoaded(link, base, ICloudBrowserUtilities::get()->regionId(link->fromPath()));
  }
}

// Sets the base of a loaded link. Normally that is the real path of the file. If a relative link finds no file from
// there, two other bases are tried. The first is the path by which the file was opened: other programs write such
// links, and some keep whole projects as symbolic links to the files of a store. The second is for a copy that was
// saved in a context: its links are relative to its original.
void LinkMgrImpl::setLoadedBase(LinkInfo& link, const std::wstring& base, const std::wstring& asOpened) {
  link.fromPath(base);
  const bool isCopy = LinkUtility::isReferencedFilePath(asOpened);
  if ((base == asOpened && !isCopy) || link.pathType() != EPathType::eRelative ||
      LinkUtility::fileExists(link.fullToPath()))
    return;
  std::vector<std::wstring> others{asOpened};
  if (isCopy) others.push_back(LinkUtility::folderOfOriginal(asOpened) + L'/' + LinkUtility::fileName(asOpened));
  for (const std::wstring& other : others) {
    link.fromPath(other);
    if (LinkUtility::fileExists(link.fullToPath())) return link.rebase(base);
  }
  link.fromPath(base);
}

void LinkMgrImpl::addLoaded(const LinkPtr& link, const std::wstring& base, const std::string& region) {
  if (!QV_CHECK(!doesDocumentLinkToItself(*link), "false && \"Document links to itself, might be a legacy file!\""))
    return;
  setLoadedBase(*link, base, LinkUtility::originalPathOf(m_pDocument));
  link->regionId(region);
  LinkIndex::setManager(*link, m_pLinkMgr);
  insert(m_links, link);
}

LinkMgrImpl::Links LinkMgrImpl::savedLinks() const {
  const ZipPackage& package = *m_pDocument->impl()->zipPackage();
  const std::unique_ptr<const DocumentManifest> manifest = ClosedFileEditor::manifestIn(package);
  Links links;
  if (!manifest) return links;
  for (const auto& [link, useCount] : manifest->m_links) {
    setLoadedBase(*link, sourceDocPath(), package.openedPath());
    links.emplace(link->name(), link);
  }
  return links;
}

bool LinkMgrImpl::doesDocumentLinkToItself(const LinkInfo& link) const {
  const std::wstring lineage = link.lineageUrn();
  if (!lineage.empty()) return lineage == m_pDocument->lineageUrl();
  const std::wstring target = urnWithoutVersion(link.versionUrn());
  return !target.empty() && target == urnWithoutVersion(m_pDocument->url());
}

// ---- Resolving ----

void LinkMgrImpl::resolveLinks(Status& status) {
  const bool isRecovered = AutoSaveController::get()->inFileRecoveryProcess() ||
                           AutoSaveOptionsGroup::get()->isInCrashRecoveryLocation(m_pDocument->absolutePath());
  for (const auto& [name, link] : allLinkInfos()) {
    if (const Document* const target = isRecovered ? recoveredTargetOf(*link) : nullptr) {
      link->pointAt(target);
      continue;
    }
    const bool isCloud = link->pathType() == EPathType::eCloudFileItem;
    if (isCloud) dropForeignCloudPaths(*link);
    if (link->linkType() == ELinkType::eRequired || link->linkType() == ELinkType::eAssociative)
      resolveFollowedLink(link, status);
    else if (!isCloud)
      expectTarget(*link);
    else if (link->linkType() == ELinkType::eDerived && !link->nonOrvidaCADFile())
      completeDerivedCloudLink(*link);
  }
}

// Prepares a link that this open doesn't follow. When its target is opened later, through another link or when it is
// needed, the link must recognise it.
void LinkMgrImpl::expectTarget(LinkInfo& link) {
  const std::wstring original = LocalPathLinkResolver::findOriginal(link, link.pathType());
  if (original.empty() || link.m_pToDocument) return;
  link.write(link.m_resolvedToPath, LinkUtility::expectedFileForReference(original));
  link.write(link.m_bResolvedPathIsHint, false);
  LinkIndex::reconsider(link);
}

// ---- Files that are not open as documents ----

std::tuple<bool, bool> LinkMgrImpl::readLinksFromDisk(const std::wstring& path, std::vector<LinkPtr>& links) {
  ClosedFileEditor file(path);
  const DocumentManifest* const manifest = file.manifest();
  if (!manifest) return {false, !file.isOpen()};
  const std::wstring original = LinkUtility::originalFilePath(LinkUtility::absolutePath(path));
  const std::wstring base = LinkUtility::realPath(original);
  for (const auto& [link, useCount] : manifest->m_links) {
    setLoadedBase(*link, base, original);  // the file may have moved since the links were stored
    links.push_back(link);
  }
  return {true, true};
}

bool LinkMgrImpl::readVersionGuidFromDisk(const std::wstring& path, std::wstring& guid) {
  ClosedFileEditor file(path);
  const DocumentManifest* const manifest = file.manifest();
  if (manifest) guid = fromUuid(manifest->m_versionGuid);
  return manifest != nullptr;
}

bool LinkMgrImpl::updateLinksOnDisk(bool checkDocument) {
  if (!m_pDocument || (checkDocument && !DocumentMgr::get()->isValid(m_pDocument, /*acceptOpening*/ false)))
    return false;
  if (!m_pDocument->isOnDisk() || m_pDocument->isDirty(/*askAdapters*/ false) ||
      !Occupation::refusal(Occupation::eRelink, m_pDocument).empty())
    return false;
  const AutoSaveDisabler noAutoSave(m_pDocument);
  const std::wstring& path = m_pDocument->absolutePath();
  ClosedFileEditor editor(path, m_pDocument);
  DocumentManifest* const manifest = editor.manifest();
  // If another program has replaced the file, that has its own links. The editor itself notices a later replacement.
  if (!manifest || !m_pDocument->impl()->zipPackage()->readsFileAt(path)) return false;
  manifest->m_links = linksToStore();
  editor.manifestChanged();
  return editor.commit();
}
}
