// Random histories of parts that are edited in the context of assemblies, published, recovered, and taken from archives
// and templates. Each document shows what a model says, and no work that was ever saved is lost.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Request/OpenDocumentRequest.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/EIPMgr.h"
#include "DataModel/Utility/FileUtilities.h"
#include "DataModel/Utility/IConfigMemberUtil.h"
#include "DataModel/Utility/LibraryMgr.h"
#include "DataModel/Utility/TemplateLibrary.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/DataModel/Whole/Choices.h"
#include "Tests/DataModel/Whole/Mesh.h"
#include "Tests/Seeds.h"

#include <algorithm>

namespace Qv::ContextHistory {
namespace {
using Examples::Component;
using WholeTests::Mesh;

// The contents of a file.
struct File {
  std::string id;                             // the text of the root, which is different in each state
  // A component made by makeFile is named after the last step of the part's path, so "parts/nut"
  // gives "nut". Those that insert adds are called "c" and a number.
  std::map<std::string, std::wstring> parts;  // the path of each component's original, by the names of the components
  std::set<std::string> saves = {};           // the ids of all states that the file's list of versions includes
};

// What the model expects one document to show. The targets are pointers, not paths, so an undo has
// to lead back to the very same open document and not to another one of the same file.
struct State {
  std::string id;
  std::map<std::string, Document*> targets;
};

// The state of an open document.
struct Open {
  State state;
  // These mirror the undo and redo stacks of the document's transaction manager. The newest state
  // is at the back, and a new transaction empties the undone ones.
  std::vector<State> done, undone;
  // An empty id in it means that the document has no file yet.
  File file;  // the content of the document's own file
  bool hasWindow = false;
};
using Files = std::map<std::wstring, File>;

// Plays an application with configured designs: "row" is generated from the file "table" beside it.
struct ConfiguredDesigns : DocumentMetaDataMgr, IConfigMemberUtil {
  using IConfigMemberUtil::isConfigMemberOOD;
  // The check goes by the file name alone, so "row.design" counts as a member in whatever folder
  // it lies, including a copy in a context or an unpacked archive.
  bool isConfigMember(Path path) const override {
    return std::filesystem::path(path).stem().string().starts_with("row");
  }
  // The table is sought in the member's own folder: "a/row.design" leads to "a/table.design".
  // Other files have no factory and get an empty path.
  std::wstring factoryLocalPath(Path path) const override {
    return isConfigMember(path) ? std::filesystem::path(path).replace_filename("table.design").wstring() : L"";
  }
  bool isConfigurationDesign(const Document& document, bool) override {
    return std::filesystem::path(document.path()).stem() == "table";
  }
};

// The folder lies beside the design and shares its stem, as in "bolt.design" and "bolt.Blobs".
// Publishing and packing have to take it along.
std::filesystem::path blobsOf(const std::wstring& path) {
  return std::filesystem::path(path).replace_extension(".Blobs");
}
// A document that was made in a context is its own original.
std::wstring originalOf(const Document* document) {
  return document->originalPath().empty() ? document->path() : document->originalPath();
}
bool isInXRef(const std::wstring& path) { return path.find(L"/_XRef_/") != std::wstring::npos; }

class ContextHistoryTest : public LinkedDocumentsTest,
                           public testing::WithParamInterface<bool>,
                           public DocumentEventSite,
                           protected WholeTests::Choices {
protected:
  // The subscription lets documentSaved follow each save, also of parts that are saved along with
  // another document. The model of the files depends on it.
  ContextHistoryTest() {
    BackupsTest::enableAutoSave();
    PathInfo::root((folder() / "home").string());
    // Members can be opened without their table.
    FlagsManager::get()->setFeatureValue("isConfigVersionsOnDemandEnabled", true);
    DocumentEventSource::get()->subscribe(this);
  }
  // Unsubscribing comes first, so that nothing that happens while the documents are closed reaches
  // the model. The home folder and the feature flag are global and are set back for later tests.
  ~ContextHistoryTest() override {
    DocumentEventSource::get()->unsubscribe(this);
    AutoSaveController::setDisabledInServiceContext(true);
    m_pMgr->impl()->closeAll();
    controller().removeAllSavedFile();
    PathInfo::root({});
    FlagsManager::get()->resetFeatureValue("isConfigVersionsOnDemandEnabled");
  }
  void run(unsigned seed);

private:
  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  // Steps are logged before they are carried out, so that the log of a failed seed ends with the
  // step that failed. It is printed for failed seeds only.
  void log(const std::string& step, const Document* document = nullptr) {
    m_log += "\n" + step;
    if (document) m_log += " " + name(document);
  }
  std::string name(const std::wstring& path) const {
    return std::filesystem::path(path).lexically_relative(m_project).string();
  }
  // The session-wide id tells apart several open documents of the same path, as in
  // "bolt.design[7]".
  std::string name(const Document* document) const {
    return name(document->path()) + "[" + std::to_string(document->sessionWideID()) + "]";
  }
  std::wstring pathOf(const std::string& file) const { return (m_project / (file + ".design")).wstring(); }
  // Names and state ids take their numbers from one counter, so a path made here can't meet an
  // earlier one of the same run. With the counter at 11, "as" gives "as12.design".
  std::wstring newPath(const std::string& kind) { return pathOf(kind + std::to_string(++m_nIds)); }
  // An error ends the run by an exception, which the test turns into a failure. Warnings are
  // merely logged, since some steps expect them.
  void check(const Status& status) {
    if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
    if (!status.isOk()) m_log += "\n    warning: " + ToHString(status.toString());
  }
  // Tells a part that is referenced as it is from one that is referenced in the context of an
  // assembly.
  static bool isSharedCopy(const Document* document) {
    return document->openedForReference() && !document->openedForReferenceinXA();
  }
  static Segment* design(const Document* document) { return document->asset(0u)->segment(SegmentType::eDesign); }
  std::map<std::string, Document*> targetsIn(const Document*) const;
  static bool fits(const State&, const File&);
  void findNew(const std::vector<File>& others = {});
  std::vector<File> expectedFiles(const Document*) const;
  File asFile(const Open&) const;
  std::set<Document*> reachedFrom(const std::vector<Document*>& tops) const;
  std::vector<Document*> documents(const std::function<bool(Document*)>& areWanted) const;
  std::vector<Document*> windows() const;
  std::vector<Document*> editable() const;
  std::vector<Document*> contexts() const;
  std::vector<std::wstring> originals() const;

  void makeFile(const std::string& name, const std::vector<std::string>& parts);
  void change(Document*);
  void transaction(Document*);
  void replay(Document*, bool undoing);
  Document* opened(Document*, const Status&, const std::vector<File>& expected = {});
  void window(Document*);
  void open(const std::wstring& path);
  void openArchive(const std::wstring& root);
  void createFromTemplate(const std::wstring& path);
  void close(Document*);
  void useTemplate(Document* source);
  void insert(Document* parent);
  void remove(Document* parent);
  void lead(Document* parent, const std::string& component, Document* part);
  void editInContext(Document* parent);
  void save(Document*);
  void saveAs(Document*);
  void saveCopy(Document*);
  void publish(Document*);
  void crash();
  void step();
  void compare();
  void compareFiles();
  void isMadeFrom(const std::string& id, const std::string& before);
  void documentSaved(DocumentEvent*) override;

  const ConfiguredDesigns m_application;
  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  DocumentMgr* const m_pMgr = DocumentMgr::get();
  unsigned m_nIds = 0;
  std::filesystem::path m_project;
  std::map<std::string, std::string> m_meshes;  // the keys are the ids of the states
  // The states from which each state was made; the keys are ids.
  std::map<std::string, std::set<std::string>> m_earlier;
  // The model's view of the disk, by full path. Saves update it through documentSaved; steps that
  // write files in other ways have to enter them themselves.
  Files m_files;                        // includes the copies in contexts
  // Entries stay here when their files are overwritten, and compareFiles demands that each of them
  // lives on in some file.
  std::map<std::string, File> m_saved;  // everything that was ever saved, by id
  // The ids of states that were saved more than once, for instance after an undo to a saved state.
  // For these, an id doesn't tell which of the saves is meant.
  std::set<std::string> m_savedAgain;
  // The model of all open documents. Steps that can open or close documents have to call findNew
  // afterwards, or the pointers here no longer match the manager's documents.
  std::map<Document*, Open> m_open;
};

// The contents that a newly opened document may show.
std::vector<File> ContextHistoryTest::expectedFiles(const Document* document) const {
  std::vector<File> files;
  if (document->openedForReferenceinXA()) {
    // A copy in a context that already has a file of its own must show that file. The original and
    // other open documents don't count then.
    if (const auto file = m_files.find(document->path()); file != m_files.end()) return {file->second};
    const std::set<Document*> seen = reachedFrom(windows());  // a copy that only an undo needs is replaced by a new one
    std::vector<File> seenFiles;
    for (const auto& [other, open] : m_open)
      if (isSharedCopy(other) && originalOf(other) == originalOf(document))
        (seen.contains(other) ? seenFiles : files).push_back(open.file);
    // While a shared copy of the part can be reached from a window, the new document must agree
    // with it, even if the file on disk differs. Without one, both the file and the copies kept
    // for an undo are accepted.
    if (!seenFiles.empty()) return seenFiles;
  }
  const auto file = m_files.find(originalOf(document));
  if (file != m_files.end()) files.push_back(file->second);
  return files;
}

// Brings the model in line with the manager. Documents that the manager opened by itself, such as
// the parts of an assembly, are taken in here, but only if what they show fits a content the model
// expects. The others are contents that the caller also allows.
void ContextHistoryTest::findNew(const std::vector<File>& others) {
  // Closed documents have to go first, because expectedFiles reads paths and flags through the
  // pointers in m_open.
  std::erase_if(m_open, [&](const auto& entry) { return !m_pMgr->isValid(entry.first, false); });
  // A copy in a context may vanish from the disk, and the model then forgets it. Any other file
  // that is missing stays in the model.
  std::erase_if(m_files, [](const auto& file) { return isInXRef(file.first) && !std::filesystem::exists(file.first); });
  for (unsigned i = 0; i < m_pMgr->documents(); ++i) {
    Document* const document = m_pMgr->document(i);
    if (m_open.contains(document)) continue;
    Open open;
    // The state is read from the document itself, so the comparison with the expected contents
    // below is the real check of what was opened.
    open.state = {ToHString(root(document)->name()), targetsIn(document)};
    std::vector<File> expected = expectedFiles(document);
    expected.insert(expected.end(), others.begin(), others.end());
    const auto file = std::ranges::find_if(expected, [&](const File& one) { return fits(open.state, one); });
    if (file == expected.end()) throw std::runtime_error(name(document) + " holds " + open.state.id);
    // The matching content also brings its list of saves, which editInContext needs later. The new
    // entry starts without a window and without anything to undo.
    open.file = *file;
    m_open.emplace(document, open);
  }
}

// Reads the components from the design itself and not from the model. All root entities but "root"
// and "mesh" are components, and each must lead to a part.
std::map<std::string, Document*> ContextHistoryTest::targetsIn(const Document* document) const {
  std::map<std::string, Document*> targets;
  std::vector<std::string> names;
  design(document)->rootEntityIds(names);
  for (const std::string& component : names) {
    if (component == "root" || component == "mesh") continue;
    const StrongRef<Component> instance = design(document)->rootEntity(component);
    if (!instance->part()) throw std::runtime_error(name(document) + " has lost " + component);
    targets[component] = instance->part()->segment()->document();
  }
  return targets;
}

// If a recovery can't bring a document back into its context, it becomes another version of the part.
bool ContextHistoryTest::fits(const State& state, const File& file) {
  // Both maps are sorted by component, so equal compares them pair by pair, and a missing or
  // additional component makes them differ. For an original "p/bolt.design", the targets
  // "p/bolt.design" and "p/bolt (other version 2).design" both fit.
  return state.id == file.id && std::ranges::equal(state.targets, file.parts, [](const auto& found, const auto& part) {
           const std::wstring path = originalOf(found.second), &original = part.second;
           return found.first == part.first &&
                  (path == original || path.starts_with(std::filesystem::path(original).replace_extension().wstring() +
                                                        L" (other version "));
         });
}

// Gives the content that the document's file would have if it were saved now. Parts are noted by
// their originals, so a part that is shown through a copy in a context counts as the original.
File ContextHistoryTest::asFile(const Open& open) const {
  File file{open.state.id, {}, open.file.saves};
  for (const auto& [component, target] : open.state.targets) file.parts[component] = originalOf(target);
  return file;
}

// Notes that a state follows from another one and from all that this one follows from. If 5 was
// made from 1, and 9 from 5, then 9 has the earlier states 5 and 1. The sets are filled at the
// time of the call; what 5 gains later doesn't reach 9.
void ContextHistoryTest::isMadeFrom(const std::string& id, const std::string& before) {
  // Saving an unchanged state again must not make it its own predecessor.
  if (id == before) return;
  m_earlier[id].insert(before);
  const std::set<std::string> earlier = m_earlier[before];
  m_earlier[id].insert(earlier.begin(), earlier.end());
}

// Makes a file and its entry in the model without going through m_open, so documentSaved ignores
// the save. The parts must exist already, because they are opened here for reference.
void ContextHistoryTest::makeFile(const std::string& fileName, const std::vector<std::string>& parts) {
  const BinaryPersistenceSwitch binary(next(4) != 0);
  const std::string id = std::to_string(++m_nIds);
  File file{id, {}, {id}};
  m_meshes[file.id] = file.id;
  Document* const document = createDocument();
  Segment* const segment = design(document);
  segment->addRoot(Node::make(segment, ToIString(file.id)), "root");
  segment->addRoot(Mesh::make(segment, /*external*/ next(2) == 0), "mesh");
  // The first mesh holds the id of the state as its bytes, so each file starts with a mesh of its
  // own.
  StrongRef<Mesh>(segment->rootEntity("mesh"))->bytes(file.id);
  document->path(pathOf(fileName));
  for (const std::string& part : parts) {
    Status status;
    const Document* const target = m_pMgr->openForReference(pathOf(part), status, nullptr);
    check(status);
    const std::string component = std::filesystem::path(part).filename();
    segment->addRoot(Component::make(segment, root(target)), component);
    file.parts[component] = pathOf(part);
  }
  LinkedDocumentsTest::save(document);
  EXPECT_TRUE(document->close());
  m_files[pathOf(fileName)] = m_saved[file.id] = file;
}

// ---- Editing ----

void ContextHistoryTest::change(Document* document) {
  // Callers start a transaction first and copy the old state, since this replaces the id at once.
  // The new id becomes the name of the root, by which compare and findNew recognize the state.
  Open& open = m_open.at(document);
  const std::string before = std::exchange(open.state.id, std::to_string(++m_nIds)), id = open.state.id;
  root(document)->name(ToIString(id));
  // The new state inherits the mesh unless the mesh is changed too. If state 20 is made from 12,
  // whose mesh holds "4", the model expects "4" for 20, or "20" after a new mesh.
  m_meshes[id] = m_meshes.at(before);
  if (next(3) == 0) {
    const StrongRef<Mesh> mesh = design(document)->rootEntity("mesh");
    mesh->bytes(m_meshes[id] = id);
  }
  isMadeFrom(id, before);
  // A crash backs up the documents that report themselves dirty, so each change, undo and redo
  // marks the asset.
  document->asset(0u)->markDirty(/*newRevision*/ true);
}

void ContextHistoryTest::transaction(Document* document) {
  log("edit", document);
  Open& open = m_open.at(document);
  const State before = open.state;
  document->transactionMgr()->start(L"Edit");
  change(document);
  if (next(5) == 0) {
    m_log += " aborted";
    document->transactionMgr()->abort();
    // The whole state goes back, as the abort is expected to do in the document. The entries for
    // the aborted id stay behind in the maps, but no later state of the run gets the same id.
    open.state = before;
    return;
  }
  document->transactionMgr()->commit();
  open.done.push_back(before);
  open.undone.clear();
  m_log += " " + open.state.id;
}

// Moves one state between the two stacks, in step with the transaction manager. With 3 and 7 done
// and 9 shown, an undo shows 7, leaves 3 as done and puts 9 on the undone states.
void ContextHistoryTest::replay(Document* document, bool undoing) {
  Open& open = m_open.at(document);
  std::vector<State>& from = undoing ? open.done : open.undone;
  if (from.empty()) return;
  log(undoing ? "undo" : "redo", document);
  undoing ? document->transactionMgr()->undo() : document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.state, from.back()));
  // The state was copied from the back of the stack just before, so it can be dropped only now.
  from.pop_back();
  document->asset(0u)->markDirty(/*newRevision*/ true);
  m_log += " to " + open.state.id;
  // An undo or redo can change which parts are referenced, and so which documents are open.
  findNew();
}

