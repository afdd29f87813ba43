#pragma once

namespace Host {
void registerDocumentCommands();  // those of the application's own group "Document"
void closeAllDocuments();
}
