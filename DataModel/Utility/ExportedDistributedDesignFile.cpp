/*
 * Unpacks an exported design archive into a numbered folder of its own and finds the root assembly
 * there. Unpacking happens on demand: getRootAssemblyPath calls unzip, which does its work once
 * and remembers the folder. folder and folderOf give nothing before that. The first object to be
 * constructed is also the one that get() returns, until it is destroyed.
 */
#include "DataModel/Utility/ExportedDistributedDesignFile.h"

#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/ArchiveFolder.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/ZipPackage.h"

#include <filesystem>
#include <fstream>
#include <mutex>
#include <sstream>

namespace Qv {
namespace {
constinit std::atomic<ExportedDistributedDesignFile*> currentArchive = nullptr;

std::filesystem::path systemPath(const std::wstring& path) { return ToHString(path); }

bool copyForReferences(const std::filesystem::path& folder) {
  namespace fs = std::filesystem;
  // The entries are listed before the subfolder for references is made, so that it isn't copied
  // into itself. The comparison in the loop covers an archive that already brings such a folder
  // along. After the first error nothing more is copied.
  const fs::path copies = folder / ToHString(LinkUtility::xRefFolderName);
  std::error_code error;
  const std::vector<fs::path> entries(fs::directory_iterator(folder, error), {});
  if (!error) fs::create_directory(copies, error);
  for (const fs::path& entry : entries)
    if (!error && entry != copies)
      fs::copy(entry, copies / entry.filename(), fs::copy_options::recursive | fs::copy_options::overwrite_existing,
               error);
  MadeFiles::noteAll(copies.string());
  return !error;
}

std::wstring rootInManifest(const std::filesystem::path& file) {
  std::ostringstream text;
  text << std::ifstream(file).rdbuf();
  const JSONNode manifest(text.str());
  return manifest["root"].asIString();
}
}

ExportedDistributedDesignFile::ExportedDistributedDesignFile(std::wstring path) {
  // With another extension the path stays empty, yet the object can still become the current one.
  if (systemPath(path).extension() == ToHString(extension())) m_archivePath = std::move(path);
  ExportedDistributedDesignFile* none = nullptr;
  // Succeeds only while no archive is current. If A and then B are constructed, A stays current;
  // the end of B changes nothing, and after the end of A get() returns null, even if B still
  // lives.
  currentArchive.compare_exchange_strong(none, this);
}

ExportedDistributedDesignFile::~ExportedDistributedDesignFile() {
  ExportedDistributedDesignFile* self = this;
  currentArchive.compare_exchange_strong(self, nullptr);
}

ExportedDistributedDesignFile* ExportedDistributedDesignFile::get() { return currentArchive; }

// Two processes may unpack at once, so a number belongs to whoever makes its folder first.
std::wstring ExportedDistributedDesignFile::createDirectory() const {
  const std::wstring prefix = m_unzipBaseFolder + L"/" + ToIString(systemPath(m_archivePath).stem()) + L"_";
  for (unsigned number = 1;; ++number) {
    const std::wstring folder = prefix + std::to_wstring(number);
    // create_directory returns false for a folder that exists, and then the next number is tried.
    // For an archive named Car, with Car_1 present, the result is Car_2.
    if (!std::filesystem::create_directory(systemPath(folder))) continue;
    MadeFiles::note(folder);
    return folder;
  }
}

std::wstring ExportedDistributedDesignFile::unzip() {
  if (!isValid() || !m_unzipFolder.empty()) return m_unzipFolder;
  // Without a given base folder, the archive is unpacked next to itself. The path is made
  // absolute, so a later change of the working directory doesn't matter.
  m_unzipBaseFolder =
      ToIString(m_unzipBaseFolder.empty() ? std::filesystem::absolute(systemPath(m_archivePath)).parent_path()
                                          : std::filesystem::absolute(systemPath(m_unzipBaseFolder)));
  const std::wstring folder = createDirectory();
  if (ZipPackage::unzip(m_archivePath, folder).isOk() && copyForReferences(systemPath(folder)))
    return m_unzipFolder = folder;
  // A half-filled folder is removed and m_unzipFolder stays empty, so the next call starts again
  // from the beginning.
  MadeFiles::remove(folder);
  return {};
}

std::wstring ExportedDistributedDesignFile::getRootAssemblyPath() {
  if (!m_rootAssemblyPath.empty() || unzip().empty()) return m_rootAssemblyPath;
  const std::wstring root = rootInManifest(systemPath(m_unzipFolder) / "Manifest.json");
  const std::wstring path = m_unzipFolder + L"/" + root;
  // The root is text from the manifest, so the path is kept only if it is not empty and
  // ArchiveFolder::holds accepts it for the unpacked folder. Otherwise the result is empty, and
  // the next call reads the manifest again.
  if (!root.empty() && ArchiveFolder::holds(m_unzipFolder, path)) m_rootAssemblyPath = path;
  return m_rootAssemblyPath;
}

std::shared_ptr<ArchiveFolder> ExportedDistributedDesignFile::folderOf(const std::wstring& documentPath) {
  return ArchiveFolder::holds(m_unzipFolder, documentPath) ? folder() : nullptr;
}

std::shared_ptr<ArchiveFolder> ExportedDistributedDesignFile::folder() {
  if (m_unzipFolder.empty()) return nullptr;
  static constinit std::mutex mutex;
  const std::lock_guard lock(mutex);
  // Only a weak reference is kept here, so the users share one ArchiveFolder for as long as one of
  // them holds it, and a later call makes a new one. The lock keeps two threads from making one
  // each.
  std::shared_ptr<ArchiveFolder> folder = m_pFolderInUse.lock();
  if (!folder) m_pFolderInUse = folder = std::make_shared<ArchiveFolder>(m_unzipFolder);
  return folder;
}

void ExportedDistributedDesignFile::cleanupUnresolvedLinks(LinkMgr& links) const {
  if (!isValid()) return;
  using Type = LinkMgmtType::ELinkType;
  // Auxiliary and derived links stay, whatever their status. Of the others, those not fully
  // resolved are removed.
  for (const auto& [name, link] : links.allLinkInfos())
    if (link->linkType() != Type::eAuxiliary && link->linkType() != Type::eDerived &&
        link->status() != LinkMgmtType::ELinkStatus::eFullyResolved)
      links.removeLink(name, /*removeAll*/ true);
}
}
