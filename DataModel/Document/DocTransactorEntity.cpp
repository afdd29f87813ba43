/*
 * Keeps the chains of documents that lead from a context document to the documents edited in its
 * context, and two flags, in an entity so that undo and redo restore them. Links come and go as
 * pairs of parent and document, from which whole chains are joined or cut. No chain should be a
 * part of another one. The editing methods open an EntityChange before they touch a member, while
 * a replay brings the members back and then only closed documents are dropped. Listeners hear of
 * dirty documents that join a chain and of replays.
 */
#include "DataModel/Document/DocTransactorEntity.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentChainVisitor.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(DocTransactorEntity, Entity, "", "60927A6B-07AB-4179-8E13-EB27A0F2D138", 0)

namespace {
using Chain = std::vector<Document*>;
using Chains = DocTransactorEntity::Chains;

bool isPartOf(const Chain& part, const Chain& chain) {
  // The part must be contiguous: {B, C} is part of {A, B, C}, but {A, C} is not. An equal chain
  // counts as a part too.
  return std::search(chain.begin(), chain.end(), part.begin(), part.end()) != chain.end();
}

bool isPartOfAny(const Chain& part, const Chains& chains) {
  return std::any_of(chains.begin(), chains.end(), [&](const Chain& chain) { return isPartOf(part, chain); });
}

// The place in the chain where the document follows the parent. The end of the chain when there is no such place.
Chain::const_iterator findLink(const Chain& chain, const Document* document, const Document* parent) {
  // Only the first place of the parent is tried, which is enough as long as no document occurs
  // twice in a chain.
  const auto at = std::find(chain.begin(), chain.end(), parent);
  return at != chain.end() && at + 1 != chain.end() && *(at + 1) == document ? at : chain.end();
}

// Whether the document is edited in a context. For a document that was made in a context, the path doesn't tell that,
// since it may have been saved anywhere.
bool joinsChains(const Document* document) {
  return document->openedForReferenceinXA() || !document->isOnDisk() || document->contextDocumentForRWOpen();
}

bool isReplaying(const Document* document) {
  const TransactionMgr* const mgr = document->transactionMgr();
  return mgr && mgr->isDoingUndoRedoOrAbort();
}

void tellDirtyDocument(Document* document, const Chain& chain) {
  DirtyDocAddedToRWChainEvent event(document, chain, Event::eAfter);
  DocumentEventSource::get()->fireDirtyDocumentAddedtoRWChain(&event);
}

// Reports the last dirty document in the given end of the chain, together with the chain that leads to it.
void tellDirtySuffix(const Chain& chain, std::size_t suffixSize) {
  const auto isDirty = [](const Document* document) { return document->isDirty(/*askAdapters*/ false); };
  // Searches backwards and only through the suffix, since the documents before it were in a chain
  // already. In {A, B, C, D} with a suffix of 2, a clean D and a dirty C report C with {A, B, C}.
  const auto last = std::find_if(chain.rbegin(), chain.rbegin() + suffixSize, isDirty);
  if (last != chain.rbegin() + suffixSize)
    tellDirtyDocument(*last, Chain(chain.begin(), std::find(chain.begin(), chain.end(), *last) + 1));
}
}

DocTransactorEntity::DocTransactorEntity(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }

DocTransactorEntity::DocTransactorEntity(Segment* segment, uint64 id) : Entity(segment, id) {
  initializeMemberSetIfNeeded();
}

StrongRef<DocTransactorEntity> DocTransactorEntity::create(Segment* segment) {
  StrongRefCreator<DocTransactorEntity> entity(new DocTransactorEntity(segment));
  entity->postCreation(DataChange::eTransacted);
  return entity;
}

// The members are only in the streams of undo, redo and abort. They contain pointers to documents, which are useless in
// a file.
void DocTransactorEntity::initializeMemberSet(std::uint32_t, MemberSet* set) {
  for (Member* const member :
       {set->addNewMember("refdRWDocChains", &m_refdRWDocChains), set->addNewMember("XRefMissing", &m_bXRefMissing),
        set->addNewMember("BUComputeNeeded", &m_bBUComputeNeeded)})
    member->clear(Member::ePersist | Member::eClone);
}

