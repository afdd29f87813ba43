#pragma once
// Writes assets to another place than the package of their document: a new file, a backup or another document. While a
// context is attached to an asset, the code that writes the asset asks the context for folders, guids and links. The
// destructor leaves the documents as they were.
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
  class AssetLocks {  // prevents that code called during the save closes or erases the assets
  public:
    explicit AssetLocks(const std::vector<Asset*>&);
    ~AssetLocks();
    AssetLocks(const AssetLocks&) = delete;
    AssetLocks& operator=(const AssetLocks&) = delete;

  private:
    const std::vector<Asset*> m_assets;
  };

  virtual ~SaveContext();
  virtual ZipFolder* assetFolder(Asset*) = 0;  // the asset's folder in the package that is being written
  virtual const boost::uuids::uuid& documentIdentifier() const = 0;
  virtual bool bothAssetsSaved(const Asset*, const Asset*) const;
  virtual const boost::uuids::uuid& guid(const Asset*);  // the guid that the asset gets in the written package
  virtual bool isCopyingAssetToDisk() const;
  virtual bool isCopyingAssetToDocument() const;
  virtual bool isBinary() const { return true; }  // the XML form can neither change guids nor drop references
  // False if a stored folder is copied instead of writing the asset.
  virtual bool isWritten(const Asset*) const { return true; }

  const std::vector<Asset*>& assets() const { return m_assets; }
  const std::wstring& path() const { return m_path; }
  // Relative links in the written file start from this path. It contains no symbolic links.
  virtual std::wstring linkBase() const;
  LinkMgr* linkMgr() const { return m_pLinkMgr; }
  void linkMgr(LinkMgr* linkMgr) { m_pLinkMgr = linkMgr; }  // takes ownership
  // True also when links are omitted: a reference to another document without its link would prevent the file from
  // being opened.
  bool dropXAssetRefsOutsideSave() const { return m_bDropXAssetRefsOutsideSave || m_bOmitLinks; }
  void setDropXAssetRefsOutsideSave(bool drop) { m_bDropXAssetRefsOutsideSave = drop; }
  bool isAutoSaving() const { return m_bAutoSaving; }
  bool skipPreviews() const { return m_bSkipPreviews; }
  void setOmitLinks(bool omit) { m_bOmitLinks = omit; }

  std::vector<XAssetRef*>& xAssetRefs(Asset*);                 // the copies of the references that the save writes
  static const boost::uuids::uuid& guidForSave(const Asset*);  // this also works for an asset without a context
  bool writeLinks(IBinaryWriteStream*, unsigned version) const;

  // Blobs and blob folders that are made while the context is attached to an asset belong to the context.
  BlobLists& blobLists() { return m_blobLists; }
  // The path of the document file, beside which the external files are stored.
  virtual std::wstring externalBlobsBase() const;
  virtual ExternalFiles& externalFiles() const = 0;
  virtual const std::wstring& assetName(const Asset*) const;  // the name that the asset gets in the written package
  // Call this before the entity's part name is changed. The destructor restores the old name. Any thread may call it.
  void cacheBlobSerializerTrigger(BlobSerializerTrigger*, const std::wstring& partName);
  void cacheImageSerializer(ImageSerializer*);

  // A receiver of assetSaving has changed the asset. The asset gets its change mark when the copy has ended. Changes by
  // the writing itself need no mark.
  void noteMark(Asset* asset, bool newRevision) {
    if (m_bTellingReceivers && !m_bAutoSaving) m_marks[asset] |= newRevision;
  }

  LockWord& lockWord() { return m_lock; }  // guards the lists of the attached assets

protected:
  SaveContext(std::vector<Asset*> assets, const std::wstring& path);
  SaveContext(const Document*, const std::wstring& path);  // writes all assets of the document
  SaveContext(const SaveContext&) = delete;
  SaveContext& operator=(const SaveContext&) = delete;
  bool attach(Status&);  // returns false when another context is attached to one of the assets
  // Whether the target is deleted or undone, and in the same document as the source.
  static bool leadsNowhere(const XAssetRef*);
  void unlockAssets() { m_assetLocks.reset(); }
  void _adjustXAssetRefsAndExternalLinks();
  // No reference between assets uses these links, so they must be copied separately.
  void copyIndirectLinks(const Document* source, bool hasUnreadXml);
  void fireAssetSaving();

  std::vector<Asset*> m_assets;
  std::unordered_set<const Asset*> m_assetSet;
  std::optional<AssetLocks> m_assetLocks;
  std::map<Asset*, std::vector<XAssetRef*>> m_assetToXRefs;
  std::wstring m_path;
  BlobLists m_blobLists;
  std::map<Asset*, bool> m_marks;  // the value tells whether the asset gets a new revision
  std::map<PassiveRef<Entity>, std::wstring> m_triggerValues;
  std::vector<PassiveRef<Entity>> m_imagesWithoutPart;
  LinkMgr* m_pLinkMgr = nullptr;
  LockWord m_triggerLock;
  LockWord m_lock;
  bool m_bDropXAssetRefsOutsideSave = false;
  bool m_bAutoSaving = false;
  bool m_bTellingReceivers = false;  // true while receivers of assetSaving are called
  bool m_bSkipPreviews = false;
  bool m_bOmitLinks = false;
};
}
