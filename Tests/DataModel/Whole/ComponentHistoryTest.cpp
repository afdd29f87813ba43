// A random history of assemblies whose components come and go. They are inserted from closed parts, from the windows of
// parts and from copies, and are deleted, pasted, undone and redone. Assets are closed one by one. Each component
// always shows what a model says. In AssemblyHistoryTest, by contrast, parts stay, and each is a single document.
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Whole/Choices.h"
#include "Tests/DataModel/Whole/SaveListener.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <array>
#include <list>
#include <set>

namespace Qv::WholeTests {
namespace {
using EntityTests::Node;
using Examples::Component;
struct OpenDesign;

// A root entity: a body, or a component, which shows an item of another document.
struct Shape {
  uint64 id = 0;
  std::string text = {};       // of a body
  std::wstring partPath = {};  // only for a component in a file
  OpenDesign* part = nullptr;  // only for a component in memory
  unsigned partAsset = 0;
  uint64 partId = 0;

  bool isComponent() const { return part || !partPath.empty(); }
  bool operator==(const Shape&) const = default;
};
using Shapes = std::map<std::string, Shape>;  // the keys are the names of the roots
using Shown = std::array<Shapes, 2>;          // by asset
bool contains(const Shapes& shapes, uint64 id) {
  return std::ranges::any_of(shapes, [&](const auto& one) { return one.second.id == id; });
}
constexpr std::array assetNames{L"A", L"B"};

struct Design {
  int level = 0;  // the components of a document show parts of lower levels
  Shown shown;
  std::set<std::pair<unsigned, uint64>> lost;  // components that may have lost their part, by asset and id
};

struct OpenDesign : Design {
  Document* document = nullptr;
  std::wstring path;    // the path of the original
  bool isCopy = false;  // opened from "_XRef_"
  bool hasWindow = false;
  bool isGivenUp = false;          // the user has closed the document, and saw it nowhere else
  Design stored;                   // the contents of its package, which is a backup until a recovered document is saved
  std::array<bool, 2> isClosed{};  // the contents of a closed asset are those in `stored`
  bool hasMovedPart = false;       // true when a part has moved since the document was stored
  std::vector<Shown> done, undone;

  bool hasClosedAsset() const { return isClosed[0] || isClosed[1]; }
  bool has(unsigned asset, uint64 id) const { return !isClosed[asset] && contains(shown[asset], id); }
  bool mayLackPart(unsigned asset, const Shape& shape) const {
    return shape.isComponent() &&
           (lost.contains({asset, shape.id}) || !shape.part || !shape.part->has(shape.partAsset, shape.partId));
  }
  // Whether a component that is saved now finds the entity again. No save writes a copy, nor a document that the user
  // has closed. In those, the component finds only what the file has.
  bool isFoundAgain(unsigned asset, uint64 id) const {
    return has(asset, id) && (!document->isReadOnlyRefdDoc() || contains(stored.shown[asset], id));
  }
  Design asFile() const {
    Design file = *this;
    for (unsigned asset = 0; asset < 2; ++asset)
      for (auto& [name, shape] : file.shown[asset]) {
        if (!shape.part) continue;
        if (!shape.part->isFoundAgain(shape.partAsset, shape.partId)) file.lost.emplace(asset, shape.id);
        shape.partPath = std::exchange(shape.part, nullptr)->path;
      }
    return file;
  }
};

class ComponentHistoryTest : public BackupsTest, public testing::WithParamInterface<bool>, protected Choices {
protected:
  void run(unsigned seed);

private:
  std::string newText() { return std::to_string(++m_nTexts); }
  std::wstring newPath(int level) {
    return (m_project / (std::to_string(level) + "-" + newText() + ".design")).wstring();
  }
  static std::string nameOf(const Document& document) {
    return std::filesystem::path(document.originalPath()).stem().string() + (document.openedForReference() ? "*" : "");
  }
  static std::string nameOf(const OpenDesign& open) {
    return std::filesystem::path(open.path).stem().string() + (open.isCopy ? "*" : "");
  }
  void log(const std::string& step, const OpenDesign& open) { m_log += "\n" + step + " " + nameOf(open); }
  static Segment* design(const OpenDesign&, unsigned asset);  // this loads the asset

