#pragma once
// The lock guards the maps and m_source. Nobody may hold it while he calls resolvers, uses files, fires events or
// waits.
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkPersistence.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <set>
#include <shared_mutex>

namespace Qv {
class Asset;
class IBinaryReadStream;
class IBinaryWriteStream;
class Segment;
class XMLNode;
struct AssetManifest;

class LinkMgrImpl {
public:
  using ELinkType = LinkMgmtType::ELinkType;
  using EPathType = LinkMgmtType::EPathType;
  using LinkPtr = std::shared_ptr<LinkInfo>;
  using Links = LinkMgr::Links;

  static LinkMgr* get(SaveContext*);  // Made at the first use. The save context owns it.
  // The manager of the save context that is attached to the segment's asset, or else of the document.
  static LinkMgr* get(const Segment*);
  LinkMgrImpl(LinkMgr*, Document*, SaveContext*);
  ~LinkMgrImpl();

  Document* document() const { return m_pDocument; }
  SaveContext* saveContext() const { return m_pSaveContext; }
  std::wstring sourceDocPath() const;
  bool repairModeOn1() const { return m_bRepairModeOn1; }
  void repairModeOn1(bool on) { m_bRepairModeOn1 = on; }
  bool repairModeOn2() const { return m_bRepairModeOn2; }
  void repairModeOn2(bool on) { m_bRepairModeOn2 = on; }

  // Making links (LinkMgrImplCreate.cpp)
  LinkPtr createLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType, bool addUse,
                     bool persistent);
  LinkPtr createLink(const std::wstring& name, const Document* target, ELinkType, EPathType, bool addUse,
                     bool persistent);
  LinkPtr createLink(const std::wstring& name, const std::wstring& versionUrn, const std::wstring& resolvedPath,
                     ELinkType, bool addUse, bool persistent);
  LinkPtr findOrCreateLink(const Document* target, ELinkType, EPathType, bool persistent);
  // The link by which a stream refers to the target's document. If none exists, a new auxiliary link is made; as a
  // persistent link it is an indirect one.
  LinkPtr findOrCreateAuxiliaryLink(const Document* source, const Document* target, bool persistent);
  // Makes a persistent link without looking for its file. If the name is taken, that link is returned unchanged.
  LinkPtr createUnresolvedLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType, bool addUse);
  // Makes a persistent link with all data of another manager's link. It leads to the same file, which may be missing.
  // The name may be in use already. If that link leads to the same file, it is returned unchanged. If it leads to
  // another file, the copy gets another name.
  LinkPtr copyLink(const LinkInfo&, bool addUse);
  // The name that copyLink() gives the copy. The copy need not exist yet.
  std::wstring nameOfCopy(const LinkInfo&) const;
  LinkPtr updateLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType);
  LinkPtr updateLink(const std::wstring& name, const std::wstring& versionUrn, const std::wstring& resolvedPath,
                     ELinkType);

  // ---- Lookups ----
  LinkPtr linkInfo(const std::wstring& name);
  LinkPtr linkInfo(const Document* target) const;
  LinkPtr transientLinkInfo(const std::wstring& name) const { return find(m_transientLinks, name); }
  LinkPtr transientLinkInfo(const Document* target) const;
  bool holds(const LinkPtr&) const;  // true when it is one of the persistent links
  // The full path of the file that the link names. Empty when the link has only a file name, and no such file is found.
  static std::wstring originalOf(const LinkInfo&);
  // For cloud designs, whose path differs on each machine. Finds the design to which the file at `path` belongs, and
  // stores the path of its original in the link. False when the file belongs to no design.
  static bool storeDesignAt(LinkInfo&, const std::wstring& path);
  static bool leadsTo(const LinkInfo&, const Document*);  // true when the link names the original of the document
  std::wstring getLinkName(const Document* target) const;
  // The names that links have in older files.
  static std::wstring getOldLinkName(const Document* source, const Document* target, bool useVersion);
  static std::wstring getOldLinkName(const Document*, bool useVersion);
  static std::wstring getOldLinkName(const Segment* source, const Segment* target, bool useVersion);
  bool isLinkedDocumentLatest(const Document* target) const;
  bool hasLinks() const { return numLinks() != 0; }
  unsigned numLinks() const;
  unsigned numTransientLinks() const;
  Links allLinkInfos() const;
  std::vector<LinkPtr> links() const;  // The persistent links without their names. This is faster than allLinkInfos().
  Links allTransientLinkInfos() const;
  std::wstring toString() const;

  // ---- Changes ----
  void updateLinkName(const LinkPtr&, const std::wstring& newName);
  bool removeLink(const std::wstring& name, bool removeAll) { return remove(m_links, name, removeAll); }
  bool removeTransientLink(const std::wstring& name, bool removeAll) {
    return remove(m_transientLinks, name, removeAll);
  }
  // Call this for an asset that is being closed, so that the links keep the uses of its references.
  void addUsesOf(const AssetManifest&);
  static void setUnresolved(LinkInfo&);  // The link loses its target and doesn't search for another. Its paths stay.
  void rebase();                         // call this after the document has got another path

  // The indirect links, which are part of the document's state for an undo. The list is shared until one of the links
  // changes. Null means that there are none.
  using LinkList = std::shared_ptr<const std::vector<LinkPtr>>;
  LinkList indirectLinks();
  void restoreIndirectLinks(const LinkList&);
  void removeIndirectLinksNotIn(const LinkList&);
  void removeUnusedIndirectLinks();  // call this after a save has written the segments
  // Whether the document, or one below it, references a part that is missing or not opened yet. Until the part is open,
  // nobody knows which documents it references.
  bool lacksParts() const;
  static void markIndirect(LinkInfo&);
  static void describeAuxiliary(LinkInfo&, const Document* target);  // also marks a persistent link as indirect
  // Marks a link as indirect if a reference in an XML file uses it. XML files don't store the attributes of links, so
  // the mark gets lost there.
  static void restoreIndirectMark(const LinkPtr&);
  bool hasReferenceWith(const std::wstring& name) const;  // true when an asset reference of the document uses the link
  void indirectLinksChanged() { m_bIndirectLinksChanged = true; }

  // An undo stream can't refer to a persistent link by its name, since the link may be renamed or removed before the
  // undo. So these links get special names.
  std::wstring nameInHistory(const LinkPtr&);
  LinkPtr linkInHistory(const std::wstring& name) const;

  // Files (LinkMgrImplFiles.cpp). While load() reads the list of a manifest, no other thread knows the document.
  std::vector<StoredLink> linksToStore() const;
  // The number of uses of each link that belong to deleted and undone assets. These assets keep their references for an
  // undo.
  std::map<std::wstring, unsigned> usesForUndo() const;
  void save(IBinaryWriteStream*, unsigned version) const;
  void load(const IBinaryReadStream*, unsigned version, Status&);
  void save(const XMLNode& links) const;
  void load(const XMLNode& links, Status&);
  void resolveLinks(Status&);
  static std::tuple<bool, bool> readLinksFromDisk(const std::wstring& path, std::vector<LinkPtr>& links);
  static bool readVersionGuidFromDisk(const std::wstring& path, std::wstring& guid);
  bool updateLinksOnDisk(bool checkDocument);

