#include "DataModel/Document/Impl/Occupation.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Utility/ScriptedCall.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <array>

namespace Qv {
namespace {
// The segment, asset or document that an operation works on, and the objects that contain it.
struct Subject {
  const Document* document = nullptr;  // null for a segment outside of documents, and for a history without a document
  const Asset* asset = nullptr;
  const Segment* segment = nullptr;
  const TransactionMgr* history = nullptr;
  const std::wstring* path = nullptr;  // the file that the operation will write

  const void* object() const {
    if (segment) return segment;
    return asset ? static_cast<const void*>(asset) : document;
  }
  const Ownership* ownership() const {  // null for a segment outside of documents, which any thread may use
    if (document) return document->impl()->ownership().get();
    return history ? history->impl()->ownership().get() : nullptr;
  }
};

// One function for each state. It returns null if the subject is not in this state. Otherwise it returns the text that
// tells the user why he has to wait.
using Refusal = const wchar_t*;

Refusal opening(const Subject& subject) {
  return subject.document && subject.document->documentOpening()
             ? L"This cannot be done while %1% is being opened. A task can do it afterwards."
             : nullptr;
}

Refusal saving(const Subject& subject) {
  return subject.document && subject.document->documentSaving()
             ? L"This cannot be done while %1% is being saved. A task can do it afterwards."
             : nullptr;
}

// While an asset is copied, its blob folders are replaced by those of the copy. A change would then be made in the
// copy, not in the asset. A new copy must be loaded completely before it can be used.
Refusal copying(const Subject& subject) {
  // Most callers are about to change the document, so a backup that reads it has to end first.
  if (subject.document) AutoSaveGate::pass(subject.document);
  const bool isCopying = subject.asset ? subject.asset->impl()->isBeingCopied()
                                       : subject.document && subject.document->impl()->isAnyAssetCopied();
  return isCopying ? L"This cannot be done while %1% is being copied. A task can do it afterwards." : nullptr;
}

// The entities of the asset are deleted one after the other. No history would record a change of the asset now.
Refusal losingAnAsset(const Subject& subject) {
  const bool isLosing = subject.asset ? subject.asset->impl()->isClosing()
                                      : subject.document && subject.document->impl()->isLosingAsset();
  return isLosing ? L"This cannot be done while an asset of %1% is closing. A task can do it afterwards." : nullptr;
}

Refusal closing(const Subject& subject) {
  const bool isClosing =
      (subject.document && subject.document->isClosing()) || (subject.asset && subject.asset->isClosing());
  return isClosing ? L"This cannot be done any more: %1% is closing." : nullptr;
}

// Some entities have their former states already, others don't. No history would record a change now.
Refusal replaying(const Subject& subject) {
  return subject.history && subject.history->isDoingUndoRedoOrAbort()
             ? L"This cannot be done during an undo, a redo or an abort. A task can do it afterwards."
             : nullptr;
}

Refusal inHooks(const Subject& subject) {
  return subject.history && subject.history->impl()->isInHooks()
             ? L"This cannot be done while a transaction starts or ends. A task can do it afterwards."
             : nullptr;
}

Refusal trimming(const Subject& subject) {
  return subject.history && subject.history->impl()->isTrimming()
             ? L"This cannot be done while the history of %1% is cut. A task can do it afterwards."
             : nullptr;
}

// The history deletes the objects that the application has recorded in it, one after the other. Each destructor may
// call the library.
Refusal forgetting(const Subject& subject) {
  return subject.history && subject.history->impl()->isForgetting()
             ? L"This cannot be done while the history of %1% lets go of what it holds. A task can do it afterwards."
             : nullptr;
}

// The other receivers of the event, and the code that has fired it, still use the subject.
Refusal inEvent(const Subject& subject) {
  return Delivery::concerns(subject.object())
             ? L"This cannot be done from inside an event about %1%. A task can do it afterwards."
             : nullptr;
}

// A script's function may be called while an entity is being changed.
Refusal inScript(const Subject& subject) {
  const void* const place = subject.segment ? static_cast<const void*>(subject.segment) : subject.document;
  return place && ScriptedCall::concerns(place) ? L"This cannot be done while a script's function hears of an entity."
                                                : nullptr;
}

Refusal inUse(const Subject& subject) {
  const bool isInUse =
      subject.asset ? subject.asset->impl()->isInUse() : subject.document && subject.document->impl()->isInUse();
  return isInUse ? L"This cannot be done while %1% is in use. A task can do it afterwards." : nullptr;
}

Refusal loading(const Subject& subject) {
  const bool isLoading = subject.segment ? subject.segment->impl()->segmentDataLoader() != nullptr
                                         : subject.asset && subject.asset->impl()->migrators().isLoadingOrMigrating();
  return isLoading ? L"This cannot be done while %1% is loaded. A task can do it afterwards." : nullptr;
}

Refusal ownedByOtherThread(const Subject& subject) {
  const Ownership* const ownership = subject.ownership();
  return ownership && !ownership->isMine()
             ? L"This cannot be done before the thread that works on %1% has given it back."
             : nullptr;
}

Refusal wantedByOtherThread(const Subject& subject) {
  const Ownership* const ownership = subject.ownership();
  return ownership && ownership->isWantedByOther()
             ? L"This cannot be done before the thread that wants to work on %1% has given it back."
             : nullptr;
}

Refusal sharedCopy(const Subject& subject) {
  return subject.document && subject.document->isReadOnlyRefdDoc()
             ? L"%1% is open only as a copy for the documents that reference it. To change it, open its original."
             : nullptr;
}

// Whether an undo may bring back a reference to the file at the path. That would be impossible if the document itself
// were saved there.
bool mayReferenceAgain(const Document* document, const std::wstring& path) {
  return std::ranges::any_of(document->impl()->use().heldDocuments(), [&](const Document* held) {
    return LinkUtility::isSameFile(LinkUtility::originalPathOf(held), path) || LinkUtility::referencesFile(held, path);
  });
}

Refusal referencesFile(const Subject& subject) {
  return subject.path && (LinkUtility::referencesFile(subject.document, *subject.path) ||
                          mayReferenceAgain(subject.document, *subject.path))
             ? L"%1% references the file at that path, or something below it does. Save it under another name."
             : nullptr;
}

// The table has a row for each state, and a column for each operation in the order of EOperation. X means that the
// operation has to wait for the end of the state.
enum EAnswer : char { eGap, X, o };
struct State {
  std::array<EAnswer, Occupation::eOperations> answers;
  Refusal (*reason)(const Subject&);
};

constexpr State states[] = {
    // save, save as, copy, lend
    // |           edit, compute, rename, move, relink
    // |           |              close, close asset, set aside, close segment
    // |           |              |           transact, replay, follow
    // |           |              |           |        take away, stop transacting, fill
    // This row must be the first: the other functions read data that the other thread may be changing.
    {{X, X, X, X, X, X, X, X, X, X, X, X, X, X, X, X, X, X, X}, ownedByOtherThread},
    {{X, X, X, X, X, X, o, o, o, X, o, o, o, o, o, o, o, o, o}, opening},
    {{X, X, X, X, o, o, o, X, X, X, X, X, X, o, X, X, o, o, o}, saving},
    {{X, X, X, X, X, o, X, o, o, X, X, X, X, o, X, X, X, o, o}, copying},
    {{X, X, X, X, o, o, o, o, o, X, o, o, o, o, X, o, o, o, o}, losingAnAsset},
    {{X, X, o, X, X, X, o, X, o, o, o, o, o, o, o, o, o, o, o}, closing},
    {{X, X, X, X, X, X, X, o, o, X, X, X, o, X, X, o, X, X, o}, replaying},
    {{o, o, o, X, o, o, o, o, o, X, X, o, o, X, X, X, X, X, o}, inHooks},
    {{o, o, o, o, o, o, o, o, o, o, o, o, o, o, o, o, o, X, o}, trimming},
    {{X, X, X, X, X, X, o, o, o, X, X, X, X, X, X, o, X, X, o}, forgetting},
    {{o, o, o, X, o, o, o, o, o, X, X, X, X, o, o, o, o, o, o}, inEvent},
    {{o, o, o, o, o, o, o, o, o, X, o, o, X, o, o, o, X, o, o}, inScript},
    {{o, o, o, X, o, o, o, o, o, X, X, X, o, o, o, o, o, o, o}, inUse},
    {{o, o, o, o, o, o, o, o, o, o, X, X, X, o, o, o, o, o, o}, loading},
    {{o, o, o, X, o, o, o, o, o, X, o, o, o, o, o, o, o, X, o}, wantedByOtherThread},
    {{X, o, o, o, X, o, o, X, o, o, o, o, o, o, o, o, o, o, o}, sharedCopy},
    {{X, X, X, o, o, o, o, o, o, o, o, o, o, o, o, o, o, o, o}, referencesFile},
};
static_assert(std::ranges::none_of(states,
                                   [](const State& state) {
                                     return std::ranges::find(state.answers, eGap) != state.answers.end();
                                   }),
              "Each state says of each operation whether it has to wait.");

std::wstring nameOf(const Subject& subject) {
  if (subject.document) return subject.document->displayName();
  return subject.segment ? ToIString(subject.segment->userName()) : std::wstring();
}

// For each operation, the states that it has to wait for. The compiler makes this list, because every request and every
// closing segment reads it.
using Column = std::array<Refusal (*)(const Subject&), std::size(states) + 1>;  // the last element is null
constexpr auto columns = [] {
  std::array<Column, Occupation::eOperations> columns{};
  for (std::size_t operation = 0; operation < columns.size(); ++operation) {
    std::size_t count = 0;
    for (const State& state : states)
      if (state.answers[operation] == X) columns[operation][count++] = state.reason;
  }
  return columns;
}();

std::wstring find(Occupation::EOperation operation, const Subject& subject) {
  for (const auto* next = columns[operation].data(); *next; ++next)
    if (const Refusal reason = (*next)(subject)) return formatText(reason, nameOf(subject));
  return {};
}

const TransactionMgr* historyOf(const Document* document) { return document ? document->transactionMgr() : nullptr; }
}

std::wstring Occupation::refusal(EOperation operation, const Document* document) {
  return find(operation, {.document = document, .history = historyOf(document)});
}

std::wstring Occupation::refusal(EOperation operation, const Asset* asset) {
  const Document* const document = asset->document();
  return find(operation, {.document = document, .asset = asset, .history = historyOf(document)});
}

std::wstring Occupation::refusal(EOperation operation, const Segment* segment) {
  const Document* const document = segment->document();
  return find(operation,
              {.document = document, .asset = segment->asset(), .segment = segment, .history = historyOf(document)});
}

std::wstring Occupation::refusal(EOperation operation, const TransactionMgr* history) {
  return find(operation, {.document = history->document(), .history = history});
}

bool Occupation::isWithOtherThread(const Document* document) { return !document->impl()->ownership()->isMine(); }

bool Occupation::isHandedOver(const Document* document) { return document->impl()->ownership()->isHandedOver(); }

std::wstring Occupation::refusalToWrite(EOperation operation, const Document* document, const std::wstring& path) {
  return find(operation, {.document = document, .history = historyOf(document), .path = &path});
}

bool Occupation::isPermitted(const std::wstring& refusal) {
  if (!refusal.empty()) QV_ALERT(refusal);
  return refusal.empty();
}
}
