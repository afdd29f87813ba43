#include "DataModel/RelationshipGraph/ComputeCacheMgr.h"

#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/ComputeCacheSaveContext.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/RelationshipGraph/RelationshipGraphLogger.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/DocumentReferences.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/WorksFor.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <deque>
#include <filesystem>
#include <thread>
#include <unordered_map>

namespace Qv {
namespace {
constexpr const char* threadName = "XRefBUComputeCache: Save";
constexpr std::size_t copiesAtOnce = 16;  // this many packages are kept in memory and written side by side

using FileTime = std::filesystem::file_time_type;
// A time later than any other, so it also becomes the time of all documents that depend on the file.
constexpr FileTime neverKept = FileTime::max();

struct Candidate {
  Document* document;
  std::wstring hash;
  FileTime lastChange{};  // the last change of the document's own original, or of one below it
  bool referencesOthers = false;
};

FileTime timeOf(const std::wstring& file) {
  std::error_code error;  // a missing file has the earliest time
  return std::filesystem::last_write_time(ToHString(file), error);
}

// Finds when each document, or one below it, was last changed. An open copy has the time that its original had at the
// open. For a derived design that isn't open, the time of its file counts. Documents with unsaved edits or missing
// parts get neverKept: the edits may be dropped, and the part may come back with its old time.
void findLastChanges(const std::vector<Document*>& sortedDocuments, std::vector<Candidate>& candidates) {
  std::unordered_map<const Document*, FileTime> times;
  for (const Document* const document : sortedDocuments) {
    const bool isEdited = !document->isReadOnlyRefdDoc() && document->isDirty(/*askAdapters*/ false);
    FileTime time = isEdited ? neverKept : document->impl()->zipPackage()->fileTime();
    const LinkMgr* const links = LinkMgr::find(document);
    for (const auto& [name, link] : links ? links->allLinkInfos() : LinkMgr::Links()) {
      const Document* const child = link->toDocument();
      const LinkMgmtType::ELinkType type = link->linkType();
      if (!child && type == LinkMgmtType::ELinkType::eDerived) time = std::max(time, timeOf(link->fullToPath()));
      if (!child && type == LinkMgmtType::ELinkType::eAssociative && !link->isNonVelkornDocLink()) time = neverKept;
      const auto found = times.find(child);
      if (found != times.end() && type != LinkMgmtType::ELinkType::eAuxiliary) time = std::max(time, found->second);
    }
    times.emplace(document, time);
  }
  for (Candidate& candidate : candidates) candidate.lastChange = times[candidate.document];
}

// The documents that have results to keep. Plain copies and the copies of a context are left out, since they are used
// for other things, too. So are documents that reference no others, since they have nothing to compute.
std::vector<Candidate> documentsToSave(Document* top) {
  std::vector<Document*> documents;
  Utility::getTopologicallySortedChildren(top, documents);
  std::vector<Candidate> candidates;
  for (Document* const document : documents) {
    const std::optional<std::wstring> hash = RelationshipGraphUtility::getRGHashFromFilePath(document->path());
    if (document == top || !hash) continue;
    if (!ComputeCacheDBHandler::get()->isBUComputeSaved(*hash)) {
      candidates.push_back({document, *hash});
      continue;
    }
    AppLogMgr::appLog(
        AppLogMgr::eTrace,
        formatText(L"[XRefBUComputeCache] Document: %1%is getting skipped from XRefBUCompute operation as "
                   L"hash folder: %2%already has the cached computed results",
                   document->displayName(), *hash));
  }
  parallelFor(IndexRange(0, candidates.size()), threadName, [&](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i)
      candidates[i].referencesOthers = Utility::documentReferencesOthers(candidates[i].document->absolutePath());
  });
  std::erase_if(candidates, [](const Candidate& candidate) { return !candidate.referencesOthers; });
  if (!candidates.empty()) findLastChanges(documents, candidates);
  std::erase_if(candidates, [](const Candidate& candidate) { return candidate.lastChange == neverKept; });
  return candidates;
}

// Saves one document into its own file. The file is replaced as a whole or not at all, so it needs no backup. A thread
// that wants to take the document meanwhile has to wait. If another thread has the document already, it isn't saved.
struct ComputedCopy {
  explicit ComputedCopy(const Candidate& candidate)
      : hash(candidate.hash),
        lastChange(candidate.lastChange),
        reading(candidate.document->impl()),
        context(candidate.document, candidate.document->absolutePath(), /*skipPreviews*/ true) {
    if (const std::wstring refusal = Occupation::refusal(Occupation::eCopy, candidate.document); !refusal.empty()) {
      status.addError(refusal);
      return;
    }
    context.prepare(status);
    context.read(status);
  }

