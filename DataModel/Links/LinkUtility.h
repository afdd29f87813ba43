#pragma once
// Functions for paths, copies, cloud identifiers and descriptions of links.
//
// With the option `referenceSpecificVersion`, a referenced file isn't opened itself. It is called the original, and a
// copy of it is opened:
//   D/_XRef_/N                  the shared copy of D/N; a cloud file's name ends in "_LV" and its local version
//   D/_XRef_/C/N                the copy that is edited in a context
//   D/_XRef_/Computed/H/N       the result that was computed for a graph node of the hash H
//   T/H/_XRef_/N                in the temporary folder T, when the original is read-only or no copy can lie beside it
// H is a number. C is a number too, unless the application has chosen the name. Letter case doesn't matter. All other
// folders belong to the user, even with similar names such as "Hall_XREF_2024".
#include "DataModel/Links/LinkMgmtType.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class Asset;
class Document;
class DocumentNode;
class LinkInfo;
class Segment;
class XSegEntityRef;

class LinkUtility {
public:
  static inline const std::wstring xRefFolderName = L"_XRef_";
  static inline const std::wstring ComputedFolderName = L"Computed";
  static inline const std::wstring FfolderName = L"F";
  static inline const std::wstring xRefPrefix_LocalV = L"_LV";
  static inline const std::wstring contextFolderNameDefault = L"";
  static inline const std::string DocDisplayNameAttribute = "toDocDisplayName";
  static inline const std::string IndirectLinkAttribute = "Internal_IndirectLinkType";
  static inline const std::string PersistCloudLinkAttribute = "CreateCloudLink";
  static inline const std::string RecoverCDLinkAttribute = "Recovery_RecoverCD";

  // Paths (LinkUtility.cpp)
  static std::uint64_t filePathHash(const std::wstring& path);  // letter case doesn't matter. 0 for an empty path
  // For a path in the cloud cache: the part after the folder "F".
  static std::wstring trimmedPath(const std::wstring& path);
  // A relative path begins at the current folder. "." and ".." are removed.
  static std::wstring absolutePath(const std::wstring& path);
  static std::wstring realPath(const std::wstring& path);  // the absolute path without symbolic links
  // The relative path from the folder of `base` to `path`. `base` must be a real path. The part that leads upwards
  // contains no symbolic links, so the result doesn't depend on the path by which the base is opened. The part that
  // leads downwards keeps the symbolic links of `path`.
  // Empty when there is no relative path. If `path` is relative already, it is shortened if possible, and otherwise the
  // result is empty.
  static std::wstring relativePath(const std::wstring& base, const std::wstring& path);
  static std::wstring fileName(const std::wstring& path);  // the part after the last "/" or "\"
  static bool fileExists(const std::wstring& path);  // if a killed save has moved the file aside, it is put back first
  static bool isSameFile(const std::wstring& a, const std::wstring& b);  // true for equal paths, even without a file
  // The absolute paths of an open document's own file, and of its original if the document is a copy. Empty when the
  // document has no path.
  static std::wstring filePathOf(const Document*);
  static std::wstring originalPathOf(const Document*);
  // Whether the path has one of the forms above, so that it is the place of a copy. Whether an open document really is
  // a copy, Document::openedForReference() tells.
  static bool isReferencedFilePath(const std::wstring& path);
  static bool isReferencedFilePath(const std::wstring& path, bool& computed);
  // The name of the context's folder, or empty.
  static std::wstring getContextFolderFilePath(const std::wstring& path);
  // D in the forms above. For other paths, the folder of the path.
  static std::wstring folderOfOriginal(const std::wstring& path);
  // The path of the copy's original. An open copy knows it. Otherwise it is found by the path of the copy. The result
  // is `path` itself if it isn't a copy. The same is true for a copy that isn't open, if it is a computed one or the
  // option `referenceSpecificVersion` is off.
  static std::wstring originalFilePath(const std::wstring& path);
  static std::wstring originalOfCopy(const std::wstring& path);  // For any copy. Uses only its path.

  // Copies (LinkUtilityCopies.cpp). If "_XRef_" or something in it is a symbolic link, that link isn't followed.
  // The file to open for a reference to the path. That is a copy, which is brought up to date unless it is open. False
  // when there is no such file or no copy can be made. Then `result` stays unchanged.
  static bool redirectFileForReference(const std::wstring& path, std::wstring& result,
                                       const std::wstring& contextFolderName);
  // The path that redirectFileForReference() would return. Writes nothing.
  static std::wstring expectedFileForReference(const std::wstring& path);
  // Makes a copy again that could not be read. False when it is neither a shared nor a computed copy, and when it
  // equals its original.
  static bool repairCopy(const std::wstring& original, const std::wstring& copy);
  // Does the same for an open document with damaged entities or blobs.
  static void repairCopyForNextOpen(const Document*);
  // Whether the open document still corresponds to its file. If the file is a shared copy, it must also correspond to
  // the original.
  static bool showsFile(const Document*);
  // These three also make the folder of the copy. If that fails, xRefFilePath() throws, and the others return an empty
  // path.
  static std::wstring xRefFilePath(const std::wstring& path);
  static std::wstring getLocalFileVersion(const std::wstring& path, bool cloud, const std::wstring& contextFolderName);
  static std::wstring getXrefFileByLocalVersion(const std::wstring& path, int localVersion,
                                                const std::wstring& contextFolderName, bool cloud);
  // The folders "_XRef_" in which copies of the original may lie: beside the original, in the temporary folder's part
  // for the original's folder, and directly in the temporary folder, where earlier releases put all copies.
  static std::array<std::wstring, 3> foldersOfCopies(const std::wstring& original);
  // The path of the computed copy for a graph node, and whether this call has made its folder.
  static std::optional<std::pair<std::wstring, bool>> getComputedHashFolderPath(const std::shared_ptr<DocumentNode>&);
  // Returns the same path, and makes the copy when it is missing or older than the node's file. A new copy has no
  // results yet. If the copy should have results, pass the time of the newest file on which they depend as
  // `lastChange`. Then the copy is also made again when it is older than that, or has no results.
  static std::optional<std::wstring> redirectFileToComputedHashFolder(
      const std::shared_ptr<DocumentNode>&, std::optional<std::filesystem::file_time_type> lastChange = {});
  // Opens a copy that crash recovery has restored, to edit it in the context of the given document, which may be null.
  // On failure there is an alert, and the result is null.
  static Document* openCrashRecoveredInPlaceXRefDoc(const std::wstring& path, Document* contextDocument);