  // Documents
  void make(int level);
  OpenDesign& find(Document*);
  OpenDesign* findPart(const OpenDesign&, unsigned asset, const Shape&);
  bool isSeen(const OpenDesign&) const;
  OpenDesign& open(const std::wstring& path);
  void close(OpenDesign&);
  void closeAll();
  void closeAsset(OpenDesign&, unsigned asset);
  void forgetClosed();
  void saved(const Document*);
  void save(OpenDesign&);
  void saveAs(OpenDesign&);
  void saveCopy(OpenDesign&);
  void documentAutoSavedInBackground(AutoSaveEvent*) override;
  void backUp(const OpenDesign&);
  void crashAndRecover();

  // Edits
  void addBody(OpenDesign&, unsigned asset, const std::string& name);
  void insert(OpenDesign&, unsigned asset, const std::string& name);
  bool paste(OpenDesign&, unsigned asset, const std::string& name);
  static bool canTakeBack(const OpenDesign&, const Shown&);
  void transaction(OpenDesign&);
  void replay(OpenDesign&, bool undoing);
  void copy(OpenDesign&, unsigned asset);
  void step();

  // Comparing
  void compareReferences(const OpenDesign&, unsigned asset) const;
  std::string found(const Entity*) const;
  static std::string expected(const Shape&);
  void compare() const;

  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  unsigned m_nTexts = 0;
  std::filesystem::path m_project;
  std::map<std::wstring, Design> m_files, m_backups;  // the keys are the paths of the documents
  std::list<OpenDesign> m_open;
  struct {
    Shape shape;
    Segment* segment = nullptr;
    CloningContext context = {};
    int level = 0;
  } m_clipboard;
  const SaveListener m_saves{[this](const Document* document) { saved(document); }};
};

Segment* ComponentHistoryTest::design(const OpenDesign& open, unsigned asset) {
  Status status;
  Asset* const loaded = open.document->asset(assetNames[asset]);
  loaded->fullyInitializeIfNeeded(status);
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
  return loaded->segment(SegmentType::eDesign);
}

// ---- Documents ----

void ComponentHistoryTest::make(int level) {
  Status status;
  OpenDesign made;
  made.level = level;
  made.document = createDocument();
  made.document->asset(0u)->rename(status, assetNames[0]);
  createAsset(made.document, assetNames[1]);
  for (const unsigned asset : {0, 1}) addBody(made, asset, "root");
  made.document->path(made.path = newPath(level));
  BackupsTest::save(made.document);
  m_files[made.path] = made.asFile();
  EXPECT_TRUE(made.document->close());
}

// Finds the model of the document. If the document has just been opened, its model is a copy of that of its file.
OpenDesign& ComponentHistoryTest::find(Document* document) {
  const auto known = std::ranges::find(m_open, document, &OpenDesign::document);
  if (known != m_open.end()) return *known;
  OpenDesign& open = m_open.emplace_back();
  open.document = document;
  open.path = document->originalPath();
  open.isCopy = document->openedForReference();
  open.stored = (document->isRecoveredFile() ? m_backups : m_files).at(open.path);
  static_cast<Design&>(open) = open.stored;
  for (const unsigned asset : {0, 1})
    for (auto& [name, shape] : open.shown[asset])
      if (shape.isComponent() && !(shape.part = findPart(open, asset, shape))) open.lost.emplace(asset, shape.id);
  return open;
}

// The part that the component shows. Null when the component waits for its part, which it may lose.
OpenDesign* ComponentHistoryTest::findPart(const OpenDesign& open, unsigned asset, const Shape& shape) {
  const Asset* const source = open.document->asset(assetNames[asset]);
  for (unsigned i = 0; i < source->refdAssets(); ++i)
    if (const Asset* const target = source->refdAsset(i);
        target && target->name() == assetNames[shape.partAsset] && target->document()->originalPath() == shape.partPath)
      return &find(target->document());
  const auto hasClosedIt = [&](const OpenDesign& part) {
    return part.path == shape.partPath && part.isClosed[shape.partAsset];
  };
  if (!open.lost.contains({asset, shape.id}) && std::ranges::none_of(m_open, hasClosedIt))
    throw std::runtime_error(nameOf(open) + " lacks the part " + ToHString(shape.partPath));
  return nullptr;
}

// Whether the user sees the document, in its own window or in that of a document that shows it.
bool ComponentHistoryTest::isSeen(const OpenDesign& open) const {
  const auto showsIt = [&](const OpenDesign& other) {
    return std::ranges::any_of(other.shown, [&](const Shapes& shapes) {
      return std::ranges::any_of(shapes, [&](const auto& one) { return one.second.part == &open; });
    });
  };
  return open.hasWindow ||
         std::ranges::any_of(m_open, [&](const OpenDesign& other) { return showsIt(other) && isSeen(other); });
}

// Opens the document in a window, which holds a lock on it.
OpenDesign& ComponentHistoryTest::open(const std::wstring& path) {
  const bool isNew = std::ranges::none_of(
      m_open, [&](const OpenDesign& one) { return one.path == path && !one.isCopy && !one.isGivenUp; });
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status);
  if (!document || status.isError()) throw std::runtime_error(ToHString(status.toString()));
  OpenDesign& open = find(document);
  if (isNew && !open.hasMovedPart && open.asFile().shown != m_files.at(path).shown)
    throw std::runtime_error(nameOf(open) + " opens with changes that were given up");
  if (!std::exchange(open.hasWindow, true)) document->addLock(L"window");
  open.isGivenUp = false;
  log("open", open);
  return open;
}

void ComponentHistoryTest::close(OpenDesign& open) {
  log("close", open);
  open.hasWindow = false;
  open.isGivenUp = !isSeen(open);
  open.document->releaseLock(L"window");
  forgetClosed();
}

void ComponentHistoryTest::closeAll() {
  while (std::ranges::any_of(m_open, &OpenDesign::hasWindow))
    close(*std::ranges::find_if(m_open, &OpenDesign::hasWindow));
  EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
}

// Removes closed documents from the model. A document stays open as long as another one uses it, or has used it and may
// do so again after an undo.
void ComponentHistoryTest::forgetClosed() {
  std::set<const OpenDesign*> closed;
  for (const OpenDesign& open : m_open)
    if (!DocumentMgr::get()->isValid(open.document, /*acceptOpening*/ false)) closed.insert(&open);
  for (const OpenDesign& open : m_open) {
    if (closed.contains(&open)) {
      EXPECT_FALSE(open.hasWindow);
      continue;
    }
    std::vector<Shown> all{open.shown};
    for (const auto* const states : {&open.done, &open.undone}) all.insert(all.end(), states->begin(), states->end());
    for (const Shown& shown : all)
      for (const Shapes& shapes : shown)
        for (const auto& [name, shape] : shapes)
          if (closed.contains(shape.part))
            throw std::runtime_error(nameOf(open) + " has lost the part " + nameOf(*shape.part));
  }
  m_open.remove_if([&](const OpenDesign& open) { return closed.contains(&open); });
}

// Closes an asset. From then on it is as the document was last saved, and the history ends.
void ComponentHistoryTest::closeAsset(OpenDesign& open, unsigned asset) {
  if (open.hasClosedAsset() || open.hasMovedPart) return;
  Asset* const closing = open.document->asset(assetNames[asset]);
  if (closing->lockCount() != 0) return;
  EXPECT_TRUE(closing->close());
  log("close the asset " + std::to_string(asset) + " of", open);
  open.isClosed[asset] = true;
  open.shown[asset] = open.stored.shown[asset];
  open.done.clear();
  open.undone.clear();
  forgetClosed();
}

void ComponentHistoryTest::saved(const Document* document) {
  const auto open = std::ranges::find(m_open, document, &OpenDesign::document);
  if (open == m_open.end()) return;
  m_files[open->path] = open->stored = open->asFile();
  open->hasMovedPart = false;
}

// Saves the document. The model expects every edit in the file, even if the library has seen no need to write one.
void ComponentHistoryTest::save(OpenDesign& open) {
  log("save", open);
  Status status;
  EXPECT_TRUE(open.document->save(status));
  EXPECT_FALSE(status.isError()) << ToHString(status.toString());
  saved(open.document);
}

// Saves the document under another name. The links of documents that use it follow, and their next save stores that
// once they are marked. The model doesn't know whether a closed asset still shares the links.
void ComponentHistoryTest::saveAs(OpenDesign& open) {
  if (std::ranges::any_of(m_open, &OpenDesign::hasClosedAsset)) return;
  log("save as", open);
  open.path = newPath(open.level);
  log("  is now", open);
  Status status;
  open.document->saveAs(open.path, status);
  EXPECT_FALSE(status.isError()) << ToHString(status.toString());
  for (OpenDesign& user : m_open) {
    if (!AssetDependencyMgr::get().isDocReferenced(user.document, open.document)) continue;
    user.document->markDirty(/*newVersion*/ true);
    user.hasMovedPart = true;
  }
  saved(open.document);
}

void ComponentHistoryTest::saveCopy(OpenDesign& open) {
  const std::wstring path = newPath(open.level);
  log("save the copy " + std::filesystem::path(path).stem().string() + " of", open);
  Status status;
  open.document->saveCopyAs(path, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  EXPECT_FALSE(status.isError()) << ToHString(status.toString());
  m_files[path] = open.asFile();
}

// Notes the backups of a document and of the changed documents that it references. The UI thread waits meanwhile.
void ComponentHistoryTest::documentAutoSavedInBackground(AutoSaveEvent* event) {
  for (const OpenDesign& open : m_open)
    if (open.document == event->document()) m_backups[open.path] = open.asFile();
}

void ComponentHistoryTest::backUp(const OpenDesign& open) {
  log("back up", open);
  EXPECT_TRUE(controller().forceCrashRecoveryBackup(open.document));
}

// Closes all documents as in a crash. Those with a backup come back from it.
void ComponentHistoryTest::crashAndRecover() {
  m_log += "\ncrash";
  controller().remoteTermination(true);
  closeAll();
  controller().remoteTermination(false);
  std::vector<AutoSavedFileInfo> records;
  controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  std::ranges::shuffle(records, m_random);
  for (const AutoSavedFileInfo& record : records) {
    Status status;
    if (!controller().recover(record, status)) throw std::runtime_error(ToHString(status.toString()));
  }
  // A part comes back with its assembly. When references open from copies, the assembly shows a copy of the part's own
  // file.
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    OpenDesign& open = find(DocumentMgr::get()->document(i));
    if (!open.document->isRecoveredFile()) continue;
    log("recovered", open);
    open.hasWindow = true;
    open.document->addLock(L"window");
  }
}

// ---- Edits ----

void ComponentHistoryTest::addBody(OpenDesign& open, unsigned asset, const std::string& name) {
  const std::string text = newText();
  const StrongRef<Node> body = Node::make(design(open, asset), ToIString(text));
  design(open, asset)->addRoot(body, name);
  open.shown[asset][name] = {body->id(), text};
}

// Inserts a part. It is an open document, perhaps a copy that others use, or a file.
void ComponentHistoryTest::insert(OpenDesign& open, unsigned asset, const std::string& name) {
  std::vector<OpenDesign*> parts;
  for (OpenDesign& part : m_open)
    if (part.level < open.level) parts.push_back(&part);
  std::vector<std::wstring> files;
  for (const auto& [path, file] : m_files)
    if (file.level < open.level) files.push_back(path);
  if (files.empty()) return addBody(open, asset, name);
  OpenDesign* part = parts.empty() || next(2) == 0 ? nullptr : any(parts);
  if (!part) {
    Status status;
    Document* const document = DocumentMgr::get()->openForReference(any(files), status, nullptr);
    if (!document) throw std::runtime_error(ToHString(status.toString()));
    part = &find(document);
  }
  const unsigned partAsset = part->isClosed[0] ? 1 : part->isClosed[1] ? 0 : next(2);
  std::string partName = any(part->shown[partAsset]).first;
  if (part->shown[partAsset][partName].isComponent()) partName = "root";
  m_log += " showing " + nameOf(*part) + " " + std::to_string(partAsset) + partName;
  const StrongRef<Component> component =
      Component::make(design(open, asset), design(*part, partAsset)->rootEntity(partName));
  design(open, asset)->addRoot(component, name);
  open.shown[asset][name] = {component->id(), {}, {}, part, partAsset, part->shown[partAsset][partName].id};
}

bool ComponentHistoryTest::paste(OpenDesign& open, unsigned asset, const std::string& name) {
  CloneManager* const manager = CloneManager::get();
  if (manager->entitiesToBeCloned().empty() || m_clipboard.level > open.level) return false;
  Shape shape = m_clipboard.shape;
  if (shape.part && !shape.part->has(shape.partAsset, shape.partId)) return false;  // nothing would keep the part open
  const PassiveRef<Entity> original = manager->entitiesToBeCloned().at(0);
  CloneManager::EntityMap clones;
  EXPECT_TRUE(manager->paste({{m_clipboard.segment, design(open, asset)}}, clones, m_clipboard.context));
  const StrongRef<Entity> clone = clones.at(original);
  design(open, asset)->addRoot(clone, name);
  shape.id = clone->id();
  open.shown[asset][name] = shape;
  m_log += " pasted";
  return true;
}

// Whether an undo can bring these components back. Nobody can add the asset reference of a component while its part
// lacks what the component showed.
bool ComponentHistoryTest::canTakeBack(const OpenDesign& open, const Shown& shown) {
  for (const unsigned asset : {0, 1})
    for (const auto& [name, shape] : shown[asset])
      if (!contains(open.shown[asset], shape.id) && open.mayLackPart(asset, shape)) return false;
  return true;
}

void ComponentHistoryTest::transaction(OpenDesign& open) {
  log("edit", open);
  const Shown before = open.shown;
  design(open, open.isClosed[0] ? 1 : 0);  // the first load starts the history
  TransactionMgr* const manager = open.document->transactionMgr();
  manager->start(L"Edit");
  for (unsigned n = 1 + next(3); n > 0; --n) {
    const unsigned asset = open.isClosed[0] ? 1 : open.isClosed[1] ? 0 : next(2);
    const std::string name = next(8) == 0 ? "root" : std::string(1, static_cast<char>('a' + next(3)));
    m_log += " " + std::to_string(asset) + name;
    Shapes& shapes = open.shown[asset];
    if (!shapes.contains(name)) {
      if (next(3) != 0 || !paste(open, asset, name))
        next(4) == 0 ? addBody(open, asset, name) : insert(open, asset, name);
    } else if (name != "root") {
      m_log += " deleted";
      design(open, asset)->removeRoot(name);
      shapes.erase(name);
    } else {
      StrongRef<Node>(design(open, asset)->rootEntity(name))->name(ToIString(shapes[name].text = newText()));
    }
    open.document->asset(assetNames[asset])->markDirty(/*newRevision*/ true);
  }
  if (next(5) == 0 && canTakeBack(open, before)) {
    m_log += " aborted";
    manager->abort();
    open.shown = before;
  } else {
    manager->commit();
    open.done.push_back(before);
    open.undone.clear();
  }
}

void ComponentHistoryTest::replay(OpenDesign& open, bool undoing) {
  std::vector<Shown>& from = undoing ? open.done : open.undone;
  if (from.empty() || !canTakeBack(open, from.back())) return;
  log(undoing ? "undo" : "redo", open);
  undoing ? open.document->transactionMgr()->undo() : open.document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.shown, from.back()));
  from.pop_back();
}

