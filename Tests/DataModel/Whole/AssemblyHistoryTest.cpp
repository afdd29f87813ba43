// One random history over all subsystems: a linked assembly with images, meshes and a part from an older version is
// edited, pasted, undone, saved, closed and opened while backups run. The documents always show what a model says.
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Migration/Samples/StudentM.h"
#include "DataModel/Migration/UnitTests/MigrationDebugHelper.h"
#include "DataModel/MultiThread/DocumentOpener.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Whole/Choices.h"
#include "Tests/DataModel/Whole/Mesh.h"
#include "Tests/DataModel/Whole/SaveListener.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/FailingCall.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <list>
#include <optional>
#include <thread>
#include <tuple>

namespace Qv::WholeTests {
namespace {
using EntityTests::Node;
using Role = std::string;  // the same for all files that come from one design, such as "top" or "bolt"

// A root entity. A node may own a child, which may hold the root of a part, and may watch an entity of a part.
struct Item {
  // eStudent must stay last: add() picks a kind below it, so new entities are never students.
  enum EKind { eNode, eImage, eMeshInside, eMeshOutside, eStudent } kind = eNode;
  uint64 id = 0;
  std::string text = {};
  // Zero means that there is no child. Then heldPart is empty too, since it is the child that
  // holds the part.
  uint64 childId = 0;
  Role heldPart = {};
  Role watchedPart = {};
  // This id stays when the watched entity is deleted. expected() then finds no such id in the part
  // and says "nothing".
  uint64 watchedId = 0;
  // True when the watch may be lost: a file was written while an undo had taken the entity away.
  bool isWatchLost = false;
};
using Items = std::map<std::string, Item>;  // the keys are the names of the roots
using State = std::array<Items, 2>;         // by asset

// The contents of a file.
struct File {
  Role role;
  State state;
  // A file knows its parts by path, whereas an open document points to the open documents
  // themselves.
  std::map<Role, std::wstring> parts;
};

// The contents of an open document. The document stays while it has a window, or while another document uses it as a
// part.
struct Open {
  // Null until findDocuments() has matched the model with what the library opened.
  Document* document = nullptr;
  Role role;
  std::wstring path;         // the path of the original
  bool isCopy = false;       // opened from "_XRef_"
  bool isInContext = false;  // true for a copy that only one document has, and that is edited there
  bool hasWindow = false;
  State state;
  // These point into m_open. It is a list, so its elements keep their addresses while others come
  // and go.
  std::map<Role, Open*> parts;
  // Whole states, one for each committed transaction, so that undo and redo in the model are plain
  // swaps of snapshots.
  std::vector<State> done, undone;
  std::vector<std::wstring> imageFiles;  // these image files must stay until the next save
  // A backup counts as finished with the contents it had when it started. Work saved in a context
  // becomes a file of its own when the document is forgotten.
  std::optional<File> startedBackup, finishedBackup, savedInContext;

  // The address decides, since an original and its copy have the same role and the same path.
  bool uses(const Open& part) const { return parts.contains(part.role) && parts.at(part.role) == &part; }
  File asFile() const {
    File file{role, state, {}};
    for (const auto& [partRole, part] : parts) file.parts[partRole] = part->path;
    // This marks the items of the returned file alone. The open document keeps its state, because
    // a redo may bring the watched entity back there.
    for (Items& items : file.state)
      for (auto& [name, item] : items) item.isWatchLost |= !item.watchedPart.empty() && !hasWatched(item);
    return file;
  }
  bool hasWatched(const Item& item) const {
    // The first asset is enough, as references to a part lead to its first asset. A role that
    // isn't among the parts throws.
    return std::ranges::any_of(partsAtAnyDepth().at(item.watchedPart)->state[0], [&](const auto& other) {
      return other.second.id == item.watchedId || other.second.childId == item.watchedId;
    });
  }
  std::map<Role, Open*> partsAtAnyDepth() const {  // the nearest part of each role, and the first of several
    // merge() skips roles that are there already. For "top" this starts with left and right, takes
    // bolt and its document from left, keeps that one when right brings a bolt as well, and adds
    // old from right.
    std::map<Role, Open*> all = parts;
    for (const auto& [partRole, part] : parts) all.merge(part->partsAtAnyDepth());
    return all;
  }
};

// Returns the model of an asset that holds nothing but this root, ready to be assigned to a State.
Items addRootNode(Segment* segment, const std::string& text) {
  const StrongRef<Node> root = Node::make(segment, ToIString(text));
  segment->addRoot(root, "root");
  return {{"root", {Item::eNode, root->id(), text}}};
}

// Answers the question about migrated files with "proceed", so that saving can go on after the
// "old" part has been migrated.
class SavesMigratedFiles : public IDocMgmtHandler {
  EDocMgmtOpCode onSavingMigratedFiles(const Documents&) override { return eProceed; }
};

#define EXPECT_OK(status) EXPECT_TRUE((status).isOk()) << ToHString((status).toString())

// Keeps a model next to the real documents: m_files says what the files hold, m_open what the open
// documents hold. step() picks a random action, which is done both in the library and in the
// model, and compare() then looks for differences. Backups are recorded from callbacks in the
// background, which is why m_mutex exists. The parameter tells whether parts are opened as copies
// of their originals or in place.
class AssemblyHistoryTest : public BackupsTest, public testing::WithParamInterface<bool>, protected Choices {
protected:
  AssemblyHistoryTest();
  void TearDown() override;
  void run(unsigned seed);

  // Counts over all seeds of a test, as run() doesn't reset it.
  int m_nCheckedBackups = 0;

private:
  struct NoBackups : AutoSaveDisabler {  // also waits for a backup that is being written
    NoBackups() : AutoSaveDisabler(nullptr) {
      // The base class is constructed first and turns backups off, so this waits for at most the
      // one that is under way.
      deliverUntil([] { return !controller().isInAutoSavingProcess(); });
    }
  };
  // The model's side of the clipboard; CloneManager has the entities. The parts are those of the
  // source at the time of copying, and paste() compares them with the parts of the target.
  struct Clipboard {
    Item item;
    std::map<Role, Open*> parts;
    CloningContext context = {};
    Segment* segment = nullptr;
  };

