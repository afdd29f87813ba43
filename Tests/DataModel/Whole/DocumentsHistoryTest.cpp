// A random history of whole documents. Assets are copied and moved from one into another, written into files of their
// own, hidden below others, deleted and undone. Documents come from templates, take the place of others, and come back
// after crashes. Documents and files always hold what a model says. The other histories edit more within the assets.
#include "DataModel/AutoSave/AutoSavedFileInfo.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/Json.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Whole/Choices.h"
#include "Tests/DataModel/Whole/Mesh.h"
#include "Tests/DataModel/Whole/SaveListener.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <fstream>
#include <list>
#include <optional>
#include <set>

namespace Qv::DocumentsHistory {
namespace {
using EntityTests::Node;
using WholeTests::Mesh;
using Guid = std::wstring;

// The root of an asset that another one refers to.
struct Target {
  std::wstring path;  // the path of the original document
  Guid asset;
  // compareTarget() then accepts an empty reference, but one that leads somewhere must still lead
  // to this target.
  bool mayBeMissing = false;  // true when the target was not there when its user was written or opened
};

// Each asset has a root, which may refer to two others, and a blob.
struct AssetState {
  Guid parent;  // empty for visible assets
  std::string text, blob;
  // The target that the root owns, and the target that it only names.
  std::array<std::optional<Target>, 2> targets = {};
};

// What one document should hold. The same type serves for open documents, files, backups and steps
// of the history, and is copied as a whole, so that later edits of one don't reach the others.
struct State {
  std::map<Guid, AssetState> assets = {};
  // fileOf() leaves this empty. find() and createFrom() then take over the asset that the document
  // itself has made active.
  Guid active = {};  // empty when any asset may be active
  std::string property = {};

