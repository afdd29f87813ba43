#pragma once
#include "DataModel/Utility/Library.h"

namespace Qv {
// A library that finds its items in its folder. When an item is removed, its files are deleted, too.
class TemplateLibrary : public Library {
public:
  // Returns the template library of that name, or makes it, without scanning its folder. The manager owns it. Null when
  // another kind of library has the name.
  static TemplateLibrary* make(const std::wstring& name, const std::wstring& type, const path& folder,
                               const path& thumbnailPath, const std::wstring& displayName,
                               const std::wstring& description);

  // Makes an item of each file below the folder that has exactly this extension, which may be given with or without its
  // point. Copies that assemblies open are left out. The item gets the name of the file. Throws std::out_of_range for
  // an empty extension, and the errors of the file system.
  void createLibraryItems(const std::wstring& extension, const std::wstring& thumbnailExtension);
  // Makes an item, and associates with it all files and folders beside its file that begin with its stem, in any letter
  // case. For Bracket.ovx these are, for example, Bracket.png, and Bracket_files with all that it holds.
  LibraryItem* createLibraryItem(const std::wstring& name, const path& localPath, const path& thumbnailPath) override;
  // Also deletes the item's file and all that is associated with it, except what belongs to another item of any library
  // or to another design. After the first failure, such as a folder that is not empty, nothing more is deleted, and
  // nobody is told.
  bool removeLibraryItem(const std::wstring& name) override;

protected:
  using Library::Library;

private:
  class Listing;
  const Listing* m_pScan = nullptr;  // the content of the folder while createLibraryItems() runs; otherwise null
};
}