  // Cloud identifiers (LinkUtilityUris.cpp). A lineage URI names a design, a version URI one of its versions.
  static bool isLineageURI(const std::string& uri);
  static bool isVersionURI(const std::string& uri);
  static bool isLineageURIOrVersionURI(const std::string& uri);
  static std::string lineageURItoVersionURI(const std::string& uri, const int& version);
  static std::wstring versionURItoLineageURI(const std::wstring& uri);
  static std::string versionURItoLineageURI(const std::string& uri);
  // Throws when the URI doesn't end in a version.
  static std::uint32_t versionNumFromVersionURI(const std::string& uri);
  // Returns the part before the first "=", and the number after the last "=". If there is no such number, this returns
  // false and clears both results.
  static bool getVersionStrAndNumber(const std::string& text, std::string& versionText, std::uint32_t& number);
  static std::wstring getDisplayNameWithVersion(const std::shared_ptr<LinkInfo>&);
  static std::wstring getDisplayNameWithoutVersion(const std::shared_ptr<LinkInfo>&);

  // Types and states of links (LinkUtilityKinds.cpp). For a null link the result is always false.
  static bool isECADLink(const std::shared_ptr<LinkInfo>&);
  static bool isEIPBackReferenceLink(const std::shared_ptr<LinkInfo>&);
  // An indirect link leads to a document to which only entities refer. No asset of this document references it
  // directly.
  static bool isIndirectLink(const std::shared_ptr<LinkInfo>&);
  static bool isRecoveryCDLink(const std::shared_ptr<LinkInfo>&);
  static bool isBUComputeNeededForOAL(const std::shared_ptr<LinkInfo>&);
  static std::string strBUComputeNeeded_OAL() { return "BUComputeNeeded_OAL"; }
  static bool isTargetDocumentLatest(const std::shared_ptr<LinkInfo>&);
  static bool isSourceDocDirectlyOOD(const std::shared_ptr<LinkInfo>&);
  // True when a link of the target document, or of a document below it, is out of date.
  static bool isSourceDocIndirectlyOOD(const std::shared_ptr<LinkInfo>&, bool includeTransient);

  // Searching persistent links (LinkUtilityTraversal.cpp). Only for the thread that owns the documents.
  using LinkPredicate = std::function<bool(const std::shared_ptr<LinkInfo>&)>;
  static std::shared_ptr<LinkInfo> getLinkInfoByXSegEntityRef(const XSegEntityRef*);
  static std::vector<std::shared_ptr<LinkInfo>> derivedLinksInDocument(Document*);
  static std::shared_ptr<LinkInfo> checkIfDerivedLinkAlreadyPresent(Document*, const std::wstring& lineageOrPath);
  static bool hasNonDerivedCloudLink(const Document*, const std::wstring& lineageId);
  // The link to the target in the segment's document, or in the running save. If there is none, a new indirect link is
  // made. This function is for applications. The library's streams use the function of the same name in LinkMgrImpl,
  // which chooses the path type itself and stores the identity of a cloud target.
  static std::shared_ptr<LinkInfo> findOrCreateAuxiliaryLink(const Segment*, const Document* target,
                                                             LinkMgmtType::EPathType);
  // With `recursive`, links in files that aren't open are searched too, except for auxiliary links.
  static bool hasLink(Document*, const LinkPredicate&, bool recursive);
  // The links of the document, and of the open documents below it, for which the predicate is true. The order is depth
  // first. Auxiliary links are not followed.
  static std::vector<std::shared_ptr<LinkInfo>> getLinksFromDocumentRecursively(const Document*, const LinkPredicate&);
  // Whether the document references the file at the path, directly or through other documents.
  static bool referencesFile(const Document*, const std::wstring& path);
  // Whether the file has a link to the lineage. Files to which its links lead are searched too.
  static bool isDesignRefdBy(const std::wstring& path, const std::wstring& lineageId);

  // Descriptions (Impl/LinkDump.cpp). With a file path, the links are read from that file, not from the document.
  static std::wstring dumpLinkInfo(const std::shared_ptr<LinkInfo>&, bool verbose, bool withAttributes,
                                   bool includeTransient);
  static std::wstring dumpDocDirectLinksInfo(const Document*, bool topLevel, bool verbose, bool withAttributes,
                                             bool includeTransient, const std::wstring& filePath);
};
}