  // Skips the places without a target. The function gets a reference to the stored target, so it
  // can change the model.
  template <class Function>
  void forEachTarget(Function function) {
    for (auto& [guid, asset] : assets)
      for (std::optional<Target>& target : asset.targets)
        if (target) function(guid, target);
  }
};

// A live document and its model. The entry has a window while the test holds the "window" lock on
// the document. Documents that are open only because others refer to them have none.
struct Open {
  Document* document;
  std::wstring path;  // the path of the original
  State state;
  bool hasWindow = false;
  // The back of done is the state before the latest committed transaction, the back of undone the
  // state after the one undone last.
  std::vector<State> done = {}, undone = {};
};

Guid id(const Asset* asset) { return fromUuid(asset->guid()); }
std::string nameOf(const std::wstring& path) { return std::filesystem::path(path).stem().string(); }
// Names start with the level, and stoi stops at the dash: "2-17.design" has the stem "2-17", which
// gives 2.
int levelOf(const std::wstring& path) { return std::stoi(nameOf(path)); }

// The exception ends the whole run, and the test body reports it as a failure together with the
// log.
void check(const Status& status) {
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
}

Segment* design(Asset* asset) {  // this loads the asset
  Status status;
  asset->fullyInitializeIfNeeded(status);
  check(status);
  return asset->segment(SegmentType::eDesign);
}
StrongRef<Node> root(Asset* asset) { return design(asset)->rootEntity("root"); }

std::vector<Asset*> assetsOf(const Document* document) {
  std::vector<Asset*> assets;
  for (unsigned i = 0; i < document->allAssets(); ++i) assets.push_back(document->allAsset(i));
  return assets;
}
// The guid has to belong to the document, since the search result is dereferenced as it is.
Asset* assetOf(const Document* document, const Guid& guid) {
  const std::vector<Asset*> assets = assetsOf(document);
  return *std::ranges::find(assets, guid, id);
}

// Adds all assets that are hidden below the given ones.
std::set<Guid> withHidden(const State& state, std::set<Guid> assets) {
  // Repeats until a pass adds nothing, since the map is sorted by guid and a child can come before
  // its parent. If C lies below B, B below A, and C is sorted first, then the first pass adds B to
  // {A}, the second adds C, and the third ends the loop.
  for (std::size_t size = 0; size != assets.size();) {
    size = assets.size();
    for (const auto& [guid, asset] : state.assets)
      if (assets.contains(asset.parent)) assets.insert(guid);
  }
  return assets;
}

// Whether the asset can be copied into the document. No reference may then lead to a document of the same or a higher
// level, or to a copy that still has what the document has deleted.
bool mayHold(const Open& target, const Open& source, const Asset* asset) {
  // Documents refer to themselves or to lower levels. So what comes from a lower level than the
  // target's can only lead further down.
  if (source.path == target.path || levelOf(source.path) < levelOf(target.path)) return true;
  for (unsigned i = 0; i < asset->refdAssets(); ++i) {
    const std::shared_ptr<LinkInfo> link = asset->xAssetRef(i)->link();
    // A reference without a link counts as one inside the source. Unless the source is the
    // target's own path, that refuses the asset below, because here the source's level is at least
    // that of the target.
    const std::wstring path = link ? link->fullToPath() : source.path;
    const Asset* const refd = asset->refdAsset(i);
    // The same path can be open as more than one document. This tells whether the reference leads
    // to another one than the target.
    const bool isInCopy = refd && refd->document() != target.document;
    // A reference back to the target's path is fine unless it leads to another copy, whose asset
    // the target no longer has. Other paths must be of a lower level: for a target of level 1, a
    // reference to "0-3" passes and one to "1-5" doesn't.
    if (path == target.path ? isInCopy && !target.state.assets.contains(id(refd))
                            : levelOf(path) >= levelOf(target.path))
      return false;
  }
  return true;
}

// Plays random steps on real documents and repeats each of them in a model. run() calls step() and
// then compare() in turn. m_open pairs the open documents with their models, m_files holds what
// the files should contain, and m_backups what crash recovery should bring back. An edit changes
// the document and its model together, a save copies the model into m_files, and opening copies it
// back. The parameter sets the switch for references to specific versions.
class DocumentsHistoryTest : public BackupsTest,
                             public testing::WithParamInterface<bool>,
                             protected WholeTests::Choices {
protected:
  void run(unsigned seed);

private:
  using Written = std::map<const Asset*, AssetState>;

  // Hidden assets can be chosen too.
  Asset* anyAsset(const Open& open) { return open.document->allAsset(next(open.document->allAssets())); }
  // Texts, document names and image files share this counter, so within a run a value is never
  // used twice and a wrong one can be traced to its step.
  std::string newText() { return std::to_string(++m_nTexts); }
  std::wstring newPath(int level);
  bool mayMakeFile() const { return m_files.size() < 8; }  // few files, so that more of them use each other
  void log(const std::string& step, const std::wstring& path) { m_log += "\n" + step + " " + nameOf(path); }

  // The model
  Open& find(Document*);
  void update();
  bool isThere(const Asset* source, const Target&) const;
  State asFile(const Open&) const;
  void noteMissing(const Document*, State&) const;

  // Edits
  void fill(Open&, Asset*, const Guid& parent);
  void setBlob(Asset*, const std::string& text);
  void refer(Open&, Asset*);
  void edit(Open&);
  bool transaction(Open&, const std::function<void()>& work);
  void replay(Open&, bool undoing);
  std::map<Guid, AssetState> copiesOf(const Open& source, const Open& target, const std::map<Guid, Guid>& newGuids,
                                      bool drop) const;
  void copyAssets(Open& source, Open& target, bool areMoved);
  void erase(Open&, Asset*);

  // Files
  Open& addWindow(Document*, const std::wstring& path, const State&);
  void create(int level);
  void open(const std::wstring& path);
  void createFrom(const std::wstring& path);
  void close(Open&);
  void closeAll();
  void saved(const Document*);
  void save(Open&);
  State fileOf(Written, const std::wstring& path, bool drop) const;
  void writeAssets(Open&);
  void replace(Open&);
  void documentAutoSavedInBackground(AutoSaveEvent*) override;
  void crashAndRecover();
  void step();

  void compareTarget(const Asset* source, const std::optional<Target>&, const Entity* found) const;
  void compare(const Open&, bool withImages) const;
  void compare(bool withImages);

  // Set from the parameter when the fixture is made, and held for as long as the fixture lives.
  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  unsigned m_nTexts = 0;
  std::filesystem::path m_project;
  // Backups stay here after later saves, but find() uses them only for documents that were
  // recovered.
  std::map<std::wstring, State> m_files, m_backups;  // the keys are the paths of the documents
  // A list, because steps hold an Open& while find() adds entries for documents that get opened
  // meanwhile. A vector could move the entries and leave such references dangling.
  std::list<Open> m_open;
  // Declared last and so destroyed first: the callback uses the maps and the list above.
  const WholeTests::SaveListener m_saves{[this](const Document* document) { saved(document); }};
};

// A new path for a document of the level. Documents refer only to those of lower levels.
std::wstring DocumentsHistoryTest::newPath(int level) {
  // The two folders have different depths, so relative paths between documents come in several
  // forms.
  const std::filesystem::path folder = m_project / (next(2) == 0 ? "a" : "b/c");
  create_directories(folder);
  return (folder / (std::to_string(level) + "-" + newText() + ".design")).wstring();
}

// ---- The model ----

// Finds the model of the document. If the document has just been opened, its model is a copy of that of its file.
Open& DocumentsHistoryTest::find(Document* document) {
  // A document that is already known keeps its model, with its unsaved edits and its history.
  const auto known = std::ranges::find(m_open, document, &Open::document);
  if (known != m_open.end()) return *known;
  const std::wstring path = document->originalPath();
  // A recovered document has to match its backup, any other its file. A path without a model
  // throws here.
  m_open.push_back({document, path, (document->isRecoveredFile() ? m_backups : m_files).at(path)});
  Open& open = m_open.back();
  if (open.state.active.empty()) open.state.active = id(document->activeAsset());
  // Done after the entry is in the list, since isThere() has to see this document for targets
  // within it.
  noteMissing(document, open.state);
  return open;
}

// Brings the list of open documents up to date. Documents open and close with those that reference them.
void DocumentsHistoryTest::update() {
  // Asks the manager about the pointer and not the document itself, which may be closed by now.
  // The lock of a window has to keep its document open, so losing one is a failure.
  m_open.remove_if([](const Open& open) {
    const bool isOpen = DocumentMgr::get()->isValid(open.document, /*acceptOpening*/ false);
    EXPECT_TRUE(isOpen || !open.hasWindow) << nameOf(open.path);
    return !isOpen;
  });
  // Called for its effect: find() adds an entry for each document that has none yet.
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) find(DocumentMgr::get()->document(i));
}

// Whether the document that the asset references has the target at this moment. Nobody knows where a reference without
// a target leads. So such a target counts as missing only if it is missing somewhere.
bool DocumentsHistoryTest::isThere(const Asset* source, const Target& target) const {
  // Starts with the file and then takes in the open documents of that path. If the file has the
  // target but an open copy has deleted it, the result is false, unless the source is known to use
  // a certain copy.
  bool isEverywhere = m_files.at(target.path).assets.contains(target.asset);
  for (const Open& open : m_open) {
    if (open.path != target.path) continue;
    const bool isHere = open.state.assets.contains(target.asset);
    // For a target in the source's own document, that document alone decides.
    if (open.document == source->document()) return isHere;
    // The same holds for a document that one of the source's references has already reached.
    for (unsigned i = 0; i < source->refdAssets(); ++i)
      if (const Asset* const refd = source->refdAsset(i); refd && refd->document() == open.document) return isHere;
    isEverywhere &= isHere;
  }
  return isEverywhere;
}

// Only ever sets the flag. A reference that once found nothing may stay empty even if the target
// comes back later.
void DocumentsHistoryTest::noteMissing(const Document* document, State& state) const {
  state.forEachTarget([&](const Guid& source, std::optional<Target>& target) {
    target->mayBeMissing |= !isThere(assetOf(document, source), *target);
  });
}

// Works on a copy: the flags describe what is missing at the time of writing, and the open
// document's own model stays as it was.
State DocumentsHistoryTest::asFile(const Open& open) const {
  State file = open.state;
  noteMissing(open.document, file);
  return file;
}

// ---- Edits ----

void DocumentsHistoryTest::fill(Open& open, Asset* asset, const Guid& parent) {
  // The new texts are made in the order in which they stand here: after "7", the root gets "8" and
  // the blob "9".
  const AssetState& state = open.state.assets[id(asset)] = {parent, newText(), newText()};
  Segment* const segment = design(asset);
  // The names "root" and "blob" are those by which root(), setBlob() and compare() find the two
  // entities again.
  segment->addRoot(Node::make(segment, ToIString(state.text)), "root");
  if (next(3) == 0)
    segment->addRoot(ImageSerializer::make(segment), "blob");
  else
    segment->addRoot(Mesh::make(segment, /*external*/ next(2) == 0), "blob");
  setBlob(asset, state.blob);
  asset->markDirty(/*newRevision*/ true);
}

// The blob is either a mesh, which takes the text as its bytes, or an image, which takes it from a
// file.
void DocumentsHistoryTest::setBlob(Asset* asset, const std::string& text) {
  const StrongRef<Entity> blob = design(asset)->rootEntity("blob");
  if (auto* const mesh = dynamic_cast<Mesh*>(blob.target())) return mesh->bytes(text);
  // The file is named after its text, which is new each time. So no earlier image file is
  // overwritten, and undo can still find the old contents.
  const std::wstring file = (m_project / (text + ".png")).wstring();
  std::ofstream(ToHString(file)) << text;
  StrongRef<ImageSerializer>(blob)->fileName(file, /*recordChange*/ true);
}

// Makes references to another asset of the document, or to an asset of a document of a lower level.
void DocumentsHistoryTest::refer(Open& open, Asset* asset) {
  std::vector<std::wstring> paths;
  for (const auto& [path, file] : m_files)
    if (levelOf(path) < levelOf(open.path)) paths.push_back(path);
  // Falls back to the document itself when there is no lower level, as for each document of level
  // 0, and otherwise one time in four.
  if (paths.empty() || next(4) == 0) paths = {open.path};
  const std::wstring& path = any(paths);
  Status status;
  Document* const document =
      path == open.path ? open.document : DocumentMgr::get()->openForReference(path, status, nullptr);
  check(status);
  // find() gives a document that was opened just now its model, before anything is chosen from it.
  Asset* const target = anyAsset(find(document));
  m_log += " to " + nameOf(path);
  // An asset doesn't refer to itself, and the call may also refuse the reference. The model
  // changes only if it was made.
  if (target != asset &&
      asset->addAssetRef(target, LinkMgmtType::ELinkType::eRequired,
                         next(2) == 0 ? LinkMgmtType::EPathType::eRelative : LinkMgmtType::EPathType::eAbsolute)) {
    const bool isOwned = next(2) == 0;
    // Replaces the earlier target of the same kind, as the new child or value does in the root.
    open.state.assets.at(id(asset)).targets[isOwned ? 0 : 1] = {path, id(target)};
    // Has to be there before the root is changed and to live until the end of the block, so that
    // it covers the change.
    const EntityChange change(root(asset).target());
    if (isOwned)
      root(asset)->child(root(target));
    else
      root(asset)->setValue("watched", new PassiveRef<Entity>(root(target).target()));
  }
  // When no reference was made, nothing may hold the document that was opened for it. It is closed
  // here, because compare() expects a lock on each open document.
  if (document->lockCount() == 0 && !document->close()) throw std::runtime_error("A part doesn't close");
  // Adds the documents that came with the new reference, and removes the one that was just closed.
  update();
}

// Makes one random change to the document and the same one to its model. It runs within
// transaction(), which restores the model if the change is aborted.
void DocumentsHistoryTest::edit(Open& open) {
  Document* const document = open.document;
  Asset* const asset = anyAsset(open);
  const std::wstring newName = document->uniqueAssetName(L"N");
  switch (next(10)) {
    case 0: m_log += " new asset"; return fill(open, createAsset(document, newName), {});
    // fill() marks the new asset as dirty, so this case and the next skip the mark on the document
    // at the end.
    case 1:
      m_log += " new hidden asset";
      return fill(open, Asset::createHidden(document, asset, newName, assetType(), nullptr), id(asset));
    case 2: {
      // The active asset and locked ones are left alone, and the step then does nothing.
      if (asset == document->activeAsset() || asset->lockCount() != 0) return;
      m_log += " delete " + ToHString(asset->name());
      Status status;
      // Hidden assets below this one keep its guid as their parent. compare() treats a parent that
      // is gone as none.
      open.state.assets.erase(id(asset));
      asset->markForDelete(status);
      check(status);
      break;
    }
    case 3:
      m_log += " activate";
      document->activeAsset(document->asset(next(document->assets())));
      open.state.active = id(document->activeAsset());
      break;
    case 4:
      m_log += " property";
      open.state.property = newText();
      // The text consists of digits, so it needs no escaping within the JSON.
      document->setPropertiesData(JSONNode("{\"p\":\"" + open.state.property + "\"}"));
      break;
    default: {
      m_log += " " + ToHString(asset->name());
      AssetState& state = open.state.assets.at(id(asset));
      // The assignment inside the call gives the model and the asset the same text.
      root(asset)->name(ToIString(state.text = newText()));
      if (next(2) == 0) setBlob(asset, state.blob = newText());
      if (next(2) == 0) refer(open, asset);
      return asset->markDirty(/*newRevision*/ true);
    }
  }
  document->markDirty(/*newVersion*/ true);
}

// Runs the work as one step of the history, in the document and in the model. Returns false if it
// was aborted; copyAssets() needs this to know whether it may erase the originals.
bool DocumentsHistoryTest::transaction(Open& open, const std::function<void()>& work) {
  design(anyAsset(open));  // the first load starts the history
  const State before = open.state;
  TransactionMgr* const manager = open.document->transactionMgr();
  manager->start(L"Edit");
  work();
  // One in five is aborted. The model goes back to the copy from before the work, and the history
  // of earlier steps stays.
  if (next(5) == 0) {
    m_log += " aborted";
    manager->abort();
    open.state = before;
    return false;
  }
  manager->commit();
  // Each commit counts as one step to undo, even if the work has changed nothing. What was undone
  // before can't be redone any more.
  open.done.push_back(before);
  open.undone.clear();
  return true;
}

// Moves one state between the two stacks. If an edit led from A to B, done holds A and the state
// is B. Undoing makes A the state and puts B onto undone, from where redoing takes it back.
void DocumentsHistoryTest::replay(Open& open, bool undoing) {
  std::vector<State>& from = undoing ? open.done : open.undone;
  if (from.empty()) return;
  log(undoing ? "undo" : "redo", open.path);
  undoing ? open.document->transactionMgr()->undo() : open.document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.state, from.back()));
  // The state has been copied out of the back by now. The push went to the other stack, so this
  // reference is still valid.
  from.pop_back();
}

