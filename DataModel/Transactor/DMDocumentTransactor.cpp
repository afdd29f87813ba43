/*
 * Undoes, redoes and aborts changes to the document itself, such as its assets, properties, links
 * and change state. The start of a transaction stores a packet with the present DocumentState, and
 * preCommit() adds the end state. A replay then runs in three steps: the first brings back what
 * the target state needs, the second restores the transactor entity, and the last takes away what
 * that state lacks. preUndo() or preRedo() has to come first, since it sets m_bChangedSince for
 * the last step.
 */
#include "DataModel/Transactor/DMDocumentTransactor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionPacket.h"
#include "DataModel/Transactor/Impl/DocumentState.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Tasks.h"

#include <algorithm>

namespace Qv {
// Holds the states between which one transaction is replayed. The states are const and shared, so
// several packets can point to the same snapshot. After an undo, the end is the state that a redo
// restores, which can differ from the one at the commit.
class DMDocumentPacket : public TransactionPacket {
public:
  using State = std::shared_ptr<const DocumentState>;
  DMDocumentPacket(const Document* document, State start,
                   std::shared_ptr<const DMDocumentTransactor::Migrations> migrations)
      : TransactionPacket(nullptr),
        m_pDocument(document),
        m_pMigrations(std::move(migrations)),
        m_nMigrations(m_pMigrations->size()),
        m_start(std::move(start)),
        m_fileVersion(document->localFileVersion()),
        m_saves(document->previouslySavedVersions().size()) {}
  static const std::string& kind() {
    // The string is never freed, so the reference stays valid even during static destruction.
    static const std::string& text = *new std::string("Document Packet");
    return text;
  }
  const std::string& identifier() const override { return kind(); }
  bool isChanged() const override;

  const State& startState() const {
    catchUp();
    return m_start;
  }
  // Until an end is set, the start stands in for it, so end() has something to dereference.
  const State& endState() const {
    catchUp();
    return m_end ? m_end : m_start;
  }
  const DocumentState& start() const { return *startState(); }
  const DocumentState& end() const { return *endState(); }
  // The new state already includes all migrations so far. Without catchUp() before the assignment,
  // a later call would apply the outstanding ones to it a second time.
  void end(State end) {
    catchUp();
    m_end = std::move(end);
    m_bSavedBeforeEnd = isSavedInside();
  }
  bool isSavedSince() const { return m_bSavedBeforeEnd || m_pDocument->localFileVersion() != m_fileVersion; }
  // Valid while the transaction is open.
  bool isSavedInside() const { return m_pDocument->previouslySavedVersions().size() != m_saves; }

private:
  std::wstring onToString() const override;
  void catchUp() const;  // applies the migrations since the last use to both states

