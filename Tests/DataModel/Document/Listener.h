/*
 * Passes the name of each handler that the library calls to one callback, so a test can act from
 * inside that call. Document, asset and segment events and add-in hooks arrive from construction
 * on; entity events and transaction steps need listenTo for each document.
 */
#pragma once
// For tests of what an application does from inside events, observers and hooks.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentEvents.h"
#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/EntityEvents.h"
#include "Tests/DataModel/Documents.h"

#include <functional>
#include <string>

namespace Qv {
using Told = std::function<void(const char* event)>;

// Hears of everything that the library tells of documents, assets, segments, entities and transactions.
class Listener : DocumentEventSite, AssetEventSite, SegmentEventSite, EntityEventSite {
public:
  explicit Listener(Told told) : m_told(std::move(told)) {
    DocumentEventSource::get()->subscribe(this);
    AssetEventSource::get()->subscribe(this);
    SegmentEventSource::get()->subscribe(this);
    // There is one global slot for this hook, so a second Listener would take it from the first,
    // and the end of either empties it.
    g_onAddInHook = [this](const std::string& hook) { m_told(hook.c_str()); };
  }
  ~Listener() override {
    g_onAddInHook = nullptr;
    DocumentEventSource::get()->unsubscribe(this);
    AssetEventSource::get()->unsubscribe(this);
    SegmentEventSource::get()->unsubscribe(this);
  }
  // Covers the assets that exist now, so call it again after adding some; repeated calls add
  // nothing twice. Each asset must have a design segment.
  void listenTo(const Document* document) {
    for (unsigned i = 0; i < document->allAssets(); ++i) {
      EntityEventSource* const source = document->allAsset(i)->segment(SegmentType::eDesign)->entityEventSource();
      if (source->siteSubscriptions(static_cast<EntityEventSite*>(this)) == 0) source->subscribe(this);
    }
    TransactionMgr* const mgr = document->transactionMgr();
    // Found again by its kind. It has its own copy of the callback and so does not depend on the
    // Listener.
    if (!mgr->findTransactor(Transactor::kind(), nullptr)) new Transactor(mgr, m_told);
  }

private:
  class Transactor : public ITransactor {
  public:
    static const std::string& kind() {
      static const std::string kind = "Test::Listener";
      return kind;
    }
    Transactor(TransactionMgr* mgr, Told told) : ITransactor(mgr, nullptr), m_told(std::move(told)) {}
    const std::string& identifier() const override { return kind(); }
// Reports the method's own name; override makes a misspelt one fail to compile.
#define HOOK(name) \
  void name() override { m_told(#name); }
    HOOK(preStart);
    HOOK(postStart);
    HOOK(preCommit);
    HOOK(postCommit);
    HOOK(preAbort);
    HOOK(abort);
    HOOK(postAbort);
    HOOK(preAbortUnidentifiedChanges);
    HOOK(postAbortUnidentifiedChanges);
    HOOK(preUndo);
    HOOK(undo);
    HOOK(postUndo);
    HOOK(preRedo);
    HOOK(redo);
    HOOK(postRedo);
#undef HOOK

  private:
    const Told m_told;
  };

// The dots swallow further arguments that the event lists may pass.
#define X(handler, E, ...) \
  void handler(E*) override { m_told(#handler); }
  QV_DOCUMENT_EVENTS(X, X)
  QV_ASSET_EVENTS(X, X)
  X(segmentClosing, SegmentEvent)
  X(preSegmentLoad, SegmentEvent)
  X(postSegmentLoad, SegmentEvent)
  X(entitiesReadFromStream, SegmentEvent)
  X(postCreate, EntityEvent)
  X(preDelete, EntityEvent)
  X(preChange, EntityChangeEvent)
  X(postChange, EntityChangeEvent)
#undef X
  const Told m_told;
};
}