// Leads the component to the part. With null, the component is deleted.
void ContextHistoryTest::lead(Document* parent, const std::string& component, Document* part) {
  Open& open = m_open.at(parent);
  const State before = open.state;
  parent->transactionMgr()->start(L"Lead");
  Segment* const segment = design(parent);
  const bool isShown = open.state.targets.contains(component);
  // A component can be led to another part in two ways: the instance gets a new part, or a new
  // instance takes its place under the same name. Both must give the same result in the model.
  if (isShown && part && next(2) == 0) {
    StrongRef<Component>(segment->rootEntity(component))->part(root(part));
  } else {
    const StrongRef<Component> instance = part ? StrongRef<Component>(Component::make(segment, root(part))) : nullptr;
    // The old instance has to leave before the new one can take its name.
    if (isShown) segment->removeRoot(component);
    if (part) segment->addRoot(instance, component);
  }
  // The targets change before the new id is given, inside the same transaction. One undo therefore
  // takes back both the new part and the new id.
  open.state.targets.erase(component);
  if (part) open.state.targets[component] = part;
  change(parent);
  parent->transactionMgr()->commit();
  open.done.push_back(before);
  open.undone.clear();
  findNew();
}

void ContextHistoryTest::remove(Document* parent) {
  Open& open = m_open.at(parent);
  // The name is copied, since lead erases the entry that it comes from. The parent must have at
  // least one component, which contexts sees to.
  const std::string component = any(open.state.targets).first;
  log("delete " + component + " in", parent);
  lead(parent, component, nullptr);
}

