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

// Edits start and end on the UI thread. Any thread may call editingAsset and isEditInPlaceSessionActive. When a
// document or asset closes, all that is kept here of it is forgotten, without events.
class EIPMgr : public DocumentEventSite {
public:
  static EIPMgr& get();
  ~EIPMgr() override;
  EIPMgr(const EIPMgr&) = delete;
  EIPMgr& operator=(const EIPMgr&) = delete;

  static inline const std::string s_RootDocument = "EIPDocument";

  // Starts an edit, and fires the two events of an activation. If the context has an edit already, the new one starts
  // inside it.
  void activateEditingAsset(const Document* context, const Asset* asset, const std::vector<Asset*>& contextAssets,
                            const std::wstring& environmentKey, const ObjectPath& componentPath);
  // Ends the innermost edit, between the two events of a deactivation. The events are fired even when there is no edit.
  void deactivateEditingAsset(const Document* context);

  // These four tell of the context's innermost edit. Without one they return null, false and empty values.
  const Asset* editingAsset(const Document* context) const;
  bool isEditInPlaceSessionActive(const Document* context) const { return editingAsset(context) != nullptr; }
  std::wstring environmentKey(const Document* context) const;
  // The path that activateEditingAsset got. An undo or redo may have made its entities anew, and then it names the
  // present objects. While one of the entities is deleted, the path is empty.
  ObjectPath activeEIPComponentObjectPath(const Document* context) const;

  // Whether the asset is edited in place, at any level of a stack.
  bool isEditingAsset(const Asset*) const;
  // Finds the context whose innermost edit is of this asset, and returns the context's design asset; null when there is
  // none.
  const Asset* contextAsset(const Asset*) const;
  // The context assets that were given when the edit of the asset started. Throws std::out_of_range for an asset that
  // is not edited.
  const std::vector<Asset*>& orderedContextAssets(const Asset*) const;

  // Whether the innermost edit is associative. The application's option may require it, otherwise the edit's own flag
  // decides. Without an edit, this is the option's default.
  bool associativeEIPEdit(const Document* context) const;
  // Sets the flag of the innermost edit, and announces it when it changes.
  void associativeEIPEdit(const Document* context, bool associative);
  // While this is on, the option is asked only once for each context. Switching it on again forgets the answers.
  void enableAssociativeRequirementSnapshot(bool enable);

  // Keeps `locked` open until the context closes. A document closes when its last lock is released. Unlike a lock of
  // the application's own, this one doesn't keep `locked` from moving into a context (DocumentMgr::openForReferenceXA).
  void addEIPLock(Document* context, Document* locked);
  unsigned eipLocksOn(const Document*) const;

  // Marks a document as having unsaved changes of its context, until it is saved or closed.
  void docsHasUnsavedCtxChanges(Document*);
  bool hasUnsavedCtxChanges(Document*) const;

  // The paths of imported archives. Each add needs one remove.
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
  friend class AssetImpl;  // tells of each asset's end, since some end without an event

  struct EIPEditingEntry {
    const Asset* asset;
    std::wstring environmentKey;
    ObjectPath componentPath;                                          // the path that the caller has given
    std::vector<std::optional<PassiveRef<Entity>>> componentEntities;  // empty where the path's object is no entity
    bool associative;
  };

  EIPMgr();
  const EIPEditingEntry* innermost(const Document* context) const;  // the caller must hold the mutex
  bool pushEditingAsset(const Document* context, EIPEditingEntry, const std::vector<Asset*>& contextAssets);
  void popEditingAssetFor(const Document* context);
  void clearEditingAssetFor(const Document* context);
  void removeDocFromUnsavedCtxList(Document*);
  void releaseLocksOf(Document* context);
  void forgetAsset(const Asset*);
  template <class IsGone>
  void forgetAssets(IsGone);

  std::atomic<bool> m_bAnyEdit = false;  // while nothing is edited in place, requests need not take the mutex
  // Guards the members below; nobody holds it while events are fired or the application is called.
  mutable std::shared_mutex m_mutex;
  // No list is empty; its last entry is the innermost edit.
  std::map<const Document*, std::list<EIPEditingEntry>> m_editingStacks;
  mutable std::optional<std::map<const Document*, int>> m_requirementSnapshot;
  std::map<const Asset*, std::vector<Asset*>> m_contextAssets;
  std::multiset<std::wstring> m_importedArchives;
  Asset* m_pActiveDesignAsset = nullptr;
  std::map<Document*, std::list<Lock<Document>>> m_locks;  // the keys are the context documents
  std::set<Document*> m_unsavedContexts;
};
}
