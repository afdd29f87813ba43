#pragma once
// The links of one document or of one save context, by name. Persistent links are stored in the document's manifest;
// transient ones live in memory only. Any thread may use a manager. No operation but a rename marks the document dirty.
#include "DataModel/Links/LinkMgmtType.h"

#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

namespace Qv {
class Document;
class LinkInfo;
class LinkMgrImpl;
class SaveContext;
class Status;

class LinkMgr {
public:
  using ELinkType = LinkMgmtType::ELinkType;
  using EPathType = LinkMgmtType::EPathType;
  using Links = std::map<std::wstring, std::shared_ptr<LinkInfo>>;

  static LinkMgr* get(Document*);         // Made on first use; the document owns it.
  static LinkMgr* find(const Document*);  // Null when the document has none.
  ~LinkMgr();
  LinkMgr(const LinkMgr&) = delete;
  LinkMgr& operator=(const LinkMgr&) = delete;

  LinkMgrImpl* impl() const { return m_pImpl; }
  Document* document() const;        // Null for the manager of a save context.
  SaveContext* saveContext() const;  // Null for the manager of a document.
  // The base of the links: the real path of the document's original, or of what the save context writes.
  std::wstring sourceDocPath() const;
  // In the first repair mode a link is also found by a part of its name, in the second one by its lineage.
  bool repairModeOn1() const;
  void repairModeOn1(bool);
  bool repairModeOn2() const;
  void repairModeOn2(bool);

  // Making links. A new link has one use. A link of that name to the same file is used again, and gets one more use if
  // `addUse` says so. Null, with nothing changed, when the name leads to another file, or when the link is persistent
  // and local and its file cannot be found. A target that is open as a copy needs no file.
  std::shared_ptr<LinkInfo> createLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType,
                                       bool addUse, bool persistent);
  std::shared_ptr<LinkInfo> createLink(const std::wstring& name, const Document* target, ELinkType, EPathType,
                                       bool addUse, bool persistent);
  std::shared_ptr<LinkInfo> createLink(const std::wstring& name, const std::wstring& versionUrn,
                                       const std::wstring& resolvedPath, ELinkType, bool addUse, bool persistent);

  // Lookups answer null when there is no such link. Among several links to a document the first name wins.
  std::shared_ptr<LinkInfo> linkInfo(const std::wstring& name) const;
  std::shared_ptr<LinkInfo> linkInfo(const Document* target) const;
  std::shared_ptr<LinkInfo> transientLinkInfo(const std::wstring& name) const;
  std::wstring getLinkName(const Document* target) const;  // of the link to it, or else a new one
  bool isLinkedDocumentLatest(const Document* target) const;
  bool hasLinks() const { return numLinks() != 0; }
  unsigned numLinks() const;
  unsigned numTransientLinks() const;
  // These two answer copies, so the links may change while the caller walks them.
  Links allLinkInfos() const;
  Links allTransientLinkInfos() const;
  void allLinkNames(std::vector<std::wstring>& names) const;  // Both append to the names.
  void allTransientLinkNames(std::vector<std::wstring>& names) const;
  std::wstring toString() const;

  // Leads a persistent link to another file or cloud version. Null when the link or the target cannot be found. The
  // next open shows the new part. A reference that is removed before that, and comes back with an undo, gets a link to
  // the part that it had.
  std::shared_ptr<LinkInfo> updateLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType);
  std::shared_ptr<LinkInfo> updateLink(const std::wstring& name, const std::wstring& versionUrn, ELinkType);
  // Renames a persistent link, on the UI thread. Assets that use the name are loaded and marked dirty. A name that a
  // link to another file has is refused, and so is every name while the document has closed assets.
  void updateLinkName(const std::shared_ptr<LinkInfo>&, const std::wstring& newName);
  // Takes one use away, or all of them; a link without a use leaves the manager. False when there is no such link.
  bool removeLink(const std::wstring& name, bool removeAll);
  bool removeTransientLink(const std::wstring& name, bool removeAll);

  // Finds the files of the persistent links. A missing one is an error for a required link, and a warning for an
  // associative one.
  void resolveLinks(Status&);
  LinkMgmtType::ELinkStatus resolutionStatus() const;

  // Appends the links that a binary file stores, without opening it as a document. They belong to no manager.
  static bool readLinksFromDisk(const std::wstring& path, std::vector<std::shared_ptr<LinkInfo>>& links);
  // The same. The second answer is false for a zip package that holds no readable manifest.
  static std::tuple<bool, bool> readLinksFromDiskAndIfValidOrvidaFile(const std::wstring& path,
                                                                      std::vector<std::shared_ptr<LinkInfo>>& links);
  // Rewrites the list of links in the document's file. False, with the file as it was, when the document is dirty, is
  // being saved or has no file, or when the file cannot be rewritten or was changed by another program.
  bool updateLinksOnDisk(bool checkDocument) const;

private:
  friend class LinkMgrImpl;
  LinkMgr(Document*, SaveContext*);

  LinkMgrImpl* m_pImpl;
};
}