// Inserts a part that references nothing, neither in its file nor in an open document of that file. So no circle can
// arise.
void ContextHistoryTest::insert(Document* parent) {
  std::vector<std::wstring> files = originals();
  // "sub" is left out because its file has parts. "bolt" is left out too as soon as an open
  // document of it has got a component, even if that was never saved.
  std::erase_if(files, [&](const std::wstring& file) {
    return !m_files.at(file).parts.empty() || originalOf(parent) == file ||
           std::ranges::any_of(m_open, [&](const auto& entry) {
             return originalOf(entry.first) == file && !entry.second.state.targets.empty();
           });
  });
  if (files.empty()) return;
  const std::wstring file = any(files);
  const std::string component = "c" + std::to_string(++m_nIds);
  log("insert " + component + " of " + name(file) + " in", parent);
  Status status;
  // The part is made new in the context of the parent, referenced as a shared copy, or referenced
  // in the parent's context.
  const unsigned way = next(3);
  Document* part = nullptr;
  if (way == 0) {
    part = m_pMgr->createInContext(parent, assetType(), status);
    // The root and its name must exist before opened is called, because findNew reads the id from
    // there. No file holds this state yet, so it is passed along as an expected content.
    const std::string id = std::to_string(++m_nIds);
    m_meshes[id] = "new";
    design(part)->addRoot(Node::make(design(part), ToIString(id)), "root");
    design(part)->addRoot(Mesh::make(design(part), /*external*/ next(2) == 0), "mesh");
    StrongRef<Mesh>(design(part)->rootEntity("mesh"))->bytes("new");
    part->asset(0u)->markDirty(/*newRevision*/ true);
    opened(part, status, {{id, {}}});
    // The part has no file so far. With an empty id, the save below must really write it, and
    // documentSaved notes no predecessor for it.
    m_open.at(part).file.id.clear();
    EXPECT_TRUE(part->path(newPath("made")));
    save(part);  // a part without a file can't be referenced
  } else {
    part = way == 1 ? m_pMgr->openForReference(file, status, {}) : m_pMgr->openForReferenceXA(file, parent, status, {});
    opened(part, status);
  }
  lead(parent, component, part);
}

