/*
 * Holds the entries and the follow-ups of a request, and wraps each of its three steps in
 * countdown checks and, except for the middle one, an event. The processor calls beginRun() first,
 * then the steps in order, and takes the follow-ups from the queue afterwards. The countdowns are
 * static, so all requests share them.
 */
#include "DataModel/Request/Request.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Request/ChangeBehavior.h"
#include "DataModel/Request/RequestEvent.h"
#include "DataModel/Utility/EIPMgr.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
constinit unsigned int Request::c_countdownToBadStatus = 0;
constinit unsigned int Request::c_countdownToException = 0;

Request::Request(Asset* asset) {
  addAsset(asset);
  // Added directly, so the context is smudged whatever the CurrentChangeBehavior says. It lands at
  // index 1, where isEIPRequest() looks for it.
  if (const Asset* const context = asset ? EIPMgr::get().contextAsset(asset) : nullptr)
    m_entries.push_back({AssetHandle(const_cast<Asset*>(context)), EChangeType::eSmudge});
}

Request::~Request() { clearQueuedRequests(); }

void Request::destroy() {
  // The hook must run before the delete, while the subclass part still exists. From ~Request() its
  // override would no longer be reached.
  catchAndAlert([this] { onPreDelete(); });
  delete this;
}

// ---- entries ----

std::vector<Request::Entry>::iterator Request::entryOf(const Asset* asset) {
  // Compares the stored addresses, so the entry of an asset that has been closed is found, too.
  return std::ranges::find(m_entries, asset, [](const Entry& entry) { return entry.asset.address(); });
}

Asset* Request::openAssetAt(unsigned int index) const {
  return index < assets() ? m_entries[index].asset.get() : nullptr;
}

void Request::updateChangeType(EChangeType type) {
  for (Entry& entry : m_entries) entry.type = type;
}

void Request::smudgeAsset(Asset* asset) {
  if (const auto entry = entryOf(asset); entry != m_entries.end()) entry->type = EChangeType::eSmudge;
}

void Request::addAsset(Asset* asset) {
  const CurrentChangeBehavior* const behavior = CurrentChangeBehavior::get();
  addAsset(asset, behavior ? behavior->type() : EChangeType::eDirty);
}

void Request::addAsset(Asset* asset, EChangeType type) {
  // The handle is replaced along with the type: the match is by address alone, which a new asset
  // may share with a closed one.
  if (const auto entry = entryOf(asset); entry != m_entries.end())
    *entry = {AssetHandle(asset), type};
  else
    m_entries.push_back({AssetHandle(asset), type});
}

void Request::removeAsset(Asset* asset) {
  if (const auto entry = entryOf(asset); entry != m_entries.end()) m_entries.erase(entry);
}

bool Request::isEIPRequest() const {
  const Asset* const context = openAssetAt(1);
  return context && asset() && EIPMgr::get().editingAsset(context->document()) == asset();
}

// ---- follow-ups ----

void Request::queueRequest(Request* followUp) {
  if (!QV_CHECK(followUp && followUp != this)) return;
  m_queuedRequests.push_back(followUp);
  // Noted separately, so that beginRun() can drop what a failed run has queued and keep what was
  // queued before the run.
  if (m_bRunning) m_queuedByRun.push_back(followUp);
}

Request* Request::takeQueuedRequest() {
  // beginRun() expects each noted follow-up to be in the queue still, and erases it without a
  // check. So the notes must go before one is taken out.
  m_queuedByRun.clear();
  if (m_queuedRequests.empty()) return nullptr;
  Request* const followUp = m_queuedRequests.front();
  m_queuedRequests.pop_front();
  return followUp;
}

void Request::clearQueuedRequests() {
  while (Request* const followUp = takeQueuedRequest()) followUp->destroy();
}

// ---- steps ----

// Deletes the follow-ups of a failed run. The steps will queue them again, and otherwise both would run.
void Request::beginRun() {
  const std::vector<Request*> leftOver = std::exchange(m_queuedByRun, {});
  // All are taken out of the queue before the first is destroyed, so that no onPreDelete() finds a
  // dangling pointer there.
  for (Request* const followUp : leftOver) m_queuedRequests.erase(std::ranges::find(m_queuedRequests, followUp));
  for (Request* const followUp : leftOver) followUp->destroy();
  m_bRunning = true;
}

void Request::preExecute(Status& status) {
  QV_CHECK(status.isOk());
  m_status = status;
  m_bPreExecuteCalled = true;
  // The flags describe one run, and the request may have run before.
  m_bExecuteCalled = m_bPostExecuteCalled = m_bExceptionThrown = m_bCancelled = false;
  if (handleCountdowns(status)) return;
  onPreExecute(status);
  // The result is ignored here, unlike at the start: once the hook has run, the receivers get the
  // event even if this check has added an error. Only an exception keeps it from them.
  handleCountdowns(status);
  RequestEvent event(this);
  RequestEventSource::get()->firePreExecute(&event);
}

void Request::execute(Status& status) {
  m_bExecuteCalled = true;
  if (handleCountdowns(status)) return;
  onExecute(status);
  handleCountdowns(status);
}

void Request::postExecute(Status& status) {
  m_bPostExecuteCalled = true;
  if (handleCountdowns(status)) return;
  onPostExecute(status);
  handleCountdowns(status);
  RequestEvent event(this);
  RequestEventSource::get()->firePostExecute(&event);
}

void Request::cancel() {
  m_bCancelled = true;
  onCancel();
  RequestEvent event(this);
  RequestEventSource::get()->fireCancel(&event);
}

void Request::onExecute(Status&) {}

std::wstring Request::onToString() const {
  return formatText(L"Preview: %1%, hasExecutedAtLeastOnce: %2%, Success: %3%", m_bPreview, m_bExecutedAtLeastOnce,
                    m_status.isOk());
}

// ---- countdowns ----

void Request::countdownToBadStatus(unsigned int checks) {
  c_countdownToBadStatus = checks;
  // Zero means disarmed.
  c_countdownToException = 0;
}

void Request::countdownToException(unsigned int checks) {
  c_countdownToBadStatus = 0;
  c_countdownToException = checks;
}

bool Request::handleCountdowns(Status& status) const {
  if (c_countdownToBadStatus != 0) {
    // Started with 3, the countdown goes to 2 and 1 in the first two checks, which pass. The third
    // check brings it to 0 and adds the error. It then stays disarmed.
    if (--c_countdownToBadStatus != 0) return false;
    status.addError(StringTable::getLocalizedString("QvDataModel", "TestBaseStatus", "Bad status to test behavior"));
    return true;
  }
  // Throws out of the step, so the rest of that step is skipped, and the processor turns the
  // exception into an error.
  if (c_countdownToException != 0 && --c_countdownToException == 0)
    throw Exception(L"Exception thrown to test behavior");
  return false;
}
}