  // Each call gives a number that is new in this history. An old value can't be mistaken for a new
  // one, and file names made from it don't clash.
  std::string newText() { return std::to_string(++m_nTexts); }
  std::wstring newPath(const std::string& name);
  void log(const std::string& step, const Open* = nullptr);
  static Segment* design(const Open&, unsigned asset);  // this loads the asset

  std::map<Role, Open*> targets(const Open& open) const { return m_bIndirect ? open.partsAtAnyDepth() : open.parts; }

  // Making and changing
  Document* create();
  void derive(Open&);
  void makeFile(const Role&, const std::vector<Role>& parts);
  void change(Open&, unsigned asset, const std::string& name);
  void changeNode(Open&, const StrongRef<Node>&, Item&);
  void add(Open&, unsigned asset, const std::string& name);
  bool paste(Open&, unsigned asset, const std::string& name);
  void skipLostIds(const Open&);
  void transaction(Open&);
  void replay(Open&, bool undoing);
  void copy(Open&);

  // Files
  Open& modelOpen(const std::wstring& path, const File&, bool forReference);
  void findDocuments(Open&, Document*);
  Open& open(const std::wstring& path, const File&);
  void openSideBySide(const std::vector<boost::filesystem::path>&);
  void close(Open&);
  void closeAll();
  void forgetUnused();
  std::wstring nextOtherVersion(const std::filesystem::path&) const;
  void editInContext(Open& parent);
  void withFailingDisk(const std::function<void(Status&)>&);
  void save(Open&);
  void saveAndUndo(Open&);
  void saveAs(Open&);
  void saveCopy(Open&);
  void checkBackup(Open&);
  void crashAndRecover();
  void step();

  // Comparing
  std::string expected(const Open&, const Item&) const;
  std::string found(Entity*) const;
  std::string nameOf(const Entity*) const;
  void compare(bool all);

  void saved(const Document*);
  void documentAutoSaveStartedInBackground(AutoSaveEventBase*) override;
  void documentAutoSavedInBackground(AutoSaveEvent*) override;

  DocumentType m_documentType{"WholeDocType", L".whole",        L"Whole", L"",
                              "TestAddIn",    "WholeAssetType", nullptr,  nullptr};
  AssetType m_assetType{L"Whole", "WholeAssetType", "VelkornAsset", "TestAddIn", "WholeDocType", {SegmentType::eDesign},
                        false,    nullptr,          false};
  SegmentType m_design{&m_assetType, SegmentType::eDesign, true};
  // This lives as long as the fixture, so the whole history opens references in the same way.
  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  const std::filesystem::path m_oldFile = m_folder.path() / "old.whole";
  State m_oldState;
  SavesMigratedFiles m_handler;

