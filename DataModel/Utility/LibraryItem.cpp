/*
 * Keeps an item's associated files free of duplicates and in the order they were added.
 */
#include "DataModel/Utility/LibraryItem.h"

#include <algorithm>

namespace Qv {
LibraryItem::path LibraryItem::associatedDocPath(std::size_t index) const {
  return index < m_associatedDocs.size() ? m_associatedDocs[index] : path();
}

void LibraryItem::addAssociatedDoc(const path& file) {
  if (std::find(m_associatedDocs.begin(), m_associatedDocs.end(), file) == m_associatedDocs.end())
    m_associatedDocs.push_back(file);
}

// The copy protects against an argument that refers to an element of the list, which erasing would
// overwrite.
void LibraryItem::removeAssociatedDoc(const path& file) { std::erase(m_associatedDocs, path(file)); }
}