void ContextHistoryTest::editInContext(Document* parent) {
  Open& open = m_open.at(parent);
  if (open.state.targets.empty()) return;
  const auto [component, target] = any(open.state.targets);
  const std::wstring original = originalOf(target);
  if (!std::filesystem::exists(original)) return;  // a part that came back from a crash has to be saved first
  log("edit " + component + " in", parent);
  // Opening the original in a context may change the document that the component shows. The path
  // is kept to find out whether a document with a window was moved away from its file.
  const std::wstring path = target->path();
  Status status;
  Document* const part = m_pMgr->openForReferenceXA(original, parent, status, {});
  opened(part, status);
  if (m_open.at(target).hasWindow && target->path() != path) throw std::runtime_error("a window lost " + name(path));
  const std::string saved = m_files.at(original).id;
  // The warning must come exactly when the original holds a save that the copy's list of versions
  // lacks. If the original holds 9 and the copy's list is 4 and 9, a warning is wrong; if the list
  // is just 4, silence is wrong. A warning about a state that was saved twice is accepted, as its
  // id doesn't tell which save is meant.
  const bool isTold = status.matchingWarning("SavedSinceCopied").first;
  // A part that was made in a context is its own original. Its next save keeps what others have saved there.
  if (part->path() != original && isTold == m_open.at(part).file.saves.contains(saved) &&
      !(isTold && m_savedAgain.contains(saved)))
    throw std::runtime_error(name(part) + (isTold ? " goes back to " : " lacks ") + saved);
  // The manager may answer with another document than the component shows. The component is led
  // over to it, or the edit would go to a document that the parent doesn't show.
  if (part != target) {
    m_log += ", led over from " + name(target);
    lead(parent, component, part);
  }
  EIPMgr& edits = EIPMgr::get();
  Document* const context = part->contextDocumentForRWOpen();
  const std::wstring factory = std::filesystem::path(original).replace_filename("table.design").wstring();
  // A configured part may be edited together with its table. The table is opened in the context of
  // the same parent, and gets a lock from there before the edit if nothing else holds one.
  if (context && part->isConfigMember() && std::filesystem::exists(factory) && next(2) == 0) {
    Document* const table = m_pMgr->openForReferenceXA(factory, parent, status, {});
    opened(table, status);
    if (table->lockCount() == 0) edits.addEIPLock(context, table);
    transaction(table);
  }
  // Without a context, or if the part is already the one being edited there, the change is a plain
  // transaction. The second case arises because the deactivation below is sometimes left out.
  if (next(2) == 0 || !context || edits.editingAsset(context) == part->asset(0u)) return transaction(part);
  edits.activateEditingAsset(context, part->asset(0u), {parent->asset(0u)}, L"key", {});
  transaction(part);
  if (next(2) == 0) edits.deactivateEditingAsset(context);
}