  const Document* m_pDocument;
  const std::shared_ptr<const DMDocumentTransactor::Migrations> m_pMigrations;
  mutable std::size_t m_nMigrations;  // the number of migrations that both states include
  mutable State m_start, m_end;       // m_end has no meaning while the transaction is open
  const unsigned m_fileVersion;
  const std::size_t m_saves;
  bool m_bSavedBeforeEnd = false;  // if this is true, neither state is that of the file
};

namespace {
// Equal pointers, two nulls included, need no deep comparison. Otherwise both are dereferenced, so
// a null must not be paired with a node.
bool areEqual(const std::shared_ptr<const JSONNode>& a, const std::shared_ptr<const JSONNode>& b) {
  return a == b || *a == *b;
}

// Assets that the state lacks leave later, but give up their names now: an asset that comes back may have the same
// name.
void bringBack(const DocumentState& state, const DocumentState& now) {
  for (const Asset* asset : now.assetsNotIn(state)) asset->impl()->startLeaving();
  // An asset that postUndo() took out has the undone mark, and one that was deleted has the delete
  // mark. Just the mark that is found is cleared.
  for (const Asset* asset : state.assetsNotIn(now)) {
    if (asset->impl()->undone())
      asset->impl()->clearUndone();
    else if (asset->isMarkedForDelete())
      asset->impl()->clearMarkedForDelete();
  }
}

void restoreData(Document* document, const DocumentState& state) {
  DocumentImpl* const impl = document->impl();
  if (state.assets != impl->assetList(/*hidden*/ false) || state.hiddenAssets != impl->assetList(/*hidden*/ true))
    impl->orderAssets(state.assets.open(), state.hiddenAssets.open());
  // The handle of a closed asset still has an address but gives no pointer. In that case the
  // document keeps its present active asset, while a state recorded without one sets it to null.
  if (Asset* const active = state.activeAsset.get(); active || !state.activeAsset.address())
    document->activeAsset(active);
  if (!areEqual(state.properties, impl->properties())) impl->properties(state.properties);
  if (!areEqual(state.componentReferenceData, impl->componentReferenceData()))
    impl->componentReferenceData(state.componentReferenceData);
}

// When the document was saved in between, it differs from its file now, whatever the recorded state says. The same is
// true when it was changed outside transactions, since those changes are still there.
void restoreChangeState(Document* document, bool isChangedSince, const DocumentState& state) {
  if (isChangedSince) {
    document->markDirty(/*newVersion*/ false);
  } else if (state.changeType == EChangeType::eClean) {
    document->clearChange(/*newVersion*/ false);
    // A clean document gets back the version and revisions recorded with that state. Assets closed
    // since then are skipped.
    document->impl()->currentVersion(state.version);
    for (const auto& [handle, revision] : state.revisions)
      if (Asset* const asset = handle.get()) asset->revisionGuid(revision);
  } else {
    if (state.changeType == EChangeType::eSmudge) document->clearChange(/*newVersion*/ false);
    document->markChange(state.changeType, /*newVersion*/ false);
  }
  // startReplay() compares this stamp with that of the state it leaves. Without the recorded
  // stamp, the next replay could take the document for one that was changed outside transactions.
  if (!isChangedSince) document->impl()->changeStamp(state.changeStamp);
  document->setComposition(state.composition);
}

// Called after an abort of changes that a save has written. The file still holds them, so the next save has to write
// everything again.
void markDiffering(Document* document) {
  document->markDirty(/*newVersion*/ false);
  for (unsigned i = 0; i < document->allAssets(); ++i)
    if (document->allAsset(i)->segmentsLoaded()) document->allAsset(i)->markHardSmudge();
}

// When the asset of the recorded entity has been closed, the document keeps its present transactor entity.
void restoreTransactorEntity(const Document* document, const DocumentState& state) {
  if (state.transactorAsset.address() && !state.transactorAsset.get()) return;
  document->impl()->docTransactorEntity(state.transactorEntity.target());
}

// Links come back before the entities that need them. Other links are removed after the entities.
void bringBackLinks(Document* document, const DocumentState& state) {
  if (state.indirectLinks) LinkMgr::get(document)->impl()->restoreIndirectLinks(state.indirectLinks);
}

void removeOtherLinks(const Document* document, const DocumentState& state) {
  if (const LinkMgr* const links = LinkMgr::find(document))
    links->impl()->removeIndirectLinksNotIn(state.indirectLinks);
}

// The cast relies on the identifier: a packet found under kind() has to be a DMDocumentPacket.
// Callers take null to mean that there is nothing to restore.
DMDocumentPacket* packetOf(const Transaction* transaction) {
  return transaction ? static_cast<DMDocumentPacket*>(transaction->findPacket(DMDocumentPacket::kind())) : nullptr;
}
}

// Migrations are applied late and in order. With 3 in the list and a count of 1, those at index 1
// and 2 are applied to both states, and the count becomes 3. Code that reads a state has to call
// this first, or it may see one from before a migration.
void DMDocumentPacket::catchUp() const {
  for (; m_nMigrations < m_pMigrations->size(); ++m_nMigrations) {
    for (State* const state : {&m_start, &m_end}) {
      if (!*state) continue;
      // Other packets may share this state and count their migrations themselves, so the change
      // goes into a copy.
      DocumentState migrated = **state;
      (*m_pMigrations)[m_nMigrations].applyTo(migrated);
      *state = std::make_shared<const DocumentState>(std::move(migrated));
    }
  }
}

bool DMDocumentPacket::isChanged() const {
  catchUp();
  // An open transaction has no end state yet, so its start is compared with the document as it is
  // now.
  const DocumentState now = transaction()->isCommitted() ? end() : DocumentState(m_pDocument);
  // The order of hidden assets doesn't matter: A, B and then B, A counts as unchanged. Differences
  // in links, version or change type alone don't count either.
  return m_start->activeAsset != now.activeAsset || m_start->assets != now.assets ||
         !std::ranges::is_permutation(m_start->hiddenAssets.handles(), now.hiddenAssets.handles()) ||
         !areEqual(m_start->componentReferenceData, now.componentReferenceData) ||
         !areEqual(m_start->properties, now.properties);
}

std::wstring DMDocumentPacket::onToString() const {
  static constexpr const wchar_t* tabs = L"\t\t\t\t\t\t\t\t\t\t\t";
  const auto nameOf = [](const AssetHandle& asset) { return asset.get() ? asset.get()->name() : std::wstring(); };
  return formatText(
      std::wstring(L"DMDocumentPacket: Num visible assets: [start] %1%, [end] %2%, ") + tabs +
          L"Num hidden assets: [start] %3%, [end] %4%, " + tabs + L"Active Asset name: [start] %5%, [end] %6%, " +
          tabs + L"ChangeState: [start] %7%, [end] %8%, " + tabs + L"Local VerNum: %9%",
      start().assets.handles().size(), end().assets.handles().size(), start().hiddenAssets.handles().size(),
      end().hiddenAssets.handles().size(), nameOf(start().activeAsset), nameOf(end().activeAsset),
      Utility::ChangeTypeToString(start().changeType), Utility::ChangeTypeToString(end().changeType), m_fileVersion);
}

// Spans a change that recorded states have to follow. The constructor keeps the state before it,
// and the destructor adds the step from there to the state after it to the shared list.
DMDocumentTransactor::Migrating::Migrating(const Document* document) : m_pDocument(document) {
  DMDocumentTransactor* const transactor = of(document);
  // A use count of 1 means that no packet holds the list, so no recorded state needs the
  // migration. Inside another Migrating, m_pBefore stays null and the outer one covers the whole
  // change.
  if (!transactor || transactor->m_pMigrations.use_count() == 1 || transactor->m_bMigrating) return;
  m_pBefore = transactor->presentState();
  transactor->m_bMigrating = true;
}

DMDocumentTransactor::Migrating::~Migrating() {
  // m_pBefore is set just in the object that raised m_bMigrating, so a nested one can't reset the
  // flag too early. The transactor is looked up again, and if it is gone, nothing is recorded.
  DMDocumentTransactor* const transactor = m_pBefore ? of(m_pDocument) : nullptr;
  if (!transactor) return;
  transactor->m_bMigrating = false;
  const DocumentState after(m_pDocument);
  transactor->m_pMigrations->emplace_back(*m_pBefore, after);
}

DMDocumentTransactor::DMDocumentTransactor(TransactionMgr* mgr)
    : ITransactor(mgr, nullptr), m_pMigrations(std::make_shared<Migrations>()) {}
DMDocumentTransactor::~DMDocumentTransactor() = default;

DMDocumentTransactor* DMDocumentTransactor::of(const Document* document) {
  const TransactionMgr* const mgr = document->transactionMgr();
  return mgr ? static_cast<DMDocumentTransactor*>(mgr->findTransactor(staticIdentifier(), nullptr)) : nullptr;
}

const std::string& DMDocumentTransactor::staticIdentifier() {
  static const std::string& text = *new std::string("Document Transactor");
  return text;
}

// Gives out the last snapshot again while the document still equals it. Two transactions that
// start with no document change in between therefore share one state.
std::shared_ptr<const DocumentState> DMDocumentTransactor::presentState() {
  DocumentState now(mgr()->document());
  if (!m_pLastState || !(*m_pLastState == now)) m_pLastState = std::make_shared<const DocumentState>(std::move(now));
  return m_pLastState;
}

DMDocumentPacket* DMDocumentTransactor::packetToUndo() const {
  return packetOf(
      mgr()->currentTransaction()->transactionToUndo(/*allowUncommitted*/ false, /*skipUnidentified*/ false));
}

DMDocumentPacket* DMDocumentTransactor::packetToRedo() const {
  return packetOf(mgr()->currentTransaction()->transactionToRedo());
}

// The packet also takes a share in m_pMigrations. This lifts the use count above 1, and from then
// on Migrating records its changes.
void DMDocumentTransactor::postStart() {
  mgr()->currentTransaction()->add(new DMDocumentPacket(mgr()->document(), presentState(), m_pMigrations));
}

// The end is taken while the transaction is still open, which isSavedInside() needs to give a
// valid answer.
void DMDocumentTransactor::preCommit() {
  if (DMDocumentPacket* packet = packetOf(mgr()->currentTransaction())) packet->end(presentState());
}

void DMDocumentTransactor::abort() {
  const DMDocumentPacket* packet = packetOf(mgr()->currentTransaction());
  if (!packet) return;
  // This comes before restoreData(), so that returning assets have lost their marks and leaving
  // ones have given up their names when the lists are put in order. The leaving assets themselves
  // are handled in postAbort().
  bringBack(packet->start(), *presentState());
  restoreData(mgr()->document(), packet->start());
  restoreTransactorEntity(mgr()->document(), packet->start());
  removeOtherLinks(mgr()->document(), packet->start());
  bringBackLinks(mgr()->document(), packet->start());
  if (packet->isSavedInside()) markDiffering(mgr()->document());
}

// Assets that the transaction has made leave the document now. Listeners hear of that only when the caller of the abort
// is done.
void DMDocumentTransactor::postAbort() {
  for (Asset* const created : mgr()->document()->impl()->collectAllAssets()) {
    // The mark comes from startLeaving(), which bringBack() called for assets that the start state
    // lacks.
    if (!created->impl()->isLeaving()) continue;
    created->impl()->setAborted();
    // The task keeps a handle instead of a pointer, because the asset may be closed or deleted
    // before the task runs.
    Application::get()->tasks().add(LambdaTask::make("", [handle = AssetHandle(created)] {
      Asset* const asset = handle.get();
      if (asset && !asset->isMarkedForDelete()) asset->impl()->deleteAgain();
      return true;
    }));
  }
}

// Here, from is the state in which the document is expected now, and to is the one it will reach.
void DMDocumentTransactor::startReplay(const DMDocumentPacket& packet, const DocumentState& from,
                                       const DocumentState& to) {
  const Document* document = mgr()->document();
  bringBack(to, *presentState());
  bringBackLinks(mgr()->document(), to);
  // If the transaction ended with stamp 7 and the document now has stamp 9, something changed
  // outside transactions. The last step then marks the document dirty, even when the target state
  // was recorded as clean.
  m_bChangedSince = packet.isSavedSince() || document->impl()->changeStamp() != from.changeStamp ||
                    from.lastingChanges != to.lastingChanges;  // the file lacks these changes
}

void DMDocumentTransactor::preUndo() {
  DMDocumentPacket* const packet = packetToUndo();
  if (!packet) return;
  // The redo also restores what was changed outside transactions after this one, unless these changes are dropped.
  const DMDocumentPacket* const next = packetToRedo();
  const bool isDropped = mgr()->currentTransaction()->impl()->dropsLooseChanges();
  // Suppose T2 follows T1 and is already undone. Undoing T1 then makes the start of T2 the end of
  // T1, so that redoing both passes through the same state. With no later transaction to redo, the
  // present state is taken, or the recorded end if loose changes are dropped.
  const DMDocumentPacket::State toRedo = next ? next->startState() : isDropped ? packet->endState() : presentState();
  startReplay(*packet, packet->end(), packet->start());
  // The end may be replaced only after startReplay(). Set earlier, it could carry the stamp of the
  // present document, and changes made outside transactions would go unnoticed.
  packet->end(toRedo);
}

void DMDocumentTransactor::undo() {
  if (const DMDocumentPacket* packet = packetToUndo()) restoreTransactorEntity(mgr()->document(), packet->start());
}

void DMDocumentTransactor::postUndo() {
  // By now the transaction counts as undone, so it is found on the redo side, although preUndo()
  // and undo() found it on the undo side.
  const DMDocumentPacket* packet = packetToRedo();
  if (!packet) return;
  Document* document = mgr()->document();
  // These assets are marked as undone and not deleted, so that bringBack() can clear the mark when
  // a redo needs them again.
  for (const Asset* asset : presentState()->assetsNotIn(packet->start())) asset->impl()->setUndone();
  restoreData(document, packet->start());
  removeOtherLinks(document, packet->start());
  restoreChangeState(document, m_bChangedSince, packet->start());
}

void DMDocumentTransactor::preRedo() {
  const DMDocumentPacket* packet = packetToRedo();
  if (!packet) return;
  startReplay(*packet, packet->start(), packet->end());
  // A redo restores the data in its first step and an undo in its last, so the two run in opposite
  // order.
  restoreData(mgr()->document(), packet->end());
}

void DMDocumentTransactor::redo() {
  if (const DMDocumentPacket* packet = packetToRedo()) restoreTransactorEntity(mgr()->document(), packet->end());
}

void DMDocumentTransactor::postRedo() {
  // The redone transaction is the next to undo again, so the lookup changes sides here as it does
  // in postUndo().
  const DMDocumentPacket* packet = packetToUndo();
  if (!packet) return;
  Document* document = mgr()->document();
  // Assets that the end state lacks were brought back by the undo. The redo deletes them again
  // instead of marking them as undone.
  for (const Asset* asset : presentState()->assetsNotIn(packet->end())) asset->impl()->deleteAgain();
  removeOtherLinks(document, packet->end());
  // The change state comes last, so that marks which the steps above may set don't outlast it.
  restoreChangeState(document, m_bChangedSince, packet->end());
}
}
