#pragma once
// Edits in place: the user edits a referenced asset from inside an assembly, its context, which stays the active
// document. An edit may start inside another one, so each context has a stack of them.
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Utility/Lock.h"
#include "Platform/Objects/ObjectPath.h"

#include <atomic>
#include <list>
#include <map>
#include <optional>
#include <set>
#include <shared_mutex>
#include <string>
#include <vector>

namespace Qv {
class Asset;

// Edits start and end on the UI thread; editingAsset and isEditInPlaceSessionActive may be asked on any. Whatever is
// kept here of a document or an asset is forgotten when that closes, without events.
class EIPMgr : public DocumentEventSite {
public:
  static EIPMgr& get();
  ~EIPMgr() override;
  EIPMgr(const EIPMgr&) = delete;
  EIPMgr& operator=(const EIPMgr&) = delete;

  static constexpr const char* s_RootDocument = "EIPDocument";

  // Starts an edit, inside the context's present one if it has one, and fires the two events of an activation.
  void activateEditingAsset(const Document* context, const Asset* asset, const std::vector<Asset*>& contextAssets,
                            const std::wstring& environmentKey, const ObjectPath& componentPath);
  // Ends the innermost edit between the two events of a deactivation, which are fired even when there is no edit.
  void deactivateEditingAsset(const Document* context);

  // These four tell of the context's innermost edit. Without one they answer null, false and empty values.
  const Asset* editingAsset(const Document* context) const;
  bool isEditInPlaceSessionActive(const Document* context) const { return editingAsset(context) != nullptr; }
  std::wstring environmentKey(const Document* context) const;
  // The path that activateEditingAsset got. It names the present objects of entities that an undo or redo has made
  // anew, and is empty while one of them is deleted.
  ObjectPath activeEIPComponentObjectPath(const Document* context) const;

  // Whether the asset is edited in place, at any level of a stack.
  bool isEditingAsset(const Asset*) const;
  // The design asset of the context whose innermost edit is of this asset; null when there is none.
  const Asset* contextAsset(const Asset*) const;
  // The list that was given at the asset's activation. Throws std::out_of_range for an asset that is not edited.
  const std::vector<Asset*>& orderedContextAssets(const Asset*) const;

  // Whether the innermost edit is associative: what the application's option requires, else the edit's own flag.
  // Without an edit it is the option's default.
  bool associativeEIPEdit(const Document* context) const;
  // Sets the flag of the innermost edit, and announces it when it changes.
  void associativeEIPEdit(const Document* context, bool associative);
  // While it is on, the option is asked for each context's requirement only once. Switching it on again starts afresh.
  void enableAssociativeRequirementSnapshot(bool enable);

  // Keeps `locked` open until the context closes. The release of a document's last lock closes it. Unlike a lock of the
  // application's own, it doesn't keep the document from moving into a context (DocumentMgr::openForReferenceXA).
  void addEIPLock(Document* context, Document* locked);
  unsigned eipLocksOn(const Document*) const;

  // Marks a document as having unsaved changes of its context, until it is saved or closed.
  void docsHasUnsavedCtxChanges(Document*);
  bool hasUnsavedCtxChanges(Document*) const;

  // The paths of imported archives. A path that was added twice has to be removed twice.
  void addO3zImportFilePath(const std::wstring& path);
  bool isO3zImportFilePath(const std::wstring& path) const;
  void removeO3zImportFilePath(const std::wstring& path);

  // The first visible asset of the document that was activated last; null when there is none or it has closed.
  Asset* designAssetInActiveDocument() const;
  void updateActiveDocumentDesignAsset(Document*);

protected:
  void documentClosed(DocumentEvent*) override;
  void documentPreClose(DocumentEvent*) override;
  void documentSaved(DocumentEvent*) override;
  void documentPostActivate(DocumentEvent*) override;

private:
  friend class AssetImpl;  // tells of each asset's end; some end without an event

  struct EIPEditingEntry {
    const Asset* asset;
    std::wstring environmentKey;
    ObjectPath componentPath;                                          // as it was given
    std::vector<std::optional<PassiveRef<Entity>>> componentEntities;  // empty where the path's object is no entity
    bool associative;
  };

  EIPMgr();
  const EIPEditingEntry* innermost(const Document* context) const;  // the caller holds the mutex
  bool pushEditingAsset(const Document* context, EIPEditingEntry, const std::vector<Asset*>& contextAssets);
  void popEditingAssetFor(const Document* context);
  void clearEditingAssetFor(const Document* context);
  void removeDocFromUnsavedCtxList(Document*);
  void releaseLocksOf(Document* context);
  void forgetAsset(const Asset*);
  template <class IsGone>
  void forgetAssets(IsGone);

  std::atomic<bool> m_bAnyEdit = false;  // spares requests the mutex while nothing is edited in place
  mutable std::shared_mutex m_mutex;     // guards what follows; never held while calling out
  std::map<const Document*, std::list<EIPEditingEntry>> m_editingStacks;  // none is empty; the back is innermost
  mutable std::optional<std::map<const Document*, int>> m_requirementSnapshot;
  std::map<const Asset*, std::vector<Asset*>> m_contextAssets;
  std::multiset<std::wstring> m_importedArchives;
  Asset* m_pActiveDesignAsset = nullptr;
  std::map<Document*, std::list<Lock<Document>>> m_locks;  // by context
  std::set<Document*> m_unsavedContexts;
};
}
