#pragma once
#include "DataModel/Asset/AssetHandle.h"
#include "DataModel/Request/ChangeType.h"
#include "Platform/Base/Status.h"
#include "Platform/Objects/Object.h"

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class Asset;

// An edit of one or more assets, to be run by the RequestProcessor. A save writes only marked assets. So the request
// has entries that tell which assets are marked afterwards, and how. Other assets of these documents that it changes
// are smudged. A request can be run several times, and is disposed of with destroy(). Use the same one for an edit and
// its previews: otherwise a save may lack properties that the previews have set.
// The assets of the entries are loaded before it runs, except on a worker. Whatever it adds to another asset that isn't
// loaded can't be undone, and may not be saved.
class Request : public Object {
public:
  Request(const Request&) = delete;
  Request& operator=(const Request&) = delete;
  // Deletes the request with the follow-ups that it still owns. It must not be called while the request runs.
  void destroy();

  // The entries, each an asset with its type. The assets are not owned. An entry of the type eClean marks nothing. An
  // edit of the user must not have the type eSmudge, since it might never be saved (see EChangeType). asset() is the
  // asset of the first entry. An index past the end throws std::out_of_range.
  Asset* asset() const { return m_entries.empty() ? nullptr : assetAt(0); }
  unsigned int assets() const { return static_cast<unsigned int>(m_entries.size()); }
  Asset* assetAt(unsigned int index) const { return m_entries.at(index).asset.address(); }
  Asset* openAssetAt(unsigned int index) const;  // null past the end, and for an asset that has been closed
  EChangeType changeType(unsigned int index) const { return m_entries.at(index).type; }
  bool smudgesAt(unsigned int index) const { return changeType(index) == EChangeType::eSmudge; }
  // When the first entry smudges, the request runs without asking the document-management handlers.
  bool smudges() const { return !m_entries.empty() && smudgesAt(0); }
  void smudges(bool smudge) { updateChangeType(smudge ? EChangeType::eSmudge : EChangeType::eDirty); }
  void updateChangeType(EChangeType type);        // sets the type of all entries
  void smudgeAsset(Asset* asset);                 // does nothing when the asset has no entry
  void addAsset(Asset* asset);                    // the type is that of the CurrentChangeBehavior
  void addAsset(Asset* asset, EChangeType type);  // an asset that already has an entry only gets the new type
  void removeAsset(Asset* asset);
  // Whether the first asset is being edited in place in the document of the second.
  bool isEIPRequest() const;

  // Adds a follow-up, which this request then owns. Follow-ups run after the steps of this request, unless a step
  // fails, and are then deleted. Follow-ups that a failed run has queued are deleted when the next run begins.
  void queueRequest(Request* followUp);
  const std::list<Request*>& queuedRequests() const { return m_queuedRequests; }
  void clearQueuedRequests();

  // The TransactedRequestProcessor calls this before each run. When it returns false, the run fails.
  bool validateInput(Status& status) { return onValidateInput(status); }
  // Notes the cancellation and fires the event. The subclass and the receivers decide what to do about it.
  void cancel();
  std::wstring toString() const { return onToString(); }
  // With false, the request runs without revision ids of configurations.
  bool configurationModifyRequest() const { return m_bConfigurationModifyRequest; }
  void configurationModifyRequest(bool modifies) { m_bConfigurationModifyRequest = modifies; }

  // The outcome of the last run. Only the processor calls the setters.
  const Status& status() const { return m_status; }
  void status(const Status& status) { m_status = status; }
  bool isPreview() const { return m_bPreview; }
  void isPreview(bool preview) { m_bPreview = preview; }
  bool hasExecutedAtLeastOnce() const { return m_bExecutedAtLeastOnce; }
  void hasExecutedAtLeastOnce(bool executed) { m_bExecutedAtLeastOnce = executed; }
  bool exceptionThrown() const { return m_bExceptionThrown; }  // true when any of the three steps has thrown
  void exceptionThrown(bool thrown) { m_bExceptionThrown = thrown; }
  bool preExecuteCalled() const { return m_bPreExecuteCalled; }
  bool executeCalled() const { return m_bExecuteCalled; }
  bool postExecuteCalled() const { return m_bPostExecuteCalled; }
  bool wasCancelled() const { return m_bCancelled; }

  // These make a later run fail, to test how callers cope with that. A run makes six checks, at the start and the end
  // of each step. The checks are counted over all requests from now on, and the check with the given number fails. Each
  // call disarms the other countdown.
  static void countdownToBadStatus(unsigned int checks);
  static void countdownToException(unsigned int checks);
  static unsigned int c_countdownToBadStatus;
  static unsigned int c_countdownToException;

protected:
  // An asset that is being edited in place gets a second entry, which smudges the asset of its context.
  explicit Request(Asset* asset);
  ~Request() override;

  // After a warning or an error in the first step, the other two are skipped. The third step runs even if the second
  // has failed.
  virtual void onPreExecute(Status&) {}
  virtual void onExecute(Status& status) = 0;  // The edit itself. Errors go into the status.
  virtual void onPostExecute(Status&) {}
  virtual void onCancel() {}
  virtual void onPreDelete() {}
  virtual std::wstring onToString() const;
  virtual bool onValidateInput(Status&) { return true; }

private:
  friend class RequestEvent;
  friend class RequestProcessor;
  struct Entry {
    AssetHandle asset;
    EChangeType type;
  };
  std::vector<Entry>::iterator entryOf(const Asset* asset);
  void beginRun();
  void endRun() { m_bRunning = false; }
  void preExecute(Status& status);
  void execute(Status& status);
  void postExecute(Status& status);
  bool handleCountdowns(Status& status) const;  // returns true when the check has put an error into the status
  Request* takeQueuedRequest();                 // returns the first follow-up, or null when there is none

  std::vector<Entry> m_entries;
  std::list<Request*> m_queuedRequests;
  std::vector<Request*> m_queuedByRun;  // the follow-ups that the steps have queued themselves
  Status m_status;
  // The number of the first run since the request last marked assets; 0: none. Previews and failed runs mark nothing,
  // but their changes may stay, and a later run doesn't repeat them. So a run marks what has changed since the first.
  std::uint64_t m_nFirstRun = 0;
  std::shared_ptr<bool> m_pLifeToken;  // made when the first event is queued
  bool m_bRunning = false;
  bool m_bPreview = false;
  bool m_bExecutedAtLeastOnce = false;
  bool m_bPreExecuteCalled = false;
  bool m_bExecuteCalled = false;
  bool m_bPostExecuteCalled = false;
  bool m_bExceptionThrown = false;
  bool m_bCancelled = false;
  bool m_bConfigurationModifyRequest = true;
};

struct RequestDeleter {
  void operator()(Request* request) const { request->destroy(); }
};
using RequestPtr = std::unique_ptr<Request, RequestDeleter>;
}