void DocTransactorEntity::refdRWDocChains(const Chains& chains) {
  // Equal chains return early and so open no change.
  if (chains == m_refdRWDocChains) return;
  const EntityChange change(this);
  m_refdRWDocChains = chains;
  DocChainUtil::validateChains(m_refdRWDocChains);
}

void DocTransactorEntity::addToRefdRWDocChain(Document* document, Document* parent) {
  // During undo, redo or abort the replay itself restores the chains, so an edit here would
  // disturb them.
  if (!QV_CHECK(joinsChains(document), "false") || isReplaying(document)) return;
  for (const Chain& chain : m_refdRWDocChains)
    if (findLink(chain, document, parent) != chain.end()) return;
  Document* const context = asset()->document();
  QV_CHECK(!context->contextDocumentForRWOpen(), "pContextDoc->contextDocumentForRWOpen() == nullptr");
  QV_CHECK(document->contextDocumentForRWOpen() == context, "pDoc->contextDocumentForRWOpen() == pContextDoc");
  QV_CHECK(parent->contextDocumentForRWOpen() == context || !parent->contextDocumentForRWOpen(),
           "pParentDoc->contextDocumentForRWOpen() == pContextDoc || !pParentDoc->contextDocumentForRWOpen()");

  const EntityChange change(this);
  // Collects the ways down to the parent and the ways on from the document, before any chain is
  // erased. With {A, B} and {A, C, D}, adding C below B gives the prefix {A, B} and the suffix {C,
  // D}. They join to {A, B, C, D}, {A, B} goes, and {A, C, D} stays.
  Chains toParent, fromDocument;
  for (const Chain& chain : m_refdRWDocChains) {
    if (const auto at = std::find(chain.begin(), chain.end(), parent); at != chain.end())
      toParent.emplace(chain.begin(), at + 1);
    if (const auto at = std::find(chain.begin(), chain.end(), document); at != chain.end())
      fromDocument.emplace(at, chain.end());
  }
  // The parent is still edited, but an undo has removed its chains. So they are made again.
  if (toParent.empty() && parent != context)
    toParent = DocumentChainVisitor(context, parent, /*editableOnly*/ true, {}).refdDocChains();
  // Chains begin at the context document. If none contains it, there are no chains yet, and the
  // first one is just this pair.
  if (toParent.empty()) {
    QV_CHECK(parent == context, "pParentDoc == pContextDoc");
    QV_CHECK(m_refdRWDocChains.empty());
    const Chain chain{context, document};
    m_refdRWDocChains.insert(chain);
    if (document->isDirty(/*askAdapters*/ false)) tellDirtyDocument(document, chain);
    return;
  }
  // A document that is new to the chains has nothing below it, so it is its own suffix.
  if (fromDocument.empty()) fromDocument.insert({document});
  // A chain that ends at the parent would be only the beginning of the longer chains made below.
  std::erase_if(m_refdRWDocChains, [&](const Chain& chain) { return chain.back() == parent; });
  // Each way down is joined with each way on, so 2 prefixes and 3 suffixes make 6 chains.
  for (const Chain& prefix : toParent)
    for (const Chain& suffix : fromDocument) {
      Chain chain = prefix;
      chain.insert(chain.end(), suffix.begin(), suffix.end());
      m_refdRWDocChains.insert(chain);
      tellDirtySuffix(chain, suffix.size());
    }
}

void DocTransactorEntity::removeFromRefdRWDocChain(Document* document, Document* parent) {
  if (!joinsChains(document) || isReplaying(document)) return;
  QV_CHECK(!asset()->document()->contextDocumentForRWOpen(), "pContextDoc->contextDocumentForRWOpen() == nullptr");
  const EntityChange change(this);
  Chains cut;
  std::erase_if(m_refdRWDocChains, [&](const Chain& chain) {
    const auto at = findLink(chain, document, parent);
    if (at == chain.end()) return false;
    // Keeps the part down to the parent. Removing C from B turns {A, B, C, D} into {A, B}. If the
    // parent comes first, only one document would remain, which is no chain.
    if (at != chain.begin()) cut.emplace(chain.begin(), at + 1);
    return true;
  });
  // Runs backwards so that {A, B, C} is added before {A, B}, which addRefdRWDocChain() then skips
  // as a part.
  for (auto chain = cut.rbegin(); chain != cut.rend(); ++chain) addRefdRWDocChain(*chain);
}

