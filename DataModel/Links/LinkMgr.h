#pragma once
// The links of one document, by name.
#include <memory>
#include <string>
#include <unordered_map>

namespace Qv {
class Document;
class LinkInfo;
class LinkMgrImpl;

class LinkMgr {
public:
  using Links = std::unordered_map<std::wstring, std::shared_ptr<LinkInfo>>;

  static LinkMgr* get(Document*);         // made on first use; the document owns it
  static LinkMgr* find(const Document*);  // null when there is none
  ~LinkMgr();
  LinkMgr(const LinkMgr&) = delete;
  LinkMgr& operator=(const LinkMgr&) = delete;

  LinkMgrImpl* impl() const { return m_pImpl; }
  Document* document() const;

  // Persistent links are stored in the document's manifest.
  std::shared_ptr<LinkInfo> linkInfo(const std::wstring& name) const;
  std::shared_ptr<LinkInfo> linkInfo(const Document* target) const;  // while that is open
  const Links& allLinkInfos() const;
  unsigned numLinks() const;
  bool hasLinks() const { return numLinks() != 0; }
  bool removeLink(const std::wstring& name, bool removeAll);  // else one use of it; false without such a link

private:
  explicit LinkMgr(Document*);

  LinkMgrImpl* m_pImpl;
};
}
