#pragma once
// A named link from a document to another file. Links are shared, and any thread may use them.
//
// A link has three paths.
// - The source path is the base of relative links. It is the real path of the document's file, without symbolic links.
//   So a relative link leads to the same file, however the document is opened. If the document is a copy, the path is
//   that of its original.
// - The stored path names the referenced file, the "original". The path type tells in which form.
// - The resolved path is the file that is really opened: the original, or a copy of it in "_XRef_".
//
// If a change affects data that is stored in the file, it stops a running backup. It doesn't mark the document as
// dirty.
#include "DataModel/Links/LinkInfoCache.h"
#include "DataModel/Links/LinkMgmtType.h"

#include <atomic>
#include <boost/uuid/uuid.hpp>
#include <chrono>
#include <cstdint>
#include <memory>
#include <shared_mutex>
#include <string>
#include <vector>

namespace Qv {
class Document;
class LinkMgr;
namespace MissingXRefUtil {
class MissingLinkData;
}
enum class EOutOfDateType : std::uint32_t;

class LinkInfo : public std::enable_shared_from_this<LinkInfo> {
public:
  using Attributes = LinkInfoCache::Attributes;
  using ELinkPermission = LinkMgmtType::ELinkPermission;
  using ELinkStatus = LinkMgmtType::ELinkStatus;
  using ELinkType = LinkMgmtType::ELinkType;
  using EPathType = LinkMgmtType::EPathType;
  // The versions of the target that the document needs: first those with entities for which references are waiting, and
  // last the version that was present when the document was saved. Each number has four bytes of the target's first
  // version and four bytes of the version itself. Older programs know only one version, and read the first.
  using TargetVersions = std::vector<std::uint64_t>;
  // The attribute in which a link of a copied document stores the version to which it led before the copy.
  static constexpr const char* TargetVersionUrnBeforeCopy = "TargetVersionUrnBeforeCopy";

  // Links without a manager: to a cloud file, to a file known by its name, without a name, and to a cloud version.
  LinkInfo(const std::wstring& name, const std::wstring& fromPath, const std::wstring& toPath, ELinkType,
           const std::string& regionId);
  LinkInfo(const std::wstring& name, const std::wstring& fromPath, const std::wstring& toPath, ELinkType,
           bool nonVelkornDocLink, const std::string& regionId);
  LinkInfo(const std::wstring& fromPath, const std::wstring& toPath, const std::wstring& resolvedToPath, EPathType,
           const std::string& regionId);
  LinkInfo(const std::wstring& versionUrn, const std::wstring& resolvedToPath, const std::string& regionId);
  // The links that a manager makes: to a path, to a cloud version, and to an open document. The constructors don't add
  // the link to the manager's list.
  LinkInfo(LinkMgr*, const std::wstring& name, const std::wstring& toPath, const std::wstring& resolvedToPath,
           ELinkType, EPathType, bool persistent, const std::string& regionId);
  LinkInfo(LinkMgr*, const std::wstring& name, const std::wstring& versionUrn, const std::wstring& resolvedToPath,
           ELinkType, bool persistent, const std::string& regionId);
  LinkInfo(LinkMgr*, const std::wstring& name, Document* target, ELinkType, EPathType, bool persistent,
           const std::string& regionId);
  ~LinkInfo();
  LinkInfo(const LinkInfo&) = delete;
  LinkInfo& operator=(const LinkInfo&) = delete;

  std::wstring name() const { return read(m_name); }
  LinkMgr* linkMgr() const { return m_pLinkMgr; }  // null when the link has no manager, or its manager was destroyed
  unsigned useCount() const { return m_useCount; }
  bool isPersistent() const { return m_bPersistent; }
  bool isNonVelkornDocLink() const { return m_bNonVelkornDocLink; }
  ELinkType linkType() const { return m_linkType; }
  void linkType(ELinkType);  // a link of a document can get a weaker type only during an undo, a redo or an abort
  EPathType pathType() const { return m_pathType; }
  void pathType(EPathType);
  ELinkStatus status() const { return m_status; }
  void status(ELinkStatus);
  ELinkPermission permission() const { return m_permission; }
  void permission(ELinkPermission permission) { m_permission = permission; }
  std::string regionId() const { return read(m_regionId); }
  void regionId(const std::string& id) { write(m_regionId, id); }

