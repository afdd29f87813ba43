#pragma once
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/Status.h"

#include <exception>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Request;

// Runs requests in one transaction of the asset's document. The end of the scope commits the transaction when all
// requests have succeeded, and aborts it when one has failed or an exception leaves the scope. Requests that change
// several documents need a GlobalTransaction of the caller around the processor. While a hook of another transaction's
// start or end runs, the processor refuses to run requests, since it could not take a failed edit back.
class TransactedRequestProcessor {
public:
  TransactedRequestProcessor(Asset* asset, const std::string& name);
  TransactedRequestProcessor(const TransactedRequestProcessor& other);  // a copy starts and ends no transaction
  TransactedRequestProcessor& operator=(const TransactedRequestProcessor&) = delete;
  virtual ~TransactedRequestProcessor();

  // Checks the request's input and runs the request, which stays the caller's. False when it has failed, or wasn't run
  // because an earlier one had.
  bool execute(Request* request);
  bool execute(Request* request, Status& status);

protected:
  Asset* getAsset() const { return m_pAsset; }
  // May change the list, which contains one request.
  virtual void onPreExecuteRequest(std::vector<Request*>& /*requests*/) {}
  // When it returns false, the request isn't run; the base class checks the input.
  virtual bool onPreExecutePerRequest(Request* request, Status& status);
  virtual void onPostExecutePerRequest(Request*, Status&) {}
  virtual void onPostExecute(Status& status);  // the base class clears warnings, since they would abort the transaction

private:
  void runRequests(Request* request, Status& status);

  Asset* const m_pAsset;
  const std::wstring m_refusal;  // the reason why no transaction can be started, and so no request can run
  TransactionUtil::Transactor m_transactor;
  Status m_status;              // the status of all requests so far
  bool m_bInterrupted = false;  // true when an exception has left execute()
  const int m_nExceptionsAtStart = std::uncaught_exceptions();
};
}
