// Random histories of links. Components are inserted, led to other files, lost and found again, while their documents
// are edited, undone, saved, closed and opened. Each component shows the part that a model says, and its link leads
// there.
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/NamedValues.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/DataModel/Whole/Choices.h"
#include "Tests/DataModel/Whole/SaveListener.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <list>
#include <set>

namespace Qv::LinkHistory {
namespace {
using Examples::Component;
using Path = std::wstring;
struct OpenDesign;

struct Shown {
  std::string text;  // the text of the root
  struct Item {
    uint64 id = 0;
    OpenDesign* part = nullptr;  // null while the component waits for its part, and in files
  };
  std::map<std::string, Item> components;  // the keys are the names of the roots
};

struct Link {
  Path path;
  LinkMgmtType::ELinkType type{};
  LinkMgmtType::EPathType pathType{};
  std::wstring note;
  bool operator==(const Link&) const = default;
};

struct File {
  int level = 0;         // the components of a document show parts of lower levels
  unsigned lineage = 0;  // links can be led only to files of the same lineage
  Shown shown;
  std::map<std::wstring, Link> links;
};

struct LinkInMemory {
  std::shared_ptr<LinkInfo> link = {};
  Path path = {};                // the file to which the link was led
  OpenDesign* target = nullptr;  // the document that stays the link's target until the next open
};

struct OpenDesign : File {
  Document* document = nullptr;
  Path path;  // the path of the original
  bool isCopy = false;
  bool hasWindow = false;
  std::map<std::wstring, LinkInMemory> linksInMemory;
  std::set<std::wstring> waiting;  // links whose part may be closed
  std::vector<Shown> done, undone;
};

class LinkHistoryTest : public LinkedDocumentsTest,
                        public testing::WithParamInterface<bool>,
                        protected WholeTests::Choices {
protected:
  void run(unsigned seed);

private:
  std::string newText() { return std::to_string(++m_nTexts); }
  Path newPath(int level) {
    return (m_project / (next(2) == 0 ? "a" : "b") / (std::to_string(level) + "-" + newText() + ".design")).wstring();
  }
  static std::string nameOf(const Path& path) { return std::filesystem::path(path).stem().string(); }
  static std::string nameOf(const OpenDesign& open) { return nameOf(open.path) + (open.isCopy ? "*" : ""); }
  void log(const std::string& step) { m_log += "\n" + step; }
  static Segment* design(const OpenDesign& open) { return root(open.document)->segment(); }
  static StrongRef<Component> component(const OpenDesign& open, const std::string& name) {
    return design(open)->rootEntity(name);
  }
  static std::map<std::wstring, Link> linksOf(const Document*);

  OpenDesign* find(const Path&, bool isCopy);
  OpenDesign& find(Document*);
  void findNew();
  void forgetClosed();
  bool canOpen(const Path&, bool asPart);
  OpenDesign* open(const Path&);
  void close(OpenDesign&);
  void closeAll();
  void saved(const Document*);

  void make(int level);
  void insert(OpenDesign&, const std::string& name);
  void transaction(OpenDesign&);
  void replay(OpenDesign&, bool undoing);
  void save(OpenDesign&);
  void saveAs(OpenDesign&);
  static void expectAllSaved(const Status&);
  void saveCopy(OpenDesign&);
  std::shared_ptr<LinkInfo> anyLink(const OpenDesign&);
  static bool isOnlyLink(const OpenDesign&, const std::wstring& name);
  void lead(OpenDesign&);
  void renameLink(OpenDesign&);
  void note(OpenDesign&);
  void loadPart(OpenDesign&);
  void changeFiles();
  void step();
  void compareShown(OpenDesign&);
  void compareLinks(OpenDesign&);
  void compare();

  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  unsigned m_nTexts = 0;
  std::filesystem::path m_project;
  std::map<Path, File> m_files;
  std::vector<std::tuple<std::filesystem::path, Path, File>> m_stash;  // earlier versions of files
  std::list<OpenDesign> m_open;
  const WholeTests::SaveListener m_saves{[this](const Document* document) { saved(document); }};
};

std::map<std::wstring, Link> LinkHistoryTest::linksOf(const Document* document) {
  std::map<std::wstring, Link> links;
  if (const LinkMgr* const manager = LinkMgr::find(document))
    for (const auto& [name, link] : manager->allLinkInfos())
      links[name] = {link->fullToPath(), link->linkType(), link->pathType(), link->attributeValue("note")};
  return links;
}

// ---- Documents ----

// The document that an open of the path finds. When only an undo needs a document as it was, an open reads the file
// anew.
OpenDesign* LinkHistoryTest::find(const Path& path, bool isCopy) {
  const auto found = std::ranges::find_if(m_open, [&](const OpenDesign& open) {
    const DocumentImpl* const document = open.document->impl();
    return open.path == path && open.isCopy == isCopy && !document->use().hasSteppedAside() &&
           !document->use().isOutdated();
  });
  return found == m_open.end() ? nullptr : &*found;
}

// Finds the model of the document. If the document has just been opened, its model is a copy of that of its file.
OpenDesign& LinkHistoryTest::find(Document* document) {
  const auto known = std::ranges::find(m_open, document, &OpenDesign::document);
  if (known != m_open.end()) return *known;
  OpenDesign& open = m_open.emplace_back();
  open.document = document;
  open.path = LinkUtility::originalPathOf(document);
  open.isCopy = document->openedForReference();
  static_cast<File&>(open) = m_files.at(open.path);
  EXPECT_TRUE(linksOf(document) == open.links) << nameOf(open) << " has other links than its file";
  for (const auto& [name, link] : open.links) {
    open.linksInMemory[name] = {LinkMgr::get(document)->linkInfo(name), link.path};
    if (link.type == ELinkType::eDerived || !m_files.contains(link.path)) open.waiting.insert(name);
  }
  return open;
}

void LinkHistoryTest::findNew() {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) find(DocumentMgr::get()->document(i));
}

// Removes closed documents from the model. A document stays open as long as another one uses it, or has used it and may
// do so again after an undo.
void LinkHistoryTest::forgetClosed() {
  std::set<const OpenDesign*> closed;
  for (const OpenDesign& open : m_open)
    if (!DocumentMgr::get()->isValid(open.document, /*acceptOpening*/ false)) closed.insert(&open);
  for (const OpenDesign& open : m_open) {
    if (closed.contains(&open)) continue;
    std::vector<Shown> all{open.shown};
    for (const auto* const states : {&open.done, &open.undone}) all.insert(all.end(), states->begin(), states->end());
    for (const Shown& shown : all)
      for (const auto& [name, item] : shown.components)
        if (closed.contains(item.part))
          throw std::runtime_error(nameOf(open) + " has lost the part " + nameOf(*item.part));
  }
  m_open.remove_if([&](const OpenDesign& open) { return closed.contains(&open); });
}

// Whether the path can be opened now. An open copy doesn't serve as a window.
bool LinkHistoryTest::canOpen(const Path& path, bool asPart) {
  if (!m_files.contains(path)) return false;
  return find(path, asPart && GetParam()) || std::ranges::all_of(m_files[path].links, [&](const auto& one) {
           const Link& link = one.second;
           return link.type == ELinkType::eDerived ||
                  (link.type == ELinkType::eAssociative && !m_files.contains(link.path)) || canOpen(link.path, true);
         });
}

// Opens the document in a window, which holds a lock on it.
OpenDesign* LinkHistoryTest::open(const Path& path) {
  log("open " + nameOf(path));
  const bool isExpected = canOpen(path, /*asPart*/ false);
  Status status;
  Alerts alerts;
  Document* const document = DocumentMgr::get()->open(path, status);
  EXPECT_EQ(document != nullptr, isExpected) << ToHString(status.toString());
  EXPECT_EQ(alerts.take().empty(), isExpected);
  if (!document) return nullptr;
  findNew();
  OpenDesign& open = find(document);
  if (!std::exchange(open.hasWindow, true)) document->addLock(L"window");
  return &open;
}

void LinkHistoryTest::close(OpenDesign& open) {
  log("close " + nameOf(open));
  open.hasWindow = false;
  open.document->releaseLock(L"window");
  forgetClosed();
}

void LinkHistoryTest::closeAll() {
  while (std::ranges::any_of(m_open, &OpenDesign::hasWindow))
    close(*std::ranges::find_if(m_open, &OpenDesign::hasWindow));
  EXPECT_EQ(openFiles(), "");
}

void LinkHistoryTest::saved(const Document* document) {
  const auto open = std::ranges::find(m_open, document, &OpenDesign::document);
  if (open == m_open.end()) return;
  File& file = m_files[open->path] = *open;
  file.links = linksOf(document);
  for (auto& [name, item] : file.shown.components) item.part = nullptr;
}

void LinkHistoryTest::make(int level) {
  const BinaryPersistenceSwitch binary(next(4) != 0);
  OpenDesign& made = m_open.emplace_back();
  made.document = createDocument();
  made.level = level;
  made.lineage = ++m_nTexts;
  made.document->path(made.path = newPath(level));
  log("make " + nameOf(made));
  Segment* const segment = made.document->asset(0u)->segment(SegmentType::eDesign);
  segment->addRoot(Node::make(segment, ToIString(made.shown.text = newText())), "root");
  for (const char* const name : {"a", "b"}) insert(made, name);
  LinkedDocumentsTest::save(made.document);
  made.document->close();
  forgetClosed();
}

// ---- Edits ----

// Inserts a part, which is a document that the user has open, or a file.
void LinkHistoryTest::insert(OpenDesign& open, const std::string& name) {
  std::vector<Path> parts;
  for (const auto& [path, file] : m_files)
    if (file.level < open.level && canOpen(path, /*asPart*/ true)) parts.push_back(path);
  if (parts.empty()) return;
  const Path path = any(parts);
  OpenDesign* part = next(4) == 0 ? find(path, false) : nullptr;
  if (!part) {
    Status status;
    Document* const document = DocumentMgr::get()->openForReference(path, status, nullptr);
    if (!document) throw std::runtime_error(ToHString(status.toString()));
    findNew();
    part = &find(document);
  }
  constexpr ELinkType types[]{ELinkType::eAssociative, ELinkType::eRequired, ELinkType::eDerived};
  m_log += " " + name + "=" + nameOf(*part);
  const StrongRef<Component> component = Component::make(design(open), root(part->document), types[next(3)],
                                                         next(3) == 0 ? EPathType::eAbsolute : EPathType::eRelative);
  component->setValue("seen", new PassiveRef<Entity>(root(part->document)));
  design(open)->addRoot(component, name);
  open.shown.components[name] = {component->id(), part};
}

void LinkHistoryTest::transaction(OpenDesign& open) {
  log("edit " + nameOf(open));
  const Shown before = open.shown;
  root(open.document);  // the first load starts the history
  TransactionMgr* const history = open.document->transactionMgr();
  history->start(L"Edit");
  root(open.document)->name(ToIString(open.shown.text = newText()));
  for (unsigned n = next(3); n > 0; --n) {
    const std::string name(1, static_cast<char>('a' + next(3)));
    if (!open.shown.components.contains(name)) {
      insert(open, name);
    } else if (next(3) == 0) {
      m_log += " " + name;
      const EntityChange change(component(open, name).target());
    } else {
      m_log += " -" + name;
      design(open)->removeRoot(name);
      open.shown.components.erase(name);
    }
  }
  open.document->asset(0u)->markDirty(/*newRevision*/ true);
  if (next(5) == 0) {
    m_log += " aborted";
    history->abort();
    open.shown = before;
  } else {
    history->commit();
    open.done.push_back(before);
    open.undone.clear();
  }
}

void LinkHistoryTest::replay(OpenDesign& open, bool undoing) {
  std::vector<Shown>& from = undoing ? open.done : open.undone;
  if (from.empty()) return;
  log((undoing ? "undo " : "redo ") + nameOf(open));
  undoing ? open.document->transactionMgr()->undo() : open.document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.shown, from.back()));
  from.pop_back();
}

