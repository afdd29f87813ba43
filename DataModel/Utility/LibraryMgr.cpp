// The file "VelkornLibraries.xml"; names are written with xmlName:
//   <Libraries>
//     <library's name TypeName Folder ThumbnailPath DisplayName>
//       <item's name Path ThumbnailPath/>
// Elements and attributes that mean nothing here are written back as they were read.
#include "DataModel/Utility/LibraryMgr.h"

#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Xml.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
namespace fs = boost::filesystem;
constexpr const wchar_t* fileName = L"VelkornLibraries.xml";

std::wstring nameOf(const XMLNode& element) { return fromXmlName(element.key().wide()); }
bool isLibrary(const XMLNode& element) { return element[L"TypeName"].exists() && element[L"Folder"].exists(); }
bool isItem(const XMLNode& element) { return element[L"Path"].exists(); }

// When two siblings have the same decoded name, emplace() keeps the first one and ignores the
// later. readLibrary() makes the same choice for libraries, so the entry in memory and the element
// it is compared with belong together.
std::map<std::wstring, XMLNode> childrenByName(const XMLNode& parent) {
  std::map<std::wstring, XMLNode> children;
  for (const XMLNode& child : parent.getChildren()) children.emplace(nameOf(child), child);
  return children;
}

// Brings `parent`, an element of the file as it is now, up to date with the entries. For each entry it calls
// write(entry, child, the child as it was read). Another running program may have written the file since it was read,
// so only what has changed here is written: `former` is the parent as it was read.
template <class Entry, class Write>
void writeChildren(XMLDocument& document, XMLNode parent, const XMLNode& former,
                   const std::map<std::wstring, Entry*>& entries, bool (*isEntry)(const XMLNode&), Write write) {
  std::map<std::wstring, XMLNode> before = childrenByName(former);
  for (const XMLNode& child : parent.getChildren()) {
    const std::wstring name = nameOf(child);
    // An element goes only when it was an entry as read and has no entry now, so it was removed or
    // renamed here. Suppose the file held A when it was read, A has been deleted here and another
    // program has added B: A is removed, while B stays, because before["B"] is an empty node and
    // so no entry.
    if (isEntry(child) && !entries.contains(name) && isEntry(before[name])) parent.removeChild(child);
  }
  std::map<std::wstring, XMLNode> children = childrenByName(parent);
  for (const auto& [name, entry] : entries) {
    if (name.empty()) continue;
    XMLNode& child = children[name];
    if (!child.exists()) {
      if (isEntry(before[name])) continue;  // another program has removed it
      child = document.createNode(xmlName(name));
      parent.pushBack(child);
    }
    write(*entry, child, before[name]);
  }
}

// The value is compared with the one that was read, not with the one in the file now. If
// DisplayName was read as "A" and is still "A" here, a "B" written by another program since then
// stays; if it is "C" here, "C" replaces that "B". An attribute that wasn't there when the file
// was read is written in any case.
void writeIfChanged(const XMLNode& element, const XMLNode& former, const wchar_t* key, const std::string& value) {
  if (!former[key].exists() || former[key].asHStr() != value) element[key] = value;
}
}

LibraryMgr* LibraryMgr::get() {
  static LibraryMgr manager;
  return &manager;
}

LibraryMgr::LibraryMgr() { initFromXMLCache(); }

LibraryMgr::~LibraryMgr() {
  for (const auto& [name, library] : m_libraries) delete library;
}

Library* LibraryMgr::library(const std::wstring& name) const {
  const auto found = m_libraries.find(name);
  return found == m_libraries.end() ? nullptr : found->second;
}

void LibraryMgr::libraryNames(std::vector<std::wstring>& names) const {
  for (const auto& [name, library] : m_libraries) names.push_back(name);
}

std::vector<Library*> LibraryMgr::libraries(const std::wstring& type) const {
  std::vector<Library*> found;
  for (const auto& [name, library] : m_libraries)
    if (library->type() == type) found.push_back(library);
  return found;
}

Library* LibraryMgr::createLibrary(const std::wstring& name, const std::wstring& type, const path& folder,
                                   const path& thumbnailPath, const std::wstring& displayName,
                                   const std::wstring& description) {
  if (library(name)) return nullptr;
  return new Library(name, type, folder, thumbnailPath, displayName, description, this);
}

void LibraryMgr::addLibrary(Library* library) { m_libraries[library->name()] = library; }