void DocTransactorEntity::addRefdRWDocChain(const Chain& chain) {
  if (!QV_CHECK(chain.size() >= 2, "false")) return;
  // Only the new chain is tested. An older chain that is part of it stays and causes the alert
  // below, so add longer chains first.
  if (!isPartOfAny(chain, m_refdRWDocChains)) {
    const EntityChange change(this);
    m_refdRWDocChains.insert(chain);
  }
  DocChainUtil::validateChains(m_refdRWDocChains);
}

void DocTransactorEntity::xrefMissing(bool missing) {
  const EntityChange change(this);
  // The flag only accumulates: passing false never clears it, and resetXRefMissing() must be
  // called for that. The compute flag below works the same way.
  m_bXRefMissing |= missing;
}

void DocTransactorEntity::resetXRefMissing() {
  const EntityChange change(this);
  m_bXRefMissing = false;
}

void DocTransactorEntity::buComputeNeeded(bool needed) {
  const EntityChange change(this);
  m_bBUComputeNeeded |= needed;
}

void DocTransactorEntity::resetBUComputeNeeded() {
  const EntityChange change(this);
  m_bBUComputeNeeded = false;
}

// Removes closed documents. An undo or redo may bring back chains with documents that have been closed since.
void DocTransactorEntity::dropClosedDocuments() {
  // These pointers may refer to documents that no longer exist. Until isValid() has confirmed
  // them, they may be compared, but not dereferenced.
  const auto isClosed = [](const Document* document) { return !DocumentMgr::get()->isValid(document, false); };
  Chains cut;
  std::erase_if(m_refdRWDocChains, [&](const Chain& chain) {
    const auto closed = std::find_if(chain.begin(), chain.end(), isClosed);
    // The part before the first closed document survives if it has two or more. With C closed, {A,
    // B, C, D} leaves {A, B}; with B closed, nothing is left.
    if (closed != chain.end() && closed - chain.begin() >= 2) cut.emplace(chain.begin(), closed);
    return closed != chain.end();
  });
  // In reverse order, since a chain is sorted before the longer chains that begin with it.
  for (auto chain = cut.rbegin(); chain != cut.rend(); ++chain)
    if (!isPartOfAny(*chain, m_refdRWDocChains)) m_refdRWDocChains.insert(*chain);
}

void DocTransactorEntity::onPostChange(DataChange::ETransact transact, const DataChange::EChangeType& type,
                                       DataChange* details) {
  // Comes before the base class and the event, so that both find chains without closed documents.
  // The cleanup runs whenever the replay flag is set, but the event needs a transaction type that
  // is exactly eReplay.
  if (DataChange::test(transact, DataChange::eReplay)) dropClosedDocuments();
  Entity::onPostChange(transact, type, details);
  if (transact != DataChange::eReplay) return;
  DocTransactorEntityTxnChangeEvent event(asset()->document(), Event::eNone);
  DocumentEventSource::get()->fireDocTransactorEntityTxnChange(&event);
}

std::wstring DocTransactorEntity::onToString() {
  std::wstring text = L"\tNumber of Chains: " + std::to_wstring(m_refdRWDocChains.size()) + L"\r\n";
  for (const Chain& chain : m_refdRWDocChains) {
    text += L"\t\t{";
    for (const Document* const document : chain)
      text += (document == chain.front() ? L"" : L", ") + document->displayName();
    text += L"}\r\n";
  }
  text += L"\tXRef Missing: " + std::to_wstring(m_bXRefMissing) + L"\r\n";
  text += L"\tBU Computed Needed: " + std::to_wstring(m_bBUComputeNeeded) + L"\r\n";
  return text;
}

// Compares each chain with the others and raises one alert at the first hit. It only reports and
// leaves the chains as they are.
void DocChainUtil::validateChains(const Chains& chains) {
  for (const Chain& chain : chains)
    for (const Chain& other : chains)
      if (&other != &chain && isPartOf(other, chain)) {
        QV_ALERT(
            L"Doc Chains contain a chain which is a sub-chain of the other. "
            L"We don't need such sub-chain.");
        return;
      }
}
}