  unsigned m_nTexts = 0;
  // Entities also watch the parts of parts. In such a history all parts keep their files, so that each role means one
  // document.
  bool m_bIndirect = false;
  std::filesystem::path m_project;
  // What each file should hold by its last save, by path. A file stays here after its document is
  // closed or saved under another path.
  std::map<std::wstring, File> m_files;
  std::map<Role, std::wstring> m_firstFiles;
  // The highest entity id seen in the first asset of a role, for skipLostIds().
  std::map<Role, uint64> m_highestIds;
  std::list<Open> m_open;  // m_mutex guards the list and the records of backups
  std::optional<Clipboard> m_clipboard;
  // Declared last, so it is destroyed first and can't call saved() when the members used there are
  // gone.
  const SaveListener m_saves{[this](const Document* document) { saved(document); }};
};

// Writes a file whose students have an older version of their type, and registers the asset
// migrator only afterwards. Each history starts from a copy of this file.
AssemblyHistoryTest::AssemblyHistoryTest() {
  {
    MigrationDebugHelper old;
    old.changeMetaTypeVersion(StudentM::s_metaType(), 2);
    Open file;
    file.document = create();
    for (const unsigned asset : {0, 1}) {
      m_oldState[asset] = addRootNode(design(file, asset), "old");
      const StrongRef<StudentM> student = StudentM::make(design(file, asset), L"Bob", 1, 2, 3, 4, 5, 6, 7, 8, 9, 10);
      // The migration helper used in the next line exists only after this call.
      student->doInitializeMigrationHelpers();
      student->migrationHelper()->lastPromoted.reason(L"migrated");
      design(file, asset)->addRoot(student, "a");
      // The text is the reason that was set through the helper. After migration, found() must read
      // the same text from lastPromoted.
      m_oldState[asset]["a"] = {Item::eStudent, student->id(), "migrated"};
    }
    file.document->path(m_oldFile.wstring());
    BackupsTest::save(file.document);
    file.document->close();
  }
  m_assetType.appendAssetMigrator("StudentMAssetMigrator", 1, "", "", "");
}

// A history that fails returns with its windows open, so they are closed here.
void AssemblyHistoryTest::TearDown() {
  BackupsTest::TearDown();
  closeAll();
}

// The folders differ in depth, so relative references between files have to lead up and down the
// tree.
std::wstring AssemblyHistoryTest::newPath(const std::string& name) {
  const std::filesystem::path folder = m_project / (next(2) == 0 ? "a" : "b/c");
  create_directories(folder);
  return (folder / name).wstring();
}

// Steps such as transaction() log before they act. If one throws, the end of the log names it.
void AssemblyHistoryTest::log(const std::string& step, const Open* open) {
  m_log += "\n" + step + (open ? " " + std::filesystem::path(open->path).stem().string() : "");
}

// An asset stays unloaded until a step needs it. A failed load throws, which ends the history in
// run().
Segment* AssemblyHistoryTest::design(const Open& open, unsigned asset) {
  Status status;
  open.document->asset(asset)->fullyInitializeIfNeeded(status);
  if (!status.isOk()) throw std::runtime_error(ToHString(status.toString()));
  return open.document->asset(asset)->segment(SegmentType::eDesign);
}

// ---- Making and changing ----

Document* AssemblyHistoryTest::create() {
  Status status;
  Document* const document = DocumentMgr::get()->create(&m_assetType, status, L"");
  // The model has two assets for each document, and the first one comes with the document.
  Asset::create(document, L"Second", &m_assetType);
  return document;
}

// Makes a document whose two assets reference the first asset of each part, in the order of the roles.
void AssemblyHistoryTest::makeFile(const Role& role, const std::vector<Role>& parts) {
  // In scope until the function ends, so it also covers the save below.
  const BinaryPersistenceSwitch binary(next(4) != 0);
  const auto linkType = next(3) == 0 ? LinkMgmtType::ELinkType::eAssociative : LinkMgmtType::ELinkType::eRequired;
  Open made;
  made.document = create();
  made.document->path(m_firstFiles[role] = newPath(role + ".whole"));
  File& file = m_files[m_firstFiles[role]];
  file.role = role;
  for (const unsigned asset : {0, 1}) {
    file.state[asset] = addRootNode(design(made, asset), role);
    // The roles must come in alphabetical order, because findDocuments() walks a map of roles and
    // expects the references in the same order.
    for (const Role& part : parts) {
      Status status;
      // The part's file must have been made before, so run() makes "bolt" first and "top" last.
      const Document* const target = DocumentMgr::get()->openForReference(m_firstFiles[part], status, nullptr);
      if (!target) throw std::runtime_error(ToHString(status.toString()));
      const auto pathType = next(2) == 0 ? LinkMgmtType::EPathType::eRelative : LinkMgmtType::EPathType::eAbsolute;
      made.document->asset(asset)->addAssetRef(target->asset(0u), linkType, pathType);
      file.parts[part] = m_firstFiles[part];
    }
  }
  BackupsTest::save(made.document);
  EXPECT_TRUE(made.document->close());
}

// Makes a new design, which is not saved yet. Its second asset is a copy of the source's.
void AssemblyHistoryTest::derive(Open& source) {
  Status status;
  Open made;
  made.document = DocumentMgr::get()->create(&m_assetType, status, L"");
  made.role = source.role;
  made.path = newPath(source.role + newText() + ".whole");
  made.hasWindow = true;
  // The new document shares the open parts of its source, so each of them now has one more user.
  made.parts = source.parts;
  log("copy an asset of", &source);
  log("  into", &made);
  // The same lock that open() takes, since close() will release it.
  made.document->addLock(L"window");
  made.document->path(made.path);
  for (const auto& [role, part] : made.parts) {
    // Taking over the target of the source's reference leads to the very document the source uses,
    // be it an original or a copy.
    const XAssetRef* const reference = source.document->asset(0u)->xAssetRef(part->document->asset(0u));
    made.document->asset(0u)->addAssetRef(reference->target(), reference->linkType(),
                                          LinkMgmtType::EPathType::eRelative);
  }
  // The second asset's model is taken over unchanged, ids included: a copied asset is expected to
  // keep them, unlike a pasted entity.
  made.state = {addRootNode(design(made, 0), made.role), source.state[1]};
  DocumentMgr::get()->copyAssetsToDocument({design(source, 1)->asset()}, made.document, status, /*includeHidden*/ false,
                                           /*dropXAssetRefsOutsideCopy*/ false, /*copyBackReferenceLinks*/ false,
                                           nullptr);
  EXPECT_OK(status);
  // The auto-save callbacks walk this list, so adding to it needs the lock.
  const std::lock_guard lock(m_mutex);
  m_open.push_back(std::move(made));
}

// Gives an item a new text and writes it to wherever its kind keeps text. This belongs inside a
// transaction, which can then take it back.
void AssemblyHistoryTest::change(Open& open, unsigned asset, const std::string& name) {
  Item& item = open.state[asset].at(name);
  const StrongRef<Entity> entity = design(open, asset)->rootEntity(name);
  if (!entity) throw std::runtime_error("There is no " + name);
  item.text = newText();
  switch (item.kind) {
    case Item::eNode: return changeNode(open, entity, item);
    case Item::eImage:
      // The file's name and its contents are both the new text. found() reads the contents back.
      open.imageFiles.push_back(newPath(item.text + ".png"));
      // The temporary stream is closed at the end of this statement, so the file is complete when
      // the next line hands it over.
      std::ofstream(ToHString(open.imageFiles.back())) << item.text;
      return StrongRef<ImageSerializer>(entity)->fileName(open.imageFiles.back(), /*recordChange*/ true);
    case Item::eMeshInside:
    case Item::eMeshOutside: return StrongRef<Mesh>(entity)->bytes(item.text);
    case Item::eStudent: {
      // The info is a copy: it must be set again after the change, or the entity would keep the
      // old reason.
      StudentInfoM info = StrongRef<StudentM>(entity)->studentInfo();
      RaiseM raise;
      raise.reason(ToIString(item.text));
      info.lastPromoted(raise);
      return StrongRef<StudentM>(entity)->studentInfo(info);
    }
  }
}

void AssemblyHistoryTest::changeNode(Open& open, const StrongRef<Node>& node, Item& item) {
  node->name(ToIString(item.text));
  if (next(2) == 0) {
    // One time in four the child goes, otherwise a new one takes its place. In both cases the old
    // child's hold on a part ends, so heldPart is cleared below.
    node->child(next(4) == 0 ? StrongRef<Node>() : StrongRef<Node>(Node::make(node->segment(), L"child")));
    item.childId = node->child() ? node->child()->id() : 0;
    item.heldPart.clear();
  }
  if (open.parts.empty()) return;
  if (node->child() && next(3) != 0) {
    const auto& [role, part] = any(open.parts);
    // It is the child that holds the root of the part, not the node itself.
    node->child()->child(design(*part, 0)->rootEntity("root"));
    item.heldPart = role;
  }
  if (next(2) == 0) {
    // The map is kept in a variable because role and part refer to an element of it.
    const std::map<Role, Open*> parts = targets(open);
    const auto& [role, part] = any(parts);
    // There is something to pick, since transaction() never deletes the root.
    const auto& [name, watched] = any(part->state[0]);
    node->setValue("watched", new PassiveRef<Entity>(design(*part, 0)->rootEntity(name).target()));
    item.watchedPart = role;
    item.watchedId = watched.id;
  }
}

void AssemblyHistoryTest::add(Open& open, unsigned asset, const std::string& name) {
  Segment* const segment = design(open, asset);
  // A third of the picks are nodes outright. The rest fall evenly on the first four kinds, which
  // makes nodes half of the total and images and both sorts of mesh a sixth each.
  const auto kind = next(3) == 0 ? Item::eNode : static_cast<Item::EKind>(next(Item::eStudent));
  const StrongRef<Entity> entity = kind == Item::eNode ? StrongRef<Entity>(Node::make(segment))
                                   : kind == Item::eImage
                                       ? StrongRef<Entity>(ImageSerializer::make(segment))
                                       : StrongRef<Entity>(Mesh::make(segment, kind == Item::eMeshOutside));
  // The entity must be a root already, since change() looks it up by name. The model's item is
  // needed first for the same reason.
  segment->addRoot(entity, name);
  open.state[asset][name] = {kind, entity->id()};
  change(open, asset, name);
}

// Pastes an item. As an application would, it pastes references only where the parts are referenced to which they lead.
bool AssemblyHistoryTest::paste(Open& open, unsigned asset, const std::string& name) {
  CloneManager* const manager = CloneManager::get();
  // When this returns false, nothing has changed, and transaction() adds a new entity instead.
  if (!m_clipboard) return false;
  Item item = m_clipboard->item;
  // A held part must be referenced directly, even in a history where a watch may lead to a part of
  // a part.
  if (!item.heldPart.empty() && !open.parts.contains(item.heldPart)) return false;
  // The same role isn't enough, since two open documents can have it. A role the target lacks
  // gives a null pointer here, which doesn't match either.
  for (const Role& role : {item.heldPart, item.watchedPart})
    if (!role.empty() && targets(open)[role] != m_clipboard->parts[role]) return false;
  // copy() puts exactly one entity on the clipboard.
  const PassiveRef<Entity> original = manager->entitiesToBeCloned().at(0);
  CloneManager::EntityMap clones;
  EXPECT_TRUE(manager->paste({{m_clipboard->segment, design(open, asset)}}, clones, m_clipboard->context));
  const StrongRef<Entity> clone = clones.at(original);
  design(open, asset)->addRoot(clone, name);
  // The clone and its child get new ids. Text, held part and watch stay as they were on the copied
  // item.
  item.id = clone->id();
  if (item.childId != 0) item.childId = StrongRef<Node>(clone)->child()->id();
  open.state[asset][name] = item;
  m_log += " pasted";
  return true;
}

// A file may watch an entity that its part has never saved. The library would give that id to the next new entity, so
// this skips such ids.
void AssemblyHistoryTest::skipLostIds(const Open& open) {
  // The first asset is the one whose entities can be watched from outside.
  Segment* const segment = design(open, 0);
  // If 12 was the highest id and the segment is now at 10, because the last edits weren't saved,
  // this raises it twice. A role not seen yet gives zero, and nothing happens.
  while (segment->getHighestId() < m_highestIds[open.role]) {
    AutoSaveGate::pass(open.document);
    CloneManager::incrementHighestTargetEntityId(segment);
  }
}

void AssemblyHistoryTest::transaction(Open& open) {
  log("edit", &open);
  // Taken before the edits. An abort restores it, and after a commit it is what undo returns to.
  const State before = open.state;
  skipLostIds(open);
  TransactionMgr* const manager = open.document->transactionMgr();
  manager->start(L"Edit");
  // One to three edits make up a transaction.
  for (unsigned n = 1 + next(3); n > 0; --n) {
    // The values 0 and 1 give the first asset and 2 gives the second, so the first is edited twice
    // as often.
    const unsigned asset = next(3) / 2;
    // There are only three names besides the root, so edits often meet an entity that is there and
    // change or delete it.
    const std::string name = next(8) == 0 ? "root" : std::string(1, static_cast<char>('a' + next(3)));
    m_log += " " + std::to_string(asset) + name;
    if (!open.state[asset].contains(name)) {
      // Two times in three this tries to paste, and it falls back to a new entity when that isn't
      // possible.
      if (next(3) == 0 || !paste(open, asset, name)) add(open, asset, name);
    } else if (name != "root" && next(2) == 0) {
      design(open, asset)->removeRoot(name);
      open.state[asset].erase(name);
      m_log += " deleted";
    } else {
      change(open, asset, name);
    }
    open.document->asset(asset)->markDirty(/*newRevision*/ true);
    if (next(4) == 0) DelayedEventMgr::get()->fireEvents();
    if (next(32) == 0) controller().forceCrashRecoveryBackup(open.document);
  }
  // Recorded before the outcome is chosen, so ids used in an aborted edit are skipped later as
  // well.
  m_highestIds[open.role] = design(open, 0)->getHighestId();
  if (next(5) == 0) {
    m_log += " aborted";
    manager->abort();
    // An abort leaves the undo and redo stacks as they are.
    open.state = before;
  } else {
    manager->commit();
    open.done.push_back(before);
    // A new edit ends the chance to redo what was undone before.
    open.undone.clear();
  }
}

void AssemblyHistoryTest::replay(Open& open, bool undoing) {
  // With state C and the stack A, B in done, an undo makes B the state, puts C on undone and
  // leaves A. A redo goes the other way.
  std::vector<State>& from = undoing ? open.done : open.undone;
  // An empty stack means that the library has nothing to replay either.
  if (from.empty()) return;
  log(undoing ? "undo" : "redo", &open);
  undoing ? open.document->transactionMgr()->undo() : open.document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.state, from.back()));
  from.pop_back();
}

