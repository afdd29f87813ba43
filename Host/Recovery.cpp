/*
 * Brings notifications to the console, reports unsaved work at the start and closes the documents
 * at the end. Both notification centers pass their texts to printLater, which queues them as tasks
 * that write to the error stream.
 */
#include "Host/Recovery.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Notifications.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/Tasks.h"

#include <iostream>

namespace Host {
namespace {
using namespace Qv;

// Notifications may come from any thread, so their texts are queued. The console prints them between two commands.
void printLater(const std::wstring& title, const std::wstring& message) {
  // The line is put together now and captured by value, since the caller's strings may be gone
  // when the task runs.
  Application::get()->tasks().add(LambdaTask::make("Notification", [line = ToHString(title + L": " + message)] {
    std::cerr << line << std::endl;
    return true;
  }));
}

class ToastCenter : public NotificationCenterServerController {
  void createNotification(NotificationInfo info) override { printLater(info.title, info.message); }
};

class MessageCenter : public OldNotificationCenter {
  void sendNotification(const std::wstring& title, const std::wstring&, const std::wstring& message,
                        const std::wstring&, const std::string&, OldNotificationType, bool) override {
    printLater(title, message);
  }
};

// Closes at most one document and starts over on the next call, since closing may change the list
// and its indexes. `tried` ends the repetition when a document refuses to close. Recovered or
// locked ones are skipped before they are inserted, so one whose lock is released by another
// closing gets its turn later.
bool closeOneNotRecovered(std::set<const Document*>& tried) {
  for (unsigned i = DocumentMgr::get()->documents(); i-- > 0;) {
    Document* const document = DocumentMgr::get()->document(i);
    if (document->isRecoveredFile() || document->lockCount() != 0 || !tried.insert(document).second) continue;
    document->close();
    return true;
  }
  return false;
}
}

void startBackups() {
  // Static, because their addresses are handed over below and must stay valid after this function
  // returns.
  static ToastCenter toasts;
  static MessageCenter messages;
  NotificationCenterServerController::replace(&toasts);
  OldNotificationCenter::replace(&messages);
  std::vector<AutoSavedFileInfo> records;
  AutoSaveController::get()->getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ false);
  if (records.empty()) return;
  std::cerr << "Unsaved work of " << records.size() << (records.size() == 1 ? " document" : " documents")
            << " was found. Document.Recover lists it." << std::endl;
}

// Closes the documents. Recovered ones with unsaved work keep their copies, since the console can't ask whether that
// work is to be thrown away.
void endBackups() {
  for (std::set<const Document*> tried; closeOneNotRecovered(tried);) {}
  // Set after the ordinary documents have had their chance to close, and before CloseAll reaches
  // the rest. The controller is shut down last, when no closing needs it any more.
  AutoSaveController::get()->remoteTermination(true);
  TextCommandMgr::get()->executeCommandWithoutOutput(L"DocumentMgt.CloseAll");
  AutoSaveController::get()->shutdown();
}
}