// ---- Files ----

void ContextHistoryTest::documentSaved(DocumentEvent* event) {
  const auto found = m_open.find(event->document());
  // Documents that the model doesn't know are passed over, such as those that makeFile saves.
  if (found == m_open.end()) return;
  const auto& [document, open] = *found;
  m_log += "\n    saved " + name(document) + " " + open.state.id;
  // The new content follows from what the document's file held before. An empty id means that
  // there was no such file.
  if (!open.file.id.empty()) isMadeFrom(open.state.id, open.file.id);
  // This must come before the state is entered in m_saved below, or each first save would count as
  // a repeated one.
  if (m_saved.contains(open.state.id)) m_savedAgain.insert(open.state.id);
  // The list of saves has to include this state before asFile copies it into the three places
  // below.
  found->second.file.saves.insert(open.state.id);
  found->second.file = m_files[document->path()] = m_saved[open.state.id] = asFile(open);
}

// The steps that open a document end up here. The status is checked before the pointer, so that an
// error is reported with its own text, and findNew then takes in the document and whatever was
// opened with it.
Document* ContextHistoryTest::opened(Document* document, const Status& status, const std::vector<File>& expected) {
  check(status);
  if (!document) throw std::runtime_error("not opened");
  findNew(expected);
  m_log += " as " + name(document);
  return document;
}

// Gives the document a window, which holds a lock on it. Now and then a second view does so for a moment.
void ContextHistoryTest::window(Document* document) {
  // The lock is added once, even if the document is opened again while it has a window, because
  // close releases it once.
  if (!std::exchange(m_open.at(document).hasWindow, true)) document->addLock(L"window");
  if (next(4) != 0) return;
  m_log += ", with a second view";
  // Releasing this second lock must not close the document, since the window still holds its own.
  document->addLock(L"second view");
  document->releaseLock(L"second view");
}

void ContextHistoryTest::open(const std::wstring& path) {
  log("open " + name(path));
  Status status;
  Document* const document = m_pMgr->open(path, status);
  window(opened(document, status));
}

// Packs all files of a design into one archive, and opens that as a user would.
void ContextHistoryTest::openArchive(const std::wstring& rootPath) {
  const std::string archive = "archive" + std::to_string(++m_nIds);
  log("open " + archive + " of " + name(rootPath));
  Status status;
  const auto package = ZipPackage::create((m_project / (archive + ".o3z")).wstring(), status);
  package->getRoot()->createPartFromJSONNode(L"Manifest.json", JSONNode(R"({"root":")" + name(rootPath) + R"("})"));
  // The archive is expected to be unpacked into a folder beside it, so "archive12.o3z" gives
  // "archive12_1". The model enters the files under these paths before the archive is opened.
  const std::filesystem::path unpacked = m_project / (archive + "_1");
  const auto inArchive = [&](const std::wstring& path) { return (unpacked / name(path)).wstring(); };
  std::set<std::wstring> seen;
  const std::function<void(const std::filesystem::path&)> put = [&](const std::filesystem::path& file) {
    ZipFolder* place = package->getRoot();
    for (const auto& step : file.lexically_relative(m_project).parent_path())
      place = place->createFolder(step.wstring());
    place->createPartFromFile(file.wstring(), file.filename().wstring());
  };
  const std::function<void(const std::wstring&)> add = [&](const std::wstring& path) {
    // A part that several assemblies share is packed once, and the recursion ends at files already
    // seen.
    if (!seen.insert(path).second) return;
    put(path);
    if (std::filesystem::exists(blobsOf(path)))
      for (const auto& entry : std::filesystem::recursive_directory_iterator(blobsOf(path)))
        if (entry.is_regular_file()) put(entry.path());
    // The reference stays valid while the recursion adds more files, because inserting into a
    // std::map doesn't move its entries.
    File& file = m_files[inArchive(path)] = m_files.at(path);
    for (auto& [component, part] : file.parts) {
      // The part has to be added under its path in the project before that path is replaced by the
      // one in the archive.
      add(part);
      part = inArchive(part);
    }
  };
  add(rootPath);
  EXPECT_TRUE(package->save(status));
  OpenDocumentRequest request((m_project / (archive + ".o3z")).wstring(), /*withUI*/ false);
  request.execute(status);
  window(opened(request.document(), status));
}

void ContextHistoryTest::createFromTemplate(const std::wstring& path) {
  log("new from " + name(path));
  Status status;
  Document* const document = m_pMgr->create(path, status);
  opened(document, status, {m_files.at(path)});
  // The new document shows the content of the template but has no file of its own. Until its first
  // save, nothing counts as written for it.
  m_open.at(document).file.id.clear();
  window(document);
  if (next(2) == 0) transaction(document);
  EXPECT_TRUE(document->path(newPath(next(2) == 0 ? "new" : "parts/new")));
  m_log += " is " + name(document);
}