void ComponentHistoryTest::copy(OpenDesign& open, unsigned asset) {
  if (open.isClosed[asset]) return;
  const auto& [name, shape] = any(open.shown[asset]);
  if (open.mayLackPart(asset, shape)) return;
  log("copy " + std::to_string(asset) + name + " of", open);
  m_clipboard = {shape, design(open, asset), {}, shape.isComponent() ? open.level : 0};
  CloneManager::get()->clear();
  EXPECT_TRUE(CloneManager::get()->copy({m_clipboard.segment->rootEntity(name).target()}, m_clipboard.context));
}

// ---- Comparing ----

std::string ComponentHistoryTest::found(const Entity* entity) const {
  if (!entity) return "nothing";
  if (const auto* const body = dynamic_cast<const Node*>(entity)) return ToHString(body->name());
  const Entity* const part = static_cast<const Component*>(entity)->part().target();
  if (!part) return "nothing";
  const auto open = std::ranges::find(m_open, part->segment()->document(), &OpenDesign::document);
  return (open == m_open.end() ? "?" : nameOf(*open)) + " " + ToHString(part->asset()->name()) + "#" +
         std::to_string(part->id());
}

std::string ComponentHistoryTest::expected(const Shape& shape) {
  if (!shape.isComponent()) return shape.text;
  const std::string part =  // One that was missing may have been found.
      shape.part ? nameOf(*shape.part) : std::filesystem::path(shape.partPath).stem().string();
  return part + " " + ToHString(assetNames[shape.partAsset]) + "#" + std::to_string(shape.partId);
}

