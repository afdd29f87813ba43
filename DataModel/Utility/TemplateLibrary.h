#pragma once
#include "DataModel/Utility/Library.h"

namespace Qv {
// A library that finds its items in its folder, and whose items take their files along when they are removed.
class TemplateLibrary : public Library {
public:
  // The template library of that name, made if there is none; its folder is not scanned yet. The manager owns it. Null
  // when another kind of library has the name.
  static TemplateLibrary* make(const std::wstring& name, const std::wstring& type, const path& folder,
                               const path& thumbnailPath, const std::wstring& displayName,
                               const std::wstring& description);

  // Makes an item of each file below the folder that has exactly this extension, given with or without its point,
  // except the copies that assemblies open. The item is named like its file. Throws std::out_of_range for an empty
  // extension, and the errors of the file system.
  void createLibraryItems(const std::wstring& extension, const std::wstring& thumbnailExtension);
  // Associates with the item whatever lies beside its file and begins with its stem, in any letter case: for
  // Bracket.ovx that is Bracket.png, and Bracket_files with all that it holds.
  LibraryItem* createLibraryItem(const std::wstring& name, const path& localPath, const path& thumbnailPath) override;
  // Also deletes the item's file and those associated with it, except what belongs to another item of any library or to
  // another design. The first failure, such as a folder that is not empty, ends the deletions silently.
  bool removeLibraryItem(const std::wstring& name) override;

protected:
  using Library::Library;

private:
  class Listing;
  const Listing* m_pScan = nullptr;  // of the folder, while createLibraryItems runs
};
}
