/*
 * Turns the events of backups and recovered documents into analytics reports. Results of backups
 * are counted until one fails for another reason than a cancel; that failure sends the counts and
 * begins new ones. For recovery, the paths of opened recovery files are remembered, and the first
 * follow-up workflow of such a document uses up its entry, so it is reported once. The constructor
 * subscribes to the events. A mutex guards the maps, sets and counters, and is released before a
 * report is sent.
 */
#include "DataModel/AutoSave/AutoSaveWorkflowTracker.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"

#include <algorithm>

namespace Qv {
namespace {
Analytics::Report workflowReport(const std::wstring& workflow) {
  Analytics::Report report(workflow);
  report.application = ToIString(Application::get()->name());
  report.category = L"Cloud";
  return report;
}

Analytics::ReportV2 recoveryReport() {
  Analytics::ReportV2 report(Analytics::makeComponentName(L"CrashRecovery"));
  report.domainIntent(L"Platform");
  report.environment(L"Platform");
  return report;
}

void addWayOfOpening(Analytics::ReportV2& report) {
  // Exactly one of the two attributes is sent, depending on the mode.
  report.addNumberAttribute(Utility::openAsLatestEnabled() ? L"IsOALEnabled" : L"IsLegacyOpen", 1);
  if (Utility::openWithRGEnabled()) report.addNumberAttribute(L"RelationshipGraphUsed", 1);
}

std::wstring firstMessage(const Status& status, const wchar_t* otherwise) {
  return status.topLevelStatusCodes().empty() ? otherwise : status.topLevelStatusCodes().front().message();
}

void addWorkflowStatus(Analytics::Report& report, const Status& status) {
  report.add(L"WorkflowStatus", status.isOk() ? L"Success" : L"Failure");
  if (!status.isOk()) report.add(L"Errors_follow-upWorkflow", firstMessage(status, L"ErrorSaving"));
}
}

AutoSaveWorkflowTracker* AutoSaveWorkflowTracker::get() {
  static auto* const tracker = new AutoSaveWorkflowTracker;
  return tracker;
}

AutoSaveWorkflowTracker::AutoSaveWorkflowTracker() {
  AutoSaveEventSource::get()->subscribe(this);
  DocumentEventSource::get()->subscribe(this);
}

// The location names the place in the program where the recovery began, such as "Data panel". It
// isn't a path.
void AutoSaveWorkflowTracker::setRecoveryLocation(std::string location) {
  const std::lock_guard lock(m_mutex);
  m_recoveryLocation = std::move(location);
}

std::string AutoSaveWorkflowTracker::getRecoveryLocation() const {
  const std::lock_guard lock(m_mutex);
  return m_recoveryLocation;
}

// The document must not be null. Its file counts as opened right away if it is a recovered one
// already. Otherwise documentFullyOpened() adds the path later, and takeRecovered() finds it only
// if both strings are equal.
void AutoSaveWorkflowTracker::recoveryFile(Document* document, const std::wstring& recoveryPath) {
  const std::lock_guard lock(m_mutex);
  m_recoveryFiles[document] = recoveryPath;
  if (document->isRecoveredFile()) m_recoveryOpenedPaths.insert(recoveryPath);
}

// Call this while the document still exists, because its lineage is read from it. The containers
// use its address as the key, so an entry left behind could be taken for a later document at the
// same address.
void AutoSaveWorkflowTracker::forget(Document* document) {
  const std::wstring lineageId = document->lineageId();
  const std::lock_guard lock(m_mutex);
  m_recoveryFiles.erase(document);
  m_savedAsDocuments.erase(document);
  m_docBackupTimes.erase(lineageId);
}

// ---- Backups ----

bool AutoSaveWorkflowTracker::isCancel(const Status& status) {
  // A cancel may be recognizable by its error code or only by the beginning of the first message,
  // so both are tried.
  const std::wstring message = firstMessage(status, L"");
  return status.matchingError("DocSaveCancel").first || status.matchingError("Auto-save cancelled").first ||
         message.starts_with(L"Auto-save was canceled in Visitor::visit") ||
         message.starts_with(L"Auto-save was canceled in BinaryBulkSaveVisitor");
}

void AutoSaveWorkflowTracker::setdocBackupTime(const std::wstring& lineageId) {
  const std::lock_guard lock(m_mutex);
  m_docBackupTimes[lineageId] = std::chrono::system_clock::now();
}

// Unlike setdocBackupTime(), this keeps a time that is there already, so the span starts with the
// oldest unsaved work. Noted at 10:00 and again at 10:20, the time remains 10:00.
void AutoSaveWorkflowTracker::noteUnsavedWork(const std::wstring& lineageId) {
  const std::lock_guard lock(m_mutex);
  if (const auto [time, isNew] = m_docBackupTimes.try_emplace(lineageId); isNew)
    time->second = std::chrono::system_clock::now();
}

AutoSaveWorkflowTracker::BackupTimes AutoSaveWorkflowTracker::getdocBackupTime() const {
  const std::lock_guard lock(m_mutex);
  return m_docBackupTimes;
}

void AutoSaveWorkflowTracker::removeDocBackupTime(const std::wstring& lineageId) {
  const std::lock_guard lock(m_mutex);
  m_docBackupTimes.erase(lineageId);
}

void AutoSaveWorkflowTracker::autoSaveAnalytics(AutoSaveEvent* event) {
  const Status status = event->status();
  std::unique_lock lock(m_mutex);
  // Each flag adds 0 or 1. This happens before the result is examined, so failed backups are
  // included.
  m_counts.inEditInPlace += event->isEIPActive();
  m_counts.forced += event->forceCrashRecovery();
  if (!status.isError()) {
    ++m_counts.successful;
    m_docBackupTimes.erase(event->lineageId());
    return;
  }
  const auto now = std::chrono::system_clock::now();
  // Fetches the old time and puts the present one in its place. Without an entry, try_emplace()
  // inserts the present time first, so the span is zero.
  const auto since = std::exchange(m_docBackupTimes.try_emplace(event->lineageId(), now).first->second, now);
  // A cancelled backup isn't a failure: no report is sent, and the counts go on.
  if (isCancel(status)) return;
  // Resets the counts, so the next report covers only the backups after this one.
  const Counts counts = std::exchange(m_counts, {});
  lock.unlock();
  sendAnalyticsForAS(counts, firstMessage(status, L"ErrorSaving"),
                     std::chrono::duration_cast<std::chrono::seconds>(now - since));
}

// Reports a failed backup. The number of attempts includes that backup.
void AutoSaveWorkflowTracker::sendAnalyticsForAS(const Counts& counts, const std::wstring& message,
                                                 std::chrono::seconds unsaved) {
  Analytics::Report report = workflowReport(L"AutoSave");
  report.add(L"BackupSaveSuccessful", std::to_wstring(counts.successful));
  report.add(L"BackupSaveFailure", L"BackupSave failed");
  report.add(L"BackupSaveErrors", message);
  report.add(L"ForcedBackup", std::to_wstring(counts.forced));
  // The 1 stands for the failed backup, which `successful` lacks. After 7 successes, 2 of them
  // forced, and a failure that wasn't forced, this gives 7 - 2 + 1 = 6.
  report.add(L"NormalBackup", std::to_wstring(counts.successful - counts.forced + 1));
  report.add(L"EIPActive_autosave", std::to_wstring(counts.inEditInPlace));
  report.add(L"NonEIP_autosave", std::to_wstring(counts.successful - counts.inEditInPlace + 1));
  // Converts seconds to hours: 5400 seconds become 1.5.
  report.add(L"timeofUnsavedWork", formatText(L"%1%", static_cast<double>(unsaved.count()) / 3600));
  Analytics::trackEvent(report, true);
}

// ---- Recovery ----

void AutoSaveWorkflowTracker::crashRecoveryAnalyticsReporter(bool openSuccessful, bool ignored,
                                                             const std::wstring& errors) {
  std::unique_lock lock(m_mutex);
  // Ignored offers are reported in tens. The first nine calls only count, and the tenth goes on,
  // sends 10 and sets the counter back to 0. Calls with `ignored` false don't touch the counter.
  if (ignored && ++m_nRecoveryIgnored < 10) return;
  const int ignoredOffers = ignored ? std::exchange(m_nRecoveryIgnored, 0) : 0;
  const std::wstring location = ToIString(m_recoveryLocation);
  lock.unlock();
  Analytics::ReportV2 report = recoveryReport();
  // Every location other than "Data panel" is counted as the recovery dialog.
  report.addNumberAttribute(location == L"Data panel" ? L"OpenDocumentDialog" : L"FileRecoveryDialog", 1);
  report.addAttribute(L"OpeningFrom", location);
  addWayOfOpening(report);
  if (openSuccessful)
    report.addNumberAttribute(L"RecoveryOpenSuccessful", 1);
  else if (!errors.empty())
    report.addAttribute(L"RecoveryErrors", errors);
  if (ignored) report.addNumberAttribute(L"RecoveryIgnored", ignoredOffers);
  Analytics::trackEvent(report);
}

void AutoSaveWorkflowTracker::sendAnalyticsForCRFileDeleted() {
  Analytics::ReportV2 report = recoveryReport();
  report.addNumberAttribute(L"RecoveryDeleted", 1);
  Analytics::trackEvent(report);
}

void AutoSaveWorkflowTracker::documentFullyOpened(DocumentEvent* event) {
  const Document* const document = event->document();
  if (!document || !document->isRecoveredFile() || !event->openStatus().isOk()) return;
  const std::lock_guard lock(m_mutex);
  m_recoveryOpenedPaths.insert(document->path());
}

void AutoSaveWorkflowTracker::documentSaveAs(DocumentSaveAsEvent* event) {
  const std::lock_guard lock(m_mutex);
  // Kept for crashRecoveryAnalytics(), which falls back on this set when it finds no document by
  // the lineage.
  m_savedAsDocuments.insert(event->document());
}

// Returns true once for a recovered document, as the test itself erases the opened path. If the
// path isn't known as opened, the document's entry stays and can still match later. The pointer
// serves only as a key and isn't dereferenced.
bool AutoSaveWorkflowTracker::takeRecovered(Document* document) {
  const std::lock_guard lock(m_mutex);
  const auto file = m_recoveryFiles.find(document);
  if (file == m_recoveryFiles.end() || m_recoveryOpenedPaths.erase(file->second) == 0) return false;
  m_recoveryFiles.erase(file);
  m_savedAsDocuments.erase(document);
  return true;
}

void AutoSaveWorkflowTracker::crashRecoveryAnalytics(CrashRecoveryEvent* event) {
  const std::string workflow = event->followUpWorkflow();
  std::vector<Document*> documents;
  DocumentMgr::get()->documentsByLineage(event->lineageId(), &documents, /*includeOpening*/ false,
                                         /*skipOpenedForReference*/ false);
  // Copies the set under the lock and releases it before the loop, because takeRecovered() locks
  // the mutex itself and erases from this very set.
  if (documents.empty() && workflow == "SaveAs") {
    const std::lock_guard lock(m_mutex);
    documents.assign(m_savedAsDocuments.begin(), m_savedAsDocuments.end());
  }
  for (Document* const document : documents) {
    if (!takeRecovered(document)) continue;
    Analytics::Report report = workflowReport(L"CrashRecovery");
    report.add(L"OpeningFrom", ToIString(getRecoveryLocation()));
    report.add(L"CrashRecovery", L"Recoveryfile is ok");
    report.add(L"Follow-upWorkflow", ToIString(workflow));
    addWorkflowStatus(report, event->status());
    Analytics::trackEvent(report, true);
  }
  // A failed save is reported whether or not a recovered document was found. If one was, this
  // report comes in addition to the one from the loop.
  if (workflow != "Save" || event->status().isOk()) return;
  Analytics::Report report = workflowReport(L"CrashRecovery");
  addWorkflowStatus(report, event->status());
  Analytics::trackEvent(report, true);
}

void AutoSaveWorkflowTracker::documentOpenFailed(DocumentOpenFailedEvent* event) {
  if (!event || !event->bRecovery() || event->openStatus().isOk()) return;
  Analytics::ReportV2 report = recoveryReport();
  report.addAttribute(L"OpeningFrom", ToIString(getRecoveryLocation()));
  report.addAttribute(L"CrashRecovery", L"Recoveryfile errors");
  report.addAttribute(L"RecoveryErrors", firstMessage(event->openStatus(), L"ErrorOpening"));
  addWayOfOpening(report);
  Analytics::trackEvent(report);
}

void AutoSaveWorkflowTracker::documentLeaked(DocumentEvent* event) {
  const std::vector<Document*> leaked = DocumentMgr::get()->getLeakedDocsInMemory();
  // The address is looked up among the leaked documents before the document is asked anything, so
  // one that isn't listed is never dereferenced here.
  if (std::find(leaked.begin(), leaked.end(), event->document()) == leaked.end()) return;
  if (!event->document()->isRecoveredFile()) return;
  Analytics::Report report = workflowReport(L"CrashRecovery");
  report.add(L"Follow-upWorkflow", L"Close");
  report.add(L"WorkflowStatus", L"Failure");
  report.add(L"Errors_follow-upWorkflow", L"LeakedDocs");
  Analytics::trackEvent(report, true);
}
}
