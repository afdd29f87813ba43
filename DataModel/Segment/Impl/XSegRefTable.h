#pragma once
// The places to which a stored segment refers in other segments, assets and documents. Records name each place by its
// key.
#include "Platform/Objects/Locks.h"
#include "Platform/Streams/Streams.h"

#include <map>
#include <memory>
#include <string>
#include <utility>

namespace Qv {
class LinkInfo;
class Segment;

class XSegRefItem {
public:
  XSegRefItem(const std::wstring& linkName, const std::wstring& targetDocGuid, const std::wstring& targetDocUrn,
              const std::wstring& targetAssetGuid, unsigned int targetSegId);
  const std::wstring& linkName() const { return m_linkName; }  // empty when the target is in the same document
  const std::wstring& strTargetDocGuid() const { return m_strTargetDocGuid; }
  const std::wstring& strTargetDocUrn() const { return m_strTargetDocUrn; }
  const std::wstring& strTargetAssetGuid() const { return m_strTargetAssetGuid; }
  unsigned int targetSegId() const { return m_targetSegId; }
  bool isUsed() const { return m_bUsed; }
  // Items with the same link are equal, whatever version its document has.
  bool operator==(const XSegRefItem& other) const;

private:
  friend class XSegRefTable;
  std::wstring m_linkName;
  std::wstring m_strTargetDocGuid;
  std::wstring m_strTargetDocUrn;
  std::wstring m_strTargetAssetGuid;
  unsigned int m_targetSegId;
  bool m_bUsed = true;  // whether a record of the running save uses the item
};

class XSegRefTable {
public:
  using Items = std::map<uint64, XSegRefItem>;
  explicit XSegRefTable(Segment* owner) : m_pOwner(owner) {}
  XSegRefTable(const XSegRefTable& other) : m_pOwner(other.m_pOwner), m_items(other.m_items) {}
  XSegRefTable(XSegRefTable&& other) noexcept : m_pOwner(other.m_pOwner), m_items(std::move(other.m_items)) {}
  XSegRefTable& operator=(XSegRefTable other) noexcept {  // keeps its owner
    m_items.swap(other.m_items);
    return *this;
  }

  Segment* owningSeg() const { return m_pOwner; }
  const Items& xSegRefItems() const { return m_items; }
  void xSegRefItems(Items items) { m_items = std::move(items); }

  uint64 findOrAdd(const std::wstring& linkName, const std::wstring& targetDocGuid, const std::wstring& targetDocUrn,
                   const std::wstring& targetAssetGuid, unsigned int targetSegId);
  // Finds the item of a key. False for an unknown key, and the results stay as they were. When the document lacks the
  // link, its name reads as empty.
  bool item(uint64 key, std::wstring& linkName, std::wstring& targetDocGuid, std::wstring& targetDocUrn,
            std::wstring& targetAssetGuid, unsigned int& targetSegId) const;
  // Finds the link of that name among those with which the segment is read or written, also transient ones. Null when
  // there is none.
  std::shared_ptr<LinkInfo> findLink(const std::wstring& name) const;
  void renameLink(const std::wstring& name, const std::wstring& newName);  // the keys stay
  void resetUsed();                                                        // call it before a save
  void purgeUnused();                                                      // call it after a save

  void load(const IBinaryReadStream* stream);
  void save(IBinaryWriteStream* stream) const;

private:
  void completeDocument(const std::wstring& linkName, std::wstring& guid, std::wstring& urn) const;

  Segment* const m_pOwner;
  Items m_items;
  mutable LockWord m_lock;
};
}