// ---- Links ----

std::shared_ptr<LinkInfo> LinkHistoryTest::anyLink(const OpenDesign& open) {
  const Asset* const asset = open.document->asset(0u);
  return asset->refdAssets() == 0 ? nullptr : asset->xAssetRef(next(asset->refdAssets()))->link();
}

// Whether no other link leads to the same part. A component that shows a part doesn't know by which of several links,
// and a save names the first.
bool LinkHistoryTest::isOnlyLink(const OpenDesign& open, const std::wstring& name) {
  const auto found = open.linksInMemory.find(name);
  if (found == open.linksInMemory.end()) return true;  // a component has just made the link
  const LinkInMemory& known = found->second;
  const auto isSame = [&](const auto& one) {
    return one.second.path == known.path || (known.target && one.second.target == known.target);
  };
  return std::ranges::count_if(open.linksInMemory, isSame) == 1;
}

// Leads a link to another file. A part that is open stays the target until the next open of the document.
void LinkHistoryTest::lead(OpenDesign& open) {
  const std::shared_ptr<LinkInfo> link = anyLink(open);
  if (!link) return;
  LinkInMemory& known = open.linksInMemory.at(link->name());
  const auto old = m_files.find(known.path);
  if (old == m_files.end() || !isOnlyLink(open, link->name())) return;
  std::vector<Path> paths;
  for (const auto& [path, file] : m_files)
    if (file.lineage == old->second.lineage) paths.push_back(path);
  log("lead the link of " + nameOf(open) + " to " + nameOf(known.path) + " to ");
  m_log += nameOf(known.path = any(paths));
  EXPECT_TRUE(LinkMgr::get(open.document)->updateLink(link->name(), known.path, link->linkType(), link->pathType()));
  open.document->markDirty(/*newVersion*/ true);
}

