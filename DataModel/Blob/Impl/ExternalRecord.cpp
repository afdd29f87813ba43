/*
 * Turns external blob parts into records in the package and finds, copies or links the files that
 * they name. A record holds a place such as "Plan.Blobs/Logo-image.png", which means nothing
 * without a base: callers first get one from baseOf() or storedBaseOf(), then pass it to file(),
 * copyIn() or linkIn(). What read() returns has passed the check of its form, and the methods that
 * touch the disk also check that symbolic links don't lead out of the base's folder. Files made
 * beside a document are noted in MadeFiles.
 */
#include "DataModel/Blob/Impl/ExternalRecord.h"

#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Blob/Impl/FilesOfCopy.h"
#include "DataModel/Blob/Impl/FilesOfRecovery.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/ZipBlock.h"
#include "Platform/Streams/ZipFolder.h"
#include "Platform/Streams/ZipNames.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/algorithm/string/trim.hpp>
#include <boost/filesystem/operations.hpp>
#include <cstring>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;
constexpr std::size_t longestRecord = 1 << 16;
constexpr std::size_t longestName = 251;  // In bytes. The name of a mark is four bytes longer.

// Takes a four-byte count and that many bytes off the front. On failure both arguments stay as
// they were. The count is compared with what is left after subtracting, since adding to a huge
// count could overflow.
bool takeCounted(std::string_view& bytes, std::string_view& text) {
  std::uint32_t count = 0;
  if (bytes.size() < sizeof count) return false;
  std::memcpy(&count, bytes.data(), sizeof count);
  if (bytes.size() - sizeof count < count) return false;
  text = bytes.substr(sizeof count, count);
  bytes.remove_prefix(sizeof count + count);
  return true;
}

// The two values of a record, in the new or the old form. The document's version doesn't tell which, since an old
// record stays in the package until its blob is written again. In the old form, the lines may have white space around
// the values.
std::pair<std::string, std::string> values(std::string_view bytes) {
  std::string_view rest = bytes, first, second;
  // Old text fails here because its first four characters give a huge count: "Plan" is more than a
  // billion, while read() admits 65536 bytes at most.
  if (takeCounted(rest, first) && takeCounted(rest, second)) return {std::string(first), std::string(second)};
  first = bytes.substr(0, bytes.find('\n'));
  // Without a line break, first is the whole text and size() + 1 would lie past the end, where
  // substr() throws. The minimum makes the second value empty instead.
  rest = bytes.substr(std::min(first.size() + 1, bytes.size()));
  return {boost::trim_copy(std::string(first)), boost::trim_copy(std::string(rest.substr(0, rest.find('\n'))))};
}

// Accepts one folder and one name, as in "Plan.Blobs/a.png". "x/Plan.Blobs/a.png" fails because
// its first and last slash differ, and "Plan.Blobs/.." because it would lead back out of the
// folder.
bool hasFormOfPlace(const std::wstring& place) {
  const std::size_t slash = place.find(L'/');
  return slash != std::wstring::npos && slash == place.rfind(L'/') && place.substr(0, slash).ends_with(L".Blobs") &&
         place.find(L'\0') == std::wstring::npos && !bfs::path(place).filename_is_dot_dot();
}

// Shortens the stem and keeps the ending whole: 260 ASCII letters with ".png" become 247 letters
// with ".png". The length is measured after conversion, since one character can take several
// bytes.
std::wstring fileName(std::wstring stem, const std::wstring& ending) {
  while (!stem.empty() && ToHString(stem + ending).size() > longestName) stem.pop_back();
  return stem + ending;
}

// Whether the path leads to a file in a subfolder of the base's folder, also after symbolic links are followed.
bool isInsideFolderOf(const std::wstring& base, const bfs::path& path) {
  boost::system::error_code error;
  // The quick case: a real folder and no link at the end need no resolving. A file that doesn't
  // exist yet passes too, so copyIn() can ask before it writes.
  if (bfs::symlink_status(path.parent_path(), error).type() == bfs::directory_file &&
      bfs::symlink_status(path, error).type() != bfs::symlink_file)
    return true;
  const bfs::path folder = bfs::path(absolutePathOf(base)).parent_path();
  return PathInfo::subDirectoryOf(realPathOf(folder.wstring()), realPathOf(path.wstring()));
}

// Collects the names first, so that copyWithFiles() doesn't walk the parts by index while it
// creates parts in the same folder.
std::vector<std::wstring> namesOfRecords(const ZipFolder& folder) {
  std::vector<std::wstring> names;
  for (unsigned i = 0; i < folder.parts(); ++i)
    if (const std::wstring name = folder.part(i)->getName(); name.ends_with(BlobPart::externalSuffix()))
      names.push_back(name);
  return names;
}

