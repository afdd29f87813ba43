#pragma once
// Types and states of links between documents. The numbers are stored in documents, so don't change them.
#include <cstdint>

namespace Qv::LinkMgmtType {
// Later types are stronger. If a link is used a second time with another type, it gets the stronger of the two.
enum class ELinkType : std::uint32_t {
  eUnknown,
  eAuxiliary,    // The target isn't opened with the document. The link only tells references which document they mean.
  eAssociative,  // The target is opened with the document. It may be missing.
  eRequired,     // The target is opened with the document. If it is missing, the document can't be opened.
  eDerived       // the target is opened when a reference needs it for the first time
};

enum class EPathType : std::uint32_t {
  eUnknown,
  eAbsolute,
  eAbsolutePath = eAbsolute,
  eRelative,      // relative to the document that holds the link
  eNoPath,        // only a file name is stored
  eCloudFileItem  // the URNs identify the target
};

enum class ELinkStatus : std::uint32_t { eUnknown, eFullyResolved, ePartiallyResolved, eUnresolved };

// The reason why the target of a link is missing. The application finds it out.
enum class EMissingLinkReason : std::uint32_t {
  eUnknown = 1,
  eNoReason = 2,
  eArchivedProject = 4,
  eNoProjectAccess = 8,
  eSoftDeleted = 16,
  eContentUnavailable = 32,
  eAccessRequested = 64,
  eInsufficientData = 128,
  eVersionNonExistent = 256,
  eNoFolderAccess = 512,
  eDeletedProject = 1024,
  eInactiveFolder = 2048,
  eViewerAccess = 4096,
  eContentUnavailableConfig = 8192
};

enum class ELinkPermission : std::uint32_t {};
}
