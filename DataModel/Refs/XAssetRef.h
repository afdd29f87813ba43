#pragma once
// The reference of an asset to another asset, in its own or in another document. Assets create, count and delete these
// references. While the target is loaded, the reference locks the target and its document, so that neither closes.
#include "DataModel/Links/LinkMgmtType.h"

#include <atomic>
#include <boost/uuid/uuid.hpp>
#include <memory>
#include <optional>
#include <string>

namespace Qv {
class Asset;
class LinkInfo;

class XAssetRef {
public:
  Asset* source() const { return m_pSource; }
  Asset* target() const { return m_pTarget; }  // null while it is not loaded
  const boost::uuids::uuid& targetAssetGuid() const { return m_targetAssetGuid; }
  const std::wstring& linkName() const { return m_linkName; }  // empty inside one document
  void linkName(const std::wstring& name);
  std::shared_ptr<LinkInfo> link() const;  // the link of that name in the source's document; null when there is none
  LinkMgmtType::ELinkType linkType() const { return m_linkType; }
  unsigned useCount() const { return m_useCount; }
  void useCount(unsigned count) { m_useCount = count; }
  bool isNull() const { return !m_pTarget; }
  bool isNotNull() const { return m_pTarget; }
  explicit operator bool() const { return m_pTarget; }
  // Tells only whether the target is in the same document. isNull() tells whether it is loaded.
  bool isTargetLoaded() const { return m_linkName.empty(); }

  // The target's state when the reference was last resolved or saved.
  boost::uuids::uuid toBeSavedTargetRevisionGuid() const { return m_savedTargetRevisionGuid; }
  void lastSavedTargetRevisionGuid(const boost::uuids::uuid& guid) { m_savedTargetRevisionGuid = guid; }
  void updateSavedTargetRevisionGuid();
  boost::uuids::uuid lastSavedPhysicalChangeGuid() const { return m_savedPhysicalChangeGuid; }
  void lastSavedPhysicalChangeGuid(const boost::uuids::uuid& guid) { m_savedPhysicalChangeGuid = guid; }
  void updateSavedTargetPhysicalChangeGuid();
  bool needAudit() const;
  std::optional<bool> needAuditPhysicalChangeGuid() const;  // empty when the target doesn't tell

  std::wstring targetDocumentPath() const;
  std::wstring toString() const;

private:
  friend class AssetImpl;
  friend class SaveContext;
  XAssetRef(Asset* source, Asset* target, const std::wstring& linkName, LinkMgmtType::ELinkType);
  XAssetRef(Asset* source, Asset* target, const std::wstring& linkName, const boost::uuids::uuid& targetAsset,
            const boost::uuids::uuid& savedTargetRevision, unsigned useCount, LinkMgmtType::ELinkType,
            const boost::uuids::uuid& savedPhysicalChange);
  // Makes a copy for the save context of the source. The copy locks nothing. When the context doesn't write the target,
  // the copy gets a link in the context's link manager: a copy of the original's link with its attributes, or a new
  // one.
  XAssetRef(const XAssetRef& original, const std::wstring& linkName, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  ~XAssetRef();
  XAssetRef(const XAssetRef&) = delete;
  XAssetRef& operator=(const XAssetRef&) = delete;
  void increaseCount() { ++m_useCount; }
  void decreaseCount();
  void target(Asset*);
  bool isTargetReadable() const;

  std::wstring m_linkName;
  std::atomic<LinkMgmtType::ELinkType> m_linkType;  // atomic, as m_pTarget, since other threads read it
  boost::uuids::uuid m_savedTargetRevisionGuid;
  Asset* m_pSource;
  std::atomic<Asset*> m_pTarget = nullptr;
  boost::uuids::uuid m_targetAssetGuid;
  unsigned m_useCount;
  std::wstring m_lockName;
  boost::uuids::uuid m_savedPhysicalChangeGuid;
  bool m_bCopyForSave = false;
};
}