bool isReferencedCopy(const Document* document) { return !document->path().empty() && document->openedForReference(); }

bool copyBlob(const bfs::path& from, const bfs::path& to, bool isNoted) {
  boost::system::error_code error;
  // A file copied onto itself counts as done. If the target doesn't exist, this is false and the
  // copy goes ahead.
  if (bfs::equivalent(from, to, error)) return true;
  if (!copyFileAside(from, to, error, isNoted)) {
    AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"Exception Copying Blob: %1%", error.message()));
    return false;
  }
  bfs::permissions(to, bfs::add_perms | bfs::owner_write, error);  // the next copy must be able to replace the file
  return true;
}
}

ExternalRecord::ExternalRecord(const std::wstring& base, const std::wstring& assetName, const std::wstring& partName,
                               std::wstring sourcePath)
    : m_sourcePath(std::move(sourcePath)) {
  const bfs::path name = ToIString(toEntryName(assetName + L"-" + partName));
  m_place = bfs::path(blobsFolder(base)).filename().wstring() + L"/" +
            fileName(name.stem().wstring(), name.extension().wstring());
}

std::optional<ExternalRecord> ExternalRecord::read(const ZipPart* part) {
  // The size is checked before the content is loaded, so a damaged or huge part costs no memory.
  if (!part || part->size() == 0 || part->size() > longestRecord) return std::nullopt;
  ExternalRecord record;
  try {
    const ZipContent content = part->content();
    const std::shared_ptr<ZipBlock> block = content.bytes();
    const auto [place, sourcePath] = values({reinterpret_cast<const char*>(block->bytes()), content.size});
    record.m_place = ToIString(place);
    record.m_sourcePath = ToIString(sourcePath);
  } catch (const std::exception&) {
    return std::nullopt;
  }
  // Turns "Plan.Blobs\a.png" into "Plan.Blobs/a.png". If there is a slash already, a backslash is
  // left alone, as it can be part of a file name.
  if (record.m_place.find(L'/') == std::wstring::npos)
    std::replace(record.m_place.begin(), record.m_place.end(), L'\\', L'/');
  return hasFormOfPlace(record.m_place) ? std::optional(record) : std::nullopt;
}

std::vector<ExternalRecord> ExternalRecord::allIn(const ZipFolder& folder) {
  std::vector<ExternalRecord> records;
  for (const ZipPart* const part : folder.partsThatEndWith(BlobPart::externalSuffix()))
    if (std::optional<ExternalRecord> record = read(part)) records.push_back(std::move(*record));
  return records;
}

ZipPart* ExternalRecord::write(ZipFolder& folder, const std::wstring& name) const {
  ZipPart* const part = folder.createPart(name, 0, 0x20000);
  // The qualified name is needed, since a plain write() would find the member function here. The
  // place must come first, because values() returns the two texts in the order they are stored.
  Qv::write(part, m_place);
  Qv::write(part, m_sourcePath);
  return part;
}

std::wstring ExternalRecord::baseOf(const Document* document) {
  if (document->path().empty()) return (PathInfo::temporaryDirectory() / fromUuid(document->identifier())).wstring();
  const std::wstring file = DocumentMgr::get()->impl()->pathsOf(document).file;
  return file.empty() ? fileBehindLink(document->absolutePath()) : file;
}

// The answer can differ between records of one document, so ask for each record. Recovered files
// come first, but if this record's file isn't among them, the document's own base is used.
std::wstring ExternalRecord::storedBaseOf(const Document* document) const {
  const std::wstring own = baseOf(document);
  if (const FilesOfRecovery* const recovered = document->impl()->externalFiles().filesOfRecovery())
    return file(recovered->base()).empty() ? own : recovered->base();
  return isReferencedCopy(document) ? FilesOfCopy::baseOf(*this, own, LinkUtility::originalPathOf(document)) : own;
}

