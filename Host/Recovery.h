#pragma once
// The application's part in auto-save and crash recovery.

namespace Host {
void startBackups();  // after the start-up hooks; tells of the copies that are there to recover
void endBackups();    // closes all documents first; recovered ones that are still unsaved keep their copies
}
