#pragma once

namespace Host {
void registerDocumentCommands();  // those of the application itself
}