  // ---- Paths ----
  std::wstring fromPath() const { return read(m_fromPath); }
  void fromPath(const std::wstring& path) { change(m_fromPath, path); }
  std::wstring toPath() const { return read(m_toPath); }
  void toPath(const std::wstring&);  // a persistent link must store the path of the original, never of a copy
  std::wstring designFilePath() const { return toPath(); }
  void designFilePath(const std::wstring& path) { change(m_toPath, path); }
  // The full form of the stored path. The file need not exist.
  std::wstring fullToPath() const;
  // The path of the file that is opened for the link. After a load it is only a hint from the machine that saved the
  // link, until the link is resolved.
  std::wstring resolvedToPath() const { return read(m_resolvedToPath); }
  void resolvedToPath(const std::wstring&);  // makes the link fully resolved, or unresolved when the path is empty
  std::wstring resolvedToPath_downloadIfNeeded();  // if the status is unknown, this asks the resolvers first
  std::uint64_t resolvedToPathHash() const;

  // The open target
  Document* toDocument() const;  // Null while no document is open at the resolved path. Makes no system call.
  // Also finds a document that was opened by another path of the same file, or is the only open one of the lineage.
  Document* resolveToDocument();
  void pointAt(const Document*);  // makes the open document the target, and its path the resolved path

  // ---- Versions ----
  // The time when the original was written, in decimal seconds.
  std::wstring timeStamp() const { return read(m_timeStamp); }
  void timeStamp(const std::wstring& time) { change(m_timeStamp, time); }
  int cloudFileVersion() const { return m_cloudVersionNumber; }
  void cloudFileVersion(int number) { m_cloudVersionNumber = number; }
  long linkedDocCurrentVersionNumber() const { return cloudFileVersion(); }
  void linkedDocCurrentVersionNumber(long number) { cloudFileVersion(static_cast<int>(number)); }
  // Whether the target is the latest version. An application that wants to look this up calls
  // isLatestVersionReady(false) first, and isLatestVersion(bool) when it knows the answer. In between, getOODState()
  // and isLatestVersion() wait for the answer, at most until 20 seconds after the first call. After that, the previous
  // answer counts until the next lookup begins. Without an IOfflineFileStatus (Offline/OfflineFileCache.h), every
  // target counts as the latest.
  EOutOfDateType getOODState();
  bool isLatestVersion();
  void isLatestVersion(bool latest);
  void isLatestVersionReady(bool ready);
  bool linkedFileModified();  // true when the original was written in a later second than that of the time stamp
  // Takes a new time stamp. If the original has changed, the link is out of date at each open, until the application
  // has called this and saved the document.
  void updateLinkToLatestVersion();
  // True when the target is older than one of the TargetVersions: it neither is that version nor was made from it.
  bool wasSavedWithLaterVersion(const Document* target) const;

  // Attributes, in the order in which they were added. For an unknown key or index, the result is empty.
  Attributes attributes() const { return read(m_attributeVec); }
  std::size_t numAttributes() const;
  std::string attributeKey(std::size_t index) const;
  std::wstring attributeValue(std::size_t index) const;
  std::wstring attributeValue(const std::string& key) const;
  bool attributeExists(const std::string& key) const;
  void addAttribute(const std::string& key, const std::wstring& value);  // if the key exists, its value is replaced
  void takeAttributes(const LinkInfo& source);                           // also copies the TargetVersions
  void removeAttribute(const std::string& key);
  void removeAttribute(std::size_t index);