// Compares all documents with the model, and loads nothing.
void ComponentHistoryTest::compare() const {
  std::multiset<std::string> documents, known;
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    documents.insert(nameOf(*DocumentMgr::get()->document(i)));
  for (const OpenDesign& open : m_open) known.insert(nameOf(open));
  EXPECT_EQ(documents, known);
  for (const OpenDesign& open : m_open)
    for (const unsigned asset : {0, 1}) {
      if (open.isClosed[asset] || !open.document->asset(assetNames[asset])->fullyInitialized()) continue;
      SCOPED_TRACE(nameOf(open) + ", asset " + std::to_string(asset));
      for (const auto& [name, shape] : open.shown[asset]) {
        const StrongRef<Entity> entity = design(open, asset)->rootEntity(name);
        ASSERT_TRUE(entity) << name;
        EXPECT_EQ(entity->id(), shape.id) << name;
        const std::string text = found(entity.target());
        if (text == "nothing" && open.mayLackPart(asset, shape)) continue;
        EXPECT_EQ(text, expected(shape)) << name;
      }
      compareReferences(open, asset);
    }
}

// Each component must count as one use of its asset reference.
void ComponentHistoryTest::compareReferences(const OpenDesign& open, unsigned asset) const {
  std::map<const Asset*, unsigned> expected, uses;
  for (const auto& [name, shape] : open.shown[asset]) {
    if (open.mayLackPart(asset, shape)) return;
    if (shape.isComponent()) ++expected[shape.part->document->asset(assetNames[shape.partAsset])];
  }
  const Asset* const source = open.document->asset(assetNames[asset]);
  for (unsigned i = 0; i < source->refdAssets(); ++i) uses[source->refdAsset(i)] += source->xAssetRef(i)->useCount();
  EXPECT_EQ(uses, expected);
}

