#pragma once
// The common base of the folders and the parts of a package. Both have a name and a place in a folder.
#include <algorithm>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace Qv {
class ZipFolder;

class ZipData {
public:
  ZipData(const ZipData&) = delete;
  ZipData& operator=(const ZipData&) = delete;
  virtual ~ZipData();  // takes itself out of its folder
  std::wstring getName() const;
  // False when the name is empty, or a sibling of the same kind has it.
  bool setName(const std::wstring& name, bool = false);

protected:
  ZipData(std::shared_ptr<std::mutex> treeMutex, std::wstring name)
      : m_treeMutex(std::move(treeMutex)), m_name(std::move(name)) {}

private:
  friend class ZipFolder;
  friend class ZipPackage;
  friend class ZipPart;
  template <class T>
  friend class ZipChildren;

  std::shared_ptr<std::mutex> m_treeMutex;  // each package has one mutex, which guards all names, orders and children
  std::wstring m_name;
  ZipFolder* m_parent = nullptr;
};

// The folders or the parts of a folder, in order and by name. Owns nothing.
template <class T>
class ZipChildren {
public:
  const std::vector<T*>& inOrder() const { return m_inOrder; }
  T* at(unsigned int index) const { return index < m_inOrder.size() ? m_inOrder[index] : nullptr; }
  T* find(const std::wstring& name) const {
    const auto found = m_byName.find(name);
    return found == m_byName.end() ? nullptr : found->second;
  }
  void add(T* child) {  // adds the child to both lists, or to none when there is no memory
    if (m_inOrder.size() == m_inOrder.capacity()) m_inOrder.reserve(2 * m_inOrder.size() + 1);
    m_byName.emplace(child->m_name, child);
    m_inOrder.push_back(child);
  }
  void replace(T* old, T* child) {  // both have the same name
    m_byName.erase(old->m_name);
    m_byName.emplace(child->m_name, child);
    *std::find(m_inOrder.begin(), m_inOrder.end(), old) = child;
  }
  bool remove(T* child) {
    const auto found = std::find(m_inOrder.begin(), m_inOrder.end(), child);
    if (found == m_inOrder.end()) return false;
    m_inOrder.erase(found);
    m_byName.erase(child->m_name);
    return true;
  }
  std::vector<T*> removeAll(const std::vector<std::wstring>& names) {
    for (const std::wstring& name : names) m_byName.erase(name);
    const auto gone =
        std::stable_partition(m_inOrder.begin(), m_inOrder.end(), [&](T* child) { return find(child->m_name); });
    std::vector<T*> removed(gone, m_inOrder.end());
    m_inOrder.erase(gone, m_inOrder.end());
    return removed;
  }
  bool rename(T* child, const std::wstring& name) {
    if (T* other = find(name)) return other == child;
    std::wstring copy = name;
    m_byName.erase(child->m_name);
    child->m_name.swap(copy);
    m_byName.emplace(child->m_name, child);
    return true;
  }

private:
  std::vector<T*> m_inOrder;
  std::unordered_map<std::wstring_view, T*> m_byName;  // the keys are the children's own names
};
}
