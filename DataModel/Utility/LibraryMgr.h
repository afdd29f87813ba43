#pragma once
#include "DataModel/Utility/Library.h"

#include <memory>

namespace Qv {
class XMLDocument;
class XMLNode;

// Owns the libraries by their names. It keeps them and their items in a file among the user's data, for the next start.
// Libraries that are read from that file are plain ones, whose items have no associated documents. UI thread only.
class LibraryMgr {
public:
  using path = boost::filesystem::path;
  static LibraryMgr* get();  // the first call reads the file
  LibraryMgr(const LibraryMgr&) = delete;
  LibraryMgr& operator=(const LibraryMgr&) = delete;

  std::size_t count() const { return m_libraries.size(); }
  Library* library(const std::wstring& name) const;           // null when there is none
  void libraryNames(std::vector<std::wstring>& names) const;  // appends them in their order
  std::vector<Library*> libraries(const std::wstring& type) const;

  // Null when the name is taken; then nothing has changed.
  Library* createLibrary(const std::wstring& name, const std::wstring& type, const path& folder,
                         const path& thumbnailPath, const std::wstring& displayName, const std::wstring& description);
  // Takes over the library. If another library has the name, it is removed from the manager, but not deleted.
  void addLibrary(Library*);
  bool removeLibrary(const std::wstring& name);               // deletes it, but none of its files
  bool renameLibrary(Library*, const std::wstring& newName);  // false when the name is taken

  // Writes the changes of this process into the file, which other programs may have changed as well. The application
  // calls this once before it ends; later changes are not kept.
  void shutdown();

protected:
  LibraryMgr();
  ~LibraryMgr();
  void initFromXMLCache();

private:
  void readLibrary(const XMLNode&);
  static void writeLibrary(XMLDocument& file, const Library&, const XMLNode& element, const XMLNode& former);

  std::map<std::wstring, Library*> m_libraries;  // owned
  path m_cachePath;
  std::unique_ptr<XMLDocument> m_pCache;  // the file as it was read; null when nothing is to be written
};
}