  // ---- Data that is stored in attributes ----
  std::wstring lineageUrn() const { return attributeValue("LineageUrn"); }
  void lineageUrn(const std::wstring& urn) { addAttribute("LineageUrn", urn); }
  // The lineage URN, or the stored id if there is no URN. A URN is also stored as the id, for programs that know only
  // that attribute. But this isn't done while a backup reads the links.
  std::wstring lineageId();
  void lineageId(const std::wstring& id) { addAttribute("LineageId", id); }
  std::wstring versionUrn() const { return attributeValue("URL"); }
  // Also sets the cloud version. An open target with another version is forgotten.
  void versionUrn(const std::wstring&);
  boost::uuids::uuid linkedAssetGUID() const;
  void setLinkedAssetGUID(const boost::uuids::uuid&);
  std::wstring quorixKey() const { return attributeValue("QuorixKey"); }
  bool nonOrvidaCADFile() const { return attributeValue("NonOrvidaCADFile") == L"1"; }
  bool isLinkedToConfiguration() const { return !linkedConfigRowId().empty(); }
  std::wstring linkedConfigRowId() const { return attributeValue(LinkedToConfigurationAttribute); }
  void setLinkedConfigRowId(const std::wstring& id);
  std::wstring linkedFactoryLineageUrl();  // if a link to a configuration has no URL, this asks the application for it
  void setLinkedFactoryLineageUrl(const std::wstring& url);
  void resetLinkedFactoryLineageUrl();
  std::wstring oldLinkedFactoryLineageId() const { return attributeValue(OldLinkedFactoryLineageIdAttribute); }
  MissingXRefUtil::MissingLinkData unresolvedLinkReasonAndDetails() const;  // empty unless the application has set it
  void unresolvedLinkReasonAndDetails(const MissingXRefUtil::MissingLinkData&);

  // ---- Descriptions ----
  bool isValid(std::wstring& reason) const;  // appends the faults to `reason`
  LinkInfoCache getLinkInfoCache() const { return LinkInfoCache(this); }
  std::wstring linkTypeStr() const;
  std::wstring linkStatusStr() const;
  std::wstring toString() const;

private:
  friend class Link;
  friend class LinkIndex;
  friend class LinkMgrImpl;
  friend class LinkUpdater;
  static constexpr const char* LinkedFactoryLineageUrlAttribute = "LinkedFactoryLineageUrl";
  static constexpr const char* LinkedToConfigurationAttribute = "LinkedToConfiguration";
  static constexpr const char* OldLinkedFactoryLineageIdAttribute = "OldLinkedFactoryLineageId";

  LinkInfo() = default;
  void init(LinkMgr*, const std::wstring& resolvedToPath);
  std::shared_ptr<LinkInfo> getSharedPtrToSelf();
  void toDocument(const Document*);
  // Stores the path to the original: a relative one in a relative link, if there is a way from the base.
  void storePath(const std::wstring& original);
  // Like storePath(), but a link that has only a file name becomes a relative link if that name wouldn't find the
  // original.
  void leadTo(const std::wstring& original);
  void rebase(const std::wstring& base);  // Changes the base. The link still leads to the same file.
  void takeVersionNumber(const std::wstring& versionUrn);
  void passGate() const;
  void change(std::wstring& storedField, const std::wstring& value);
  void kindChanged() const;
  bool waitForVersionAnswer();
  TargetVersions targetVersionsToSave() const;
  void checkCloudLink(std::wstring& findings, std::wstring& reason) const;

  template <class T>
  T read(const T& field) const {
    const std::shared_lock lock(m_mutex);
    return field;
  }
  template <class T>
  void write(T& field, const T& value) {
    const std::lock_guard lock(m_mutex);
    field = value;
  }

  bool m_bPersistent = false;
  bool m_bNonVelkornDocLink = false;
  TargetVersions m_targetVersions;
  std::atomic<ELinkType> m_linkType = ELinkType::eUnknown;
  std::atomic<EPathType> m_pathType = EPathType::eCloudFileItem;
  mutable std::atomic<ELinkStatus> m_status = ELinkStatus::eUnknown;
  std::atomic<ELinkPermission> m_permission{};
  std::atomic<unsigned> m_useCount = 0;
  std::atomic<int> m_cloudVersionNumber = 0;
  std::atomic<bool> m_bLatestVersion = true;
  std::atomic<bool> m_bLatestVersionReady = true;

  std::chrono::steady_clock::time_point m_versionQuestion;  // the mutex of VersionAnswers guards it

  // Only LinkIndex writes these two.
  std::atomic<LinkMgr*> m_pLinkMgr = nullptr;
  std::atomic<Document*> m_pToDocument = nullptr;

  mutable std::shared_mutex m_mutex;  // Guards the members below. While it is held, no other lock may be taken.
  std::wstring m_name;
  std::wstring m_fromPath;
  std::wstring m_toPath;
  std::wstring m_resolvedToPath;
  bool m_bResolvedPathIsHint = false;
  std::wstring m_timeStamp;
  std::string m_regionId;
  Attributes m_attributeVec;
};
}
