#pragma once
// An asset: a named, typed unit of one document. It holds segments, blobs and references to other assets. The document
// owns its assets, and only the UI thread uses them. After a document was opened, its assets are half open: they have
// names, references and empty segments. fullyInitializeIfNeeded() loads the entities.
//
// A save writes all segments of a changed asset. So put small data that changes often into an asset of its own, apart
// from large data.
#include "DataModel/Links/LinkMgmtType.h"
#include "DataModel/Request/ChangeType.h"
#include "DataModel/Segment/SegmentType.h"
#include "Platform/Objects/Locks.h"

#include <boost/uuid/uuid.hpp>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace Qv {
class AssetAdapter;
class AssetImpl;
class AssetMigrator;
class AssetSubType;
class AssetType;
class DataModelUuidGenerator;
class Document;
class Entity;
class IBlobFolder;
class MigrationStateValidator;
template <class T>
class PassiveRef;
class Segment;
class Status;
class TransactionMgr;
class XAssetRef;
class XSegEntityRef;
class ZipFolder;

class Asset : public VelkornObjectsCounter<Asset> {
public:
  // Creation. If the name is taken, a number is appended to it. The asset owns the generator. A null sub-type means the
  // default one.
  // The functions return null when the document-management handlers refuse to have the document edited. They also
  // return null, with an alert, when another asset of the document has the identifier that the generator gives.
  static Asset* create(Document*, const std::wstring& name, const AssetType*, DataModelUuidGenerator* = nullptr,
                       std::shared_ptr<const AssetSubType> = {});
  // A hidden asset belongs to its parent, an asset of the same document. It becomes visible when the parent closes.
  static Asset* createHidden(Document*, Asset* parent, const std::wstring& name, AssetType*, DataModelUuidGenerator*);
  // Only the readers of packages use this.
  static Asset* load(Document*, const std::wstring& name, const AssetType*, std::shared_ptr<const AssetSubType>,
                     const boost::uuids::uuid& guid, bool hidden);
  static int getObjectCount();

  // ---- Identity and type ----
  AssetImpl* impl() const { return m_pImpl; }
  Document* document() const;
  const std::wstring& name() const;
  // The guid stays the same for the asset's life; a copy in another document gets a new one. The revision changes with
  // the content, so that referencing assets notice the change.
  const boost::uuids::uuid& guid() const;
  const boost::uuids::uuid& revisionGuid() const;
  void revisionGuid(const boost::uuids::uuid&);
  unsigned sessionWideID() const;
  const AssetType* assetType() const;
  const std::string& assetTypeIdentifier() const;
  const std::wstring& assetTypeName() const;
  std::shared_ptr<const AssetSubType> assetSubType() const;
  void assetSubType(std::shared_ptr<const AssetSubType>);
  bool ignoreSubType() const;
  void ignoreSubType(bool);
  // An empty subType stands for the default sub-type.
  bool matchesAssetType(const std::string& type, const std::string& subType) const;
  bool matchesAssetType(const AssetType*, std::shared_ptr<const AssetSubType>) const;
  std::wstring toString();
  static const std::wstring& activeSuffix();  // the package folder of the active asset ends in this suffix
  // A package folder has the name of its asset. So a valid name is not empty, has no lone surrogates and doesn't end in
  // the suffix of the active asset.
  static bool isValidName(const std::wstring& name);
  static const std::wstring& folderExtension();  // always empty
  // Null unless the add-in of the asset's type has made one.
  AssetAdapter* adapter() const;
  void adapter(AssetAdapter*);  // takes ownership of the adapter and destroys the former one

  // ---- Hidden assets ----
  bool isVisible() const;
  void makeVisible();
  // The setter ignores null, and refuses a parent in another document or below this asset. It doesn't hide a visible
  // asset.
  Asset* parentAsset() const;
  void parentAsset(Asset*);
  const std::vector<Asset*>& hiddenChildAssets() const;