// Makes a new document from a template, which is deleted before the document is saved.
void ContextHistoryTest::useTemplate(Document* source) {
  const std::wstring path = newPath("templates/t");
  log("template " + name(path) + " of", source);
  std::filesystem::create_directory(m_project / "templates");
  Status status;
  source->saveCopyAs(path, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  check(status);
  if (status.isWarning()) {  // the template lacks a part that no save has written yet
    std::filesystem::remove(path);
    return;
  }
  // The entry lets createFromTemplate find the expected content by path. It isn't put into
  // m_saved, because the template is deleted below and its state need not survive.
  m_files[path] = asFile(m_open.at(source));
  TemplateLibrary* const library =
      TemplateLibrary::make(L"History", L"", (m_project / "templates").wstring(), "", L"", L"");
  library->createLibraryItems(L"design", L"png");
  const std::wstring item = std::filesystem::path(path).filename().wstring();
  createFromTemplate(library->item(item)->localPath().generic_wstring());
  EXPECT_TRUE(library->removeLibraryItem(item));
  EXPECT_FALSE(std::filesystem::exists(path));
  m_files.erase(path);
  LibraryMgr::get()->removeLibrary(L"History");
}

void ContextHistoryTest::close(Document* document) {
  log("close", document);
  // Releasing the lock may close the document and parts that nothing else needs, so the pointer
  // isn't used afterwards. The call of findNew drops them from the model.
  m_open.at(document).hasWindow = false;
  document->releaseLock(L"window");
  findNew();
}

void ContextHistoryTest::save(Document* document) {
  if (document->isReadOnlyRefdDoc()) return;  // an undo has brought back a document that had stepped aside
  log("save", document);
  Status status;
  const bool saved = document->save(status);
  check(status);
  if (!saved) throw std::runtime_error("not saved");
  std::set<Document*> seen;
  // A save has to reach all parts below the document, and the open table of a configured part that
  // is edited in a context. Since documentSaved sets the content of each file, a part whose file
  // and state differ was left out by the save.
  const std::function<void(Document*)> expectSaved = [&](Document* part) {
    if (!seen.insert(part).second) return;
    const Open& open = m_open.at(part);
    // Documents that have stepped aside need no save either.
    if (!part->isReadOnlyRefdDoc() && open.file.id != open.state.id)
      throw std::runtime_error(name(part) + " was not saved: " + open.file.id + " for " + open.state.id);
    if (part != document && part->isConfigMember() && part->openedForReferenceinXA())
      if (Document* const factory = m_pMgr->document(part->factoryLocalPath())) expectSaved(factory);
    for (const auto& [component, target] : open.state.targets) expectSaved(target);
  };
  expectSaved(document);
}

void ContextHistoryTest::saveAs(Document* document) {
  const std::wstring path = newPath(next(2) == 0 ? "as" : "parts/as");
  log("save as " + name(path), document);
  const BinaryPersistenceSwitch binary(next(4) != 0);
  Status status;
  // The model needs no update here: documentSaved enters the file under the path that the document
  // has at that moment.
  document->saveAs(path, status);
  check(status);
  EXPECT_EQ(document->path(), path);
}

void ContextHistoryTest::saveCopy(Document* document) {
  const std::wstring path = newPath(next(2) == 0 ? "copy" : "parts/copy");
  log("save copy " + name(path), document);
  Status status;
  document->saveCopyAs(path, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  check(status);
  File file = asFile(m_open.at(document));
  // The list of versions starts anew in a copy. A document with the saves 4 and 9 that shows 12
  // gives a copy with just 12, while its own entry stays as it was.
  file.saves = {file.id};
  m_files[path] = m_saved[file.id] = file;
}

// Copies what was saved in a context over the original, as an application does.
void ContextHistoryTest::publish(Document* part) {
  if (!part->openedForReferenceinXA() || !isInXRef(part->path())) return;
  // The copy on disk has to hold the current state first, because files are copied below, not
  // documents.
  save(part);
  if (!isInXRef(part->path())) return;  // the context had ended, so the save went to another path
  const auto saved = m_files.find(part->path());
  if (saved == m_files.end()) return;  // the part had no changes, and others may have saved the original since
  log("publish", part);
  const std::wstring from = part->path(), to = originalOf(part);
  std::error_code noFolder;
  boost::system::error_code gone;  // unused files are still being deleted, so an error is ignored
  // A design without blobs has no such folder. The error code turns this into an empty loop where
  // an exception would end the run.
  for (const auto& blob : std::filesystem::directory_iterator(blobsOf(from), noFolder)) {
    const std::string file = blob.path().filename();
    std::filesystem::create_directory(blobsOf(to));
    if (file != ".lock") copyFileAside(blob.path().string(), (blobsOf(to) / file).string(), gone);
  }
  // The design is copied after its blobs, so the original isn't replaced before the blobs are in
  // place.
  EXPECT_TRUE(Utility::copyFile(from, to, /*overwrite*/ true));
  const File published = saved->second;
  const File before = std::exchange(m_files[to], published);
  // The content that was replaced becomes a predecessor of the published one. If the original held
  // 9 and gets 14, then 9 and all before it count as kept in 14.
  isMadeFrom(m_files[to].id, before.id);
}

// Closes all documents as in a crash, and recovers them from their backups.
void ContextHistoryTest::crash() {
  log("crash");
  std::vector<File> unsaved, comingBack;  // a changed document also brings back the documents that lead to it
  // The keys are paths and states, since several documents may show the same state, and a file may be newer than its
  // document.
  std::map<std::pair<std::wstring, std::string>, std::set<std::string>> saves;
  for (const auto& [document, open] : m_open) {
    comingBack.push_back(asFile(open));
    saves[{document->path(), open.state.id}] = open.file.saves;
  }
  // Backups are made for changed documents other than shared copies. What they show is noted as
  // unsaved and must turn up again at the end.
  for (Document* const document : documents([](Document* one) { return one->isDirty(false) && !isSharedCopy(one); })) {
    EXPECT_TRUE(controller().forceCrashRecoveryBackup(document)) << name(document);
    EXPECT_NE(controller().getAutoSavedFile(document), L"") << name(document);
    unsaved.push_back(asFile(m_open.at(document)));
    m_log += " " + name(document) + " " + unsaved.back().id;
  }
  // The documents are closed between this call and its counterpart, and the recovery below needs
  // the backups to outlast that.
  controller().remoteTermination(true);
  // The list was made beforehand, and releasing one window can close other documents, so each is
  // checked before it is used.
  for (Document* const document : windows())
    if (m_pMgr->isValid(document, false)) document->releaseLock(L"window");
  m_pMgr->impl()->closeAll();
  controller().remoteTermination(false);
  m_open.clear();
  std::erase_if(m_files, [](const auto& file) { return isInXRef(file.first); });
  std::vector<AutoSavedFileInfo> records;
  controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  // The records are sorted before they are shuffled, so that the order of the recovery depends on
  // the seed and not on the order in which the records were listed.
  std::ranges::sort(records, {}, [](const AutoSavedFileInfo& record) {
    return std::pair(record.oriSourceFile(), record.fileName());
  });
  std::ranges::shuffle(records, m_random);
  for (const AutoSavedFileInfo& record : records) {
    Status status;
    log("  recovered");
    Document* const document = controller().recover(record, status);
    window(opened(document, status, comingBack));
  }
  for (Document* const document : documents([](Document*) { return true; })) {
    auto& [state, done, undone, file, hasWindow] = m_open.at(document);
    // A recovered document may have been matched with its unsaved state. The id is set back to
    // what its file holds, so that a later save is still expected to write the document.
    if (m_files.contains(document->path())) file.id = m_files.at(document->path()).id;
    if (const auto known = saves.find({document->path(), state.id}); known != saves.end()) file.saves = known->second;
    if (document->lockCount() == 0) window(document);                    // the document has got a name of its own
    if (document->path().empty()) document->path(newPath("recovered"));  // the document was never saved
  }
  // An unsaved state may come back in an open document or already be held by a file. Anything else
  // is lost work.
  for (const File& file : unsaved)
    if (std::ranges::none_of(m_open, [&](const auto& entry) { return entry.second.state.id == file.id; }) &&
        std::ranges::none_of(m_files, [&](const auto& entry) { return entry.second.id == file.id; }))
      throw std::runtime_error(file.id + " was not recovered");
}

// ---- Comparing ----

void ContextHistoryTest::compare() {
  for (const auto& [document, open] : m_open) {
    // The steps have already removed what they closed, so a document that is invalid here was
    // closed without the model's knowledge.
    if (!m_pMgr->isValid(document, false)) throw std::runtime_error("a document was closed");
    const auto expect = [&, document = document](const std::string& found, const std::string& expected) {
      if (found != expected) throw std::runtime_error(name(document) + " shows " + found + " for " + expected);
    };
    expect(ToHString(root(document)->name()), open.state.id);
    const StrongRef<Mesh> mesh = design(document)->rootEntity("mesh");
    expect(mesh ? mesh->bytes() : "none", m_meshes.at(open.state.id));
    // This compares the documents themselves, so a component that leads to another open document
    // of the same file is an error too.
    if (targetsIn(document) != open.state.targets) throw std::runtime_error(name(document) + " shows other parts");
  }
}

// Compares all files with the model. All documents must be closed.
void ContextHistoryTest::compareFiles() {
  std::set<std::string> present;
  std::erase_if(m_files, [](const auto& file) { return isInXRef(file.first); });
  // The paths are collected first, so that opening and closing documents can't disturb the
  // iteration over the folders.
  std::vector<std::wstring> files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(m_project))
    if (entry.path().extension() == ".design" && !isInXRef(entry.path().wstring()))
      files.push_back(entry.path().wstring());
  for (const std::wstring& path : files) {
    Status status;
    Document* const document = m_pMgr->open(path, status);
    check(status);
    const std::string id = ToHString(root(document)->name());
    log("  " + name(path) + " holds " + id);
    if (const auto known = m_files.find(path); known != m_files.end() && known->second.id != id)
      throw std::runtime_error(name(document) + " holds " + id + " for " + known->second.id);
    std::vector<File> otherVersion;
    if (!m_files.contains(path)) {
      // A file that the model doesn't know, such as another version left by a recovery, must hold
      // a state that was saved at some time. Its parts are taken from the document, because they
      // may be other versions as well, but each component must still be there.
      File& file = otherVersion.emplace_back(m_saved.at(id));
      for (auto& [component, part] : file.parts) part = originalOf(targetsIn(document).at(component));
    }
    findNew(otherVersion);
    compare();
    EXPECT_TRUE(document->close());
    findNew();
    // Each file is checked on its own, so nothing that is still open can hide what the next file
    // really holds.
    EXPECT_TRUE(m_open.empty());
    present.insert(id);
  }
  // A saved state is kept if a file holds it or a state made from it. If 5 and 9 were saved, 9 was
  // made from 5, and only 9 is left on disk, then both are kept.
  for (const auto& [id, file] : m_saved)
    if (std::ranges::none_of(
            present, [&, &id = id](const std::string& later) { return later == id || m_earlier[later].contains(id); }))
      throw std::runtime_error(id + ", which was saved, is lost");
}

std::set<Document*> ContextHistoryTest::reachedFrom(const std::vector<Document*>& tops) const {
  std::set<Document*> reached;
  const std::function<void(Document*)> add = [&](Document* document) {
    // A document reached twice is followed once, which also ends the recursion if there were a
    // circle. Each target has to be in m_open already.
    if (!reached.insert(document).second) return;
    for (const auto& [component, target] : m_open.at(document).state.targets) add(target);
  };
  for (Document* const top : tops) add(top);
  return reached;
}

// The documents are sorted, so that each run of a seed has the same order.
std::vector<Document*> ContextHistoryTest::documents(const std::function<bool(Document*)>& areWanted) const {
  std::vector<Document*> documents;
  for (const auto& [document, open] : m_open)
    if (areWanted(document)) documents.push_back(document);
  // The map is ordered by pointers, which differ from run to run. The path decides first, and the
  // session-wide id where several documents share a path.
  std::ranges::sort(documents, {}, [](const Document* one) { return std::pair(one->path(), one->sessionWideID()); });
  return documents;
}

std::vector<Document*> ContextHistoryTest::windows() const {
  return documents([&](Document* document) { return m_open.at(document).hasWindow; });
}

// The documents that the user sees. Others may be open only because an undo may need them.
std::vector<Document*> ContextHistoryTest::editable() const {
  const std::set<Document*> seen = reachedFrom(windows());
  return documents([&](Document* document) { return seen.contains(document) && !isSharedCopy(document); });
}

// The documents in whose context parts can be edited.
std::vector<Document*> ContextHistoryTest::contexts() const {
  std::vector<Document*> documents = editable();
  std::erase_if(documents, [&](Document* document) {
    Document* const above = document->contextDocumentForRWOpen();
    const Open& open = m_open.at(document);
    // A document that is itself edited in a context counts as long as that context still leads to
    // it. Any other one needs a window.
    return open.state.targets.empty() || !(above ? reachedFrom({above}).contains(document) : open.hasWindow);
  });
  return documents;
}

std::vector<std::wstring> ContextHistoryTest::originals() const {
  std::vector<std::wstring> files;
  // The model may know files that aren't on disk, and these can't be opened or inserted.
  for (const auto& [path, file] : m_files)
    if (!isInXRef(path) && std::filesystem::exists(path)) files.push_back(path);
  return files;
}

void ContextHistoryTest::step() {
  std::vector<Document*> windows = this->windows();
  std::vector<std::wstring> files = originals();
  // Without a window the choice is among 2, so something is always opened, and the steps below can
  // rely on a window. With one window the chance is 2 in 4, with three it is 2 in 8, which keeps
  // the number of windows small.
  if (next(2 + 2 * windows.size()) < 2) {
    const unsigned way = next(6);
    if (way == 0) return openArchive(any(files));
    if (way == 1) return createFromTemplate(any(files));
    return open(any(files));
  }
  std::vector<Document*> documents = editable(), parents = contexts();
  // The numbers set how often each step comes: 0 to 4 edit, 5 to 7 undo, 8 redo, 9 to 13 edit in a
  // context, 14 to 16 save, 17 and 18 publish, 19 save as, 20 save a copy, 21 crash, 22 and 23
  // close, 24 use a template, 25 and 26 insert, and 27 delete.
  const unsigned choice = next(28);
  if (choice == 24) return useTemplate(any(documents));
  if (choice == 25 || choice == 26) return parents.empty() ? void() : insert(any(parents));
  if (choice == 27) return parents.empty() ? void() : remove(any(parents));
  if (choice < 5) return transaction(any(documents));
  if (choice < 9) return replay(any(documents), choice < 8);
  if (choice < 14) return parents.empty() ? void() : editInContext(any(parents));
  if (choice < 17) return save(any(documents));
  if (choice < 19) return publish(any(documents));
  if (choice < 20) return saveAs(any(documents));
  if (choice < 21) return saveCopy(any(documents));
  if (choice < 22) return crash();
  close(any(windows));
}

void ContextHistoryTest::run(unsigned seed) {
  m_random.seed(seed);
  m_project = folder() / std::to_string(seed);
  // The counter starts anew with each seed, so a seed gives the same ids and names whether it runs
  // alone or after others.
  m_nIds = 0;
  m_meshes.clear(), m_earlier.clear(), m_files.clear(), m_saved.clear(), m_savedAgain.clear(), m_open.clear();
  m_log = "seed " + std::to_string(seed);
  // Parts come before the assemblies that use them. "top" reaches "bolt" both directly and through
  // "sub", and "row" lies beside the "table" that it is generated from.
  makeFile("bolt", {});
  makeFile("parts/nut", {});
  makeFile("sub", {"bolt", "parts/nut"});
  makeFile("table", {});
  makeFile("row", {"parts/nut"});
  makeFile("top", {"sub", "bolt", "row"});
  makeFile("other", {"bolt", "parts/nut"});
  open(pathOf("top"));
  for (int i = 0; i < 40; ++i) {
    step();
    compare();
    if (HasFailure()) return;
  }
  while (!windows().empty()) close(windows().front());
  // With the last window gone, nothing may keep a document open. The comparison of the files also
  // starts from there.
  EXPECT_EQ(m_pMgr->documents(), 0u);
  compareFiles();
  std::filesystem::remove_all(m_project);
}

// The parameter sets the switch for specific versions of references for the whole test, so all
// seeds run once in each mode.
INSTANTIATE_TEST_SUITE_P(, ContextHistoryTest, testing::Bool(),
                         [](const testing::TestParamInfo<bool>& test) { return test.param ? "copies" : "inPlace"; });

TEST_P(ContextHistoryTest, NoSavedWorkIsLost) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(10); ++seed) {
    try {
      run(seed);
    } catch (const std::exception& e) {
      ADD_FAILURE() << e.what();
      m_log += "\nFAILED: " + std::string(e.what());
    }
    if (HasFailure()) std::cout << m_log << std::endl;
    // The first failed seed ends the test, since its documents may still be open and would mix
    // with those of the next run.
    ASSERT_FALSE(HasFailure());
  }
}
}
}