void ComponentHistoryTest::step() {
  std::vector<OpenDesign*> windows;
  for (OpenDesign& open : m_open)
    if (open.hasWindow) windows.push_back(&open);
  if (next(1 + 4 * windows.size()) == 0) {
    open(any(m_files).first);
    return;
  }
  OpenDesign& open = *any(windows);
  const unsigned choice = next(40);
  if (choice < 18) return transaction(open);
  if (choice < 24) return replay(open, /*undoing*/ choice < 22);
  if (choice < 26) return copy(open, next(2));
  if (choice < 27) return next(2) == 0 ? saveAs(open) : saveCopy(open);
  if (choice < 28) return closeAsset(open, next(2));
  if (choice < 30) return backUp(open);
  if (choice < 31) return crashAndRecover();
  if (choice < 38) save(open);
  if (choice >= 35) close(open);
}

void ComponentHistoryTest::run(unsigned seed) {
  m_random.seed(seed);
  m_nTexts = 0;
  m_project = m_folder.path() / std::to_string(seed);
  std::filesystem::create_directory(m_project);
  m_files.clear();
  m_backups.clear();
  m_log = "seed " + std::to_string(seed);
  for (const int level : {0, 1, 2}) make(level);
  for (int i = 0; i < 100 && !HasFailure(); ++i) {
    step();
    forgetClosed();
    compare();
  }
  if (HasFailure()) return;
  CloneManager::get()->clear();
  closeAll();
  for (const auto& [path, file] : m_files) {
    if (HasFailure()) return;
    OpenDesign& last = open(path);
    for (const unsigned asset : {0, 1}) design(last, asset);
    compare();
    close(last);
  }
  std::filesystem::remove_all(m_project);
}

INSTANTIATE_TEST_SUITE_P(, ComponentHistoryTest, testing::Bool(),
                         [](const testing::TestParamInfo<bool>& test) { return test.param ? "copies" : "inPlace"; });

TEST_P(ComponentHistoryTest, ComponentsShowTheirParts) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(10); ++seed) {
    EXPECT_NO_THROW(run(seed));
    ASSERT_FALSE(HasFailure()) << m_log;
  }
}
}
}