void LinkHistoryTest::renameLink(OpenDesign& open) {
  const std::shared_ptr<LinkInfo> link = anyLink(open);
  if (!link) return;
  log("rename a link of " + nameOf(open));
  const std::wstring former = link->name(), name = L"link" + ToIString(newText());
  LinkMgr::get(open.document)->updateLinkName(link, name);
  open.linksInMemory[name] = open.linksInMemory.extract(former).mapped();
  if (open.waiting.contains(former)) open.waiting.insert(name);
}

void LinkHistoryTest::note(OpenDesign& open) {
  const std::shared_ptr<LinkInfo> link = anyLink(open);
  if (!link || !open.document->isBinary()) return;  // XML stores no attributes of links
  log("note in " + nameOf(open));
  link->addAttribute("note", ToIString(newText()));
  open.document->markDirty(/*newVersion*/ true);
}

// Loads the parts that the components wait for. A part that was missing may be back.
void LinkHistoryTest::loadPart(OpenDesign& open) {
  for (const auto& [name, item] : open.shown.components) {
    const StrongRef<Component> waiting = component(open, name);
    const LinkInMemory& link = open.linksInMemory.at(waiting->reference()->linkName());
    // The link may know this copy or not.
    const bool isOnlyCopy = find(link.path, true) && !m_files.contains(link.path);
    if (item.part || (isOnlyCopy && !link.target)) continue;
    log("load " + name + " of " + nameOf(open));
    const bool isThere = link.target || canOpen(link.path, /*asPart*/ true);
    StrongRef<Entity> part = waiting->part();
    Status status;
    Alerts alerts;
    part.loadTarget(status);
    EXPECT_EQ(!status.isError(), isThere) << ToHString(status.toString());
    EXPECT_EQ(waiting->part().isNotNull(), isThere);
    findNew();
    return;
  }
}