// The states of the copied assets. References between these assets lead to the copies.
std::map<Guid, AssetState> DocumentsHistoryTest::copiesOf(const Open& source, const Open& target,
                                                          const std::map<Guid, Guid>& newGuids, bool drop) const {
  const auto isInTarget = [&](const std::wstring& path, const Guid& guid) {
    return path == target.path && target.state.assets.contains(guid);
  };
  std::map<Guid, AssetState> copies;
  for (const auto& [guid, newGuid] : newGuids) {
    AssetState& copy = copies[newGuid] = source.state.assets.at(guid);
    // A parent that is copied too is replaced by its copy. One that isn't stays only when the copy
    // remains in the same document; otherwise the copy has no parent there.
    if (newGuids.contains(copy.parent))
      copy.parent = newGuids.at(copy.parent);
    else if (!isInTarget(source.path, copy.parent))
      copy.parent.clear();
    for (std::optional<Target>& to : copy.targets) {
      if (!to) continue;
      // Asked while the target still names the original, since the reference of the source asset
      // decides.
      to->mayBeMissing |= !isThere(assetOf(source.document, guid), *to);
      // Suppose A refers to B in its own document and to C in "0-2", and A and B are copied
      // elsewhere. A's copy then refers to B's copy and still to C. When dropping, the reference
      // to C goes away, unless "0-2" is the target and has C.
      if (to->path == source.path && newGuids.contains(to->asset))
        to = {target.path, newGuids.at(to->asset), to->mayBeMissing};
      else if (drop && !isInTarget(to->path, to->asset))
        to.reset();
    }
  }
  return copies;
}

