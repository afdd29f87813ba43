#pragma once
// The functions that the command groups "DocumentMgt" and "PDocument" share.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class Document;

namespace DocumentCommands {
Document* create(const TextCommandParameters& parameters);  // Parameter 0 names the asset type. Throws on failure.
// Supports the flags /DirtyAssets and /RunInBackground. If the path is empty, the document is saved to its own path. If
// the save fails, the document gets its old path again.
TextCommandResult save(Document* document, const std::wstring& path, const TextCommandParameters& parameters);
TextCommandResult closeAll();
}
}