  // May run on any thread. The file gets the time of the newest original from which the results were made. So an
  // original that has changed since it was opened is still found to be newer.
  void write() {
    if (status.isError()) return;
    catchInto(status, L"Got an unknown exception when saving document.", [this] {
      context.package()->savedFileTime(lastChange);
      context.writePackage(status);
    });
  }

  const std::wstring hash;
  const FileTime lastChange;
  const DocumentImpl::Writing reading;
  ComputeCacheSaveContext context;
  Status status;
};

void writeAll(std::deque<ComputedCopy>& copies, std::vector<std::wstring>& savedHashes, std::vector<Status>& failures) {
  parallelFor(IndexRange(0, copies.size()), threadName, [&](const IndexRange& range) {
    for (std::size_t i = range.begin(); i != range.end(); ++i) copies[i].write();
  });
  for (ComputedCopy& copy : copies) {
    if (copy.status.isOk()) {
      savedHashes.push_back(copy.hash);
      continue;
    }
    copy.status.addError(L"[XRefBUComputeCache] Failed to save computed results for document: " +
                         copy.context.document()->displayName());
    failures.push_back(copy.status);
  }
  copies.clear();
}
}

ComputeCacheMgr* ComputeCacheMgr::get() {
  static constinit ComputeCacheMgr manager;
  return &manager;
}

void ComputeCacheMgr::saveBUComputeResults(Document* document) {
  if (!Utility::isComputeCacheEnabled()) return;
  if (!QV_CHECK(DocumentMgr::get()->isValid(document, /*acceptOpening*/ false),
                "[XRefBUComputeCache] Invalid document"))
    return;
  if (ComputeCacheDBHandler::databasePath().empty()) return;
  const AutoSaveDisabler noAutoSave(nullptr);  // no backup may run, since an asset takes part in one save at a time
  std::thread(OS::runNamedThread, threadName, [document, caller = WorksFor::current()] {
    const WorksFor worksFor(caller);
    const Utility::timer timer;
    std::vector<Status> failures;
    RelationshipGraphLogger::log(L"\nCompute Cache Save started ...");
    _saveToDocument(document, failures);
    RelationshipGraphLogger::log(L"Compute Cache Save is done. Time: ", timer, /*verbose*/ false);
    for (const Status& failure : failures) {
      const std::wstring text = failure.getLastTopLevelStatusCode().toString();
      AppLogMgr::appLog(AppLogMgr::eFailure, text);
      Utility::outputMessage(L"ComputeCacheSave", text);
    }
  }).join();
}

void ComputeCacheMgr::_saveToDocument(Document* top, std::vector<Status>& failures) {
  std::vector<std::wstring> savedHashes;
  std::deque<ComputedCopy> copies;
  for (const Candidate& candidate : documentsToSave(top)) {
    copies.emplace_back(candidate);
    if (copies.size() == copiesAtOnce) writeAll(copies, savedHashes, failures);
  }
  writeAll(copies, savedHashes, failures);
  if (!savedHashes.empty()) ComputeCacheDBHandler::get()->updateDatabase(savedHashes);
}
}