private:
  LinkPtr find(const Links&, const std::wstring& name) const;
  LinkPtr findForRepair(const std::wstring& name);
  std::vector<LinkPtr> linksTo(const Links&, const Document* target) const;
  // The result may contain some links that wait for other documents.
  std::vector<LinkPtr> linksWaitingFor(const Links&, const Document* target) const;
  bool isTargetOf(LinkInfo&, const Document*) const;
  LinkPtr insert(Links&, const LinkPtr&);  // returns the link that has this name afterwards
  bool remove(Links&, const std::wstring& name, bool removeAll);
  LinkPtr removedLink(const std::wstring& name) const;
  void rename(const LinkPtr&, const std::wstring& newName);
  std::optional<std::set<std::wstring>> namesUsedBySegments() const;  // empty when this can't be told at the moment
  std::optional<std::set<std::wstring>> namesInUse() const;  // also includes the names that asset references use
  static bool leadToSameFile(const LinkInfo&, const LinkInfo&);
  std::wstring pathToStore(const std::wstring& path, EPathType) const;
  LinkPtr tryPath(const std::wstring& path, const Document* target, EPathType) const;
  LinkPtr addOrReuse(const LinkPtr& wanted, const Document* target, bool addUse);
  LinkPtr insertOrUse(const LinkPtr& wanted, bool addUse);
  static void setLoadedBase(LinkInfo&, const std::wstring& base, const std::wstring& asOpened);
  void addLoaded(const LinkPtr&, const std::wstring& base, const std::string& region);
  Links savedLinks() const;  // the links as they are stored in the document's package
  bool doesDocumentLinkToItself(const LinkInfo&) const;
  static void expectTarget(LinkInfo&);

  LinkMgr* const m_pLinkMgr;
  Document* const m_pDocument;
  SaveContext* const m_pSaveContext;
  std::atomic<bool> m_bRepairModeOn1;
  std::atomic<bool> m_bRepairModeOn2;
  std::atomic<bool> m_bIndirectLinksChanged = false;
  LinkList m_pIndirectLinks;      // only the thread that owns the document's transactions uses it
  std::mutex m_findOrCreateLock;  // held so that two workers of a save don't make two links to the same document

  mutable std::shared_mutex m_lock;
  Links m_links;
  Links m_transientLinks;
  Links m_linksInHistory;
  // The removed links by name. A reference that an undo brings back may still hold its link. Then that link is added to
  // m_links again.
  std::map<std::wstring, std::weak_ptr<LinkInfo>> m_removedLinks;
  mutable struct { std::wstring path, file; } m_source;  // remembers the last result of sourceDocPath()
};
}
