#pragma once
// An exported design archive: a zip file "X.o3z" with a design and the documents that it references. It is unpacked
// into a new folder "X_n" beside it, and once more into "X_n/_XRef_"; the member "root" of its "Manifest.json" names
// the document to open. Anybody may have made the archive, so nothing in it may reach a file outside that folder.
#include <memory>
#include <string>

namespace Qv {
class ArchiveFolder;
class LinkMgr;

// An object lives for one request to open a document. The first object is the current archive until its end. Documents
// that are opened from its folder meanwhile lose their unresolved links. The folder is deleted when the last of them is
// closed, unless one was saved.
class ExportedDistributedDesignFile {
public:
  explicit ExportedDistributedDesignFile(std::wstring path);
  ExportedDistributedDesignFile(const ExportedDistributedDesignFile&) = default;  // a copy is never the current one
  ExportedDistributedDesignFile& operator=(const ExportedDistributedDesignFile&) = default;
  ~ExportedDistributedDesignFile();
  static ExportedDistributedDesignFile* get();  // null when there is no current archive
  static std::wstring description() { return L"ExportedO3ZFile"; }
  static std::wstring extension() { return L".o3z"; }

  bool isValid() const { return !m_archivePath.empty(); }                          // false for another extension
  void setUnzipFolder(const std::wstring& folder) { m_unzipBaseFolder = folder; }  // it will hold the unpacked folder
  // Unpacks the archive at the first call, and returns the path of the root document. Empty when the unpacking fails,
  // or when the manifest names no root inside the folder. Throws when no folder can be made.
  std::wstring getRootAssemblyPath();

  // The unpacked folder, which is deleted when nobody holds the answer any more. Null before the archive is unpacked.
  std::shared_ptr<ArchiveFolder> folder();
  // The folder for a document that is being opened, on any thread. Null unless the document's path lies in the unpacked
  // folder.
  std::shared_ptr<ArchiveFolder> folderOf(const std::wstring& documentPath);
  void cleanupUnresolvedLinks(LinkMgr&) const;  // auxiliary and derived links stay

protected:
  std::wstring unzip();
  std::wstring createDirectory() const;

private:
  std::wstring m_archivePath;
  std::wstring m_unzipBaseFolder;
  std::wstring m_unzipFolder;  // empty until it is filled
  std::wstring m_rootAssemblyPath;
  std::weak_ptr<ArchiveFolder> m_pFolderInUse;
};
}
