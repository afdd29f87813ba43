/*
 * Takes a snapshot of a link through its getters and compares two snapshots, so that later changes
 * to the link don't affect the result.
 */
#include "DataModel/Links/LinkInfoCache.h"

#include "DataModel/Links/LinkInfo.h"

#include <algorithm>

namespace Qv {
namespace {
// The pointer leads into the given list and is null for an unknown key, so a missing attribute
// differs from an empty one.
const std::wstring* cachedValue(const LinkInfoCache::Attributes& attributes, const std::string& key) {
  for (const LinkInfoCache::Attribute& attribute : attributes)
    if (attribute.first == key) return &attribute.second;
  return nullptr;
}
}

LinkInfoCache::LinkInfoCache(const LinkInfo* link)
    : m_attributes(link->attributes()),
      m_name(link->name()),
      m_versionUrn(link->versionUrn()),
      m_resolvedToPath(link->resolvedToPath()),
      m_resolvedToPathHash(link->resolvedToPathHash()),
      m_linkType(link->linkType()) {}

std::wstring LinkInfoCache::attributeValue(const std::string& key) const {
  const std::wstring* const value = cachedValue(m_attributes, key);
  return value ? *value : std::wstring();
}

bool LinkInfoCache::compare(const LinkInfoCache& a, const LinkInfoCache& b) {
  // A key that the other side lacks counts as agreeing. With one attribute each, {A=1} and {B=2}
  // agree, but {A=1} and {A=2} don't.
  const auto agrees = [&](const Attribute& attribute) {
    const std::wstring* const other = cachedValue(b.m_attributes, attribute.first);
    return !other || *other == attribute.second;
  };
  return a.m_name == b.m_name && a.m_versionUrn == b.m_versionUrn && a.m_resolvedToPath == b.m_resolvedToPath &&
         a.m_linkType == b.m_linkType && a.m_attributes.size() == b.m_attributes.size() &&
         std::all_of(a.m_attributes.begin(), a.m_attributes.end(), agrees);
}
}
