#pragma once
// Where the entities live that a stored segment refers to in other assets. Records name an item by its key.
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
  const std::wstring& linkName() const { return m_linkName; }  // empty: a target in the own document
  const std::wstring& strTargetDocGuid() const { return m_strTargetDocGuid; }
  const std::wstring& strTargetDocUrn() const { return m_strTargetDocUrn; }
  const std::wstring& strTargetAssetGuid() const { return m_strTargetAssetGuid; }
  unsigned int targetSegId() const { return m_targetSegId; }
  bool isUsed() const { return m_bUsed; }
  bool operator==(const XSegRefItem& other) const;  // a link stands for its document, whatever version that has

private:
  friend class XSegRefTable;
  std::wstring m_linkName;
  std::wstring m_strTargetDocGuid;
  std::wstring m_strTargetDocUrn;
  std::wstring m_strTargetAssetGuid;
  unsigned int m_targetSegId;
  bool m_bUsed = true;  // by a record of the running save
};

class XSegRefTable {
public:
  using Items = std::map<uint64, XSegRefItem>;
  explicit XSegRefTable(Segment* owner) : m_pOwner(owner) {}
  XSegRefTable(const XSegRefTable& other) : m_pOwner(other.m_pOwner), m_items(other.m_items) {}
  XSegRefTable(XSegRefTable&& other) noexcept : m_pOwner(other.m_pOwner), m_items(std::move(other.m_items)) {}
  XSegRefTable& operator=(XSegRefTable other) noexcept {  // the owner stays
    m_items.swap(other.m_items);
    return *this;
  }

  Segment* owningSeg() const { return m_pOwner; }
  const Items& xSegRefItems() const { return m_items; }
  void xSegRefItems(Items items) { m_items = std::move(items); }

  uint64 findOrAdd(const std::wstring& linkName, const std::wstring& targetDocGuid, const std::wstring& targetDocUrn,
                   const std::wstring& targetAssetGuid, unsigned int targetSegId);
  // False for an unknown key; the results stay as they were. The name of a link that the document lacks reads as empty.
  bool item(uint64 key, std::wstring& linkName, std::wstring& targetDocGuid, std::wstring& targetDocUrn,
            std::wstring& targetAssetGuid, unsigned int& targetSegId) const;
  // Among the links that the segment is read or written with, also the transient ones; null when there is none.
  std::shared_ptr<LinkInfo> findLink(const std::wstring& name) const;
  void renameLink(const std::wstring& name, const std::wstring& newName);  // the keys stay
  void resetUsed();                                                        // before a save
  void purgeUnused();                                                      // after it

  void load(const IBinaryReadStream* stream);
  void save(IBinaryWriteStream* stream) const;

private:
  void completeDocument(const std::wstring& linkName, std::wstring& guid, std::wstring& urn) const;

  Segment* const m_pOwner;
  Items m_items;
  mutable LockWord m_lock;
};
}
