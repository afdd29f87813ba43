#pragma once
// The application's part in auto-save and crash recovery.

namespace Host {
void startBackups();  // Call it after the start-up hooks. Prints which copies there are to recover.
// Call it when all documents are closed. Recovered documents that are still unsaved keep their copies.
void endBackups();
}
