#pragma once
// The application's contribution to the library: its types and its own commands.

namespace Host {
// Registers the types and commands; call it when the library is loaded and no start-up hook has run yet.
void startApplication();
void endApplication();  // closes all documents, then ends the library's background work
}