// Copies up to three assets in one transaction of the target. A move erases the originals
// afterwards, outside of that transaction.
void DocumentsHistoryTest::copyAssets(Open& source, Open& target, bool areMoved) {
  const bool includeHidden = next(2) == 0, drop = next(4) == 0;
  log(areMoved ? "move" : "copy", source.path);
  std::vector<Asset*> assets;
  std::set<Guid> copied;
  for (unsigned n = 1 + next(3); n > 0; --n) {
    Asset* const asset = anyAsset(source);
    // The same asset can be drawn twice but is passed on once, so that the number of results can
    // be checked.
    if (!copied.insert(id(asset)).second) continue;
    assets.push_back(asset);
    m_log += " " + ToHString(asset->name());
  }
  m_log += " into " + nameOf(target.path) + (includeHidden ? " with hidden" : "") + (drop ? " dropping" : "");
  // Hidden assets go into the model's set but not into the list for the call, which is only told
  // to include them. Hence the result is compared with the number of chosen assets.
  if (includeHidden) copied = withHidden(source.state, copied);
  // The new identifiers are chosen beforehand, so that the model knows them without asking the
  // copies.
  std::map<Asset*, boost::uuids::uuid> uuids;
  std::map<Guid, Guid> newGuids;
  for (const Guid& guid : copied) {
    Asset* const asset = assetOf(source.document, guid);
    // One unsuitable asset gives up the whole step. The target and the models haven't been changed
    // yet.
    if (!mayHold(target, source, asset)) return;
    design(asset);
    newGuids[guid] = fromUuid(uuids[asset] = UuidGenerator::generateRandomUuid());
  }
  // Worked out before the transaction, while the documents still match the models that isThere()
  // consults.
  std::map<Guid, AssetState> copies = copiesOf(source, target, newGuids, drop);
  const bool isDone = transaction(target, [&] {
    Status status;
    const std::size_t count =
        DocumentMgr::get()
            ->copyAssetsToDocument(assets, target.document, status, includeHidden, drop,
                                   /*copyBackReferenceLinks*/ false, AssetUuidGenerator::make(uuids))
            .size();
    check(status);
    EXPECT_EQ(count, assets.size());
    target.state.assets.merge(copies);
  });
  // An aborted move keeps its originals. erase() also leaves active and locked assets, so a move
  // can turn out to be a copy for some of them.
  if (isDone && areMoved)
    for (Asset* const asset : assets) erase(source, asset);
}