bool LibraryMgr::removeLibrary(const std::wstring& name) {
  // The entry leaves the map before the library is deleted, so library(name) can't return it while
  // its destructor runs.
  const auto entry = m_libraries.extract(name);
  if (!entry) return false;
  delete entry.mapped();
  return true;
}

bool LibraryMgr::renameLibrary(Library* renamed, const std::wstring& newName) {
  // A library's own current name counts as taken too, so renaming a managed library to the same
  // name returns false.
  if (library(newName)) return false;
  // The map is keyed by name, so the old entry has to go before the name changes. The test spares
  // another library that has taken over this name through addLibrary().
  if (library(renamed->name()) == renamed) m_libraries.erase(renamed->name());
  renamed->name(newName);
  addLibrary(renamed);
  return true;
}

// ---- The file ----

void LibraryMgr::initFromXMLCache() {
  // m_pCache stays null in this case, so the manager is empty and shutdown() leaves the file
  // alone.
  if (OperationContext::isOperationActive(OperationContext::eShutdown)) return;
  m_cachePath = PathInfo::unbrandedUserDataDirectoryLocal(false) / fileName;
  const path formerFolder = PathInfo::cloudCacheDirectory(false);
  boost::system::error_code error;  // The folder may not be readable. Then there are no libraries.
  if (!fs::exists(m_cachePath, error) && !formerFolder.empty() && fs::exists(formerFolder / fileName, error))
    fs::copy_file(formerFolder / fileName, m_cachePath, error);

  m_pCache = std::make_unique<XMLDocument>(true);
  Status status;
  if (!fs::exists(m_cachePath, error) || !m_pCache->load(m_cachePath.generic_wstring(), status))
    m_pCache->setRoot(m_pCache->createNode(L"Libraries"));
  for (const XMLNode& element : m_pCache->root().getChildren())
    if (isLibrary(element)) readLibrary(element);
}

void LibraryMgr::readLibrary(const XMLNode& element) {
  const std::wstring name = nameOf(element);
  // The substitute is also what shutdown() writes, since the element that was read has no
  // DisplayName.
  const std::wstring displayName = element[L"DisplayName"].exists() ? element[L"DisplayName"].asStr() : name;
  Library* const library = createLibrary(name, element[L"TypeName"].asStr(), element[L"Folder"].asHStr(),
                                         element[L"ThumbnailPath"].asHStr(), displayName, /*description*/ {});
  if (!library) return;
  for (const XMLNode& item : element.getChildren())
    if (isItem(item)) library->createLibraryItem(nameOf(item), item[L"Path"].asHStr(), item[L"ThumbnailPath"].asHStr());
}

void LibraryMgr::writeLibrary(XMLDocument& file, const Library& library, const XMLNode& element,
                              const XMLNode& former) {
  writeIfChanged(element, former, L"TypeName", ToHString(library.type()));
  writeIfChanged(element, former, L"Folder", library.folder().string());
  writeIfChanged(element, former, L"ThumbnailPath", library.thumbnailPath().string());
  writeIfChanged(element, former, L"DisplayName", ToHString(library.displayName()));
  // The same merge one level down, for the items. For a library that wasn't in the file, `former`
  // is an empty node, so its items count as new.
  writeChildren(file, element, former, library.m_items, isItem,
                [](const LibraryItem& item, const XMLNode& child, const XMLNode& before) {
                  writeIfChanged(child, before, L"Path", item.localPath().string());
                  writeIfChanged(child, before, L"ThumbnailPath", item.thumbnailPath().string());
                });
}

// Merges three states: the file as it was read (m_pCache), the file as it is now (`file`) and the
// libraries in memory. The file is loaded again right before the merge, so that changes of other
// programs are kept.
void LibraryMgr::shutdown() {
  if (!m_pCache) return;
  XMLDocument file(true);
  Status status;
  boost::system::error_code error;
  // If the file has gone or can't be loaded, the state that was read serves as the base, so
  // elements that mean nothing here survive.
  if (!fs::exists(m_cachePath, error) || !file.load(m_cachePath.generic_wstring(), status))
    file.setRoot(file.importNode(m_pCache->root()));
  writeChildren(file, file.root(), m_pCache->root(), m_libraries, isLibrary,
                [&](const Library& library, const XMLNode& element, const XMLNode& former) {
                  writeLibrary(file, library, element, former);
                });
  file.save(m_cachePath.generic_wstring(), status, true, true);
  m_pCache.reset();
}
}
