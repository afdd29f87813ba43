#pragma once
// The change state of an asset or a document, and how a request marks an asset.
#include <cstdint>

namespace Qv {
enum class EChangeType : std::uint32_t {
  eClean,
  eDirty,  // unsaved changes of the user
  // Computed anew from other documents. It makes no new revision and does not count as dirty. A document that is only
  // smudged is written when one that it references is written too, else not at all: an edit of the user would be lost.
  eSmudge
};
}
