#include "DataModel/Links/LinkInfo.h"

#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>
#include <mutex>

namespace Qv {
namespace {
template <class Attributes>
auto find(Attributes& attributes, const std::string& key) {
  QV_CHECK(!key.empty());
  return std::find_if(attributes.begin(), attributes.end(), [&](const auto& one) { return one.first == key; });
}
}

Document* LinkInfo::toDocument() const {
  return m_resolvedToPath.empty() ? nullptr : DocumentMgr::get()->documentByPathHash(m_resolvedToPathHash);
}

std::wstring LinkInfo::attributeValue(const std::string& key) const {
  const std::shared_lock lock(m_mutex);
  const auto found = find(m_attributeVec, key);
  return found == m_attributeVec.end() ? std::wstring() : found->second;
}

bool LinkInfo::attributeExists(const std::string& key) const {
  const std::shared_lock lock(m_mutex);
  return find(m_attributeVec, key) != m_attributeVec.end();
}

void LinkInfo::addAttribute(const std::string& key, const std::wstring& value) {
  const std::unique_lock lock(m_mutex);
  const auto found = find(m_attributeVec, key);
  if (found == m_attributeVec.end())
    m_attributeVec.emplace_back(key, value);
  else
    found->second = value;
}

void LinkInfo::removeAttribute(const std::string& key) {
  const std::unique_lock lock(m_mutex);
  const auto found = find(m_attributeVec, key);
  if (found != m_attributeVec.end()) m_attributeVec.erase(found);
}
}
