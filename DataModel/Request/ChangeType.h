#pragma once
// The change state of an asset or a document, and how a request marks an asset.
#include <cstdint>

namespace Qv {
enum class EChangeType : std::uint32_t {
  eClean,
  eDirty,  // has unsaved changes of the user
  // The asset or document differs from its file, but by no edit of the user: something was computed anew from other
  // documents, or converted from an older version. This makes no new revision, and nobody needs to save it. A document
  // that is only smudged is saved along with a document that it references, and otherwise not at all. So an edit of the
  // user that is marked like this can be lost.
  eSmudge
};
}
