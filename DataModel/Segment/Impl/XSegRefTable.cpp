// The keys are stored in the entities' records, so their making is part of the file format. F is FNV-1a over the UTF-16
// bytes of a text:
//   C(seed, v) = mix(seed + 0x9e3779b9 + v)
//   with a link name, or in the own document:  C(C(F(link), F(asset)), segment)
//   else:                                      C over F(link), F(document), F(urn), F(asset), segment
// In the stream:
//   table = n u32, (key u64, linkName wstr, documentGuid wstr, documentUrn wstr, assetGuid wstr, segmentId u32){n}
#include "DataModel/Segment/Impl/XSegRefTable.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/StreamEnd.h"

namespace Qv {
namespace {
uint64 hash(const std::wstring& text) {
  uint64 value = 0xcbf29ce484222325;
  const auto add = [&](unsigned int unit) {
    for (const unsigned int byte : {unit & 0xff, unit >> 8}) value = (value ^ byte) * 0x100000001b3;
  };
  for (const wchar_t character : text) {
    const auto code = static_cast<unsigned int>(character);
    if (code < 0x10000) {
      add(code);
    } else {
      add(0xd800 + ((code - 0x10000) >> 10));
      add(0xdc00 + ((code - 0x10000) & 0x3ff));
    }
  }
  return value;
}

uint64 combine(uint64 seed, uint64 value) {
  uint64 x = seed + 0x9e3779b9 + value;
  x ^= x >> 32;
  x *= 0xe9846af9b1a615d;
  x ^= x >> 32;
  x *= 0xe9846af9b1a615d;
  return x ^ x >> 28;
}

uint64 reducedKey(const XSegRefItem& item) {
  return combine(combine(hash(item.linkName()), hash(item.strTargetAssetGuid())), item.targetSegId());
}

uint64 fullKey(const XSegRefItem& item) {
  uint64 key = hash(item.linkName());
  for (const std::wstring* text : {&item.strTargetDocGuid(), &item.strTargetDocUrn(), &item.strTargetAssetGuid()})
    key = combine(key, hash(*text));
  return combine(key, item.targetSegId());
}
}

std::shared_ptr<LinkInfo> XSegRefTable::findLink(const std::wstring& name) const {
  const LinkMgr* const links = name.empty() ? nullptr : LinkMgrImpl::get(m_pOwner);
  if (!links) return nullptr;
  const std::shared_ptr<LinkInfo> link = links->linkInfo(name);
  return link ? link : links->transientLinkInfo(name);
}

void XSegRefTable::renameLink(const std::wstring& name, const std::wstring& newName) {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  for (auto& [key, item] : m_items)
    if (item.m_linkName == name) item.m_linkName = newName;
}

// Fills in the document when an item names only the link. The link knows the version of its document.
void XSegRefTable::completeDocument(const std::wstring& linkName, std::wstring& guid, std::wstring& urn) const {
  const std::shared_ptr<LinkInfo> link = urn.empty() ? findLink(linkName) : nullptr;
  if (!link) return;
  urn = link->versionUrn();
  if (const Document* const document = link->toDocument()) guid = fromUuid(document->identifier());
}

XSegRefItem::XSegRefItem(const std::wstring& linkName, const std::wstring& strTargetDocGuid,
                         const std::wstring& targetDocUrn, const std::wstring& targetAssetGuid,
                         unsigned int targetSegId)
    : m_linkName(linkName),
      m_strTargetDocGuid(strTargetDocGuid),
      m_strTargetDocUrn(targetDocUrn),
      m_strTargetAssetGuid(targetAssetGuid),
      m_targetSegId(targetSegId) {
  QV_CHECK(strTargetDocGuid.size());
}

bool XSegRefItem::operator==(const XSegRefItem& other) const {
  if (m_strTargetAssetGuid != other.m_strTargetAssetGuid || m_targetSegId != other.m_targetSegId) return false;
  if (!m_linkName.empty()) return m_linkName == other.m_linkName;
  return m_strTargetDocGuid == other.m_strTargetDocGuid && m_strTargetDocUrn == other.m_strTargetDocUrn;
}

// A new version of the linked document must not change a key that records hold already. So items with a link, or in the
// own document, have the reduced key, which leaves the version out.
uint64 XSegRefTable::findOrAdd(const std::wstring& linkName, const std::wstring& targetDocGuid,
                               const std::wstring& targetDocUrn, const std::wstring& targetAssetGuid,
                               unsigned int targetSegId) {
  const Document* const document = m_pOwner->document();
  const bool isLocal = linkName.empty() && document && targetDocUrn == document->url() &&
                       targetDocGuid == fromUuid(document->identifier());
  const XSegRefItem item(linkName, targetDocGuid, targetDocUrn, targetAssetGuid, targetSegId);
  uint64 key = fullKey(item);
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  if (!linkName.empty() || isLocal) {
    m_items.erase(key);
    key = reducedKey(item);
  }
  XSegRefItem& found = m_items.emplace(key, item).first->second;
  // The key is left over from another link that had this name before it was renamed.
  if (found.m_linkName != linkName) found = item;
  found.m_bUsed = true;
  if (!found.m_linkName.empty() && found.m_strTargetDocGuid.empty() && found.m_strTargetDocUrn.empty()) {
    found.m_strTargetDocGuid = targetDocGuid;
    found.m_strTargetDocUrn = targetDocUrn;
  }
  return key;
}

bool XSegRefTable::item(uint64 key, std::wstring& linkName, std::wstring& targetDocGuid, std::wstring& targetDocUrn,
                        std::wstring& targetAssetGuid, unsigned int& targetSegId) const {
  ScopedLock guard(m_lock, ScopedLock::eReader);
  const auto found = m_items.find(key);
  if (found == m_items.end()) return false;
  const XSegRefItem item = found->second;
  guard.release();  // released first, since a lookup in repair mode may rename the link
  linkName = findLink(item.linkName()) ? item.linkName() : std::wstring();
  targetDocGuid = item.strTargetDocGuid();
  targetDocUrn = item.strTargetDocUrn();
  targetAssetGuid = item.strTargetAssetGuid();
  targetSegId = item.targetSegId();
  return true;
}

void XSegRefTable::resetUsed() {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  for (auto& [key, item] : m_items) item.m_bUsed = false;
}

void XSegRefTable::purgeUnused() {
  const ScopedLock guard(m_lock, ScopedLock::eWriter);
  std::erase_if(m_items, [](const auto& entry) { return !entry.second.m_bUsed; });
}

void XSegRefTable::load(const IBinaryReadStream* stream) {
  m_items.clear();
  unsigned int count = 0;
  if (!stream->read(count)) throwCorrupt("cross-segment references");
  for (unsigned int i = 0; i < count; ++i) {
    uint64 key = 0;
    std::wstring linkName, documentGuid, documentUrn, assetGuid;
    unsigned int segmentId = 0;
    stream->read(key);
    for (std::wstring* text : {&linkName, &documentGuid, &documentUrn, &assetGuid}) read(stream, *text);
    if (!stream->read(segmentId)) throwCorrupt("cross-segment reference");
    completeDocument(linkName, documentGuid, documentUrn);
    m_items.insert_or_assign(key, XSegRefItem(linkName, documentGuid, documentUrn, assetGuid, segmentId));
  }
}

void XSegRefTable::save(IBinaryWriteStream* stream) const {
  stream->write(static_cast<unsigned int>(m_items.size()));
  for (const auto& [key, item] : m_items) {
    std::wstring documentGuid = item.strTargetDocGuid(), documentUrn = item.strTargetDocUrn();
    completeDocument(item.linkName(), documentGuid, documentUrn);
    stream->write(key);
    write(stream, findLink(item.linkName()) ? item.linkName() : std::wstring());
    write(stream, documentGuid);
    write(stream, documentUrn);
    write(stream, item.strTargetAssetGuid());
    stream->write(item.targetSegId());
  }
}
}
