#pragma once
// Kinds and states of links between documents. The numbers are stored in documents.
#include <cstdint>

namespace Qv::LinkMgmtType {
enum class ELinkType : std::uint32_t { eUnknown, eAuxiliary, eAssociative, eRequired, eDerived };  // weakest first

enum class EPathType : std::uint32_t {
  eUnknown,
  eAbsolute,
  eRelative,      // to the document that holds the link
  eNoPath,        // only a file name is stored
  eCloudFileItem  // known by its URNs
};

enum class ELinkStatus : std::uint32_t { eUnknown, eFullyResolved, ePartiallyResolved, eUnresolved };

enum class ELinkPermission : std::uint32_t {};
}
