#pragma once
// Paths, copies, identifiers and descriptions of links.
//
// With the option `referenceSpecificVersion` a referenced file, the original, is opened from a copy:
//   D/_XRef_/N                  the shared copy of D/N; a cloud file's name ends in "_LV" and its local version
//   D/_XRef_/C/N                the copy that is edited in a context
//   D/_XRef_/Computed/H/N       the result that was computed for a graph node of the hash H
//   T/H/_XRef_/N                in the temporary folder T, when the original is read-only or no copy can lie beside it
// H is a number, and so is C unless an application has chosen the name. Letter case doesn't count. Any other folder of
// the user holds documents, however much alike it is named: "Hall_XREF_2024" for one.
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
  static constexpr const wchar_t* xRefFolderName = L"_XRef_";
  static constexpr const wchar_t* ComputedFolderName = L"Computed";
  static constexpr const wchar_t* FfolderName = L"F";
  static constexpr const wchar_t* xRefPrefix_LocalV = L"_LV";
  static constexpr const wchar_t* contextFolderNameDefault = L"";
  static constexpr const char* DocDisplayNameAttribute = "toDocDisplayName";
  static constexpr const char* IndirectLinkAttribute = "Internal_IndirectLinkType";
  static constexpr const char* PersistCloudLinkAttribute = "CreateCloudLink";
  static constexpr const char* RecoverCDLinkAttribute = "Recovery_RecoverCD";

  // Paths (LinkUtility.cpp)
  static std::uint64_t filePathHash(const std::wstring& path);  // The same for any letter case; 0 for an empty path.
  static std::wstring trimmedPath(const std::wstring& path);    // In the cloud cache: what follows the folder "F".
  static std::wstring absolutePath(const std::wstring& path);   // From the current folder, without "." and "..".
  static std::wstring realPath(const std::wstring& path);       // The same without symbolic links.
  // The way to the path from the folder of the base, which is a real path. It goes up through real folders only, so it
  // stays right however the base is opened; down it keeps the symbolic links of the path. Empty when there is no way. A
  // `path` that is relative already is taken from that folder; the answer is then a shorter one, or empty.
  static std::wstring relativePath(const std::wstring& base, const std::wstring& path);
  static std::wstring fileName(const std::wstring& path);  // What follows the last "/" or "\".
  static bool fileExists(const std::wstring& path);  // A file that a killed save has moved aside is put back first.
  static bool isSameFile(const std::wstring& a, const std::wstring& b);  // True for equal paths, even without a file.
  // The absolute paths of an open document's own file and of the original that it stands for; empty without a path.
  static std::wstring filePathOf(const Document*);
  static std::wstring originalPathOf(const Document*);
  // Whether the path has one of the forms above. That tells only where a file lies; whether an open document is a copy,
  // Document::openedForReference() tells.
  static bool isReferencedFilePath(const std::wstring& path);
  static bool isReferencedFilePath(const std::wstring& path, bool& computed);
  static std::wstring getContextFolderFilePath(const std::wstring& path);  // The context folder's name, or empty.
  static std::wstring folderOfOriginal(const std::wstring& path);  // D in the forms above, else the path's own folder.
  // The original of a copy. While the copy is open, its document knows it; else the copy's path tells it. The answer is
  // the path itself when it is of no copy, and also for a copy that isn't open if it is a computed one or references
  // open from their originals.
  static std::wstring originalFilePath(const std::wstring& path);
  static std::wstring originalOfCopy(const std::wstring& path);  // For any copy, by its place and name alone.

  // Copies (LinkUtilityCopies.cpp). No symbolic link is followed at "_XRef_" or below it.
  // The file to open for a reference to the path: its copy, which is brought up to date unless it is open. False, with
  // the result untouched, when there is no such file or no copy can be made.
  static bool redirectFileForReference(const std::wstring& path, std::wstring& result,
                                       const std::wstring& contextFolderName);
  static std::wstring expectedFileForReference(const std::wstring& path);  // The same, without writing anything.
  // For a copy that could not be read: makes it anew. False when it is neither a shared nor a computed one, or equals
  // its original.
  static bool repairCopy(const std::wstring& original, const std::wstring& copy);
  static void repairCopyForNextOpen(const Document*);  // The same for an open document with damaged entities or blobs.
  // Whether the open document is still what its file holds and, if the file is a shared copy, what its original holds.
  static bool showsFile(const Document*);
  // These three make the folder of the copy that they name. The first throws when that fails; the others answer empty.
  static std::wstring xRefFilePath(const std::wstring& path);
  static std::wstring getLocalFileVersion(const std::wstring& path, bool cloud, const std::wstring& contextFolderName);
  static std::wstring getXrefFileByLocalVersion(const std::wstring& path, int localVersion,
                                                const std::wstring& contextFolderName, bool cloud);
  // The folders "_XRef_" where copies of the original may lie: beside it, in the part of the temporary folder that is
  // for its folder, and directly in the temporary folder, where earlier releases put all copies.
  static std::array<std::wstring, 3> foldersOfCopies(const std::wstring& original);
  // The path of a node's computed copy, and whether this call made its folder.
  static std::optional<std::pair<std::wstring, bool>> getComputedHashFolderPath(const std::shared_ptr<DocumentNode>&);
  // The same path. A copy that is missing, or older than the node's file, is made anew, without results. Pass
  // `lastChange` when the copy is said to have results: the time of the newest file on which these depend. The copy is
  // then also made anew when it is older than that, or has no results after all.
  static std::optional<std::wstring> redirectFileToComputedHashFolder(
      const std::shared_ptr<DocumentNode>&, std::optional<std::filesystem::file_time_type> lastChange = {});
  // Opens a copy that crash recovery has restored, for editing in the context of the document, which may be null. A
  // failure is an alert and answers null.
  static Document* openCrashRecoveredInPlaceXRefDoc(const std::wstring& path, Document* contextDocument);

  // Cloud identifiers (LinkUtilityUris.cpp). A lineage URI names a design, a version URI one of its versions.
  static bool isLineageURI(const std::string& uri);
  static bool isVersionURI(const std::string& uri);
  static bool isLineageURIOrVersionURI(const std::string& uri);
  static std::string lineageURItoVersionURI(const std::string& uri, const int& version);
  static std::wstring versionURItoLineageURI(const std::wstring& uri);
  static std::string versionURItoLineageURI(const std::string& uri);
  static std::uint32_t versionNumFromVersionURI(const std::string& uri);  // Throws when it doesn't end in a version.
  // What precedes the first "=", and the number after the last one. False, with both cleared, without such a number.
  static bool getVersionStrAndNumber(const std::string& text, std::string& versionText, std::uint32_t& number);
  static std::wstring getDisplayNameWithVersion(const std::shared_ptr<LinkInfo>&);
  static std::wstring getDisplayNameWithoutVersion(const std::shared_ptr<LinkInfo>&);

  // Kinds and states of links (LinkUtilityKinds.cpp). Each answers false for a null link.
  static bool isECADLink(const std::shared_ptr<LinkInfo>&);
  static bool isEIPBackReferenceLink(const std::shared_ptr<LinkInfo>&);
  // An indirect link leads to a document further down, which entities refer to but no asset references directly.
  static bool isIndirectLink(const std::shared_ptr<LinkInfo>&);
  static bool isRecoveryCDLink(const std::shared_ptr<LinkInfo>&);
  static bool isBUComputeNeededForOAL(const std::shared_ptr<LinkInfo>&);
  static std::string strBUComputeNeeded_OAL() { return "BUComputeNeeded_OAL"; }
  static bool isTargetDocumentLatest(const std::shared_ptr<LinkInfo>&);
  static bool isSourceDocDirectlyOOD(const std::shared_ptr<LinkInfo>&);
  // Whether any link of the target document, or of the documents below it, is out of date.
  static bool isSourceDocIndirectlyOOD(const std::shared_ptr<LinkInfo>&, bool includeTransient);

  // Finding persistent links (LinkUtilityTraversal.cpp), on the thread that owns the documents.
  using LinkPredicate = std::function<bool(const std::shared_ptr<LinkInfo>&)>;
  static std::shared_ptr<LinkInfo> getLinkInfoByXSegEntityRef(const XSegEntityRef*);
  static std::vector<std::shared_ptr<LinkInfo>> derivedLinksInDocument(Document*);
  static std::shared_ptr<LinkInfo> checkIfDerivedLinkAlreadyPresent(Document*, const std::wstring& lineageOrPath);
  static bool hasNonDerivedCloudLink(const Document*, const std::wstring& lineageId);
  // The link to the target among those of the segment's document, or of the save under way; else a new indirect link.
  // It is for applications. The library's streams use the function of that name in LinkMgrImpl, which chooses the path
  // type itself and stores a cloud target's identity.
  static std::shared_ptr<LinkInfo> findOrCreateAuxiliaryLink(const Segment*, const Document* target,
                                                             LinkMgmtType::EPathType);
  // The recursive form also reads the links of files that aren't open, but not their auxiliary ones.
  static bool hasLink(Document*, const LinkPredicate&, bool recursive);
  // The fitting links of the document and of the open ones below it, depth first. Auxiliary links are not followed.
  static std::vector<std::shared_ptr<LinkInfo>> getLinksFromDocumentRecursively(const Document*, const LinkPredicate&);
  // Whether the document references the file at the path, directly or through others.
  static bool referencesFile(const Document*, const std::wstring& path);
  // Whether the file, or one that it leads to on the disk, has a link to the lineage.
  static bool isDesignRefdBy(const std::wstring& path, const std::wstring& lineageId);

  // Descriptions (Impl/LinkDump.cpp). With a file path the links are read from that file, not from the document.
  static std::wstring dumpLinkInfo(const std::shared_ptr<LinkInfo>&, bool verbose, bool withAttributes,
                                   bool includeTransient);
  static std::wstring dumpDocDirectLinksInfo(const Document*, bool topLevel, bool verbose, bool withAttributes,
                                             bool includeTransient, const std::wstring& filePath);
};
}
