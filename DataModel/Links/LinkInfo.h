#pragma once
// A named link from a document to another file. Links are shared, and any thread may use one.
//
// A link has three paths. The source path is its base: the real path of the file that its document stands for, without
// symbolic links, so that a relative link leads to the same file however the document was opened. The stored path names
// the referenced file, the original, in the way that the path type says. The resolved path is the file that is opened
// for the link: the original, or a copy of it in "_XRef_".
//
// A change of what the file stores of a link stops a running backup. It does not mark the document dirty.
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
  // The versions of the target that a document needs: those for which references wait, then the one that was there when
  // the document was saved. Each number has four bytes of the target's first version and four of the version itself.
  // Older programs know only one, and read the first.
  using TargetVersions = std::vector<std::uint64_t>;
  // The attribute in which a link of a copied document remembers the version that it led to before the copy.
  static constexpr const char* TargetVersionUrnBeforeCopy = "TargetVersionUrnBeforeCopy";

  // Links of no manager: to a cloud file, to a file known by its name, an unnamed one, and one to a cloud version.
  LinkInfo(const std::wstring& name, const std::wstring& fromPath, const std::wstring& toPath, ELinkType,
           const std::string& regionId);
  LinkInfo(const std::wstring& name, const std::wstring& fromPath, const std::wstring& toPath, ELinkType,
           bool nonVelkornDocLink, const std::string& regionId);
  LinkInfo(const std::wstring& fromPath, const std::wstring& toPath, const std::wstring& resolvedToPath, EPathType,
           const std::string& regionId);
  LinkInfo(const std::wstring& versionUrn, const std::wstring& resolvedToPath, const std::string& regionId);
  // Links as a manager makes them: to a path, to a cloud version, to an open document. None enters the manager's list.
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
  LinkMgr* linkMgr() const { return m_pLinkMgr; }  // Null outside a manager, and after the manager's end.
  unsigned useCount() const { return m_useCount; }
  bool isPersistent() const { return m_bPersistent; }
  bool isNonVelkornDocLink() const { return m_bNonVelkornDocLink; }
  ELinkType linkType() const { return m_linkType; }
  void linkType(ELinkType);  // A link of a document takes a weaker type only during an undo, a redo or an abort.
  EPathType pathType() const { return m_pathType; }
  void pathType(EPathType);
  ELinkStatus status() const { return m_status; }
  void status(ELinkStatus);
  ELinkPermission permission() const { return m_permission; }
  void permission(ELinkPermission permission) { m_permission = permission; }
  std::string regionId() const { return read(m_regionId); }
  void regionId(const std::string& id) { write(m_regionId, id); }

  // Paths
  std::wstring fromPath() const { return read(m_fromPath); }
  void fromPath(const std::wstring& path) { change(m_fromPath, path); }
  std::wstring toPath() const { return read(m_toPath); }
  void toPath(const std::wstring&);  // A persistent link stores the original, never a copy.
  std::wstring designFilePath() const { return toPath(); }
  void designFilePath(const std::wstring& path) { change(m_toPath, path); }
  // The stored path, made full from the base when the link is relative. The file need not exist.
  std::wstring fullToPath() const;
  // Until a loaded link is resolved, its resolved path is only a hint from the machine that saved it.
  std::wstring resolvedToPath() const { return read(m_resolvedToPath); }
  void resolvedToPath(const std::wstring&);        // The link is fully resolved then, or unresolved for an empty path.
  std::wstring resolvedToPath_downloadIfNeeded();  // Asks the resolvers first while the status is unknown.
  std::uint64_t resolvedToPathHash() const;

  // The open target
  Document* toDocument() const;   // Null while the resolved path is not open. It makes no system call.
  Document* resolveToDocument();  // Also finds it under another path of the file, or as the only one of its lineage.
  void pointAt(const Document*);  // The open document becomes the target, and its path the resolved path.

  // Versions
  std::wstring timeStamp() const { return read(m_timeStamp); }  // When the original was written, in decimal seconds.
  void timeStamp(const std::wstring& time) { change(m_timeStamp, time); }
  int cloudFileVersion() const { return m_cloudVersionNumber; }
  void cloudFileVersion(int number) { m_cloudVersionNumber = number; }
  long linkedDocCurrentVersionNumber() const { return cloudFileVersion(); }
  void linkedDocCurrentVersionNumber(long number) { cloudFileVersion(static_cast<int>(number)); }
  // Whether the target is the latest version. An application that looks this up calls isLatestVersionReady(false)
  // first, and isLatestVersion(bool) once it knows. Until then the two questions wait, but no longer than 20 seconds
  // after the first call; then the previous answer counts until the next lookup begins. Without an IOfflineFileStatus
  // (Offline/OfflineFileCache.h) every target counts as the latest.
  EOutOfDateType getOODState();
  bool isLatestVersion();
  void isLatestVersion(bool latest);
  void isLatestVersionReady(bool ready);
  bool linkedFileModified();  // Whether the original was written after the time stamp was taken.
  // Takes the time stamp anew. A link whose original has changed is out of date at each open until the application has
  // called this and saved the document.
  void updateLinkToLatestVersion();
  // Whether the target lacks one of the TargetVersions: it is neither that version itself nor based on it.
  bool wasSavedWithLaterVersion(const Document* target) const;

  // Attributes, in the order of their insertion. A key or an index that the link lacks reads as empty.
  Attributes attributes() const { return read(m_attributeVec); }
  std::size_t numAttributes() const;
  std::string attributeKey(std::size_t index) const;
  std::wstring attributeValue(std::size_t index) const;
  std::wstring attributeValue(const std::string& key) const;
  bool attributeExists(const std::string& key) const;
  void addAttribute(const std::string& key, const std::wstring& value);  // Replaces the value of a key that exists.
  void takeAttributes(const LinkInfo& source);                           // Also the source's TargetVersions.
  void removeAttribute(const std::string& key);
  void removeAttribute(std::size_t index);

  // What is kept in attributes
  std::wstring lineageUrn() const { return attributeValue("LineageUrn"); }
  void lineageUrn(const std::wstring& urn) { addAttribute("LineageUrn", urn); }
  // The lineage URN if there is one, else the stored id. The URN is then stored as the id, too, for readers that know
  // only that attribute, but not while a backup reads the links.
  std::wstring lineageId();
  void lineageId(const std::wstring& id) { addAttribute("LineageId", id); }
  std::wstring versionUrn() const { return attributeValue("URL"); }
  void versionUrn(const std::wstring&);  // Sets the cloud version too, and forgets an open target of another version.
  boost::uuids::uuid linkedAssetGUID() const;
  void setLinkedAssetGUID(const boost::uuids::uuid&);
  std::wstring quorixKey() const { return attributeValue("QuorixKey"); }
  bool nonOrvidaCADFile() const { return attributeValue("NonOrvidaCADFile") == L"1"; }
  bool isLinkedToConfiguration() const { return !linkedConfigRowId().empty(); }
  std::wstring linkedConfigRowId() const { return attributeValue(LinkedToConfigurationAttribute); }
  void setLinkedConfigRowId(const std::wstring& id);
  std::wstring linkedFactoryLineageUrl();  // Asks the application when a link to a configuration has none.
  void setLinkedFactoryLineageUrl(const std::wstring& url);
  void resetLinkedFactoryLineageUrl();
  std::wstring oldLinkedFactoryLineageId() const { return attributeValue(OldLinkedFactoryLineageIdAttribute); }
  MissingXRefUtil::MissingLinkData unresolvedLinkReasonAndDetails() const;  // Empty unless the application has set it.
  void unresolvedLinkReasonAndDetails(const MissingXRefUtil::MissingLinkData&);

  // Descriptions
  bool isValid(std::wstring& reason) const;  // Appends what is wrong to the reason.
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
  void storePath(const std::wstring& original);  // Relative to the base when the link is relative and there is a way.
  void leadTo(const std::wstring& original);     // The same. A link whose name alone wouldn't find it becomes relative.
  void rebase(const std::wstring& base);         // The link goes on leading to the same file.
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

  std::chrono::steady_clock::time_point m_versionQuestion;  // Guarded by the mutex of the VersionAnswers.

  // Only the LinkIndex writes these two.
  std::atomic<LinkMgr*> m_pLinkMgr = nullptr;
  std::atomic<Document*> m_pToDocument = nullptr;

  mutable std::shared_mutex m_mutex;  // Guards what follows. No other lock is taken while it is held.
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