  // ---- Life cycle ----
  void notifyOfHalfOpen();  // announces that the asset has been loaded
  bool isOnDisk() const;
  // Loads and migrates the entities of this asset and of the assets that it references. If the status reports a
  // failure, call this again before you edit the asset.
  // When an add-in can't complete a referenced asset of another document, only the call that loads that asset fails.
  // Later calls give a warning, until somebody uses that asset itself.
  void fullyInitializeIfNeeded(Status&);
  bool fullyInitialized() const;
  // Calls Entity::finalizeInitialization for the entities that were added by addEntityToInitializeLater(). If an entity
  // returns false, it is called a second time.
  void finalizeInitialization();
  void addEntityToInitializeLater(const PassiveRef<Entity>&);
  // True when the type of the asset, or a class of its entities, is unknown in this process. A save keeps the stored
  // data of such an asset.
  bool isAddInMissing() const;
  // Closes the asset and deletes this object. The history of the document is deleted, too. The document still has the
  // asset in the state of the last save, and writes this state in each save and copy. The asset can be used again after
  // the next open of the document. Until then, other documents that are opened don't find it.
  // Close the hidden assets below this asset first. Otherwise they become visible, also in the next save.
  // Returns false, and changes nothing, while the asset is locked, loaded or saved, and inside its own events and
  // hooks. The same happens when the package can't keep the asset:
  // - another asset has the name under which this asset was saved,
  // - the asset was copied into this document and not saved yet,
  // - a save has failed, or another program has overwritten the file,
  // - the document was migrated and not saved yet.
  // Also returns false when somebody still holds entities of the asset. Then the asset is closed, but stays in memory.
  bool close();
  // Closes the asset and deletes its folder from the package. No undo brings it back. If this is refused, the status
  // has the reason. The active asset can't be erased, nor can an asset that a closed asset references.
  void erase(Status&);
  // Takes the asset out of its document but keeps it in memory, so that an undo can bring it back. The active asset
  // can't be marked, nor can an asset that a closed asset references.
  void markForDelete(Status&);
  bool isMarkedForDelete() const;
  // True while the transaction that made the asset is undone. After an abort, the asset is soon marked for delete.
  bool undone() const;
  bool isClosing() const;
  bool isLeaked() const;

  // ---- Change state and saving ----
  // A save writes only assets that are marked as changed. So if you change entities, mark their asset, which also marks
  // the document. Use "dirty" for an edit. Request/ChangeType.h explains what a smudge is for. `newRevision` gives the
  // asset a new revisionGuid().
  EChangeType changeType();
  void clearChange();
  void markChange(EChangeType, bool newRevision);
  void markDirty(bool newRevision);
  void markSmudge();
  void markHardSmudge();  // gives the asset a new revisionGuid()
  bool isSmudge() const;
  bool isDirty(bool askAdapter) const;
  // Asks the document-management handlers whether the asset may become dirty. If it is dirty already, they aren't
  // asked.
  bool canMarkDirty();
  bool needsAutoSave() const;
  // True when an asset has changed since the last save of an asset that references it. This looks at the references of
  // this asset and of all assets below it.
  bool needAudit() const;
  // The save hooks of entities call these two functions, to find out where the asset is being written.
  bool isAutoSaving() const;
  bool isCopyingToDocument() const;

  // ---- State of the document ----
  bool isReadOnly() const;
  TransactionMgr* transactionMgr() const;
  void startTransacting();
  void stopTransacting();
  bool isTransacting() const;

  // ---- Segments ----
  // The lookups return the first segment that fits, or null. Names are compared exactly.
  Segment* segment(const std::string& name) const;
  Segment* segment(unsigned index) const;
  Segment* segment(SegmentType*) const;
  Segment* segment(SegmentType::EVelkornType) const;
  Segment* segmentWithId(unsigned id) const;
  unsigned segments() const;
  std::vector<Segment*> segmentsInOrder();  // has one segment for each kind that the asset type lists
  const std::vector<SegmentType::EVelkornType>& segmentTypesInOrder() const;
  bool contains(Segment*) const;
  bool segmentsLoaded() const;
  void initDefaultSegments();  // makes the segments that are missing
  bool isLoadingCopiedAsset() const;

  // Migration. Call assetMigrator() while the asset is being loaded, on any thread. The migrator will then run. Null
  // when no migrator is registered under the name. Also null, with an alert, when the asset's type doesn't declare the
  // migrator.
  AssetMigrator* assetMigrator(const std::string& name);
  AssetMigrator* delayedAssetMigrator(const std::string& name);
  MigrationStateValidator* getMigrationStateValidator() const;  // null when no migrators run
  bool isMigrating() const;
  void markMigrating();

  // Blobs. The name, in any letter case, finds a BlobFolder or a BlobPartFolder; isBlobFolder tells which of the two to
  // create. The asset owns the folder. A save destroys the folder unless a pre-segment-save hook has marked it as used.
  IBlobFolder* blobFolder(const std::wstring& name, bool isBlobFolder, bool create) const;
  ZipFolder* blobZipFolder(const std::wstring& name, bool addSuffix, bool isBlobFolder, bool create);

