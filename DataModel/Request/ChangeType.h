#pragma once
// The change state of an asset or a document, and how a request marks an asset.
#include <cstdint>

namespace Qv {
enum class EChangeType : std::uint32_t {
  eClean,
  eDirty,  // has unsaved changes of the user
  // Differs from its file, but by no edit of the user: something was computed anew from other documents, or converted
  // from an older version. That makes no new revision, and nobody need save it: a document that is only smudged is
  // saved along with one that it references, and otherwise not at all. So an edit that is marked like this can be lost.
  eSmudge
};
}
