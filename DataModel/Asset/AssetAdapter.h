#pragma once
// The application's extension of one asset. The add-in that owns the asset's type derives from this class and makes an
// object for each asset, which owns it from then on. The library calls the hooks named on...; all but two have
// defaults.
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
  virtual bool xRefReadonly() const { return false; }  // what the asset references can't be edited through it
  virtual bool isModeling() const { return true; }
  virtual void unopenedLinkedObjectSaved(const std::wstring&, const std::wstring&);
  virtual bool updateAsset(const std::string&, Status&) { return false; }
  virtual bool updateAsset(const std::string&, std::string&, Status&) { return false; }
  virtual std::string extractAsset(const std::string&, Status&);
  virtual bool isRequiredForFileLoad() const { return true; }  // a document can't be opened without this asset
  virtual void onPreMigrate(const std::string& /*migrator*/) {}
  virtual void onPostMigrate(const std::string& /*migrator*/) {}
  virtual bool supportsAssetChangeTracking() const { return false; }

protected:
  virtual void onInitializeNewAsset() {}
  virtual void onInitializeLoadedAsset() {}
  virtual void onFullyInitializeLoadedAsset();
  virtual EntityMetaType* onUpgradeMetaType(EntityMetaType* metaType) { return metaType; }
  virtual void onCreateSpecialSerializers() {}
  virtual void onReleaseSpecialSerializers() {}
  virtual void onPostStartTransacting(TransactionMgr*) {}
  virtual TranslatorCallback* onTranslatorCallback(const std::string&) { return nullptr; }
  virtual Segment* onDesignSegment() const;
  virtual Segment* onTransientSegment() const;
  virtual Segment* onTransientTransactedSegment() const;
  virtual void onPreDelete() {}
  virtual void onSavePreview() = 0;
  virtual bool onSaveThumbnail(const std::wstring& path, bool) = 0;
  virtual bool onIsAssetDirty() const { return false; }
  virtual void onPostAssetSave() const {}
  virtual bool onCanDirtyAsset() const { return true; }  // false: changes only smudge the asset
  virtual void onPrepareSaveAnalyticsReport(Analytics::Report&) const {}
  virtual void onPrepareSaveAnalyticsReportV2(Analytics::ReportV2&) const {}
  virtual void onDocumentSavedOnServer(const FileSavedNotificationEvent*) {}
  virtual void onXRefDocReplace(const Document*, Status&) {}
  virtual void onUnopenedLinkedObjectSaved(const std::wstring&, const std::wstring&) {}
  virtual void onMarkChange(EChangeType, bool /*newRevision*/) {}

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
