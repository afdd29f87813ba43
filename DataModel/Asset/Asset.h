#pragma once
// An asset: a named, typed unit of one document. It holds segments, blobs and references to other assets.
// Its document owns it, and it belongs to the UI thread. An asset of an opened file is half open: it has its name,
// references and empty segments, and gets its entities from fullyInitializeIfNeeded().
//
// A save writes the segments of a marked asset whole. What changes often is saved faster in an asset of its own than
// beside large data.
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
  // Creation. Null when the document-management handlers refuse editing the document, and with an alert when the
  // generator's identifier is that of another asset there. A name that another asset of the document has gets a number.
  // The asset owns the generator. A null sub-type stands for the default one.
  static Asset* create(Document*, const std::wstring& name, const AssetType*, DataModelUuidGenerator* = nullptr,
                       std::shared_ptr<const AssetSubType> = {});
  // A hidden asset belongs to its parent, an asset of the same document. It becomes visible when the parent goes.
  static Asset* createHidden(Document*, Asset* parent, const std::wstring& name, AssetType*, DataModelUuidGenerator*);
  static Asset* load(Document*, const std::wstring& name, const AssetType*, std::shared_ptr<const AssetSubType>,
                     const boost::uuids::uuid& guid, bool hidden);  // for the package readers
  static int getObjectCount();

  // Identity and type
  AssetImpl* impl() const { return m_pImpl; }
  Document* document() const;
  const std::wstring& name() const;
  // The guid stays for the asset's life; a copy in another document gets a new one. The revision changes with the
  // content, so that referencing assets can tell.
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
  bool matchesAssetType(const std::string& type, const std::string& subType) const;  // empty: the default sub-type
  bool matchesAssetType(const AssetType*, std::shared_ptr<const AssetSubType>) const;
  std::wstring toString();
  static const std::wstring& activeSuffix();  // of the package folder of a document's active asset
  // A name stands for a folder of the package: it is not empty, has no lone surrogates and doesn't end in the suffix of
  // the active asset.
  static bool isValidName(const std::wstring& name);
  static const std::wstring& folderExtension();  // empty
  // Null unless the add-in of the asset's type has made one.
  AssetAdapter* adapter() const;
  void adapter(AssetAdapter*);  // takes ownership and destroys the one before

  // Hidden assets
  bool isVisible() const;
  void makeVisible();
  // The setter ignores null, and refuses a parent in another document or below this asset. It hides no visible asset.
  Asset* parentAsset() const;
  void parentAsset(Asset*);
  const std::vector<Asset*>& hiddenChildAssets() const;

  // Life cycle
  void notifyOfHalfOpen();  // announces a loaded asset
  bool isOnDisk() const;
  // Loads and migrates the entities of this asset and of those that it references. After a failure, which the status
  // tells, it can be called again, and must be before an edit. When an add-in can't complete an asset of another
  // document, only the call that loads that asset fails. Later calls warn of it, and it stays incomplete until it is
  // used itself.
  void fullyInitializeIfNeeded(Status&);
  bool fullyInitialized() const;
  // Calls Entity::finalizeInitialization for the entities that were put off; one that answers false gets a second try.
  void finalizeInitialization();
  void addEntityToInitializeLater(const PassiveRef<Entity>&);
  // True when its type or a class of its entities is unknown here. A save keeps such an asset as it is stored.
  bool isAddInMissing() const;
  // Takes the asset out of memory, and with it the document's history. After the answer true, this object is deleted.
  // The document keeps the asset as it was last saved, and each save and copy of the document writes that. The asset is
  // found again at the next open of the document; an assembly that opens before that doesn't find it.
  // Close its hidden assets first. Otherwise they become visible ones, also in the next save.
  // The answer is false while the asset is locked, loaded or saved, and inside its own events and hooks. It is false
  // too when entities have leaked, and when the package can't keep the asset: another one has the name that it was
  // saved with, it was copied here and not saved yet, a save has failed, others have written over the file, or the
  // document was converted.
  bool close();
  // Closes the asset and drops its folder from the package; no undo brings it back. The status tells of a refusal. The
  // active asset is always refused, and so is one that a closed asset references.
  void erase(Status&);
  // Takes the asset out of its document but keeps it whole, so that an undo can bring it back. The active one refuses,
  // and so does one that a closed asset references.
  void markForDelete(Status&);
  bool isMarkedForDelete() const;
  // True while the transaction that made the asset is undone. After an abort, the asset is soon marked for delete.
  bool undone() const;
  bool isClosing() const;
  bool isLeaked() const;

  // Change state and saving
  // A save writes only assets with a mark, so whoever changes entities marks their asset; that marks the document too.
  // The mark of an edit is "dirty"; Request/ChangeType.h tells what a smudge is for. `newRevision` gives the asset a
  // new revisionGuid().
  EChangeType changeType();
  void clearChange();
  void markChange(EChangeType, bool newRevision);
  void markDirty(bool newRevision);
  void markSmudge();
  void markHardSmudge();  // with a new revision
  bool isSmudge() const;
  bool isDirty(bool askAdapter) const;
  // Asks the document-management handlers, unless the asset is dirty already.
  bool canMarkDirty();
  bool needsAutoSave() const;
  // True when a referenced asset has changed since the one that references it was saved. Looks at this asset and all
  // that it references, at any depth.
  bool needAudit() const;
  // These two tell the save hooks of entities where the asset is being written.
  bool isAutoSaving() const;
  bool isCopyingToDocument() const;

  // State of the document
  bool isReadOnly() const;
  TransactionMgr* transactionMgr() const;
  void startTransacting();
  void stopTransacting();
  bool isTransacting() const;

  // Segments
  // The lookups answer the first segment that fits, or null. Names are compared exactly.
  Segment* segment(const std::string& name) const;
  Segment* segment(unsigned index) const;
  Segment* segment(SegmentType*) const;
  Segment* segment(SegmentType::EVelkornType) const;
  Segment* segmentWithId(unsigned id) const;
  unsigned segments() const;
  std::vector<Segment*> segmentsInOrder();  // one for each kind that the asset type lists
  const std::vector<SegmentType::EVelkornType>& segmentTypesInOrder() const;
  bool contains(Segment*) const;
  bool segmentsLoaded() const;
  void initDefaultSegments();  // makes those that are missing
  bool isLoadingCopiedAsset() const;

  // Migration. Ask for a migrator while the asset loads, on any thread: that makes it run. Null when no class is
  // registered under the name, and with an alert when the asset's type doesn't declare it.
  AssetMigrator* assetMigrator(const std::string& name);
  AssetMigrator* delayedAssetMigrator(const std::string& name);
  MigrationStateValidator* getMigrationStateValidator() const;  // null unless migrators run
  bool isMigrating() const;
  void markMigrating();

  // Blobs. A name, in any letter case, is that of a BlobFolder or of a BlobPartFolder; the flag tells which to create.
  // The asset owns the folder, and a save destroys it unless a pre-segment-save hook marks it used.
  IBlobFolder* blobFolder(const std::wstring& name, bool isBlobFolder, bool create) const;
  ZipFolder* blobZipFolder(const std::wstring& name, bool addSuffix, bool isBlobFolder, bool create);

  // References to other assets. They never form a cycle; each holds a lock on its target. An entity may own an entity
  // of another asset only when its own asset references that one.
  // The target's document closes with its last lock, unsaved and whoever has opened it: an application that goes on
  // using it takes a lock of its own (Document::addLock). When an undo or redo may need it again, it stays in memory
  // as it is until this document has closed. Whoever else wants the part gets it as its file is then.
  // No undo or abort takes references back, but both call the hooks of entities. So a class whose entities refer to
  // those of other assets gives each entity a use of the reference between the assets:
  //   onPostCreation    adds it. The entity keeps the reference's targetAssetGuid() and linkName().
  //   onPreDeletion     removes it. xAssetRef() finds the reference by both; if the link was renamed, by the target
  //                     or by the xSegRef() of the entity's own reference.
  //   onPreChange       finds it. When the entity refers into another asset after the change, onPostChange replaces it.
  //   onPostClonePaste  adds it for a clone, which gets no onPostCreation (MemberSet/DataModelCallback.h).
  // Inside one document there is no link: there xAssetRef(target) finds the reference.
  // An undo may bring back an entity while what it refers to is deleted, or missing with its file. The entity's own
  // reference reads as null then, but has an xSegRef(). When that has a linkInfo(), AssetUtil::addAssetRef adds the
  // reference between the assets by it. Otherwise its targetSegment(true) lies in the asset to reference. If no
  // reference is added, the next save loses what the entity refers to in another document, and is refused for what is
  // in this one.
  //
  // Adds a use to the reference to the target. A missing reference is made, with a link when the target is in another
  // document. The link gets the given name. Without one, or when a link of that name leads elsewhere, the library
  // chooses, and XAssetRef::linkName() tells it. The asset owns the reference. Null when it would close a cycle; a
  // hidden asset counts as referenced by its parent. Null too when the target or its document is closing, and when the
  // target lies in another document that has no file yet: save that first.
  XAssetRef* addAssetRef(Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  XAssetRef* addAssetRef(Asset* target, LinkMgmtType::ELinkType, LinkMgmtType::EPathType);
  // Each takes one use away; the reference goes with the last, or at once with `force`. False when there is none.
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
  bool isAssetRefd(const Asset*, bool directOnly) const;      // also through documents
  bool isAssetRefdOnly(const Asset*, bool directOnly) const;  // only through assets
  // From now on needAudit() takes the target's present state for the one that was saved. References in documents that
  // other threads have stay as they are. Null stands for all targets.
  void markXAssetRefAsResolved(const Asset* target);

  // Locks, name and properties
  void addLock(const std::wstring& name);  // a locked asset refuses to close
  void releaseLock(const std::wstring& name);
  int lockCount() const;
  // False, with the reason in the status, for a name that is not valid or is taken, in any letter case, and during a
  // copy, an undo or its close. No undo takes a new name back.
  bool rename(Status&, const std::wstring& name);
  // The file holds the properties. Setting one doesn't mark the asset.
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
