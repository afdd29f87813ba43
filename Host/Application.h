#pragma once
// What the application brings to the library: its types and its own commands.

namespace Host {
void startApplication();  // registers them; the library is loaded, no start-up hook has run yet
void endApplication();    // closes all documents, then ends the library's background work
}
