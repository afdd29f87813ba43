#pragma once
// What the groups "DocumentMgt" and "PDocument" do alike.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class Document;

namespace DocumentCommands {
Document* create(const TextCommandParameters& parameters);  // of the asset type in parameter 0; throws the reason
// With the flags /DirtyAssets and /RunInBackground. An empty path means the document's own, which it also
// has again after a failure.
TextCommandResult save(Document* document, const std::wstring& path, const TextCommandParameters& parameters);
TextCommandResult closeAll();
}
}
