#pragma once
// The application's extension of one asset. The add-in that owns the asset's type derives a class from this one and
// makes an adapter for each asset. The asset owns its adapter.
//
// The library calls a function only if its comment says when. All other functions are called only by the application.
// Each hook is called through the function of the same name without "on": xRefDocReplace() calls onXRefDocReplace().
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Request/ChangeType.h"
#include "Platform/Objects/ApiObjects.h"
#include "Platform/Objects/Locks.h"
#include "Platform/Objects/Object.h"

#include <string>

namespace Qv {
class Asset;
class AssetSettings;
class Document;
class EntityMetaType;
class FileSavedNotificationEvent;
class Segment;
class Status;
class TransactionMgr;
class TranslatorCallback;
namespace Analytics {
class Report;
class ReportV2;
}

class AssetAdapter : public Object, public Jf::imp::IJoinface {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

protected:
  ~AssetAdapter() override;

public:
  virtual void manageHistoryStreams() {}
  virtual std::wstring preferredDefaultSaveName(bool);
  // AssetUtil::getReadonlyXRefAsset() calls this. Return true if the assets that this one references must not be edited
  // through it.
  virtual bool xRefReadonly() const { return false; }
  virtual bool isModeling() const { return true; }
  virtual void unopenedLinkedObjectSaved(const std::wstring&, const std::wstring&);
  virtual bool updateAsset(const std::string&, Status&) { return false; }
  virtual bool updateAsset(const std::string&, std::string&, Status&) { return false; }
  virtual std::string extractAsset(const std::string&, Status&);
  // A migration first loads all assets of the document, and fails if one of them can't be loaded. If that asset is
  // required, the remaining assets aren't loaded either.
  virtual bool isRequiredForFileLoad() const { return true; }
  // Called before each migrator of the asset; onPostMigrate is called after it.
  virtual void onPreMigrate(const std::string& /*migrator*/) {}
  virtual void onPostMigrate(const std::string& /*migrator*/) {}
  virtual bool supportsAssetChangeTracking() const { return false; }

protected:
  virtual void onInitializeNewAsset() {}
  virtual void onInitializeLoadedAsset() {}
  virtual void onFullyInitializeLoadedAsset();
  // Called when an entity is pasted into the asset. Return the class for the clone: the given class or one derived from
  // it.
  virtual EntityMetaType* onUpgradeMetaType(EntityMetaType* metaType) { return metaType; }
  // Called after the asset was created, and after its entities were loaded.
  virtual void onCreateSpecialSerializers() {}
  virtual void onReleaseSpecialSerializers() {}  // called when the asset closes
  // Called when changes of the asset begin to be recorded for an undo.
  virtual void onPostStartTransacting(TransactionMgr*) {}
  virtual TranslatorCallback* onTranslatorCallback(const std::string&) { return nullptr; }
  virtual Segment* onDesignSegment() const;
  virtual Segment* onTransientSegment() const;
  virtual Segment* onTransientTransactedSegment() const;
  virtual void onPreDelete() {}      // called before the adapter is destroyed
  virtual void onSavePreview() = 0;  // called before a save or a copy writes the asset, but not in a headless edition
  virtual bool onSaveThumbnail(const std::wstring& path, bool) = 0;
  // Called at each save. If it returns true, the save writes the asset.
  virtual bool onIsAssetDirty() const { return false; }
  virtual void onPostAssetSave() const {}  // called after each save of the document
  // Called before the asset becomes dirty. If it returns false, the asset is only smudged.
  virtual bool onCanDirtyAsset() const { return true; }
  virtual void onPrepareSaveAnalyticsReport(Analytics::Report&) const {}
  virtual void onPrepareSaveAnalyticsReportV2(Analytics::ReportV2&) const {}
  // Called when the cloud has a new version of the document.
  virtual void onDocumentSavedOnServer(const FileSavedNotificationEvent*) {}
  virtual void onXRefDocReplace(const Document*, Status&) {}
  virtual void onUnopenedLinkedObjectSaved(const std::wstring&, const std::wstring&) {}
  virtual void onMarkChange(EChangeType, bool /*newRevision*/) {}  // called when the asset is marked as changed

public:
  Asset* asset() const { return m_pAsset; }
  void destroy();
  StrongRef<AssetSettings> assetSettings();            // the settings of the design segment; null when it has none
  void savePreview();                                  // does nothing in a headless edition
  bool saveThumbnail(const std::wstring& path, bool);  // false for a path in the crash-recovery folder
  static const UniqueString* defaultBrowserType();

  void initializeNewAsset() { onInitializeNewAsset(); }
  void initializeLoadedAsset() { onInitializeLoadedAsset(); }
  void fullyInitializeLoadedAsset() { onFullyInitializeLoadedAsset(); }
  EntityMetaType* upgradeMetaType(EntityMetaType* metaType) { return onUpgradeMetaType(metaType); }
  void createSpecialSerializers() { onCreateSpecialSerializers(); }
  void releaseSpecialSerializers() { onReleaseSpecialSerializers(); }
  void postStartTransacting(TransactionMgr* mgr) { onPostStartTransacting(mgr); }
  TranslatorCallback* translatorCallback(const std::string& name) { return onTranslatorCallback(name); }
  Segment* designSegment() const { return onDesignSegment(); }
  Segment* transientSegment() const { return onTransientSegment(); }
  Segment* transientTransactedSegment() const { return onTransientTransactedSegment(); }
  bool isAssetDirty() const { return onIsAssetDirty(); }
  void postAssetSave() const { onPostAssetSave(); }
  bool canDirtyAsset() const { return onCanDirtyAsset(); }
  void prepareSaveAnalyticsReport(Analytics::Report& report) const { onPrepareSaveAnalyticsReport(report); }
  void prepareSaveAnalyticsReportV2(Analytics::ReportV2& report) const { onPrepareSaveAnalyticsReportV2(report); }
  void documentSavedOnServer(const FileSavedNotificationEvent* event) { onDocumentSavedOnServer(event); }
  void xRefDocReplace(const Document* document, Status& status) { onXRefDocReplace(document, status); }
  void markChange(EChangeType type, bool newRevision) { onMarkChange(type, newRevision); }

protected:
  explicit AssetAdapter(Asset*);  // attaches the new adapter to the asset

private:
  LockWord m_lock;
  Asset* const m_pAsset;
  PassiveRef<AssetSettings> m_assetSettings;
};
}