void AssemblyHistoryTest::copy(Open& open) {
  const unsigned asset = next(3) / 2;
  const auto& [name, item] = any(open.state[asset]);
  log("copy " + std::to_string(asset) + name + " of", &open);
  // The parts are noted now, because the source may have other parts, or be closed, by the time of
  // a paste.
  m_clipboard = {item, targets(open), {}, design(open, asset)};
  CloneManager::get()->clear();
  EXPECT_TRUE(CloneManager::get()->copy({m_clipboard->segment->rootEntity(name).target()}, m_clipboard->context));
}

// ---- Files ----

// Adds the document to the model, unless it is open already. An open document keeps its state, even if it is a copy
// whose original has changed.
Open& AssemblyHistoryTest::modelOpen(const std::wstring& path, const File& file, bool forReference) {
  // Parts are copies only when the test parameter asks for them. A document opened in a window is
  // the original.
  const bool isCopy = forReference && GetParam();
  // A copy taken into a context belongs to one assembly, so it is passed over here and other users
  // get a copy of their own.
  for (Open& open : m_open)
    if (open.path == path && open.isCopy == isCopy && !open.isInContext) return open;
  Open open;
  open.role = file.role;
  open.path = path;
  open.isCopy = isCopy;
  open.state = file.state;
  // The parts enter the list before the document that uses them. crashAndRecover() depends on this
  // order.
  for (const auto& [role, part] : file.parts) open.parts[role] = &modelOpen(part, m_files.at(part), true);
  // Locked only after the calls above, which take the same mutex themselves.
  const std::lock_guard lock(m_mutex);
  return m_open.emplace_back(std::move(open));
}