// Erases the asset. That can't be undone, and neither can what was done before.
void DocumentsHistoryTest::erase(Open& open, Asset* asset) {
  if (asset == open.document->activeAsset() || asset->lockCount() != 0) return;
  log("erase " + ToHString(asset->name()) + " of", open.path);
  Status status;
  open.state.assets.erase(id(asset));
  asset->erase(status);
  check(status);
  open.document->markDirty(/*newVersion*/ true);
  // With both stacks empty, replay() returns early and never asks the manager for a step from
  // before the erasure.
  open.done.clear();
  open.undone.clear();
}

// ---- Files ----

Open& DocumentsHistoryTest::addWindow(Document* document, const std::wstring& path, const State& state) {
  m_open.push_back({document, path, state, /*hasWindow*/ true});
  document->addLock(L"window");
  EXPECT_TRUE(document->path(path));
  m_files[path] = state;  // the next save writes this
  return m_open.back();
}

// Makes a document with one filled asset, and saves it under the chosen kind of persistence. This
// happens outside a transaction, so the model has nothing to undo.
void DocumentsHistoryTest::create(int level) {
  const BinaryPersistenceSwitch binary(next(4) != 0);
  Document* const document = createDocument();
  Open& open = addWindow(document, newPath(level), {{}, id(document->activeAsset())});
  log("create", open.path);
  fill(open, document->activeAsset(), {});
  refer(open, document->activeAsset());
  save(open);
}