// ---- Files ----

// Checks the status of a save. It must tell of changes that the save left out, to a part that an undo has brought back
// after others had opened its file.
void LinkHistoryTest::expectAllSaved(const Status& status) {
  const bool isAnyLeft = std::ranges::any_of(DocumentMgr::get()->impl()->documents(), [](const Document* document) {
    return document->impl()->use().hasSteppedAside() && document->isDirty(/*askAdapters*/ false);
  });
  EXPECT_TRUE(status.isOk() || (isAnyLeft && status.isWarning())) << ToHString(status.toString());
}

void LinkHistoryTest::save(OpenDesign& open) {
  log("save " + nameOf(open));
  Status status;
  EXPECT_TRUE(open.document->save(status));
  expectAllSaved(status);
}

// Saves the document under another name. The links of documents that use it follow, even a link that an undo may bring
// back.
void LinkHistoryTest::saveAs(OpenDesign& open) {
  const Path path = newPath(open.level);
  log("save " + nameOf(open) + " as " + nameOf(path));
  for (OpenDesign& user : m_open)
    for (auto& [name, known] : user.linksInMemory)
      if (known.link->toDocument() == open.document) known.path = path;
  open.path = path;
  Status status;
  open.document->saveAs(path, status);
  expectAllSaved(status);
}

