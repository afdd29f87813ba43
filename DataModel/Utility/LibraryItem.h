#pragma once
#include <boost/filesystem/path.hpp>
#include <string>
#include <vector>

namespace Qv {
// A file in a library, with its picture and the files that belong to it. Only its library makes and deletes an item.
class LibraryItem {
public:
  using path = boost::filesystem::path;
  LibraryItem(const LibraryItem&) = delete;
  LibraryItem& operator=(const LibraryItem&) = delete;

  const std::wstring& name() const { return m_name; }
  const path& localPath() const { return m_localPath; }
  const path& thumbnailPath() const { return m_thumbnailPath; }  // empty when it has no picture

  std::size_t associatedDocs() const { return m_associatedDocs.size(); }
  path associatedDocPath(std::size_t index) const;  // empty past the end
  void addAssociatedDoc(const path&);               // unless it is listed already
  void removeAssociatedDoc(const path&);

private:
  friend class Library;
  friend class TemplateLibrary;
  LibraryItem(const std::wstring& name, const path& localPath, const path& thumbnailPath)
      : m_name(name), m_localPath(localPath), m_thumbnailPath(thumbnailPath) {}
  ~LibraryItem() = default;

  const std::wstring m_name;
  const path m_localPath;
  const path m_thumbnailPath;
  std::vector<path> m_associatedDocs;
};
}
