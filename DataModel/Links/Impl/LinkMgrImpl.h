#pragma once
// The lock guards the maps and the source's path: resolvers, files, events and waits all stay outside it.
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

  static LinkMgr* get(SaveContext*);    // Made on first use; the context owns it.
  static LinkMgr* get(const Segment*);  // of the save context of its asset, or else of its document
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
  // The link by which a stream names the target's document: the one that exists, else a new auxiliary one. Its
  // persistent form is an indirect link.
  LinkPtr findOrCreateAuxiliaryLink(const Document* source, const Document* target, bool persistent);
  // A persistent link to a file that nobody has looked for. A link that has the name already is answered as it is.
  LinkPtr createUnresolvedLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType, bool addUse);
  // A persistent link with all that a link of another manager has, leading to the same file from this manager's base.
  // It serves missing targets too. A link that has the name already is answered as it is, unless it leads to another
  // file: then the copy gets a name of its own.
  LinkPtr copyLink(const LinkInfo&, bool addUse);
  std::wstring nameOfCopy(const LinkInfo&) const;  // Also before there is one.
  LinkPtr updateLink(const std::wstring& name, const std::wstring& path, ELinkType, EPathType);
  LinkPtr updateLink(const std::wstring& name, const std::wstring& versionUrn, const std::wstring& resolvedPath,
                     ELinkType);

  // Lookups
  LinkPtr linkInfo(const std::wstring& name);
  LinkPtr linkInfo(const Document* target) const;
  LinkPtr transientLinkInfo(const std::wstring& name) const { return find(m_transientLinks, name); }
  LinkPtr transientLinkInfo(const Document* target) const;
  bool holds(const LinkPtr&) const;  // Whether it is one of the persistent links.
  // The full path of the file that the link names. Empty when it knows only a name, by which no file is found.
  static std::wstring originalOf(const LinkInfo&);
  // Cloud designs lie elsewhere on each machine, so a link stores the original of the file that was found for it. False
  // when that file belongs to no design.
  static bool storeDesignAt(LinkInfo&, const std::wstring& path);
  static bool leadsTo(const LinkInfo&, const Document*);  // Whether the link names the original of the document.
  std::wstring getLinkName(const Document* target) const;
  // The names that older files gave their links.
  static std::wstring getOldLinkName(const Document* source, const Document* target, bool useVersion);
  static std::wstring getOldLinkName(const Document*, bool useVersion);
  static std::wstring getOldLinkName(const Segment* source, const Segment* target, bool useVersion);
  bool isLinkedDocumentLatest(const Document* target) const;
  bool hasLinks() const { return numLinks() != 0; }
  unsigned numLinks() const;
  unsigned numTransientLinks() const;
  Links allLinkInfos() const;
  std::vector<LinkPtr> links() const;  // The same without the names, for what visits them often.
  Links allTransientLinkInfos() const;
  std::wstring toString() const;

  // Changes
  void updateLinkName(const LinkPtr&, const std::wstring& newName);
  bool removeLink(const std::wstring& name, bool removeAll) { return remove(m_links, name, removeAll); }
  bool removeTransientLink(const std::wstring& name, bool removeAll) {
    return remove(m_transientLinks, name, removeAll);
  }
  void addUsesOf(const AssetManifest&);  // For an asset that from now on only the package has.
  static void setUnresolved(LinkInfo&);  // It loses its target and finds none again, but keeps its paths.
  void rebase();                         // After the document has got another path.

  // The indirect links, for the document's history. The list is shared until one of them changes; null means none.
  using LinkList = std::shared_ptr<const std::vector<LinkPtr>>;
  LinkList indirectLinks();
  void restoreIndirectLinks(const LinkList&);
  void removeIndirectLinksNotIn(const LinkList&);
  void removeUnusedIndirectLinks();  // After the segments of a save are written.
  // Whether a part is missing or not opened yet, of the document or below it. Until it is there, nothing tells which
  // documents it leads to.
  bool lacksParts() const;
  static void markIndirect(LinkInfo&);
  static void describeAuxiliary(LinkInfo&, const Document* target);  // Marks a persistent one as indirect.
  // For a link that a reference in XML names. That form stores no attributes, so nothing else tells an indirect link.
  static void restoreIndirectMark(const LinkPtr&);
  bool hasReferenceWith(const std::wstring& name) const;  // Whether an asset reference of the document uses that link.
  void indirectLinksChanged() { m_bIndirectLinksChanged = true; }

  // Undo streams name persistent links in a way of their own, since one may be renamed or removed before the undo.
  std::wstring nameInHistory(const LinkPtr&);
  LinkPtr linkInHistory(const std::wstring& name) const;

  // Files (LinkMgrImplFiles.cpp). The list in a manifest is read while nobody else knows the document.
  std::vector<StoredLink> linksToStore() const;
  // How many uses of each link belong to deleted and undone assets, which keep their references for an undo.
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
  std::vector<LinkPtr> linksWaitingFor(const Links&, const Document* target) const;  // Also a few that wait for others.
  bool isTargetOf(LinkInfo&, const Document*) const;
  LinkPtr insert(Links&, const LinkPtr&);  // Answers the link that has the name afterwards.
  bool remove(Links&, const std::wstring& name, bool removeAll);
  LinkPtr removedLink(const std::wstring& name) const;
  void rename(const LinkPtr&, const std::wstring& newName);
  std::optional<std::set<std::wstring>> namesUsedBySegments() const;  // No value while that cannot be told.
  std::optional<std::set<std::wstring>> namesInUse() const;           // Also those that asset references use.
  static bool leadToSameFile(const LinkInfo&, const LinkInfo&);
  std::wstring pathToStore(const std::wstring& path, EPathType) const;
  LinkPtr tryPath(const std::wstring& path, const Document* target, EPathType) const;
  LinkPtr addOrReuse(const LinkPtr& wanted, const Document* target, bool addUse);
  LinkPtr insertOrUse(const LinkPtr& wanted, bool addUse);
  static void setLoadedBase(LinkInfo&, const std::wstring& base, const std::wstring& asOpened);
  void addLoaded(const LinkPtr&, const std::wstring& base, const std::string& region);
  Links savedLinks() const;  // As the document's package has them.
  bool doesDocumentLinkToItself(const LinkInfo&) const;
  static void expectTarget(LinkInfo&);

  LinkMgr* const m_pLinkMgr;
  Document* const m_pDocument;
  SaveContext* const m_pSaveContext;
  std::atomic<bool> m_bRepairModeOn1;
  std::atomic<bool> m_bRepairModeOn2;
  std::atomic<bool> m_bIndirectLinksChanged = false;
  LinkList m_pIndirectLinks;      // Only the thread of the document's transactions uses it.
  std::mutex m_findOrCreateLock;  // Two workers of a save must not make two links to one document.

  mutable std::shared_mutex m_lock;
  Links m_links;
  Links m_transientLinks;
  Links m_linksInHistory;
  // By name. The references that an undo brings back may still hold their link, which then becomes one of m_links
  // again.
  std::map<std::wstring, std::weak_ptr<LinkInfo>> m_removedLinks;
  mutable struct { std::wstring path, file; } m_source;  // What sourceDocPath() has looked up last.
};
}
