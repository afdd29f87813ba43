#pragma once
// The folder to which an exported design archive was unpacked. The documents that were opened from it share this
// object. Its end deletes the folder with all it holds. The folder stays if one of the documents has asked to keep it,
// if anybody has written or put something there, or if the session is being terminated.
#include <atomic>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
class Asset;

class ArchiveFolder : public std::enable_shared_from_this<ArchiveFolder> {
public:
  explicit ArchiveFolder(std::wstring path);
  ~ArchiveFolder();
  ArchiveFolder(const ArchiveFolder&) = delete;
  ArchiveFolder& operator=(const ArchiveFolder&) = delete;

  static std::shared_ptr<ArchiveFolder> inUseAt(const std::wstring& path);  // null unless the path lies in one

  void keep() { m_bKept = true; }
  // Call it for assets that were written to a file with their references. Keeps the folders of the other assets that
  // they reference.
  static void keepReferencedBy(const std::vector<Asset*>&);
  bool holds(const std::wstring& path) const { return holds(m_path, path); }
  static bool holds(const std::wstring& folder, const std::wstring& path);  // follows ".." and symbolic links

private:
  const std::wstring m_path;
  std::atomic<bool> m_bKept = false;
};
}
