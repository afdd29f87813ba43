#pragma once
// The application's extension of one asset. The add-in that owns the asset's type derives from this class and makes an
// object for each asset, which owns it from then on.
//
// The library calls only the functions whose comments say when. All others wait for the application, which reaches a
// hook by the function of that name without "on": onXRefDocReplace runs when it calls xRefDocReplace.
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
  // Asked by AssetUtil::getReadonlyXRefAsset: whether what the asset references can't be edited through it.
  virtual bool xRefReadonly() const { return false; }
  virtual bool isModeling() const { return true; }
  virtual void unopenedLinkedObjectSaved(const std::wstring&, const std::wstring&);
  virtual bool updateAsset(const std::string&, Status&) { return false; }
  virtual bool updateAsset(const std::string&, std::string&, Status&) { return false; }
  virtual std::string extractAsset(const std::string&, Status&);
  // Asked when a migration, which first loads all assets of the document, can't load this one: whether it then leaves
  // the other assets unloaded. It fails in either case.
  virtual bool isRequiredForFileLoad() const { return true; }
  virtual void onPreMigrate(const std::string& /*migrator*/) {}  // before each migrator of the asset, and after it
  virtual void onPostMigrate(const std::string& /*migrator*/) {}
  virtual bool supportsAssetChangeTracking() const { return false; }

protected:
  virtual void onInitializeNewAsset() {}
  virtual void onInitializeLoadedAsset() {}
  virtual void onFullyInitializeLoadedAsset();
  // When an entity is pasted into the asset: answers the class of the clone, the given one or one derived from it.
  virtual EntityMetaType* onUpgradeMetaType(EntityMetaType* metaType) { return metaType; }
  virtual void onCreateSpecialSerializers() {}             // when the asset is new, or its entities have been loaded
  virtual void onReleaseSpecialSerializers() {}            // when it closes
  virtual void onPostStartTransacting(TransactionMgr*) {}  // when its changes begin to be recorded for an undo
  virtual TranslatorCallback* onTranslatorCallback(const std::string&) { return nullptr; }
  virtual Segment* onDesignSegment() const;
  virtual Segment* onTransientSegment() const;
  virtual Segment* onTransientTransactedSegment() const;
  virtual void onPreDelete() {}      // before the adapter ends
  virtual void onSavePreview() = 0;  // before a save or a copy writes the asset, but not in a headless edition
  virtual bool onSaveThumbnail(const std::wstring& path, bool) = 0;
  virtual bool onIsAssetDirty() const { return false; }  // at each save; true has the asset written
  virtual void onPostAssetSave() const {}                // after each save of the document
  virtual bool onCanDirtyAsset() const { return true; }  // when it is to become dirty; false: it is only smudged
  virtual void onPrepareSaveAnalyticsReport(Analytics::Report&) const {}
  virtual void onPrepareSaveAnalyticsReportV2(Analytics::ReportV2&) const {}
  virtual void onDocumentSavedOnServer(const FileSavedNotificationEvent*) {}  // when the cloud has a new version
  virtual void onXRefDocReplace(const Document*, Status&) {}
  virtual void onUnopenedLinkedObjectSaved(const std::wstring&, const std::wstring&) {}
  virtual void onMarkChange(EChangeType, bool /*newRevision*/) {}  // when the asset gets a mark

public:
  Asset* asset() const { return m_pAsset; }
  void destroy();
  StrongRef<AssetSettings> assetSettings();            // of the design segment; null when there are none
  void savePreview();                                  // not in a headless edition
  bool saveThumbnail(const std::wstring& path, bool);  // refuses paths in the crash-recovery folder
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
  explicit AssetAdapter(Asset*);  // attaches itself

private:
  LockWord m_lock;
  Asset* const m_pAsset;
  PassiveRef<AssetSettings> m_assetSettings;
};
}
