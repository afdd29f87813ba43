#pragma once
// Announces the life of assets, their types and the references between them. A receiver derives from the site,
// overrides the handlers that it wants, subscribes itself, and unsubscribes before it is destroyed.
//
//   assetCreated             a new asset has its segments
//   assetHalfOpened          an asset was read from a file, without its entities, or came back in an undo or redo
//   assetFullyInitialized    the asset's entities are loaded; this event comes first for the assets that it references
//   assetOutOfContextChange  comes after assetFullyInitialized when a referenced asset has changed since the last save
//   assetSaving              a save, a copy or a backup is about to write the asset
//   assetDeleting            comes before and after the asset is marked for delete or its creation is undone
//   assetActivated           an undo or a redo has changed the active asset
//   assetClosing             the asset is about to be deleted; its entities are still there
//
// Receivers are called on the UI thread, except for assetSaving, assetRefAdded and assetRefDeleted: their receivers are
// called on the thread that does the work. A receiver cannot close or erase the asset that its event is about, nor
// close its document.
//
// A receiver of assetSaving may load and open other assets, and make blobs for its asset, which are written with it. A
// save calls the receivers for all its documents, one after the other, before it writes the first. Changes that
// receivers make in these documents are written too. An asset that only a receiver has changed gets its event as well,
// but no asset gets a second event, and new assets that receivers make get none. When a receiver throws, the save fails
// and writes nothing.
#include "Platform/Events/Event.h"
#include "Platform/Objects/ObjectPath.h"

// X(handler, event class, fire operation), in the order of the handlers. Events in S() are not fired for silent assets.
#define QV_ASSET_EVENTS(X, S)                                                      \
  S(assetClosing, AssetEvent, fireAssetClosing)                                    \
  S(assetCreated, AssetEvent, fireAssetCreated)                                    \
  S(assetDeleting, AssetEvent, fireAssetDeleting)                                  \
  S(assetHalfOpened, AssetEvent, fireAssetHalfOpened)                              \
  S(assetSaving, AssetEvent, fireAssetSaving)                                      \
  S(assetFullyInitialized, AssetEvent, fireAssetFullyInitialized)                  \
  S(assetOutOfContextChange, AssetEvent, fireAssetOutOfContextChange)              \
  X(assetActivated, AssetEvent, fireAssetActivated)                                \
  X(assetActivatedInUndoRedo, AssetEvent, fireAssetActivatedInUndoRedo)            \
  X(assetTypeRegistered, AssetTypeEvent, fireAssetTypeRegistered)                  \
  X(assetTypeUnregistered, AssetTypeEvent, fireAssetTypeUnregistered)              \
  X(preEditingAssetActivated, EditingAssetEvent, firePreEditingAssetActivated)     \
  X(editingAssetActivated, EditingAssetEvent, fireEditingAssetActivated)           \
  X(preEditingAssetDeactivated, EditingAssetEvent, firePreEditingAssetDeactivated) \
  X(editingAssetDeactivated, EditingAssetEvent, fireEditingAssetDeactivated)       \
  X(assetRefAdded, AssetRefEvent, fireAssetRefAdded)                               \
  X(assetRefDeleted, AssetRefEvent, fireAssetRefDeleted)

namespace Qv {
class Asset;
class AssetType;
class Document;
class XAssetRef;

class AssetEvent : public Event {
public:
  AssetEvent(Asset* asset, ETiming timing);
  bool isValid() const override;  // false once the asset has been closed
  bool concerns(const void* object) const override;
  Asset* asset() const { return isValid() ? m_pAsset : nullptr; }

private:
  Asset* m_pAsset;
  unsigned m_assetId;  // the session-wide id, since a later asset may have the address of a closed one
};

class AssetTypeEvent : public Event {
public:
  AssetTypeEvent(AssetType* type, ETiming timing) : Event(timing, false), m_pAssetType(type) {}
  AssetType* assetType() const { return m_pAssetType; }

private:
  AssetType* m_pAssetType;
};

class AssetRefEvent : public Event {
public:
  AssetRefEvent(const XAssetRef* ref, ETiming timing) : Event(timing, false), m_pXAssetRef(ref) {}
  bool concerns(const void* object) const override;
  const XAssetRef& xAssetRef() const { return *m_pXAssetRef; }
  Asset* sourceAsset() const;
  Asset* targetAsset() const;

private:
  const XAssetRef* m_pXAssetRef;  // not owned
};

class EditingAssetEvent : public Event {
public:
  EditingAssetEvent(const Document* context, const Asset* asset)
      : Event(eNone, false), m_pContextDocument(context), m_pEditingAsset(asset) {}
  const Document* contextDocument() const { return m_pContextDocument; }
  const Asset* editingAsset() const { return m_pEditingAsset; }
  const ObjectPath& objectPath() const { return m_objectPath; }
  void objectPath(const ObjectPath& path) { m_objectPath = path; }

private:
  const Document* m_pContextDocument;
  const Asset* m_pEditingAsset;
  ObjectPath m_objectPath;
};

class AssetEventSite : public EventSite {
public:
  AssetEventSite(const AssetEventSite&) = default;
  AssetEventSite& operator=(const AssetEventSite&) = default;

protected:
  friend class AssetEventSource;
  AssetEventSite() = default;
  ~AssetEventSite() override;

#define QV_HANDLER(handler, E, fire) \
  virtual void handler(E*) {}
  QV_ASSET_EVENTS(QV_HANDLER, QV_HANDLER)
#undef QV_HANDLER
};

class AssetEventSource : public EventSource {
public:
  static AssetEventSource* get();
  void subscribe(AssetEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(AssetEventSite* site) { EventSource::unsubscribe(site, nullptr); }

protected:
  friend class AssetImpl;
  friend class AssetTypeMgr;
  friend class EIPMgr;
  friend class XAssetRef;
#define QV_FIRE(handler, E, fire) void fire(E*);
  QV_ASSET_EVENTS(QV_FIRE, QV_FIRE)
#undef QV_FIRE
  void queueRedone(const AssetEvent&);  // delivers the event for a redone asset later: half opened or activated

private:
  AssetEventSource();
};
}
