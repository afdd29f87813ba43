#pragma once
// Writes assets to another place than their own document's package: a new file, a backup, another document. While it is
// attached to an asset, all that writes the asset asks the context for folders, guids and links. Its end leaves the
// documents as they were.
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Refs/PassiveRef.h"
#include "Platform/Objects/ApiObjects.h"
#include "Platform/Objects/Locks.h"

#include <boost/uuid/uuid.hpp>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

namespace Qv {
class Asset;
class BlobSerializerTrigger;
class Document;
class ExternalFiles;
class IBinaryWriteStream;
class ImageSerializer;
class LinkMgr;
class Status;
class XAssetRef;
class ZipFolder;

class SaveContext : public VirtualFunctionCallCheck {
public:
  class AssetLocks {  // keeps the assets from being closed or erased by whatever is called meanwhile
  public:
    explicit AssetLocks(const std::vector<Asset*>&);
    ~AssetLocks();
    AssetLocks(const AssetLocks&) = delete;
    AssetLocks& operator=(const AssetLocks&) = delete;

  private:
    const std::vector<Asset*> m_assets;
  };

  virtual ~SaveContext();
  virtual ZipFolder* assetFolder(Asset*) = 0;  // in the package being written
  virtual const boost::uuids::uuid& documentIdentifier() const = 0;
  virtual bool bothAssetsSaved(const Asset*, const Asset*) const;
  virtual const boost::uuids::uuid& guid(const Asset*);  // under which the asset is written
  virtual bool isCopyingAssetToDisk() const;
  virtual bool isCopyingAssetToDocument() const;
  virtual bool isBinary() const { return true; }               // XML can neither map guids nor drop references
  virtual bool isWritten(const Asset*) const { return true; }  // false: a stored folder stands for the asset

  const std::vector<Asset*>& assets() const { return m_assets; }
  const std::wstring& path() const { return m_path; }
  virtual std::wstring linkBase() const;  // the real path of the file from which relative links will be followed
  LinkMgr* linkMgr() const { return m_pLinkMgr; }
  void linkMgr(LinkMgr* linkMgr) { m_pLinkMgr = linkMgr; }  // takes ownership
  // Without their links, references to other documents would keep the file from opening.
  bool dropXAssetRefsOutsideSave() const { return m_bDropXAssetRefsOutsideSave || m_bOmitLinks; }
  void setDropXAssetRefsOutsideSave(bool drop) { m_bDropXAssetRefsOutsideSave = drop; }
  bool isAutoSaving() const { return m_bAutoSaving; }
  bool skipPreviews() const { return m_bSkipPreviews; }
  void setOmitLinks(bool omit) { m_bOmitLinks = omit; }

  std::vector<XAssetRef*>& xAssetRefs(Asset*);                 // the copies that the save records
  static const boost::uuids::uuid& guidForSave(const Asset*);  // also for an asset without a context
  bool writeLinks(IBinaryWriteStream*, unsigned version) const;

  // The blobs and blob folders that are made while the context is attached to an asset belong to the context.
  BlobLists& blobLists() { return m_blobLists; }
  // The document file that external parts are stored beside, and the files that are stored for it.
  virtual std::wstring externalBlobsBase() const;
  virtual ExternalFiles& externalFiles() const = 0;
  virtual const std::wstring& assetName(const Asset*) const;  // under which the asset is written
  // The entity's part name is about to change; the end of the context puts the present one back. Any thread.
  void cacheBlobSerializerTrigger(BlobSerializerTrigger*, const std::wstring& partName);
  void cacheImageSerializer(ImageSerializer*);

  // Notes the mark of an edit by a receiver of assetSaving: the asset gets it once the copy has ended. What the writing
  // itself changes in an asset needs no mark.
  void noteMark(Asset* asset, bool newRevision) {
    if (m_bTellingReceivers && !m_bAutoSaving) m_marks[asset] |= newRevision;
  }

  LockWord& lockWord() { return m_lock; }  // guards the lists of the attached assets

protected:
  SaveContext(std::vector<Asset*> assets, const std::wstring& path);
  SaveContext(const Document*, const std::wstring& path);  // all assets of the document
  SaveContext(const SaveContext&) = delete;
  SaveContext& operator=(const SaveContext&) = delete;
  bool attach(Status&);                        // false when an asset has a context already
  static bool leadsNowhere(const XAssetRef*);  // to an asset of the same document that is deleted or undone
  void unlockAssets() { m_assetLocks.reset(); }
  void _adjustXAssetRefsAndExternalLinks();
  void copyIndirectLinks(const Document* source, bool hasUnreadXml);  // which no reference between assets names
  void fireAssetSaving();

  std::vector<Asset*> m_assets;
  std::unordered_set<const Asset*> m_assetSet;
  std::optional<AssetLocks> m_assetLocks;
  std::map<Asset*, std::vector<XAssetRef*>> m_assetToXRefs;
  std::wstring m_path;
  BlobLists m_blobLists;
  std::map<Asset*, bool> m_marks;  // with a new revision or without
  std::map<PassiveRef<Entity>, std::wstring> m_triggerValues;
  std::vector<PassiveRef<Entity>> m_imagesWithoutPart;
  LinkMgr* m_pLinkMgr = nullptr;
  LockWord m_triggerLock;
  LockWord m_lock;
  bool m_bDropXAssetRefsOutsideSave = false;
  bool m_bAutoSaving = false;
  bool m_bTellingReceivers = false;  // of assetSaving
  bool m_bSkipPreviews = false;
  bool m_bOmitLinks = false;
};
}
