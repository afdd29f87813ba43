#include "DataModel/Request/RequestProcessor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Request/Request.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/ConfigControllers.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "DataModel/Utility/IConfigRulesUtil.h"
#include "Platform/Base/Strings.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
namespace {
std::wstring requestText(const std::string& key, const std::string& defaultText) {
  return StringTable::getLocalizedString("QvDataModel", key, defaultText);
}

// Whether the assets can be changed now, and the changes saved if that is intended.
bool canChangeAssets(const Request& request, bool preview, Status& status) {
  for (unsigned int i = 0; i < request.assets(); ++i) {
    const Asset* const asset = request.openAssetAt(i);
    const bool isToBeSaved = !preview && request.changeType(i) == EChangeType::eDirty;
    const std::wstring refusal =
        asset ? Occupation::refusal(isToBeSaved ? Occupation::eEdit : Occupation::eCompute, asset) : std::wstring();
    if (refusal.empty()) continue;
    status.addError(refusal);
    return false;
  }
  return true;
}

bool isEditPermitted(const Request& request, bool preview, Status& status) {
  if (!canChangeAssets(request, preview, status)) return false;
  if (request.smudges()) return true;
  IDocMgmtHandler::Documents documents;
  for (unsigned int i = 0; i < request.assets(); ++i)
    if (const Asset* const asset = request.openAssetAt(i)) documents.insert(asset->document());
  if (IDocMgmtHandler::notifyEditingReadOnlyDocuments(documents, L"") == IDocMgmtHandler::eCancel) {
    status.addError(requestText("processChangeRequest", "Document edit was canceled ..."));
    return false;
  }
  if (preview) return true;
  for (unsigned int i = 0; i < request.assets(); ++i) {
    Asset* const asset = request.openAssetAt(i);
    if (asset && !asset->canMarkDirty()) {
      status.addError(requestText("editAssetIsForbidden", "Asset cannot be edited"));
      return false;
    }
  }
  return true;
}

// Runs one step. False when it has thrown.
template <class Step>
bool runGuardedStep(Status& outcome, Step step) {
  try {
    step();
    return true;
  } catch (const std::exception& e) {
    outcome.add(StatusCode::makeError(e));
  } catch (...) {
    outcome.addError(requestText("UnknowExceptionThrown", "Internal error"));
  }
  return false;
}

// Adds the outcome to the caller's status. If the configuration utilities have informed the user already, the status is
// marked as reported.
void mergeOutcome(Status& outcome, Status& status) {
  IConfigRulesUtil* const rules = IConfigRulesUtil::get();
  const bool isHandled = rules->hasViolatedRulesAspects() && rules->handleViolatedRulesAspects(outcome);
  status += outcome;
  if (IConfigMemberUtil::get()->isGenerationCancellationStatus(status) || isHandled) status.reported(true);
}

bool hasEntry(const Request& request, const Asset* asset) {
  for (unsigned int i = 0; i < request.assets(); ++i)
    if (request.assetAt(i) == asset) return true;
  return false;
}

// Marks the assets that have changed since the first run, which is this one or an earlier one that marked nothing.
// Assets without an entry are smudged when they have no mark yet, since the next save would leave their changes out.
// They come first, so that a receiver can save the document as soon as it is dirty.
void markChangedAssets(const Request& request, std::uint64_t firstRun) {
  const Document* last = nullptr;
  for (unsigned int i = 0; i < request.assets(); ++i) {
    const Asset* const asset = request.openAssetAt(i);
    const EChangeType type = request.changeType(i);
    if (!asset || type == EChangeType::eClean) continue;
    const Document* const document = asset->document();
    // Nothing records the changes of an asset that is not transacting, so it always counts as changed.
    const bool isChanged = !asset->isTransacting() || asset->transactionMgr()->isChanged();
    if (!isChanged && !document->impl()->hasUnrecordedChangeSince(firstRun)) continue;
    if (document != last && document->impl()->lacksMarksSince(firstRun))
      document->impl()->forEachAsset([&](Asset* other) {
        if (!other->impl()->lacksMarkSince(firstRun) || hasEntry(request, other)) return;
        if (type == EChangeType::eSmudge)
          other->markSmudge();
        else
          other->markHardSmudge();
      });
    last = document;
    Asset* const changed = request.openAssetAt(i);
    if (!changed) continue;
    if (isChanged || changed->changeType() != type) {
      changed->markChange(type, /*newRevision*/ true);
      continue;
    }
    // Changes that no transaction records, such as those of properties, names and references, don't repeat a mark. Else
    // a receiver that sets a property at each mark would never end. But they need a backup, and the document gets a new
    // stamp, so that no undo makes it clean.
    changed->document()->impl()->markNeedsAutoSave();
    if (type == EChangeType::eDirty) changed->document()->impl()->renewChangeStamp();
  }
}
}