void DocumentsHistoryTest::open(const std::wstring& path) {
  log("open", path);
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status);
  check(status);
  update();
  // The lock is taken once for each window. A document that was open only through references
  // becomes one with a window, and keeps its model.
  if (!std::exchange(find(document).hasWindow, true)) document->addLock(L"window");
  // Half of the time the active asset isn't loaded here, so that later steps also meet assets that
  // exist but haven't been loaded.
  if (next(2) == 0) design(document->activeAsset());
}

void DocumentsHistoryTest::createFrom(const std::wstring& path) {
  log("create from", path);
  Status status;
  Document* const document = DocumentMgr::get()->create(path, status);
  check(status);
  const std::wstring newPath = this->newPath(levelOf(path));
  State state = m_files.at(path);
  state.forEachTarget([&](const Guid&, std::optional<Target>& target) {
    // References within the template have to lead to the new document and not back to the
    // template.
    if (target->path == path) target->path = newPath;
  });
  if (state.active.empty()) state.active = id(document->activeAsset());
  Open& open = addWindow(document, newPath, state);
  // The documents that the new one references need their entries first, as noteMissing() looks for
  // targets among the open ones.
  update();
  noteMissing(document, open.state);
  save(open);
}

void DocumentsHistoryTest::close(Open& open) {
  log("close", open.path);
  // Cleared before the lock is released, since update() reports a document with a window that has
  // closed. The document stays open if others still use it. If not, its entry is removed, and the
  // reference passed in must not be used afterwards.
  open.hasWindow = false;
  open.document->releaseLock(L"window");
  update();
}

// Searches anew each time, because close() can remove entries from the list.
void DocumentsHistoryTest::closeAll() {
  while (std::ranges::any_of(m_open, &Open::hasWindow)) close(*std::ranges::find_if(m_open, &Open::hasWindow));
}

// Called by the listener and by save(). Documents without an entry are ignored.
void DocumentsHistoryTest::saved(const Document* document) {
  const auto open = std::ranges::find(m_open, document, &Open::document);
  if (open != m_open.end()) m_files[open->path] = asFile(*open);
}

void DocumentsHistoryTest::save(Open& open) {
  log("save", open.path);
  Status status;
  EXPECT_TRUE(open.document->save(status));
  check(status);
  saved(open.document);
}

// Writes assets of several documents into a new one.
void DocumentsHistoryTest::writeAssets(Open& open) {
  const bool includeHidden = next(2) == 0, drop = next(4) == 0;
  // One level above the given document. With a document of level 1, assets come from levels 0 and
  // 1 and the file gets level 2, so its references still lead downwards.
  const std::wstring path = newPath(levelOf(open.path) + 1);
  log("write", path);
  std::vector<Asset*> assets;
  std::set<std::wstring> names;
  Written written;
  for (unsigned n = 1 + next(3); n > 0; --n) {
    const Open& from = next(2) == 0 ? any(m_open) : open;
    Asset* const asset = anyAsset(from);
    // Skips assets of higher levels and names already chosen. Hidden assets aren't checked for
    // names here, so the call can still be refused.
    if (levelOf(from.path) > levelOf(open.path) || !names.insert(asset->name()).second) continue;
    assets.push_back(asset);
    m_log += " " + nameOf(from.path) + "/" + ToHString(asset->name());
    for (const Guid& guid : includeHidden ? withHidden(from.state, {id(asset)}) : std::set{id(asset)})
      written[assetOf(from.document, guid)] = from.state.assets.at(guid);
  }
  if (assets.empty()) return;
  m_log += std::string(includeHidden ? " with hidden" : "") + (drop ? " dropping" : "");
  Status status;
  DocumentMgr::get()->writeToDiskAsANewDocument(assets, open.document->documentType(), path, status, includeHidden,
                                                drop, /*omitLinks*/ false);
  if (status.isError()) {  // two assets have the same name or identifier
    // A single asset can't clash with another, so a refusal is accepted only when several were to
    // be written. The model then gets no file.
    EXPECT_GT(written.size(), 1u) << ToHString(status.toString());
    m_log += " refused";
    return;
  }
  m_files[path] = fileOf(written, path, drop);
}

