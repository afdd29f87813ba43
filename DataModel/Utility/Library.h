#pragma once
#include "DataModel/Utility/LibraryItem.h"

#include <map>

namespace Qv {
class LibraryMgr;

// A named collection of files, typically design templates. The library manager owns it. UI thread only.
class Library {
public:
  using path = boost::filesystem::path;
  Library(const Library&) = delete;
  Library& operator=(const Library&) = delete;

  const std::wstring& name() const { return m_name; }
  const std::wstring& type() const { return m_type; }  // a free text by which libraries are selected
  const std::wstring& displayName() const { return m_displayName; }
  void displayName(const std::wstring& name) { m_displayName = name; }
  const path& folder() const { return m_folder; }
  void folder(const path& folder) { m_folder = folder; }
  const path& thumbnailPath() const { return m_thumbnailPath; }
  void thumbnailPath(const path& file) { m_thumbnailPath = file; }
  const std::wstring& description() const { return m_description; }  // the description isn't saved
  void description(const std::wstring& description) { m_description = description; }

  std::size_t items() const { return m_items.size(); }
  LibraryItem* item(const std::wstring& name) const;       // null when there is none
  void itemNames(std::vector<std::wstring>& names) const;  // appends them in their order
  // Makes an item, which the library owns. When the name is taken, nothing changes and the answer is null.
  virtual LibraryItem* createLibraryItem(const std::wstring& name, const path& localPath, const path& thumbnailPath);
  virtual bool removeLibraryItem(const std::wstring& name);  // false when there is none
  virtual bool isEquivalent(const Library* other) const;     // whether names and folders are equal

protected:
  // The new library registers itself with the manager, which then owns it.
  Library(const std::wstring& name, const std::wstring& type, const path& folder, const path& thumbnailPath,
          const std::wstring& displayName, const std::wstring& description, LibraryMgr* manager = nullptr);
  virtual ~Library();
  void name(const std::wstring& name) { m_name = name; }
  const path& configFilePath() const { return m_configFilePath; }

private:
  friend class LibraryMgr;

  std::map<std::wstring, LibraryItem*> m_items;  // owned
  std::wstring m_name;
  const std::wstring m_type;
  std::wstring m_displayName;
  path m_folder;
  const path m_configFilePath;
  path m_thumbnailPath;
  std::wstring m_description;
};
}
