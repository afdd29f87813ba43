#pragma once
// The application's cache of cloud files, and the command that empties it file by file.

namespace Host {
void registerOfflineCache();
}
