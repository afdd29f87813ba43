/*
 * Runs requests through RequestProcessor while a transactor holds the transaction open, and
 * commits in the destructor. Each execute() adds its outcome to m_status, and after one failure or
 * exception later calls return false without running anything. The hooks run around each request,
 * and onPostExecute runs once at the end, even when the loop has stopped early.
 */
#include "DataModel/Request/TransactedRequestProcessor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Request/Request.h"
#include "DataModel/Request/RequestProcessor.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Strings.h"

namespace Qv {
namespace {
bool isOpen(const Asset* asset) { return AssetUtil::isValidAsset(asset, /*inUseOnly*/ false); }
}

// The transactor gets the asset only if it is open and not refused. This reads m_refusal, so that
// member must stay declared before m_transactor.
TransactedRequestProcessor::TransactedRequestProcessor(Asset* asset, const std::string& name)
    : m_pAsset(asset),
      m_refusal(isOpen(asset) ? Occupation::refusal(Occupation::eTransact, asset) : std::wstring()),
      m_transactor(isOpen(asset) && m_refusal.empty() ? asset : nullptr, name) {}

TransactedRequestProcessor::TransactedRequestProcessor(const TransactedRequestProcessor& other)
    : m_pAsset(other.m_pAsset),
      m_refusal(other.m_refusal),
      m_transactor(nullptr, ""),
      m_status(other.m_status),
      m_bInterrupted(other.m_bInterrupted) {}

TransactedRequestProcessor::~TransactedRequestProcessor() {
  // Counts are compared, so a processor created while another exception is already unwinding can
  // still commit.
  if (m_status.isOk() && !m_bInterrupted && std::uncaught_exceptions() <= m_nExceptionsAtStart)
    catchAndAlert([&] { m_transactor.commit(); });
}

bool TransactedRequestProcessor::execute(Request* request) {
  Status dropped;
  return execute(request, dropped);
}

bool TransactedRequestProcessor::execute(Request* request, Status& status) {
  if (!m_status.isOk() || m_bInterrupted) return false;
  if (!m_refusal.empty()) {
    status.addError(m_refusal);
    return false;
  }
  try {
    runRequests(request, status);
  } catch (...) {
    m_bInterrupted = true;  // half an edit must not be committed, even when the caller catches this
    throw;
  }
  m_status += status;
  return m_status.isOk() && !m_bInterrupted;
}

void TransactedRequestProcessor::runRequests(Request* request, Status& status) {
  std::vector<Request*> requests{request};
  onPreExecuteRequest(requests);
  for (Request* const next : requests) {
    if (next && (!onPreExecutePerRequest(next, status) || status.isError())) break;
    RequestProcessor::processChangeRequest(next, /*preview*/ false, status);
    if (next) onPostExecutePerRequest(next, status);
    if (status.isError()) break;
  }
  onPostExecute(status);
}

bool TransactedRequestProcessor::onPreExecutePerRequest(Request* request, Status& status) {
  if (request->validateInput(status)) return true;
  // Without an error in the status, a request refused here would count as a success and the
  // transaction would be committed.
  if (!status.isError())
    status.addError(
        StringTable::getLocalizedString("QvDataModel", "RequestValidateInputError", "Some input argument is invalid."));
  return false;
}

void TransactedRequestProcessor::onPostExecute(Status& status) {
  // This must happen before execute() adds the status to m_status, which the destructor checks.
  if (status.isWarning()) status.clear();
}
}