void LinkHistoryTest::saveCopy(OpenDesign& open) {
  const Path path = newPath(open.level);
  log("save a copy of " + nameOf(open) + " as " + nameOf(path));
  Status status;
  open.document->saveCopyAs(path, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  File& file = m_files[path] = open;
  file.lineage = ++m_nTexts;
  file.links = linksOf(open.document);
  for (auto& [name, item] : file.shown.components) item.part = nullptr;
}

// Copies a file that nobody edits, keeps it for later, deletes it, or replaces it by an earlier version.
void LinkHistoryTest::changeFiles() {
  const unsigned kind = next(4);
  if (kind == 0 && !m_stash.empty()) {
    const auto [stashed, path, file] = any(m_stash);
    if (find(path, false)) return;
    log("bring back " + nameOf(path));
    std::filesystem::copy_file(stashed, path, std::filesystem::copy_options::overwrite_existing);
    m_files[path] = file;
    return;
  }
  const auto [path, file] = any(m_files);
  if (find(path, false)) return;
  if (kind == 1) {
    const Path copy = std::filesystem::path(path).replace_filename(newText() + ".design").wstring();
    log("copy the file " + nameOf(path) + " to " + nameOf(copy));
    std::filesystem::copy_file(path, copy);
    m_files[copy] = file;
    return;
  }
  log("keep " + nameOf(path));
  const std::filesystem::path stashed = m_project / newText();
  std::filesystem::copy_file(path, stashed);
  m_stash.emplace_back(stashed, path, file);
  if (kind == 2) return;
  m_log += ", and delete it";
  std::filesystem::remove(path);
  m_files.erase(path);
}

// ---- Comparing ----

// Each link must lead where it was led, and its reference must keep the part open to which it led then.
void LinkHistoryTest::compareLinks(OpenDesign& open) {
  const Asset* const asset = open.document->asset(0u);
  for (unsigned i = 0; i < asset->refdAssets(); ++i) {
    const XAssetRef& reference = *asset->xAssetRef(i);
    const std::wstring& name = reference.linkName();
    ASSERT_TRUE(reference.link());
    OpenDesign* const target = reference.target() ? &find(reference.target()->document()) : nullptr;
    LinkInMemory& known = open.linksInMemory[name];
    // A component has made the link.
    if (target && known.link != reference.link()) known = {reference.link(), target->path};
    EXPECT_EQ(reference.link()->fullToPath(), known.path);
    EXPECT_TRUE(target || open.waiting.contains(name)) << nameOf(known.path) << " is closed";
    if (!target) continue;
    EXPECT_EQ(known.target ? known.target->path : known.path, target->path);
    known.target = target;
  }
  const std::map<std::wstring, Link> links = linksOf(open.document);
  EXPECT_EQ(links.size(), asset->refdAssets());
  std::erase_if(open.linksInMemory, [&](const auto& one) { return one.second.target && !links.contains(one.first); });
}

// Compares the components with the model. A look at a component may make its reference keep the part open.
void LinkHistoryTest::compareShown(OpenDesign& open) {
  if (!open.document->asset(0u)->fullyInitialized()) return;
  EXPECT_EQ(ToHString(root(open.document)->name()), open.shown.text);
  EXPECT_EQ(design(open)->entities(), 1 + open.shown.components.size());
  for (auto& [name, item] : open.shown.components) {
    const StrongRef<Component> shown = component(open, name);
    ASSERT_TRUE(shown && shown->reference()) << name;
    EXPECT_EQ(shown->id(), item.id);
    const Entity* const part = shown->part().target();
    if (part && !item.part) item.part = &find(part->segment()->document());
    const Asset* const asset = part ? part->asset() : nullptr;
    EXPECT_EQ(asset, item.part ? item.part->document->asset(0u) : nullptr) << name;
    const PassiveRef<Entity>& seen = *shown->getValue<PassiveRef<Entity>>("seen");
    // The component may also have followed its link to another file.
    const bool waits = seen.xSegRef() && seen.xSegRef()->linkInfo();
    EXPECT_TRUE(waits || !part || seen.target()) << name;
    if (!isOnlyLink(open, shown->reference()->linkName())) continue;
    const Asset* const target = shown->reference()->target();
    EXPECT_EQ(asset, target && target->fullyInitialized() ? target : nullptr) << name;
  }
}

void LinkHistoryTest::compare() {
  findNew();
  for (OpenDesign& open : m_open) {
    SCOPED_TRACE(nameOf(open));
    compareShown(open);
    if (!HasFailure()) compareLinks(open);
  }
}

void LinkHistoryTest::step() {
  std::vector<OpenDesign*> windows;
  for (OpenDesign& open : m_open)
    if (open.hasWindow) windows.push_back(&open);
  if (next(2 + 3 * windows.size()) < 2) {
    open(any(m_files).first);
    return;
  }
  if (next(8) == 0) return changeFiles();
  OpenDesign& one = *any(windows);
  const unsigned choice = next(24);
  if (choice < 8) return transaction(one);
  if (choice < 12) return replay(one, /*undoing*/ choice < 11);
  if (choice < 14) return save(one);
  if (choice < 15) return saveAs(one);
  if (choice < 16) return saveCopy(one);
  if (choice < 18) return lead(one);
  if (choice < 19) return next(2) == 0 ? note(one) : renameLink(one);
  if (choice < 21) return loadPart(one);
  close(one);
}

void LinkHistoryTest::run(unsigned seed) {
  m_random.seed(seed);
  m_nTexts = 0;
  m_project = std::filesystem::canonical(folder()) / std::to_string(seed);
  for (const char* const name : {"a", "b"}) create_directories(m_project / name);
  m_files.clear();
  m_stash.clear();
  m_open.clear();
  m_log = "seed " + std::to_string(seed);
  for (const int level : {0, 0, 1, 2}) make(level);
  for (int i = 0; i < 100 && !HasFailure(); ++i) {
    step();
    compare();
  }
  if (HasFailure()) return;
  closeAll();
  for (const auto& [path, file] : std::map(m_files)) {
    if (HasFailure()) return;
    if (OpenDesign* const last = open(path)) root(last->document);
    compare();
    closeAll();
  }
  std::filesystem::remove_all(m_project);
}

INSTANTIATE_TEST_SUITE_P(, LinkHistoryTest, testing::Bool(),
                         [](const testing::TestParamInfo<bool>& test) { return test.param ? "copies" : "inPlace"; });

TEST_P(LinkHistoryTest, LinksLeadWhereTheyWereLed) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(40); ++seed) {
    EXPECT_NO_THROW(run(seed));
    ASSERT_FALSE(HasFailure()) << m_log;
  }
}
}
}
