#pragma once
// The application's part in auto-save and crash recovery.

namespace Qv {
class AutoSavedFileInfo;
class Document;
class Status;
}

namespace Host {
void startBackups();  // after the start-up hooks; tells of the copies that are there to recover
void endBackups();    // closes all documents first; recovered ones that are still unsaved keep their copies

// Opens the copy as the document that it was made from, after the copies of the documents that it references. Null on
// failure, with the reason in `status`; the copy is then offered again at the next start.
Qv::Document* recover(const Qv::AutoSavedFileInfo& record, Qv::Status& status);
}