bool ExternalRecord::copyWithFiles(const std::wstring& base, const std::wstring& copy) {
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(base, status);
  if (!package) return false;
  // Visits the root and its subfolders with a stack of folders still to do.
  for (std::vector<ZipFolder*> folders{package->getRoot()}; !folders.empty();) {
    ZipFolder& folder = *folders.back();
    folders.pop_back();
    for (unsigned i = 0; i < folder.folders(); ++i) folders.push_back(folder.folder(i));
    for (const std::wstring& name : namesOfRecords(folder)) {
      std::optional<ExternalRecord> record = read(folder.getPart(name));
      // Looks first among the files kept for this version of the package. A record whose file
      // isn't found stays unchanged in the copy.
      const std::wstring source = record ? record->file(FilesOfCopy::baseOf(*record, base, base)) : std::wstring();
      if (source.empty()) continue;
      // The file name stays and the folder changes: for a copy "Plan 2.x", "Plan.Blobs/a.png"
      // becomes "Plan 2.Blobs/a.png".
      record->m_place = (bfs::path(blobsFolder(copy)).filename() / bfs::path(source).filename()).generic_wstring();
      if (!record->copyIn(source, copy) || !record->write(folder, name)) return false;
    }
  }
  package->setFilePath(copy);
  return package->save(status, [&] {
    // symlink_status() doesn't follow links, so even a link that leads nowhere counts as an
    // existing file.
    if (bfs::exists(bfs::symlink_status(copy))) throw Exception(formatText(L"%1% has come into being", copy));
  });
}

// A dot counts only after the last slash: "/a.b/Plan" gives "/a.b/Plan.Blobs", and "/a/Plan.v2.x"
// gives "/a/Plan.v2.Blobs". Documents that differ just in their last extension share a folder.
std::wstring ExternalRecord::blobsFolder(const std::wstring& base) {
  const std::size_t dot = base.rfind(L'.');
  const bool isInName = dot != std::wstring::npos && base.find(L'/', dot) == std::wstring::npos;
  return (isInName ? base.substr(0, dot) : base) + L".Blobs";
}

bool ExternalRecord::hasBlobsFolder(const std::wstring& base) {
  const bfs::path folder = ToHString(blobsFolder(base));
  boost::system::error_code error;
  return bfs::is_directory(folder, error) && isInsideFolderOf(base, folder);
}

ExternalRecord ExternalRecord::renamed() const {
  const bfs::path place(m_place);
  const std::wstring number = L" " + fromUuid(UuidGenerator::generateRandomUuid()).substr(0, 8);
  ExternalRecord record = *this;
  // The number is passed as part of the ending, so a long name loses letters of its stem and not
  // the number that makes it different.
  record.m_place = folderName() + L"/" + fileName(place.stem().wstring(), number + place.extension().wstring());
  return record;
}

bool ExternalRecord::isBeside(const std::wstring& base) const {
  // Compares folder names without looking at the disk.
  return bfs::path(m_place).parent_path() == bfs::path(blobsFolder(base)).filename();
}

bool ExternalRecord::staysBeside(const std::wstring& base) const { return isInsideFolderOf(base, place(base)); }

std::wstring ExternalRecord::place(const std::wstring& base) const {
  // Without a slash, rfind() gives npos, and adding 1 makes it 0, so the result is the relative
  // place itself.
  return base.substr(0, base.rfind(L'/') + 1) + m_place;
}

std::wstring ExternalRecord::file(const std::wstring& base) const {
  std::wstring path = place(base);
  boost::system::error_code error;
  return bfs::is_regular_file(path, error) && isInsideFolderOf(base, path) ? path : std::wstring();
}

bool ExternalRecord::copyIn(const std::wstring& source, const std::wstring& base) const {
  const bfs::path target = place(base);
  boost::system::error_code error;
  // Checked first, so that a missing source leaves no new folder behind.
  if (!bfs::is_regular_file(source, error)) return false;
  if (bfs::create_directories(target.parent_path(), error)) MadeFiles::note(target.parent_path());
  // The check follows the making of the folder, because a folder that exists can be examined for
  // links. It must precede the copy, which would otherwise write through them.
  return staysBeside(base) && copyBlob(source, target, /*isNoted*/ true);
}

bool ExternalRecord::linkIn(const std::wstring& source, const std::wstring& base) const {
  const bfs::path target = place(base);
  boost::system::error_code error;
  if (bfs::create_directory(target.parent_path(), error)) MadeFiles::note(target.parent_path());
  // Resolves the source, so that the hard link is made to the file itself and not to a symbolic
  // link.
  const bfs::path real = realPathOf(source);
  // If the place leads outside, copyIn() repeats the check and returns false, so the fallback
  // writes nothing there.
  if (!staysBeside(base) || !NetworkDrive::link(real.string(), target.string())) return copyIn(source, base);
  MadeFiles::note(target);
  return true;
}

bool ExternalRecord::copyOut(const std::wstring& file, const std::wstring& target) const {
  // An empty path gives false, so the result of file() can be passed on unchecked. The target
  // isn't noted in MadeFiles, unlike the copies beside a document.
  return !file.empty() && copyBlob(file, target.empty() ? m_sourcePath : target, /*isNoted*/ false);
}
}