void RequestProcessor::processChangeRequest(Request* request, bool preview, Status& status) {
  for (unsigned int i = 0; request && i < request->assets(); ++i)
    if (const Asset* const asset = request->openAssetAt(i)) asset->impl()->loadForEdit();
  const Asset* const asset = request ? request->openAssetAt(0) : nullptr;
  if (!asset) {
    status.addError(requestText("processChangeRequestInvalidRequest", "Invalid request"));
    return;
  }
  const AutoSaveDisabler noAutoSave(asset->document(), /*globalCommand*/ false);
  const ConfigRevIdController revisionIds(/*disable*/ !request->configurationModifyRequest());
  OperationContextSetter operation(
      OperationContext::eChangeRequest,
      requestText("lclzChangeRequestProcess", "processChangeRequest: first asset is ") + asset->name(), request);
  operation.finishedNormally(false);
  if (!isEditPermitted(*request, preview, status)) return;

  request->isPreview(preview);
  const std::uint64_t run = DocumentImpl::beginRequest();
  if (request->m_nFirstRun == 0) request->m_nFirstRun = run;
  const std::uint64_t firstRun = request->m_nFirstRun;  // a follow-up may run the request again, which sets it to 0
  Status outcome;
  if (!runSteps(*request, outcome)) {
    status.addError(requestText("processChangeRequestInvalidRequestAfterExecute", "Invalid request"));
    return;
  }
  mergeOutcome(outcome, status);
  if (!status.isError()) runFollowUps(*request, preview, status);
  if (!preview && !outcome.isError()) {
    request->m_nFirstRun = 0;
    markChangedAssets(*request, firstRun);
  }
  operation.finishedNormally(!request->exceptionThrown());
}

// Runs the three steps. False when they have closed the request's asset. Then nothing is stored in the request.
bool RequestProcessor::runSteps(Request& request, Status& outcome) {
  request.beginRun();
  bool isExecuted = false, isAssetOpen = true;
  bool hasThrown = !runGuardedStep(outcome, [&] {
    request.preExecute(outcome);
    isAssetOpen = request.openAssetAt(0) != nullptr;  // onExecute may close the asset, as a close is an edit, too
    isExecuted = isAssetOpen && outcome.isOk();
    if (isExecuted) request.execute(outcome);
  });
  const bool hasAsset = isAssetOpen && request.asset();
  if (hasAsset && isExecuted && !runGuardedStep(outcome, [&] { request.postExecute(outcome); })) hasThrown = true;
  request.endRun();
  if (!hasAsset) return false;
  request.status(outcome);
  request.exceptionThrown(hasThrown);
  request.hasExecutedAtLeastOnce(true);
  return true;
}

// Takes one follow-up after the other, since each may queue further ones with this request, or clear its queue.
void RequestProcessor::runFollowUps(Request& request, bool preview, Status& status) {
  std::vector<RequestPtr> followUps;
  while (Request* const followUp = request.takeQueuedRequest()) {
    followUps.emplace_back(followUp);
    processChangeRequest(followUp, preview, status);
  }
}
}