void AssemblyHistoryTest::findDocuments(Open& open, Document* document) {
  if (open.document && open.document != document) throw std::runtime_error("A file is open twice");
  // If a document was known already, its parts are too, and the walk ends. The lock covers just
  // this statement, so the calls below can take it again.
  if (const std::lock_guard lock(m_mutex); std::exchange(open.document, document)) return;
  unsigned index = 0;
  for (const auto& [role, part] : open.parts) {
    // References are counted in the order of the map, which is the order in which makeFile() and
    // derive() added them.
    const Asset* const target = document->asset(0u)->refdAsset(index++);
    if (!target) throw std::runtime_error("The part " + role + " is missing");
    findDocuments(*part, target->document());
  }
}

// Opens the document in a window, which holds a lock on it.
Open& AssemblyHistoryTest::open(const std::wstring& path, const File& file) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status);
  // A part may be older than its assembly knows it, when its changes in a context were set aside. That is a warning.
  if (!document || status.isError()) throw std::runtime_error(ToHString(status.toString()));
  Open& open = modelOpen(path, file, /*forReference*/ false);
  findDocuments(open, document);
  // Opening a second time adds no second lock, because close() releases one.
  if (!std::exchange(open.hasWindow, true)) document->addLock(L"window");
  log("open", &open);
  return open;
}

// Opens documents without a window and without telling the model. step() must call open() for the
// same paths afterwards.
void AssemblyHistoryTest::openSideBySide(const std::vector<boost::filesystem::path>& paths) {
  Status status;
  DocumentOpener(paths, paths, /*forReference*/ false)
      .open(status, static_cast<DocumentOpener::EOpenOption>(next(8)), /*checkStatus*/ true);
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
}

// The document may leave the list here, so the reference must not be used after this returns.
void AssemblyHistoryTest::close(Open& open) {
  log("close", &open);
  open.hasWindow = false;
  open.document->releaseLock(L"window");
  forgetUnused();
}

// The search starts anew each time, since close() can remove elements from the list.
void AssemblyHistoryTest::closeAll() {
  while (std::ranges::any_of(m_open, &Open::hasWindow)) close(*std::ranges::find_if(m_open, &Open::hasWindow));
}

void AssemblyHistoryTest::forgetUnused() {
  const std::lock_guard lock(m_mutex);
  const auto isUnused = [&](const Open& open) {
    const auto usesIt = [&](const Open& user) { return user.uses(open); };
    if (open.hasWindow || std::ranges::any_of(m_open, usesIt)) return false;
    // The document is gone, so images that were waiting for its next save have no use left.
    for (const std::wstring& file : open.imageFiles) std::filesystem::remove(file);
    // The original's file doesn't have this work, so the model expects it in a file beside it.
    if (open.savedInContext) m_files[nextOtherVersion(open.path)] = *open.savedInContext;
    return true;
  };
  // Removing one document can free others: without "top", left and right are unused, and without
  // these so is bolt. It ends when a pass removes nothing.
  while (m_open.remove_if(isUnused) != 0) {}
}

// The file for work that was saved in a context and never published.
std::wstring AssemblyHistoryTest::nextOtherVersion(const std::filesystem::path& path) const {
  // Takes the first free number, as in "bolt (other version 1).whole" and then "bolt (other
  // version 2).whole".
  for (unsigned number = 1;; ++number) {
    const std::string name = path.stem().string() + " (other version " + std::to_string(number) + ").whole";
    if (const std::wstring other = (path.parent_path() / name).wstring(); !m_files.contains(other)) return other;
  }
}

