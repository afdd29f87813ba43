#include "DataModel/Utility/TemplateLibrary.h"

#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "DataModel/Utility/LibraryMgr.h"

#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <tuple>

namespace Qv {
namespace {
namespace fs = boost::filesystem;

std::string withoutExtension(const fs::path& file) { return (file.parent_path() / file.stem()).generic_string(); }

// How strongly a file belongs to an item. The first two tell whether it is the item's own file, or its picture. The
// third is the length of the stem of the item's file, if the file's path begins with it, and the last tells whether
// that is so in the same letter case.
using Claim = std::tuple<bool, bool, std::size_t, bool>;

Claim claimOf(const fs::path& design, const fs::path& thumbnail, const fs::path& file) {
  const std::string path = file.generic_string(), stem = withoutExtension(design);
  const bool hasStem = !design.stem().empty() && startsWithIgnoreCase(path, stem);
  return {file == design, file == thumbnail, hasStem ? stem.size() : 0, hasStem && path.starts_with(stem)};
}

template <class Do>
void forEachItem(Do action) {
  std::vector<std::wstring> libraries;
  LibraryMgr::get()->libraryNames(libraries);
  for (const std::wstring& libraryName : libraries) {
    const Library* const library = LibraryMgr::get()->library(libraryName);
    std::vector<std::wstring> items;
    library->itemNames(items);
    for (const std::wstring& name : items) action(*library->item(name));
  }
}

bool isOtherDesign(const LibraryItem& item, const fs::path& file) {
  return file != item.localPath() && equalIgnoreCase(file.extension().native(), item.localPath().extension().native());
}

// The item's files that belong neither to another item of any library nor to another design. There are designs that are
// no items, since an item's name can be taken by a file of another folder.
std::vector<fs::path> filesOfItemAlone(const LibraryItem& item) {
  std::vector<fs::path> files{item.localPath()};
  for (std::size_t i = 0; i < item.associatedDocs(); ++i) files.push_back(item.associatedDocPath(i));
  const auto leaveTo = [&](const fs::path& design, const fs::path& thumbnail) {
    std::erase_if(files, [&](const fs::path& file) {
      const Claim claim = claimOf(design, thumbnail, file);
      return claim != Claim() && claim >= claimOf(item.localPath(), item.thumbnailPath(), file);
    });
  };
  for (const fs::path& file : std::vector(files))
    if (isOtherDesign(item, file)) leaveTo(file, /*thumbnail*/ {});
  forEachItem([&](const LibraryItem& other) {
    if (&other != &item) leaveTo(other.localPath(), other.thumbnailPath());
  });
  return files;
}
}

// Lists all files and folders below a folder, sorted by their paths in lower case. So all that is associated with a
// file stands in one range.
class TemplateLibrary::Listing {
public:
  struct Entry {
    std::string key;
    path file;
    bool isDirectory;
  };

  explicit Listing(const path& folder) : m_folder(folder) {
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
      const std::string file = entry.path().generic_string();
      boost::system::error_code brokenLink;
      m_entries.push_back({foldedCase(file), file, fs::is_directory(entry.status(brokenLink))});
    }
    std::sort(m_entries.begin(), m_entries.end(),
              [](const Entry& a, const Entry& b) { return std::tie(a.key, a.file) < std::tie(b.key, b.file); });
  }

  const std::vector<Entry>& entries() const { return m_entries; }
  bool covers(const path& file) const { return file.native().starts_with(m_folder.native()); }

  std::vector<path> associatedWith(const path& file) const {
    const std::string stem = withoutExtension(file);
    const std::string_view folder = std::string_view(stem).substr(0, stem.size() - file.stem().size());
    const std::string start = foldedCase(stem);
    std::vector<path> files;
    auto entry = std::ranges::lower_bound(m_entries, start, {}, &Entry::key);
    for (; entry != m_entries.end() && entry->key.starts_with(start); ++entry)
      if (entry->file != file && entry->file.native().starts_with(folder)) files.push_back(entry->file);
    return files;
  }

private:
  const path m_folder;
  std::vector<Entry> m_entries;
};

TemplateLibrary* TemplateLibrary::make(const std::wstring& name, const std::wstring& type, const path& folder,
                                       const path& thumbnailPath, const std::wstring& displayName,
                                       const std::wstring& description) {
  if (Library* const known = LibraryMgr::get()->library(name)) return dynamic_cast<TemplateLibrary*>(known);
  return new TemplateLibrary(name, type, folder, thumbnailPath, displayName, description);
}

void TemplateLibrary::createLibraryItems(const std::wstring& extension, const std::wstring& thumbnailExtension) {
  const path wanted = extension.at(0) == L'.' ? extension : L'.' + extension;
  const Listing listing(folder());
  struct EndOfScan {
    ~EndOfScan() { scan = nullptr; }
    const Listing*& scan;
  } const endOfScan{m_pScan};
  m_pScan = &listing;
  for (const Listing::Entry& entry : listing.entries()) {
    if (entry.isDirectory || entry.file.extension() != wanted) continue;
    if (LinkUtility::isReferencedFilePath(entry.file.wstring())) continue;  // an assembly uses this copy of a template
    const path thumbnail = path(entry.file).replace_extension(thumbnailExtension);
    createLibraryItem(entry.file.filename().generic_wstring(), entry.file, fs::exists(thumbnail) ? thumbnail : path());
  }
}

LibraryItem* TemplateLibrary::createLibraryItem(const std::wstring& name, const path& localPath,
                                                const path& thumbnailPath) {
  LibraryItem* const item = Library::createLibraryItem(name, localPath, thumbnailPath);
  // Otherwise all files would be associated with it, since every name begins with an empty stem.
  if (!item || localPath.stem().empty()) return item;
  if (m_pScan && m_pScan->covers(localPath))
    item->m_associatedDocs = m_pScan->associatedWith(localPath);
  else
    item->m_associatedDocs = Listing(localPath.parent_path()).associatedWith(localPath);
  return item;
}

bool TemplateLibrary::removeLibraryItem(const std::wstring& name) {
  const LibraryItem* const removed = item(name);
  if (!removed) return false;
  const std::vector<path> files = filesOfItemAlone(*removed);
  Library::removeLibraryItem(name);
  for (const path& file : files) {
    boost::system::error_code error;
    fs::remove(file, error);
    if (error) break;
  }
  return true;
}
}
