#pragma once
// The links of one document or one save context, by name. Persistent links are stored in the document's manifest.
// Transient links exist only in memory. Any thread may use a manager. Only renaming a link marks the document as dirty.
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

  static LinkMgr* get(Document*);         // Made at the first use. The document owns it.
  static LinkMgr* find(const Document*);  // null when the document has no manager yet
  ~LinkMgr();
  LinkMgr(const LinkMgr&) = delete;
  LinkMgr& operator=(const LinkMgr&) = delete;

  LinkMgrImpl* impl() const { return m_pImpl; }
  Document* document() const;        // null for the manager of a save context
  SaveContext* saveContext() const;  // null for the manager of a document
  // The base of relative links: the real path of the document's original, or of the file that the save context writes.
  std::wstring sourceDocPath() const;
  // In the first repair mode, links are also found by a part of their name. In the second, also by their lineage.
  bool repairModeOn1() const;
  void repairModeOn1(bool);
  bool repairModeOn2() const;
  void repairModeOn2(bool);

  // Making links. If a link with this name leads to the same file already, that link is returned. With `addUse` it gets
  // one more use. A new link has one use. The result is null, and nothing changes, when the name belongs to a link to
  // another file. It is also null when a persistent link to a local file is wanted and that file can't be found. If the
  // target is open as a copy, its original may be missing.
  std::shared_ptr<LinkInfo> createLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType,
                                       bool addUse, bool persistent);
  std::shared_ptr<LinkInfo> createLink(const std::wstring& name, const Document* target, ELinkType, EPathType,
                                       bool addUse, bool persistent);
  std::shared_ptr<LinkInfo> createLink(const std::wstring& name, const std::wstring& versionUrn,
                                       const std::wstring& resolvedPath, ELinkType, bool addUse, bool persistent);

  // These return null when there is no such link. If several links lead to the document, the one with the first name is
  // returned.
  std::shared_ptr<LinkInfo> linkInfo(const std::wstring& name) const;
  std::shared_ptr<LinkInfo> linkInfo(const Document* target) const;
  std::shared_ptr<LinkInfo> transientLinkInfo(const std::wstring& name) const;
  // The name of the link to the target, or a new name if there is no link.
  std::wstring getLinkName(const Document* target) const;
  bool isLinkedDocumentLatest(const Document* target) const;
  bool hasLinks() const { return numLinks() != 0; }
  unsigned numLinks() const;
  unsigned numTransientLinks() const;
  // These two return copies. So the links may change while the caller walks through them.
  Links allLinkInfos() const;
  Links allTransientLinkInfos() const;
  void allLinkNames(std::vector<std::wstring>& names) const;  // both add to `names`
  void allTransientLinkNames(std::vector<std::wstring>& names) const;
  std::wstring toString() const;

  // Leads a persistent link to another file or cloud version. Null when the link or the file can't be found. The next
  // open shows the new part. If a reference is removed before that and an undo brings it back, it gets a link to its
  // former part.
  std::shared_ptr<LinkInfo> updateLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType);
  std::shared_ptr<LinkInfo> updateLink(const std::wstring& name, const std::wstring& versionUrn, ELinkType);
  // Renames a persistent link. Only for the UI thread. Assets that use the link are loaded and marked dirty. Refused
  // when a link to another file has the name, and while the document has closed assets.
  void updateLinkName(const std::shared_ptr<LinkInfo>&, const std::wstring& newName);
  // Removes one use, or all uses. A link without a use is removed from the manager. False when there is no such link.
  bool removeLink(const std::wstring& name, bool removeAll);
  bool removeTransientLink(const std::wstring& name, bool removeAll);

  // Finds the files of the persistent links. If a file is missing, that is an error for a required link, and a warning
  // for an associative link.
  void resolveLinks(Status&);
  LinkMgmtType::ELinkStatus resolutionStatus() const;

  // Adds the links that are stored in a binary file, without opening it as a document. These links have no manager.
  static bool readLinksFromDisk(const std::wstring& path, std::vector<std::shared_ptr<LinkInfo>>& links);
  // Does the same. The second result is false for a zip package without a readable manifest.
  static std::tuple<bool, bool> readLinksFromDiskAndIfValidOrvidaFile(const std::wstring& path,
                                                                      std::vector<std::shared_ptr<LinkInfo>>& links);
  // Writes the present links into the document's file. The result is false, and the file stays as it was, when the
  // document is dirty, is being saved or has no file, and when the file can't be written or was changed by another
  // program.
  bool updateLinksOnDisk(bool checkDocument) const;

private:
  friend class LinkMgrImpl;
  LinkMgr(Document*, SaveContext*);

  LinkMgrImpl* m_pImpl;
};
}