// The expected contents of the written file. References between the written assets stay inside the file.
State DocumentsHistoryTest::fileOf(Written written, const std::wstring& path, bool drop) const {
  State file;
  for (auto& [asset, state] : written) {
    // The same path and guid aren't enough when a document is open more than once. The written
    // asset has to be in the source's own document or be the one that the source references.
    const auto isWritten = [&, source = asset](const std::wstring& ofPath, const Guid& guid) {
      return std::ranges::any_of(written, [&](const auto& one) {
        const Document* const document = one.first->document();
        return id(one.first) == guid && document->originalPath() == ofPath &&
               (document == source->document() || source->xAssetRef(one.first));
      });
    };
    if (!isWritten(asset->document()->originalPath(), state.parent)) state.parent.clear();
    for (std::optional<Target>& target : state.targets) {
      if (!target) continue;
      // Asked before the path changes, since the new file isn't known to isThere() yet.
      target->mayBeMissing |= !isThere(asset, *target);
      if (isWritten(target->path, target->asset))
        target->path = path;
      else if (drop)
        target.reset();
    }
    file.assets[id(asset)] = state;
  }
  return file;
}

// Opens another file in the place of the document.
void DocumentsHistoryTest::replace(Open& old) {
  const std::wstring path = any(m_files).first;
  if (path == old.path) return;
  log("replace", old.path);
  const bool closesInside = next(2) == 0;
  {
    const TopLevelDocumentBeingReplaced replaced(old.document);
    // Creating from a template adds a file, so it also depends on the limit. Otherwise the file
    // itself is opened.
    mayMakeFile() && next(4) == 0 ? createFrom(path) : open(path);
    if (closesInside) close(old);
  }
  if (!closesInside) close(old);
}

// Notes the backups of a document and of the changed documents that it references. The UI thread waits meanwhile.
void DocumentsHistoryTest::documentAutoSavedInBackground(AutoSaveEvent* event) {
  for (const Open& open : m_open)
    if (open.document == event->document()) m_backups[open.path] = asFile(open);
}

// Closes all documents as in a crash. Those with a backup come back from it.
void DocumentsHistoryTest::crashAndRecover() {
  m_log += "\ncrash";
  // Set only while the documents close, and reset before the records are read and recovered.
  controller().remoteTermination(true);
  closeAll();
  controller().remoteTermination(false);
  std::vector<AutoSavedFileInfo> records;
  controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  // The result must not depend on the order in which documents are recovered.
  std::ranges::shuffle(records, m_random);
  for (const AutoSavedFileInfo& record : records) {
    Status status;
    controller().recover(record, status);
    check(status);
  }
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    Open& open = find(DocumentMgr::get()->document(i));
    // Recovery can also open documents as references from their ordinary files. These get a model
    // but no window.
    if (!open.document->isRecoveredFile()) continue;
    log("recovered", open.path);
    open.hasWindow = true;
    open.document->addLock(L"window");
  }
}

// ---- Comparing ----

void DocumentsHistoryTest::compareTarget(const Asset* source, const std::optional<Target>& target,
                                         const Entity* found) const {
  // Finding nothing is right if nothing is expected, if the target may have been missing earlier,
  // or if it is missing now.
  if (!found && (!target || target->mayBeMissing || !isThere(source, *target))) return;
  // Both sides are written like "0-3/guid" or "nothing", so a reference that should be empty but
  // isn't fails as well.
  const std::string expected = target ? nameOf(target->path) + "/" + ToHString(target->asset) : "nothing";
  EXPECT_EQ(
      found ? nameOf(found->segment()->document()->originalPath()) + "/" + ToHString(id(found->asset())) : "nothing",
      expected);
}

// Compares the document with the model, and loads nothing. A look at an image writes it out.
void DocumentsHistoryTest::compare(const Open& open, bool withImages) const {
  SCOPED_TRACE(nameOf(open.path));
  const Document* const document = open.document;
  // Each open document needs a holder, be it a window or another document.
  EXPECT_GT(document->lockCount(), 0u);
  std::set<Guid> found, expected;
  for (const Asset* const asset : assetsOf(document)) found.insert(id(asset));
  for (const auto& [guid, asset] : open.state.assets) expected.insert(guid);
  // Stops here on a difference, since the lookups of the states below need equal sets.
  ASSERT_EQ(found, expected);
  EXPECT_EQ(id(document->activeAsset()), open.state.active);
  EXPECT_EQ(document->getPropertiesData()["p"].asHString(), open.state.property);
  for (Asset* const asset : assetsOf(document)) {
    SCOPED_TRACE(ToHString(asset->name()));
    const AssetState& state = open.state.assets.at(id(asset));
    const Asset* const parent = asset->isVisible() ? nullptr : asset->parentAsset();
    // A parent that the document doesn't have counts as none on both sides, because a hidden asset
    // can outlive its parent.
    EXPECT_EQ(parent && found.contains(id(parent)) ? id(parent) : Guid(),
              found.contains(state.parent) ? state.parent : Guid());
    // Skipping these keeps design() below from loading anything.
    if (!asset->fullyInitialized()) continue;
    EXPECT_EQ(design(asset)->entities(), 2u);
    EXPECT_EQ(ToHString(root(asset)->name()), state.text);
    compareTarget(asset, state.targets[0], root(asset)->child().target());
    const auto* const watched = root(asset)->getValue<PassiveRef<Entity>>("watched");
    compareTarget(asset, state.targets[1], watched ? watched->getTarget() : nullptr);
    const StrongRef<Entity> blob = design(asset)->rootEntity("blob");
    const auto* const mesh = dynamic_cast<const Mesh*>(blob.target());
    // Without images, the blob of an image isn't checked. The full comparison at the end of run()
    // makes up for that.
    if (mesh || withImages) {
      EXPECT_EQ(mesh ? mesh->bytes() : WholeTests::readFile(StrongRef<ImageSerializer>(blob)->fileName()), state.blob);
    }
  }
}

