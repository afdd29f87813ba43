#include "Host/Recovery.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Notifications.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/Tasks.h"

#include <boost/algorithm/string/erase.hpp>
#include <boost/filesystem/path.hpp>
#include <iostream>

namespace Host {
namespace {
using namespace Qv;

// Notifications come from any thread; the console prints between two commands.
void printLater(const std::wstring& title, const std::wstring& message) {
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

// A document that takes its name from a path goes on following the paths that it gets later.
void becomeUnsaved(Document* document, const AutoSavedFileInfo& record) {
  const std::wstring name = boost::erase_all_copy(record.fileName(), L" (~recovered)");
  if (!name.empty()) document->path((boost::filesystem::path(record.autoSavedFile()).parent_path() / name).wstring());
  document->clearPath();
}

// The copy becomes the document's own, to be deleted with it, only when it has proved readable.
Document* openCopy(const AutoSavedFileInfo& record, Status& status) {
  Document* const document = DocumentMgr::get()->open(record.autoSavedFile(), status, nullptr);
  if (!document) return nullptr;
  if (Asset* const asset = document->activeAsset()) asset->fullyInitializeIfNeeded(status);
  if (status.isError()) {
    document->close();
    return nullptr;
  }
  AutoSaveController::get()->autoSavedFileOpened(document, record.autoSavedFile());
  if (record.oriSourceFile().empty() || !document->path(record.oriSourceFile())) becomeUnsaved(document, record);
  return document;
}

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

// The console can't ask whether recovered work is to be thrown away.
void endBackups() {
  for (std::set<const Document*> tried; closeOneNotRecovered(tried);) {}
  AutoSaveController::get()->remoteTermination(true);
  TextCommandMgr::get()->executeCommandWithoutOutput(L"DocumentMgt.CloseAll");
  AutoSaveController::get()->shutdown();
}

Document* recover(const AutoSavedFileInfo& record, Status& status) {
  AutoSaveController* const controller = AutoSaveController::get();
  if (!controller->claimAutoSave(record.autoSavedFile())) {
    status.addError(L"Another program has taken this copy");
    return nullptr;
  }
  for (const AutoSavedFileInfo& dependent : AutoSaveController::dependentsOf(record))
    if (!openCopy(dependent, status)) return nullptr;
  return openCopy(record, status);
}
}
