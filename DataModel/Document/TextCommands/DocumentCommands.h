#pragma once
// What the groups "DocumentMgt" and "PDocument" do alike.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class Document;

namespace DocumentCommands {
Document* create(const TextCommandParameters& parameters);  // of the asset type in parameter 0; throws the reason
// With the flags /DirtyAssets and /RunInBackground. An empty path is the document's own; after a failure it has that.
TextCommandResult save(Document* document, const std::wstring& path, const TextCommandParameters& parameters);
TextCommandResult closeAll();
}
}