void DocumentsHistoryTest::compare(bool withImages) {
  update();
  for (const Open& open : m_open) compare(open, withImages);
}

void DocumentsHistoryTest::step() {
  std::vector<Open*> windows;
  for (Open& open : m_open)
    if (open.hasWindow) windows.push_back(&open);
  // Without windows, next(2) is always below 2, so a document is opened or created and the choice
  // below has one to pick. With one window the chance is 2 in 5, with three 2 in 11, which keeps
  // the number of windows small.
  if (next(2 + 3 * windows.size()) < 2) {
    if (m_files.size() < 3) return create(next(3));
    return mayMakeFile() && next(6) == 0 ? createFrom(any(m_files).first) : open(any(m_files).first);
  }
  Open& open = *any(windows);
  // Out of 40: 2 write, 3 replace, 5 close, 2 back up, 1 crashes, 4 copy or move, 5 save, 4 undo,
  // 2 redo, and the other 12 edit. Once there are 8 files, the 2 for writing fall through to
  // replacing.
  const unsigned choice = next(40);
  if (choice < 2 && m_files.size() < 8) return writeAssets(open);
  if (choice < 5) return replace(open);
  if (choice < 10) return close(open);
  if (choice < 12) return (void)controller().forceCrashRecoveryBackup(open.document);
  if (choice < 13) return crashAndRecover();
  if (choice < 17) {
    Open& source = any(m_open);
    // The source can be any open document, but nothing is moved out of one opened for reference,
    // as that would change it.
    return copyAssets(source, open, /*areMoved*/ !source.document->openedForReference() && next(3) == 0);
  }
  if (choice < 22) return save(open);
  if (choice < 28) return replay(open, /*undoing*/ choice < 26);
  log("edit", open.path);
  // One to three edits form a single step of the history.
  transaction(open, [&] {
    for (unsigned n = 1 + next(3); n > 0; --n) edit(open);
  });
}

void DocumentsHistoryTest::run(unsigned seed) {
  // The seed and the reset counter make a run repeatable with the same choices and names.
  m_random.seed(seed);
  m_nTexts = 0;
  m_project = m_folder.path() / std::to_string(seed);
  m_files.clear();
  m_backups.clear();
  m_log = "seed " + std::to_string(seed);
  // Lower levels come first, so that the documents of levels 1 and 2 can already refer to others.
  for (const int level : {0, 1, 2}) create(level);
  for (int i = 0; i < 100 && !HasFailure(); ++i) {
    step();
    compare(/*withImages*/ next(3) == 0);
  }
  // Leaves the project folder in place after a failure.
  if (HasFailure()) return;
  closeAll();
  // At the end each file is opened on its own and checked against its model, whatever was open or
  // unsaved before.
  for (const auto& [path, file] : m_files) {
    if (HasFailure()) return;
    open(path);
    // Loads all assets, also those of referenced documents, so that compare() skips none of them.
    for (const Open& one : m_open)
      for (Asset* const asset : assetsOf(one.document)) design(asset);
    compare(/*withImages*/ true);
    closeAll();
  }
  std::filesystem::remove_all(m_project);
}

INSTANTIATE_TEST_SUITE_P(, DocumentsHistoryTest, testing::Bool(),
                         [](const testing::TestParamInfo<bool>& test) { return test.param ? "copies" : "inPlace"; });

TEST_P(DocumentsHistoryTest, HoldWhatWasDone) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(10); ++seed) {
    // An exception, such as one from check(), counts as a failure. The log then tells the seed and
    // each step up to there.
    EXPECT_NO_THROW(run(seed));
    ASSERT_FALSE(HasFailure()) << m_log;
  }
}
}
}