void AssemblyHistoryTest::editInContext(Open& parent) {
  if (!GetParam() || parent.parts.empty()) return;
  Open& part = *any(parent.parts).second;
  if (!part.isInContext) {
    // A part with a second user can't become the context copy of one assembly.
    if (std::ranges::count_if(m_open, [&](const Open& user) { return user.uses(part); }) != 1) return;
    log("take into the context", &part);
    Status status;
    // The copy that is open already must be the one that is used, or the model would point to the
    // wrong document.
    EXPECT_EQ(DocumentMgr::get()->openForReferenceXA(part.path, parent.document, status, nullptr), part.document);
    // The warning is fine, since the original may have been saved after the copy was made.
    EXPECT_TRUE(status.isOk() || status.matchingWarning("SavedSinceCopied").first) << ToHString(status.toString());
    part.isInContext = true;
  }
  next(2) == 0 ? transaction(part) : saveAndUndo(part);
}

// SaveListener calls this for a document that was written, which is how the model learns about
// parts saved along with an assembly and about what a failed save did write.
void AssemblyHistoryTest::saved(const Document* document) {
  for (Open& open : m_open) {
    if (open.document != document) continue;
    // Saving a copy doesn't change the original's file, so m_files stays as it is and the work is
    // kept here.
    if (open.isInContext) open.savedInContext = open.asFile();
    if (!open.isCopy) m_files[open.path] = open.asFile();
    // The saved document has the images now, so their source files can go. The exchange also
    // empties the list.
    for (const std::wstring& file : std::exchange(open.imageFiles, {})) std::filesystem::remove(file);
  }
}

void AssemblyHistoryTest::withFailingDisk(const std::function<void(Status&)>& work) {
  m_log += ", first with a failing disk";
  // Without backups, the call that fails belongs to the work and not to the auto-save thread.
  const NoBackups noBackups;
  Alerts alerts;
  Status status;
  {
    // One of the first twelve calls is to fail, and only within this block.
    const FailingCall call(1 + next(12));
    // The status isn't looked at, as the work may fail or get through. Callers save again with a
    // healthy disk and check that.
    work(status);
  }
  // Waits for the auto-save thread, since the next file to fail may be the recovery list.
  controller().replaceSavedFile({});
}

// Saves the document. The model expects every edit in the files, even if the library has seen no need to write one.
void AssemblyHistoryTest::save(Open& open) {
  log("save", &open);
  if (next(4) == 0) withFailingDisk([&](Status& status) { open.document->save(status); });
  Status status;
  EXPECT_TRUE(open.document->save(status));
  EXPECT_OK(status);
  // A std::function, because the lambda calls itself for the parts: saving an assembly saves what
  // it uses.
  const std::function<void(const Open&)> expectSaved = [&](const Open& saved) {
    // Copies are left out, since their edits don't go to the original's file.
    if (!saved.isCopy) m_files[saved.path].state = saved.asFile().state;
    for (const auto& [role, part] : saved.parts) expectSaved(*part);
  };
  expectSaved(open);
}

// Undoes edits after a save: the undo needs what the save has swept from the package.
void AssemblyHistoryTest::saveAndUndo(Open& open) {
  const unsigned edits = next(4);
  for (unsigned i = 0; i < edits; ++i) transaction(open);
  save(open);
  // As many undos as there were edits. An aborted edit left nothing to undo, so the last undo may
  // then reach back to older work or find the stack empty.
  for (unsigned i = 0; i < edits; ++i) {
    replay(open, /*undoing*/ true);
    // Looks at images too after each undo, since the save has deleted the files they came from.
    compare(/*all*/ true);
  }
}

void AssemblyHistoryTest::saveAs(Open& open) {
  // With a new file for bolt, left and right could end up with different ones, and the role would
  // mean two documents.
  if (m_bIndirect && open.parts.empty()) return;
  log("save as", &open);
  // Set before the save, because saved() files the contents under this path. The old path keeps
  // what was last saved there.
  open.path = newPath(open.role + newText() + ".whole");
  log("  is now", &open);
  const BinaryPersistenceSwitch binary(next(4) != 0);
  Status status;
  if (next(4) == 0) {
    withFailingDisk([&](Status& failure) { open.document->saveAs(open.path, failure); });
    // A plain save is enough for the second try: the document is expected to have its new path
    // despite the failure.
    open.document->save(status);
  } else {
    open.document->saveAs(open.path, status);
  }
  EXPECT_OK(status);
  m_files[open.path] = open.asFile();
}

