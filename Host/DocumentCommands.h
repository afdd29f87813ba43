#pragma once

namespace Host {
void registerDocumentCommands();  // registers the commands of the application itself
}
