#pragma once
// The change state of an asset or a document, and how a request marks an asset.
#include <cstdint>

namespace Qv {
enum class EChangeType : std::uint32_t {
  eClean,
  eDirty,  // unsaved changes of the user
  eSmudge  // needs saving, but makes no new revision and does not count as dirty
};
}