void AssemblyHistoryTest::saveCopy(Open& open) {
  // The open document keeps its own path. Only the list of files gains an entry.
  const std::string name = open.role + newText();
  log("save the copy " + name + " of", &open);
  const std::wstring path = newPath(name + ".whole");
  Status status;
  open.document->saveCopyAs(path, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  EXPECT_OK(status);
  m_files[path] = open.asFile();
}

// The UI thread stands still meanwhile, so the model fits the document.
void AssemblyHistoryTest::documentAutoSaveStartedInBackground(AutoSaveEventBase* event) {
  const std::lock_guard lock(m_mutex);
  for (Open& open : m_open)
    if (open.document == event->document()) open.startedBackup = open.asFile();
}

void AssemblyHistoryTest::documentAutoSavedInBackground(AutoSaveEvent* event) {
  // A backup that started but didn't finish leaves the record of the last finished one alone.
  const std::lock_guard lock(m_mutex);
  for (Open& open : m_open)
    if (open.document == event->document()) open.finishedBackup = open.startedBackup;
}

// The backup holds the document as it was when the last finished backup began.
void AssemblyHistoryTest::checkBackup(Open& edited) {
  // Half the time the backup is brought up to date, otherwise it may be older than the document.
  if (next(2) == 0) bringBackupUpToDate(edited.document);
  // Holds for the whole check, so the file isn't replaced while it is open.
  const NoBackups noBackups;
  const std::wstring path = controller().getAutoSavedFile(edited.document);
  if (path.empty()) return;
  log("look into the backup of", &edited);
  // The backup is opened like an ordinary file, with the recorded contents as its model. The lock
  // is held just while these are copied.
  Open& backup = open(path, [&] {
    const std::lock_guard lock(m_mutex);
    return edited.finishedBackup.value();
  }());
  // compare() skips assets that aren't loaded, so both are loaded first.
  for (const unsigned asset : {0, 1}) design(backup, asset);
  compare(/*all*/ true);
  close(backup);
  ++m_nCheckedBackups;
}

// Closes all documents as in a crash. Those with a backup come back from it, the parts first.
void AssemblyHistoryTest::crashAndRecover() {
  log("crash");
  const NoBackups noBackups;
  std::vector<std::tuple<std::wstring, std::wstring, File>> backups;
  // The lock lasts for the whole loop. The contents are copied out, as closeAll() removes the
  // entries they come from.
  for (const std::lock_guard lock(m_mutex); const Open& open : m_open)
    if (const std::wstring backup = controller().getAutoSavedFile(open.document); !backup.empty())
      backups.emplace_back(backup, open.path, open.finishedBackup.value());
  // Set just for the closing, which then counts as a crash. The backups collected above are opened
  // afterwards.
  controller().remoteTermination(true);
  closeAll();
  controller().remoteTermination(false);

  for (const auto& [backup, path, file] : backups) {
    if (DocumentMgr::get()->document(path)) {  // already open, as the part of an older backup
      controller().deleteARecoveryFile(backup);
      continue;
    }
    // Opened under the backup's path at first. Below, the document and the model both get the
    // original path back.
    Open& recovered = open(backup, file);
    design(recovered, 0);
    EXPECT_TRUE(controller().autoSavedFileOpened(recovered.document, backup));
    EXPECT_TRUE(recovered.document->path(recovered.path = path));
    // The backup that was just opened is still the last finished one of this document.
    recovered.finishedBackup = file;
    log("  as", &recovered);
  }
  // Unlike an application, this takes parts from the staging folder. When their assembly is recovered, copies there are
  // deleted if no backup of their own has followed.
  for (const Open& open : m_open)
    if (const std::filesystem::path copy = controller().getAutoSavedFile(open.document);
        copy.parent_path().string().ends_with('_') && !exists(copy))
      controller().removeSavedFile(open.document);
}

// ---- Comparing ----

std::string AssemblyHistoryTest::expected(const Open& open, const Item& item) const {
  // Gives the path and id of an entity in a part, or "nothing" when no root or child there has the
  // id.
  const auto nameIn = [&](const Role& role, uint64 id) -> std::string {
    const Open& part = *targets(open).at(role);
    for (const auto& [name, other] : part.state[0])
      if (other.id == id || other.childId == id) return ToHString(part.path) + "#" + std::to_string(id);
    return "nothing";
  };
  // found() builds the same text from the real entity, so the two must change together. An example
  // is "#7 12 owns #8 watches nothing".
  std::string text = "#" + std::to_string(item.id) + " " + item.text;
  if (item.childId != 0) text += " owns #" + std::to_string(item.childId);
  if (!item.heldPart.empty())
    text += " holds " + nameIn(item.heldPart, targets(open).at(item.heldPart)->state[0].at("root").id);
  if (!item.watchedPart.empty()) text += " watches " + nameIn(item.watchedPart, item.watchedId);
  return text;
}

// A document that the model doesn't know gives "?", which no expected text contains in that place.
std::string AssemblyHistoryTest::nameOf(const Entity* entity) const {
  if (!entity) return "nothing";
  const auto open = std::ranges::find(m_open, entity->segment()->document(), &Open::document);
  return (open == m_open.end() ? "?" : ToHString(open->path)) + "#" + std::to_string(entity->id());
}

std::string AssemblyHistoryTest::found(Entity* entity) const {
  std::string text = "#" + std::to_string(entity->id()) + " ";
  if (const auto* const image = dynamic_cast<ImageSerializer*>(entity)) return text + readFile(image->fileName());
  if (const auto* const mesh = dynamic_cast<Mesh*>(entity)) return text + mesh->bytes();
  if (const auto* const student = dynamic_cast<StudentM*>(entity))
    return text + ToHString(student->studentInfo().lastPromoted().reason());
  // Another type throws here, which run()'s caller reports as a failure.
  const Node& node = dynamic_cast<Node&>(*entity);
  text += ToHString(node.name());
  if (node.child()) text += " owns #" + std::to_string(node.child()->id());
  if (node.child() && node.child()->child()) text += " holds " + nameOf(node.child()->child().target());
  // An entity that never had a watch adds nothing, while a watch whose target is gone adds
  // "nothing".
  if (const auto* const watched = node.getValue<PassiveRef<Entity>>("watched"))
    text += " watches " + nameOf(watched->getTarget());
  return text;
}

// Compares all documents with the model. This loads nothing. It looks at images only when `all` is asked for, since
// that writes them out.
void AssemblyHistoryTest::compare(bool all) {
  // Finds documents that stayed open without a user, as well as ones that closed too soon.
  EXPECT_EQ(DocumentMgr::get()->documents(), m_open.size());
  for (const Open& open : m_open) {
    // Throws instead of noting a failure, since the checks below would use a document that is
    // gone.
    if (!DocumentMgr::get()->isValid(open.document, /*acceptOpening*/ false))
      throw std::runtime_error(ToHString(open.path) + " was closed");
    AssetDependencyMgr::Documents users;
    for (const Open& other : m_open)
      if (other.uses(open)) users.insert(other.document);
    // These are the direct users. An assembly that has the part only through another part doesn't
    // count.
    EXPECT_EQ(AssetDependencyMgr::get().reffingDocuments(open.document, /*all*/ false), users) << ToHString(open.path);
    for (const unsigned asset : {0, 1}) {
      // Skipped assets stay unloaded, so design() below has nothing left to load.
      if (!open.document->asset(asset)->fullyInitialized()) continue;
      SCOPED_TRACE(ToHString(open.document->path()) + ", asset " + std::to_string(asset));
      Segment* const segment = design(open, asset);
      std::size_t entities = 0;
      for (const auto& [name, item] : open.state[asset]) {
        // A node and its child are two entities. A held root belongs to another document and isn't
        // counted.
        entities += item.childId != 0 ? 2 : 1;
        const StrongRef<Entity> entity = segment->rootEntity(name);
        ASSERT_TRUE(entity) << name;
        if (all || item.kind != Item::eImage) {
          const std::string text = found(entity.target());
          // A watch that may be lost can be gone or still be there. Both are accepted.
          const bool isLost = item.isWatchLost && text.ends_with("watches nothing");
          EXPECT_TRUE(isLost || text == expected(open, item))
              << name << ": " << text << " for " << expected(open, item);
        }
      }
      // Finds entities that are left over, such as a replaced child that wasn't removed.
      EXPECT_EQ(segment->entities(), entities);
    }
  }
}

void AssemblyHistoryTest::step() {
  std::vector<Open*> windows;
  for (Open& open : m_open)
    if (open.hasWindow) windows.push_back(&open);
  // Without a window this holds for certain, so something is opened. With one window it holds two
  // times in five, with four windows two in fourteen.
  if (next(2 + 3 * windows.size()) < 2) {
    const auto& [path, file] = any(m_files);
    if (next(3) == 0) {
      const auto& [otherPath, otherFile] = any(m_files);
      openSideBySide({path, otherPath});
      // Both documents are opened again here and below, so that they get their windows and enter
      // the model.
      open(otherPath, otherFile);
    }
    open(path, file);
    return;
  }
  if (next(16) == 0) {
    const Open& lookedAt = any(m_open);
    log("load", &lookedAt);
    // This also reaches parts without a window. Once the asset is loaded, compare() checks it
    // after the following steps.
    design(lookedAt, next(2));
    return;
  }
  Open& open = *any(windows);
  // Out of 35: 10 edits, 4 undos, 2 redos, 3 copies, 2 saves with undo, 1 save as, 1 saved copy, 2
  // backup checks, 1 derived design, 1 crash, 2 saves before closing, 3 closings without a save,
  // and 3 edits in a context.
  const unsigned choice = next(35);
  if (choice < 10) return transaction(open);
  if (choice < 16) return replay(open, /*undoing*/ choice < 14);
  if (choice < 19) return copy(open);
  if (choice < 21) return saveAndUndo(open);
  if (choice >= 32) return editInContext(open);
  // The model doesn't know what a crash leaves of a context, nor what a context is that two documents share.
  if ((choice == 25 || choice == 26) && std::ranges::any_of(m_open, &Open::isInContext)) return;
  if (choice < 22) return saveAs(open);
  if (choice < 23) return saveCopy(open);
  if (choice < 25) return checkBackup(open);
  if (choice < 26) return derive(open);
  if (choice < 27) return crashAndRecover();
  if (choice < 29) save(open);
  // Without a save, the edits are lost, and the model goes back to what m_files says the next time
  // the file is opened.
  close(open);
}

// Plays one history from a seed, then opens every file it has made and compares that too. The
// documents of an earlier history must be closed.
void AssemblyHistoryTest::run(unsigned seed) {
  m_random.seed(seed);
  m_project = m_folder.path() / std::to_string(seed);
  m_nTexts = 0;
  // Odd seeds let entities watch the parts of parts.
  m_bIndirect = seed % 2 != 0;
  m_files.clear();
  m_highestIds.clear();
  m_log = "seed " + std::to_string(seed);
  m_firstFiles["old"] = newPath("old.whole");
  copy_file(m_oldFile, m_firstFiles["old"]);
  m_files[m_firstFiles["old"]] = {"old", m_oldState, {}};
  // Parts come before the files that use them. "top" reaches "bolt" on two ways, through left and
  // through right.
  makeFile("bolt", {});
  makeFile("left", {"bolt"});
  makeFile("right", {"bolt", "old"});
  makeFile("top", {"left", "right"});
  open(m_firstFiles["top"], m_files[m_firstFiles["top"]]);

  for (int i = 0; i < 100 && !HasFailure(); ++i) {
    controller().wakeUp();
    DelayedEventMgr::get()->fireEvents();
    // Mostly short pauses below 0.1 ms and now and then one of up to 2 ms, so that backups meet
    // the steps at different moments.
    std::this_thread::sleep_for(std::chrono::microseconds(next(8) == 0 ? next(2000) : next(100)));
    DelayedEventMgr::get()->fireEvents();
    step();
    // Without entities in CloneManager there is nothing to paste, and paste() would ask for the
    // first of them.
    if (CloneManager::get()->entitiesToBeCloned().empty()) m_clipboard.reset();
    // Looking at images writes them out, so doing it after each step would hide what happens to
    // images that aren't written yet.
    compare(/*all*/ next(3) == 0);
  }
  if (HasFailure()) return;
  closeAll();
  m_clipboard.reset();
  for (const auto& [path, file] : m_files) {
    if (HasFailure()) return;
    Open& last = open(path, file);
    // Both assets are loaded so that the comparison covers the whole file.
    for (const unsigned asset : {0, 1}) design(last, asset);
    compare(/*all*/ true);
    close(last);
  }
  std::filesystem::remove_all(m_project);
}

INSTANTIATE_TEST_SUITE_P(, AssemblyHistoryTest, testing::Bool(),
                         [](const testing::TestParamInfo<bool>& test) { return test.param ? "copies" : "inPlace"; });

// QV_FIRST_SEED repeats a history that failed, but its backups come at other moments.
TEST_P(AssemblyHistoryTest, DocumentsFilesAndBackupsHoldWhatWasDone) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(10); ++seed) {
    // An exception from a step counts as a failure, so the log is still printed below.
    EXPECT_NO_THROW(run(seed));
    ASSERT_FALSE(HasFailure()) << m_log;
  }
  // A full run must have looked into a backup at least once. A run that starts from a chosen seed
  // may be too short for that.
  EXPECT_TRUE(firstSeed() != 0 || m_nCheckedBackups > 0);
}
}
}
