// The file "VelkornLibraries.xml"; names are written with xmlName:
//   <Libraries>
//     <library's name TypeName Folder ThumbnailPath DisplayName>
//       <item's name Path ThumbnailPath/>
// Elements and attributes that mean nothing here are written back as they were read.
#include "DataModel/Utility/LibraryMgr.h"

#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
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

// Gives `parent` one child for each entry and calls write(entry, child). Children that would be read as entries which
// are no longer there are removed.
template <class Entry, class Write>
void writeChildren(XMLDocument& document, XMLNode parent, const std::map<std::wstring, Entry*>& entries,
                   bool (*isEntry)(const XMLNode&), Write write) {
  std::map<std::wstring, XMLNode> children;
  for (const XMLNode& child : parent.getChildren()) {
    const std::wstring name = nameOf(child);
    if (entries.contains(name))
      children.emplace(name, child);
    else if (isEntry(child))
      parent.removeChild(child);
  }
  for (const auto& [name, entry] : entries) {
    if (name.empty()) continue;
    XMLNode& child = children[name];
    if (!child.exists()) {
      child = document.createNode(xmlName(name));
      parent.pushBack(child);
    }
    write(*entry, child);
  }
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
  const auto entry = m_libraries.extract(name);
  if (!entry) return false;
  delete entry.mapped();
  return true;
}

bool LibraryMgr::renameLibrary(Library* renamed, const std::wstring& newName) {
  if (library(newName)) return false;
  if (library(renamed->name()) == renamed) m_libraries.erase(renamed->name());
  renamed->name(newName);
  addLibrary(renamed);
  return true;
}

// The file

void LibraryMgr::initFromXMLCache() {
  if (OperationContext::isOperationActive(OperationContext::eShutdown)) return;
  m_cachePath = PathInfo::unbrandedUserDataDirectoryLocal(false) / fileName;
  const path formerFolder = PathInfo::cloudCacheDirectory(false);
  if (!fs::exists(m_cachePath) && !formerFolder.empty() && fs::exists(formerFolder / fileName))
    fs::copy_file(formerFolder / fileName, m_cachePath);

  m_pCache = std::make_unique<XMLDocument>(true);
  Status status;
  if (!fs::exists(m_cachePath) || !m_pCache->load(m_cachePath.generic_wstring(), status))
    m_pCache->setRoot(m_pCache->createNode(L"Libraries"));
  for (const XMLNode& element : m_pCache->root().getChildren())
    if (isLibrary(element)) readLibrary(element);
}

void LibraryMgr::readLibrary(const XMLNode& element) {
  const std::wstring name = nameOf(element);
  const std::wstring displayName = element[L"DisplayName"].exists() ? element[L"DisplayName"].asStr() : name;
  Library* const library = createLibrary(name, element[L"TypeName"].asStr(), element[L"Folder"].asHStr(),
                                         element[L"ThumbnailPath"].asHStr(), displayName, /*description*/ {});
  if (!library) return;
  for (const XMLNode& item : element.getChildren())
    if (isItem(item)) library->createLibraryItem(nameOf(item), item[L"Path"].asHStr(), item[L"ThumbnailPath"].asHStr());
}

void LibraryMgr::writeLibrary(const Library& library, XMLNode element) {
  element[L"TypeName"] = library.type();
  element[L"Folder"] = library.folder().string();
  element[L"ThumbnailPath"] = library.thumbnailPath().string();
  element[L"DisplayName"] = library.displayName();
  writeChildren(*m_pCache, element, library.m_items, isItem, [](const LibraryItem& item, const XMLNode& child) {
    child[L"Path"] = item.localPath().string();
    child[L"ThumbnailPath"] = item.thumbnailPath().string();
  });
}

void LibraryMgr::shutdown() {
  if (!m_pCache) return;
  writeChildren(*m_pCache, m_pCache->root(), m_libraries, isLibrary,
                [this](const Library& library, const XMLNode& element) { writeLibrary(library, element); });
  Status status;
  m_pCache->save(m_cachePath.generic_wstring(), status, true, true);
  m_pCache.reset();
}
}
