// The copies that are opened for references. In a project from somebody else, "_XRef_" or anything in it may be a
// symbolic link that leads anywhere. So the library writes only into real folders, and replaces a symbolic link that
// has the name of a copy.
#include "DataModel/Blob/Impl/FilesOfCopy.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentPathDecorator.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/XRefContext.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Graph/Graph.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>
#include <filesystem>

namespace Qv {
namespace {
namespace fs = std::filesystem;
using CopyPath = boost::filesystem::path;

boost::filesystem::file_type ownFileType(const CopyPath& path) {
  boost::system::error_code error;
  return boost::filesystem::symlink_status(path, error).type();
}

// Makes the folder if it is missing. True when it is a real folder afterwards.
bool makeRealFolder(const CopyPath& folder) {
  if (ownFileType(folder) == boost::filesystem::directory_file) return true;
  boost::system::error_code error;
  if (boost::filesystem::create_directory(folder, error)) MadeFiles::note(folder);
  return ownFileType(folder) == boost::filesystem::directory_file;
}

bool canHoldCopies(const CopyPath& base) {
  const CopyPath folder = base / LinkUtility::xRefFolderName;
  switch (ownFileType(folder)) {
    case boost::filesystem::directory_file: return isWritableFolder(folder);
    case boost::filesystem::file_not_found: return isWritableFolder(base.empty() ? "." : base);
    default: return false;
  }
}

// The place for copies of the original in the temporary folder. Parts from several folders may have the same name, so
// each folder has its own place. That is the same in all processes.
CopyPath temporaryBase(const CopyPath& original) {
  return PathInfo::temporaryDirectory(/*create*/ true) /
         std::to_string(std::hash<std::string>()(ToHString(realPathOf(original.parent_path().wstring()))));
}

// The folder that contains the "_XRef_" for copies of the original.
CopyPath baseOfCopies(const CopyPath& original, bool cloud) {
  const bool staysBeside =
      (cloud || !OS::platformIsReadOnly(original.wstring())) && canHoldCopies(original.parent_path());
  return staysBeside ? original.parent_path() : temporaryBase(original);
}

// Empty when the folder can't be made.
CopyPath makeCopyFolder(const CopyPath& base, const std::wstring& context) {
  const CopyPath folder = base / LinkUtility::xRefFolderName;
  if (!makeRealFolder(folder) && !(makeRealFolder(base) && makeRealFolder(folder))) return {};
  if (context.empty()) return folder;
  return makeRealFolder(folder / context) ? folder / context : CopyPath();
}

std::wstring localVersionName(std::wstring name, int version) {
  const std::size_t dot = name.rfind(L'.');
  if (dot != std::wstring::npos && version >= 0)
    name.insert(dot, formatText(L"%1%%2%", LinkUtility::xRefPrefix_LocalV, version));
  return name;
}

int localVersionOf(const std::wstring& path) {
  return static_cast<int>(DocumentMetaDataMgr::get()->localFileVersion(path));
}

std::wstring nameOfCopy(const CopyPath& original, bool cloud) {
  const std::wstring name = original.filename().wstring();
  return cloud ? localVersionName(name, localVersionOf(original.wstring())) : name;
}

std::wstring inCopyFolder(const CopyPath& folder, const std::wstring& name) {
  return folder.empty() ? std::wstring() : (folder / name).generic_wstring();
}

bool isCopyUpToDate(const CopyPath& original, const CopyPath& copy, bool cloud) {
  if (cloud)
    return ownFileType(copy) == boost::filesystem::regular_file &&
           localVersionOf(original.wstring()) == localVersionOf(copy.wstring());
  // If the copy lies elsewhere, the bytes are compared too: another drive may have been mounted at the place of the
  // original, with a file of the same name, size and time.
  const bool isBeside = copy.parent_path().parent_path() == original.parent_path();
  return hasSizeAndTimeOf(copy, original) && (isBeside || haveSameBytes(copy, original));
}

void refreshMetaDataCopy(const std::wstring& original, const std::wstring& copy) {
  DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
  const std::wstring from = metaData->metaDataFilePath(original);
  if (!LinkUtility::fileExists(from)) return;
  const std::wstring to = metaData->metaDataFilePath(copy);
  try {
    if (ownFileType(to) == boost::filesystem::symlink_file) boost::filesystem::remove(to);
    if (!LinkUtility::fileExists(to) ||
        boost::filesystem::last_write_time(to) < boost::filesystem::last_write_time(from))
      metaData->copyMetaDataFile(from, to);
  } catch (const std::exception& exception) {
    AppLogMgr::appLog(AppLogMgr::eWarning, exception.what());
  }
}

// Updates the copy in the "_XRef_" below `base`, unless the copy is open. Returns its path, or an empty path on
// failure.
std::wstring refreshCopy(const CopyPath& original, const CopyPath& base, bool cloud) {
  const std::wstring copy = inCopyFolder(makeCopyFolder(base, L""), nameOfCopy(original, cloud));
  if (copy.empty()) return copy;
  if (!isCopyUpToDate(original, copy, cloud)) {
    const bool isRenewed = ownFileType(copy) == boost::filesystem::regular_file;
    if (isRenewed && !DocumentMgr::get()->impl()->makeRoomAt(copy, /*newcomer*/ nullptr)) return copy;
    // Another program has written the copy. Somebody may have saved his work there. But the file may also have come
    // with a copied project, or from a program that synchronises folders. So it is kept among the copies, and not
    // beside the original, where users would see it as a version of the part.
    if (MadeFiles::isOfOthers(copy) && !XRefContext::keepSavedWork(copy, original.wstring(), /*amongCopies*/ true))
      return {};
    boost::system::error_code error;
    if (!FilesOfCopy::copyDocumentFile(original.wstring(), copy, original.wstring(), error)) return {};
    if (isRenewed) FilesOfCopy::remove(copy);  // removes the external files of the former version
  }
  refreshMetaDataCopy(original.wstring(), copy);
  return copy;
}

const Document* findOpenCloudCopy(const std::wstring& path, const std::wstring& context) {
  const DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
  const std::wstring version = metaData->versionUri(path);
  std::vector<Document*> documents;
  DocumentMgr::get()->documentsByLineage(metaData->lineageId(path), &documents, /*includeOpening*/ false,
                                         /*skipOpenedForReference*/ false);
  for (const Document* const document : documents)
    if (document->contextFolderName() == context &&
        (version.empty() ? localVersionOf(document->path()) == localVersionOf(path) : document->url() == version))
      return document;
  return nullptr;
}

// Whether the computed copy must be made again. A design without versions always has the same hash. So only the time
// tells whether its copy is still good. If results were recorded but the copy still has the same bytes as its original,
// another program has made it again, and the results are lost.
bool needsComputedCopy(const std::wstring& original, const std::wstring& copy,
                       std::optional<fs::file_time_type> lastChange) {
  if (ownFileType(copy) != boost::filesystem::regular_file) return true;
  std::error_code error;  // for a missing file, the earliest possible time is used
  const fs::file_time_type newest =
      std::max(fs::last_write_time(ToHString(original), error), lastChange.value_or(fs::file_time_type::min()));
  const bool isOld = fs::last_write_time(ToHString(copy), error) < newest;
  const bool lacksResults = lastChange && haveSameBytes(copy, original);
  return (isOld || lacksResults) && !DocumentMgr::get()->document(copy);
}

bool isOpenedInPlace(const std::wstring& path) {
  return !PersistenceOptionGroup::referenceSpecificVersion() || LinkUtility::isReferencedFilePath(path);
}
}

// ---- Shared copies ----

bool LinkUtility::redirectFileForReference(const std::wstring& path, std::wstring& result,
                                           const std::wstring& contextFolderName) {
  if (isOpenedInPlace(path)) {
    result = path;
    return true;
  }
  const CopyPath original = absolutePath(path);
  boost::system::error_code error;
  if (!boost::filesystem::is_regular_file(original, error) && !Zip::AsideFile::putBack(original.string())) return false;
  const bool cloud = DocumentMetaDataMgr::get()->isCloudFile(path);
  if (const Document* const open =
          cloud && !contextFolderName.empty() ? findOpenCloudCopy(path, contextFolderName) : nullptr) {
    result = open->path();
    return true;
  }
  std::wstring copy = refreshCopy(original, baseOfCopies(original, cloud), cloud);
  if (copy.empty()) copy = refreshCopy(original, temporaryBase(original), cloud);
  if (copy.empty()) return false;
  result = std::move(copy);
  return true;
}

std::wstring LinkUtility::expectedFileForReference(const std::wstring& path) {
  if (isOpenedInPlace(path)) return path;
  const CopyPath original = absolutePath(path);
  const bool cloud = DocumentMetaDataMgr::get()->isCloudFile(path);
  return inCopyFolder(baseOfCopies(original, cloud) / xRefFolderName, nameOfCopy(original, cloud));
}

// Copies are not flushed to the disk. So after a crash of the machine, a copy may have the right size and time, but
// wrong bytes.
bool LinkUtility::repairCopy(const std::wstring& original, const std::wstring& copy) {
  bool isComputed = false;
  isReferencedFilePath(copy, isComputed);
  if (copy == original || !(isComputed || copy == expectedFileForReference(original)) || haveSameBytes(copy, original))
    return false;
  boost::system::error_code error;
  return FilesOfCopy::copyDocumentFile(original, copy, original, error);
}

// The open document still reads the damaged file. So it may find more damage after the repair.
void LinkUtility::repairCopyForNextOpen(const Document* document) {
  const std::wstring original = originalPathOf(document), copy = filePathOf(document);
  if (hasSizeAndTimeOf(copy, original) && document->impl()->zipPackage()->readsFileAt(copy)) repairCopy(original, copy);
}

bool LinkUtility::showsFile(const Document* document) {
  const std::wstring original = originalPathOf(document), file = filePathOf(document);
  const ZipPackage* const package = document->impl()->zipPackage();
  if (!package || !fileExists(file)) return true;  // the document itself is all there is to show
  if (!package->readsFileAt(file)) return false;
  return file == original || file != expectedFileForReference(original) || !fileExists(original) ||
         isCopyUpToDate(original, file, DocumentMetaDataMgr::get()->isCloudFile(original));
}

std::wstring LinkUtility::xRefFilePath(const std::wstring& path) {
  if (isOpenedInPlace(path)) return path;
  const CopyPath original(path), folder = original.parent_path() / xRefFolderName;
  if (!makeRealFolder(folder))
    throw boost::filesystem::filesystem_error("The folder cannot be made", folder,
                                              make_error_code(boost::system::errc::not_a_directory));
  return inCopyFolder(folder, original.filename().wstring());
}

std::wstring LinkUtility::getLocalFileVersion(const std::wstring& path, bool cloud,
                                              const std::wstring& contextFolderName) {
  return inCopyFolder(makeCopyFolder(baseOfCopies(path, cloud), contextFolderName), nameOfCopy(path, cloud));
}

std::wstring LinkUtility::getXrefFileByLocalVersion(const std::wstring& path, int localVersion,
                                                    const std::wstring& contextFolderName, bool cloud) {
  const CopyPath original(path);
  const std::wstring name = original.filename().wstring();
  if (!cloud) return inCopyFolder(makeCopyFolder(temporaryBase(original), L""), name);
  if (contextFolderName.empty())
    return inCopyFolder(makeCopyFolder(original.parent_path(), L""), localVersionName(name, localVersion));
  const CopyPath folder = original.parent_path() / xRefFolderName / contextFolderName;
  if (ownFileType(folder) != boost::filesystem::directory_file) return {};
  const std::wstring extension = foldedCase(original.extension().wstring());
  boost::system::error_code error;
  for (boost::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
       entry.increment(error)) {
    const std::wstring copy = entry->path().generic_wstring();
    if (foldedCase(entry->path().extension().wstring()).find(extension) != std::wstring::npos &&
        DocumentMetaDataMgr::get()->designFilePath(copy) == path && localVersionOf(copy) == localVersion)
      return copy;
  }
  return inCopyFolder(folder, localVersionName(name, localVersion));
}

std::array<std::wstring, 3> LinkUtility::foldersOfCopies(const std::wstring& original) {
  const CopyPath temporary = temporaryBase(original);
  return {inCopyFolder(CopyPath(original).parent_path(), xRefFolderName), inCopyFolder(temporary, xRefFolderName),
          inCopyFolder(temporary.parent_path(), xRefFolderName)};
}

// ---- Computed copies ----

std::optional<std::pair<std::wstring, bool>> LinkUtility::getComputedHashFolderPath(
    const std::shared_ptr<DocumentNode>& node) {
  const std::uint64_t hash = node->hash();
  if (!QV_CHECK(hash != 0, "Hash is zero for DocumentNode: " + node->uniqueId())) return std::nullopt;
  const CopyPath original(node->filePath());
  const CopyPath folder = original.parent_path() / xRefFolderName / ComputedFolderName / std::to_string(hash);
  const bool isNew = ownFileType(folder) == boost::filesystem::file_not_found;
  boost::system::error_code error;
  boost::filesystem::create_directories(original.parent_path(), error);
  if (makeCopyFolder(original.parent_path(), ComputedFolderName).empty() || !makeRealFolder(folder)) {
    AppLogMgr::appLog(AppLogMgr::eFailure, L"Failed to create folder: " + folder.wstring());
    return std::nullopt;
  }
  const std::wstring name = DocumentPathDecorator::get()->decode(original.filename().wstring());
  return std::pair(inCopyFolder(folder, localVersionName(name, localVersionOf(original.wstring()))), isNew);
}

std::optional<std::wstring> LinkUtility::redirectFileToComputedHashFolder(
    const std::shared_ptr<DocumentNode>& node, std::optional<fs::file_time_type> lastChange) {
  const auto place = getComputedHashFolderPath(node);
  if (!place) return std::nullopt;
  const std::wstring original = node->filePath(), copy = place->first;
  if (!needsComputedCopy(original, copy, lastChange)) return copy;
  if (!ComputeCacheDBHandler::get()->forgetResults(std::to_wstring(node->hash()))) return std::nullopt;
  boost::system::error_code error;
  if (fileExists(original) && !FilesOfCopy::copyDocumentFile(original, copy, original, error))
    AppLogMgr::appLog(AppLogMgr::eFailure,
                      formatText(L"XRefBUCompute: Failed to copy files for: %1% %2%", copy, error.message()));
  DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
  const std::wstring from = metaData->metaDataFilePath(original), to = metaData->metaDataFilePath(copy);
  try {
    if (fileExists(from) && !fileExists(to)) metaData->copyMetaDataFile(from, to);
  } catch (const std::exception& exception) {
    AppLogMgr::appLog(AppLogMgr::eFailure,
                      formatText(L"XRefBUCompute: Failed to copy meta files for: %1% %2%", copy, exception.what()));
  }
  return copy;
}
}
