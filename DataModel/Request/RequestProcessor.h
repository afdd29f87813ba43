#pragma once

namespace Qv {
class Request;
class Status;

class RequestProcessor {
public:
  // Runs the request inside the caller's transaction, with auto-save held off:
  //  1. Unless the request smudges, the document-management handlers may refuse the edit.
  //  2. Its three steps run. What they throw becomes an error.
  //  3. Unless the status now has an error, its follow-ups run and are deleted. When one fails, the others still run.
  //  4. Unless it is a preview or its own steps have failed, the assets that have changed are marked.
  // The outcome is added to the status. After an error the caller aborts the transaction. The request stays the
  // caller's. Entries whose asset is null or has been closed are passed over.
  static void processChangeRequest(Request* request, bool preview, Status& status);

private:
  static bool runSteps(Request& request, Status& outcome);
  static void runFollowUps(Request& request, bool preview, Status& status);
};
}