  // ---- References to other assets ----
  // They never form a cycle, and each holds a lock on its target. An entity may own an entity of another asset only
  // when its own asset references that asset.
  // When the last lock on a document is released, the document closes without a save, even if the application has
  // opened it. An application that needs it longer takes a lock of its own (Document::addLock). If an undo or redo may
  // need the target's document again, that stays in memory until this document has closed. But its file can be opened
  // anew.
  //
  // An undo or abort doesn't restore the references between assets, but it calls the hooks of entities. So if a class
  // has entities that refer to entities of other assets, each of them must hold one use of the reference between the
  // assets. The hooks of the class do this:
  //   onPostCreation    adds a use. The entity stores the reference's targetAssetGuid() and linkName().
  //   onPreDeletion     removes the use. xAssetRef() finds the reference by these two values. If the link was renamed,
  //                     it finds the reference by the target, or by the xSegRef() of the entity's own reference.
  //   onPreChange       finds the reference. If the change makes the entity refer to another asset, onPostChange
  //                     replaces the reference.
  //   onPostClonePaste  adds a use for a clone, which gets no onPostCreation (MemberSet/DataModelCallback.h).
  // A reference inside one document has no link, so xAssetRef(target) must find it.
  // An undo may restore an entity whose target is deleted, or whose target's file is missing. Then the entity's own
  // reference reads as null, but has an xSegRef(). If that has a linkInfo(), AssetUtil::addAssetRef can add the
  // reference between the assets with it. Otherwise, the asset to reference is that of its targetSegment(true). Without
  // a reference between the assets, the next save loses a target in another document, and is refused for a target in
  // this document.
  //
  // Adds one use to the reference to the target. If there is no such reference, it is made, with a link if the target
  // is in another document. If `linkName` is empty, or a link with this name leads elsewhere, the library chooses the
  // name of the link; see XAssetRef::linkName(). The asset owns the reference.
  // Returns null when the reference would close a cycle. A hidden asset counts as referenced by its parent. The result
  // is also null when the target or its document is closing, or when the target is in another document whose file
  // doesn't exist: it was never saved, or its file was moved or deleted while it is open. Mark and save it first.
  XAssetRef* addAssetRef(Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  XAssetRef* addAssetRef(Asset* target, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  // Each call removes one use. The reference is deleted when no use is left, or at once with `force`. Returns false
  // when there is no such reference.
  bool removeAssetRef(const std::wstring& linkName);
  bool removeAssetRef(const Asset* target);
  bool removeAssetRef(const XAssetRef*, bool force);
  void clearAssetRefs();
  XAssetRef* xAssetRef(const boost::uuids::uuid& targetAsset, const std::wstring& linkName) const;
  XAssetRef* xAssetRef(unsigned index) const;
  XAssetRef* xAssetRef(const Asset* target) const;
  XAssetRef* xAssetRef(const XSegEntityRef*, const boost::uuids::uuid& targetAsset) const;
  Asset* refdAsset(unsigned index) const;  // null while the target is not loaded
  unsigned refdAssets() const;
  void refdAssets(std::vector<Asset*>&, bool direct, bool includeSelf, bool skipAuxiliary) const;
  bool isAssetRefd(const Asset*, bool directOnly) const;      // also counts references that lead through documents
  bool isAssetRefdOnly(const Asset*, bool directOnly) const;  // counts only references between assets
  // Marks the target as unchanged for needAudit(). Null means all targets. References in documents that other threads
  // own stay as they are.
  void markXAssetRefAsResolved(const Asset* target);

  // ---- Locks, name and properties ----
  void addLock(const std::wstring& name);  // a locked asset refuses to close
  void releaseLock(const std::wstring& name);
  int lockCount() const;
  // Returns false, with the reason in the status, when the name is not valid, or when another asset has it (in any
  // letter case). The same happens while the asset is being copied or closed, and during an undo. No undo restores the
  // old name.
  bool rename(Status&, const std::wstring& name);
  // The properties are saved in the file. Outside of a request, setting one doesn't mark the asset as changed.
  std::unordered_map<std::string, std::wstring> properties() const;
  void properties(const std::unordered_map<std::string, std::wstring>&);
  std::optional<std::wstring> property(const std::string& key) const;
  void property(const std::string& key, const std::wstring& value);
  bool hasProperty(const std::string& key) const;

private:
  friend class AssetImpl;
  friend class VelkornObjectsCounter<Asset>;
  Asset(Document*, const std::wstring& name, const AssetType*, const boost::uuids::uuid& guid, bool hidden,
        DataModelUuidGenerator*, std::shared_ptr<const AssetSubType>);
  ~Asset();
  Asset(const Asset&) = delete;
  Asset& operator=(const Asset&) = delete;

  static std::atomic<std::int32_t> s_nObjectCount;
  AssetImpl* m_pImpl;
};
}
