#pragma once
// Kinds and states of links between documents. The numbers are stored in documents.
#include <cstdint>

namespace Qv::LinkMgmtType {
// A later type counts as stronger: a link that gets a second use takes the stronger type of the two.
enum class ELinkType : std::uint32_t {
  eUnknown,
  eAuxiliary,    // The open does not follow it. It only tells references which document they mean.
  eAssociative,  // Its target opens with the document, and may be missing.
  eRequired,     // Its target opens with the document, which fails to open without it.
  eDerived       // Its target opens when a reference is first loaded through it.
};

enum class EPathType : std::uint32_t {
  eUnknown,
  eAbsolute,
  eAbsolutePath = eAbsolute,
  eRelative,      // to the document that holds the link
  eNoPath,        // only a file name is stored
  eCloudFileItem  // known by its URNs
};

enum class ELinkStatus : std::uint32_t { eUnknown, eFullyResolved, ePartiallyResolved, eUnresolved };

// Why the target of a link is missing, as the application has found out.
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
