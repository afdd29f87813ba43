#pragma once
// Events for every step of a document's life. A receiver derives from DocumentEventSite, overrides the handlers that it
// needs, and subscribes itself. It must unsubscribe before it is destroyed. The library fires these events, in this
// order:
//
//   create   documentCreated, before DocumentMgr knows the document
//   open     topLevelDocumentOpening (before), documentLineageIdChanged, documentLinksLoaded (before, after),
//            documentHalfOpened, topLevelDocumentOpening (after); documentMigratorsCompleted after a migration. Only an
//            OpenDocumentRequest adds documentFullyOpened. A failure ends with documentOpenFailed, after documentClosed
//            if there was a document.
//   change   onDocumentChange before and after each change of changeType(); documentDirtyFlagChanging each time the
//            document is marked dirty
//   save     documentPreSave, documentLinksPresaved, documentSaved. A receiver of the first two can cancel the save
//            through the event. After a failure, documentSaveCanceled is fired for each document whose save had begun,
//            and then documentSaveFailed.
//   close    documentClosed, when DocumentMgr has removed the document and its assets still exist; then
//            documentLeaked if the document has to stay in memory
//
// The application fires the events about views, activation and dialogs, such as documentPreClose, documentClosing and
// documentSaveAs.
//
// Receivers are called on the UI thread. For documentClosed, documentLeaked, documentLinksLoaded, documentLinksPresaved
// and documentLineageIdChanged, it is the thread that does the work. A receiver can't close the document that its event
// is about. A receiver of documentLinksPresaved may change links, but not entities.
#include "DataModel/Document/Events/DocumentEvent.h"

