/*
 * Implements a library as a map from names to items that it owns: it creates them, hands out plain
 * pointers and deletes them on removal or at its own end.
 */
#include "DataModel/Utility/Library.h"

#include "DataModel/Utility/LibraryMgr.h"

namespace Qv {
// Registration comes last, when the members are set. A derived class isn't constructed yet, so
// virtual calls from addLibrary would reach this class's versions.
Library::Library(const std::wstring& name, const std::wstring& type, const path& folder, const path& thumbnailPath,
                 const std::wstring& displayName, const std::wstring& description, LibraryMgr* manager)
    : m_name(name),
      m_type(type),
      m_displayName(displayName),
      m_folder(folder),
      m_thumbnailPath(thumbnailPath),
      m_description(description) {
  (manager ? manager : LibraryMgr::get())->addLibrary(this);
}

Library::~Library() {
  for (const auto& [name, item] : m_items) delete item;
}

LibraryItem* Library::item(const std::wstring& name) const {
  const auto found = m_items.find(name);
  return found == m_items.end() ? nullptr : found->second;
}

void Library::itemNames(std::vector<std::wstring>& names) const {
  for (const auto& [name, item] : m_items) names.push_back(name);
}

LibraryItem* Library::createLibraryItem(const std::wstring& name, const path& localPath, const path& thumbnailPath) {
  if (m_items.contains(name)) return nullptr;
  // The right side is evaluated first, so a failing construction leaves no null entry in the map.
  return m_items[name] = new LibraryItem(name, localPath, thumbnailPath);
}

bool Library::removeLibraryItem(const std::wstring& name) {
  // The entry leaves the map before its item is deleted, and `name` isn't used afterwards, so it
  // may be the item's own name.
  const auto entry = m_items.extract(name);
  if (!entry) return false;
  delete entry.mapped();
  return true;
}

bool Library::isEquivalent(const Library* other) const {
  return m_name == other->m_name && m_folder == other->m_folder;
}
}