// X(handler, event class, fire operation), in the order of the handlers. Events in Y(handler, event class) are never
// fired.
#define QV_DOCUMENT_EVENTS(X, Y)                                                                       \
  X(topLevelDocumentOpening, DocumentEvent, fireTopLevelDocumentOpening)                               \
  X(documentAlreadyOpen, DocumentEvent, fireDocumentAlreadyOpen)                                       \
  X(documentFullyOpened, DocumentEvent, fireDocumentFullyOpened)                                       \
  X(documentCreated, DocumentEvent, fireDocumentCreated)                                               \
  X(documentHalfOpened, DocumentEvent, fireDocumentHalfOpened)                                         \
  X(documentMigratorsCompleted, DocumentEvent, fireDocumentMigratorCompleted)                          \
  X(documentClosed, DocumentEvent, fireDocumentClosed)                                                 \
  X(documentSaveMsgGettingDisplayed, DocumentSaveMsgEvent, fireDocumentSaveMsgGettingDisplayed)        \
  X(documentPreSave, DocumentEvent, fireDocumentPreSave)                                               \
  X(documentPreClose, DocumentEvent, fireDocumentPreClose)                                             \
  X(documentSaved, DocumentEvent, fireDocumentSaved)                                                   \
  X(documentSaveCanceled, DocumentEvent, fireDocumentSaveCanceled)                                     \
  X(documentSaveFailed, DocumentEvent, fireDocumentSaveFailed)                                         \
  X(documentRenamed, DocumentEvent, fireDocumentRenamed)                                               \
  X(onDocumentChange, DocumentChangeEvent, fireDocumentChangeEvent)                                    \
  X(documentDirtyFlagChanging, DocumentChangeEvent, fireDocumentDirtyFlagChanging)                     \
  X(documentLinksLoaded, DocumentEvent, fireDocumentLinksLoaded)                                       \
  X(documentLinksPresaved, DocumentEvent, fireDocumentLinksPresaved)                                   \
  X(documentLinksUpdated, DocumentEvent, fireDocumentLinksUpdated)                                     \
  X(preDocumentUndoTrimmed, DocumentEvent, firePreDocumentUndoTrimmed)                                 \
  X(documentOpenedInBackground, DocumentEvent, fireDocumentOpenedInBackground)                         \
  X(documentSavedInBackground, DocumentEvent, fireDocumentSavedInBackground)                           \
  Y(documentAutoSavedInBackground, DocumentEvent)                                                      \
  X(documentAutoSaveFailing, DocumentAutoSaveFailingEvent, fireDocumentAutoSaveFailing)                \
  X(documentAutoSaveInProgress, DocumentEvent, fireDocumentAutoSaveInProgress)                         \
  X(documentBindView, DocumentEvent, fireDocumentBindView)                                             \
  X(documentOpenFromUrl, DocumentEvent, fireDocumentOpenFromUrl)                                       \
  X(documentPreActivate, DocumentEvent, fireDocumentPreActivate)                                       \
  X(documentPostActivate, DocumentEvent, fireDocumentPostActivate)                                     \
  X(documentPreDeactivate, DocumentEvent, fireDocumentPreDeactivate)                                   \
  X(documentPostDeactivate, DocumentEvent, fireDocumentPostDeactivate)                                 \
  X(documentSaveAs, DocumentSaveAsEvent, fireDocumentSaveAs)                                           \
  X(saveInPlaceCreatedXRefDoc, InPlaceCreatedXRefDocSaveEvent, fireSaveInPlaceCreatedXRefDoc)          \
  X(documentPromotedForReadWrite, DocumentEvent, fireDocumentPromotedForReadWrite)                     \
  X(documentSharedForRead, DocumentEvent, fireDocumentSharedForRead)                                   \
  X(dirtyDocumentAddedtoRWChain, DirtyDocAddedToRWChainEvent, fireDirtyDocumentAddedtoRWChain)         \
  X(docTransactorEntityTxnChange, DocTransactorEntityTxnChangeEvent, fireDocTransactorEntityTxnChange) \
  X(documentPostReload, DocumentEvent, fireDocumentPostReload)                                         \
  X(documentLineageIdChanged, DocLineageIdChangeEvent, fireDocumentLineageIdChange)                    \
  X(documentVersionUrnChanged, DocVersionUrnChangeEvent, fireDocumentVersionUrnChange)                 \
  X(documentInserted, DocumentEvent, fireDocumentInserted)                                             \
  X(documentClosing, DocumentClosingEvent, fireDocumentClosing)                                        \
  X(topLevelDocumentClosed, DocumentEvent, fireTopLevelDocumentClosed)                                 \
  X(documentOpenFailed, DocumentOpenFailedEvent, fireDocumentOpenFailed)                               \
  X(documentLeaked, DocumentEvent, fireDocumentLeaked)                                                 \
  X(openDocumentAtTime, DocumentOpenAtTimeEvent, fireOpenDocumentAtTime)                               \
  X(nonOrvidaCADDocumentOpened, NonOrvidaCADDocumentEvent, fireNonOrvidaCADDocumentOpened)             \
  X(documentStructureTypeChanged, DocumentEvent, fireDocumentStructureTypeChanged)                     \
  X(designExperienceCreated, DocumentEvent, fireDesignExperienceCreated)

namespace Qv {
class DocumentEventSite : public EventSite {
public:
  ~DocumentEventSite() override;

protected:
  friend class DocumentEventSource;
  DocumentEventSite() = default;
  DocumentEventSite(const DocumentEventSite&) = default;
  DocumentEventSite& operator=(const DocumentEventSite&) = default;

#define QV_HANDLER(handler, E, ...) \
  virtual void handler(E*) {}
  QV_DOCUMENT_EVENTS(QV_HANDLER, QV_HANDLER)
#undef QV_HANDLER
};

class DocumentEventSource : public EventSource {
public:
  static DocumentEventSource* get();
  void subscribe(DocumentEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(DocumentEventSite* site) { EventSource::unsubscribe(site, nullptr); }

#define QV_FIRE(handler, E, fire) void fire(E*);
#define QV_NEVER(handler, E)
  QV_DOCUMENT_EVENTS(QV_FIRE, QV_NEVER)
#undef QV_FIRE

private:
  DocumentEventSource();
};
}
