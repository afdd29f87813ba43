// Random histories of requests inside requests. They fail, throw and undo, and in the middle of them documents are
// opened, saved, copied and closed, options are switched, and receivers do the same. Now and then all documents crash.
// Each document and each file holds what a model says.
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/ExternalLinkedFileMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"
#include "DataModel/Request/Request.h"
#include "DataModel/Request/RequestEvent.h"
#include "DataModel/Request/TransactedRequestProcessor.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Whole/Choices.h"
#include "Tests/DataModel/Whole/Mesh.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <list>
#include <set>

namespace Qv::RequestHistories {
namespace {
using EntityTests::Node;
using Examples::Component;
using WholeTests::Mesh;

// The texts that the roots of a design show, by asset and name. The root "name" holds the design's name. A design uses
// only designs of lower names, and a component shows the name of its part.
using State = std::map<std::string, std::string>;

// The model of one document that is open. Its state changes along with each edit, undo and redo,
// and is later compared with what the document really holds.
struct Open {
  Document* document;
  State state;
  bool hasWindow = false;
  // Both are stacks with the next step at the back. If a request turns A into B, done holds A. An
  // undo then makes A the state and moves B to undone, from where a redo fetches it.
  std::vector<State> done = {}, undone = {};
  std::set<std::wstring> uselessFiles = {};  // files that the next save deletes

  bool isCopy() const { return document->isReadOnlyRefdDoc(); }  // also true for a document that only an undo needs
};

// Runs one script in all three steps of a request, so the script acts up to three times and can
// fail before, during or after the execution. Whatever the script refers to must outlive the
// request.
class ScriptedRequest : public Request {
public:
  using Script = std::function<void(Request*, Status&)>;
  ScriptedRequest(Asset* asset, Script script) : Request(asset), m_script(std::move(script)) {}

private:
  void onPreExecute(Status& status) override { m_script(this, status); }
  void onExecute(Status& status) override { m_script(this, status); }
  void onPostExecute(Status& status) override { m_script(this, status); }
  const Script m_script;
};

// Makes random steps on real documents and repeats their effect in m_open and m_files. Documents
// and files that come, go or are saved by themselves reach the model through discover() and
// documentSaved(). compare() then sets both sides against each other. The events of documents and
// requests also let the fixture act as a receiver that interferes.
class RequestHistoryTest : public BackupsTest,
                           public DocumentEventSite,
                           public RequestEventSite,
                           protected WholeTests::Choices {
protected:
  void SetUp() override {
    BackupsTest::SetUp();
    DocumentEventSource::get()->subscribe(this);
    RequestEventSource::get()->subscribe(this);
  }
  // The subscriptions end first, so that nothing the base class tears down reaches the model.
  void TearDown() override {
    DocumentEventSource::get()->unsubscribe(this);
    RequestEventSource::get()->unsubscribe(this);
    BackupsTest::TearDown();
  }
  void run(unsigned seed);

private:
  // Indents by two spaces for each request that is running, so the log shows which steps happened
  // inside which request.
  void log(const std::string& step, const Open* open = nullptr) {
    m_log += "\n" + std::string(2 * m_depth, ' ') + step;
    if (open) m_log += " " + std::filesystem::path(open->document->path()).stem().string();
  }
  // The counter is shared with the texts of edit() and is not reset between seeds, so no two paths
  // are the same.
  std::wstring newPath(const std::string& name) {
    return (m_project / (name + std::to_string(++m_nTexts) + ".request")).wstring();
  }
  static Segment* design(const Document*, unsigned asset);  // this loads the asset
  static State read(const Document*);

  void makeFile(const std::string& name);
  void discover();
  // The document must be in the list already, as the result of the search is not checked. Call
  // discover() first if the document may be new.
  Open& modelOf(const Document* document) { return *std::ranges::find(m_open, document, &Open::document); }
  void documentSaved(DocumentEvent*) override;
  void documentPreSave(DocumentEvent*) override { hear("hears of a save"); }
  void documentHalfOpened(DocumentEvent*) override { hear("hears of an open"); }
  void onPreExecute(RequestEvent*) override { hear("hears of a request"); }
  // Acts only while a request runs, and then about once in 16 events. An option thus changes in
  // the middle of a save, an open or a request.
  void hear(const char* event) {
    if (m_depth == 0 || next(16) != 0) return;
    log(event);
    switchOption();
  }

  void edit(Open&, Request*);
  void editAndUndo(Open&, Request*);
  void act(Open&, Request*, Status&, bool& hasFailed);
  void request(Open&);
  void replay(Open&, bool undoing);
  Open& openWindow();
  void close(Open&);
  void closeAll();
  void save(Open&, bool as);
  void crash();
  template <bool (*get)() noexcept, void (*set)(bool) noexcept>
  void flip(const char* option) {
    set(!get());
    log(option + std::string(get() ? " on" : " off"));
  }
  void switchOption();
  void registerFile(Open&);
  void step();
  void compare();

  DocumentType m_documentType{"RequestDocType", L".request",        L"Request", L"",
                              "TestAddIn",      "RequestAssetType", nullptr,    nullptr};
  AssetType m_assetType{L"Request",
                        "RequestAssetType",
                        "VelkornAsset",
                        "TestAddIn",
                        "RequestDocType",
                        {SegmentType::eDesign},
                        false,
                        nullptr,
                        false};
  // Takes the address of m_assetType, which is declared earlier and therefore constructed first
  // and destroyed last.
  SegmentType m_design{&m_assetType, SegmentType::eDesign, true};

  std::filesystem::path m_project;
  unsigned m_nTexts = 0, m_depth = 0;
  // A list, because steps hold references to their Open while discover() adds and removes others.
  // A vector would invalidate these references.
  std::list<Open> m_open;
  // Both go by path. m_files has what was last saved, while m_recovered is filled only during a
  // crash and has what the backups must bring back.
  std::map<std::wstring, State> m_files, m_recovered;
  std::map<std::wstring, bool> m_linkedFiles;  // the linked files, and whether they exist
  std::set<Document*> m_edited;                // documents that the running requests have edited
};

// An error while loading becomes an exception, so callers can use the segment without a check.
Segment* RequestHistoryTest::design(const Document* document, unsigned asset) {
  Status status;
  document->asset(asset)->fullyInitializeIfNeeded(status);
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
  return document->asset(asset)->segment(SegmentType::eDesign);
}

// Loads both assets and builds keys from the asset's number and the root's name, such as "0name"
// or "1b".
State RequestHistoryTest::read(const Document* document) {
  const auto text = [](Entity* entity) {
    if (const auto* const mesh = dynamic_cast<Mesh*>(entity)) return mesh->bytes();
    const auto* const component = dynamic_cast<Component*>(entity);
    // No state in the model has this text, so a component that has lost its part shows up as a
    // difference.
    if (component && !component->part()) return std::string("no part");
    return ToHString(static_cast<Node*>(component ? component->part().target() : entity)->name());
  };
  State state;
  for (const unsigned asset : {0, 1}) {
    std::vector<std::string> names;
    design(document, asset)->rootEntityIds(names);
    for (const std::string& name : names)
      state[std::to_string(asset) + name] = text(design(document, asset)->rootEntity(name).target());
  }
  return state;
}

void RequestHistoryTest::makeFile(const std::string& name) {
  Status status;
  // The new document brings asset 0 along, and the next line adds asset 1. Only asset 0 gets the
  // root "name".
  Document* const document = DocumentMgr::get()->create(&m_assetType, status, L"");
  Asset::create(document, L"Second", &m_assetType);
  design(document, 0)->addRoot(Node::make(design(document, 0), ToIString(name)), "name");
  document->path(newPath(name));
  // The model must know the document before the save, because documentSaved() copies the state
  // from here to m_files.
  m_open.push_back({document, read(document)});
  EXPECT_TRUE(document->save(status)) << ToHString(status.toString());
  document->close();
  discover();
}

// Brings the list of documents up to date. Parts come and go by themselves. A document that has come holds what its
// file holds.
void RequestHistoryTest::discover() {
  std::erase_if(m_open, [](const Open& open) {
    if (DocumentMgr::get()->isValid(open.document, /*acceptOpening*/ false)) return false;
    // The lock of a window must keep its document open, so only documents without a window may
    // vanish.
    EXPECT_FALSE(open.hasWindow);
    return true;
  });
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    Document* const document = DocumentMgr::get()->document(i);
    if (std::ranges::find(m_open, document, &Open::document) != m_open.end()) continue;
    // During a crash the backup's state takes precedence over that of the file. Otherwise
    // m_recovered is empty, and the state comes from the file that the document was loaded from.
    // An unknown file makes at() throw.
    const auto recovered = m_recovered.find(document->path());
    m_open.push_back(
        {document, recovered == m_recovered.end() ? m_files.at(document->originalPath()) : recovered->second});
  }
}

void RequestHistoryTest::documentSaved(DocumentEvent* event) {
  // A save can reach a document that the model has not met yet, such as a part.
  discover();
  Open& open = modelOf(event->document());
  // The file gets the state of the model rather than what the document shows, so a wrong save is
  // noticed when the file is read again.
  m_files[open.document->path()] = open.state;
  // The document's own list is emptied before the others are searched. If two documents have
  // registered a file, it stays after the first one's save and goes with the second one's.
  for (const std::wstring& file : std::exchange(open.uselessFiles, {}))
    m_linkedFiles[file] =
        std::ranges::any_of(m_open, [&](const Open& other) { return other.uselessFiles.contains(file); });
}

// Toggles one of six roots, "0a" to "1c", in the document and the model alike. The root "name" is
// never touched, so a design keeps its name for good.
void RequestHistoryTest::edit(Open& open, Request* request) {
  const unsigned asset = next(2);
  const std::string name(1, static_cast<char>('a' + next(3))), text = std::to_string(++m_nTexts);
  // Creates an empty entry if the root is missing, so an empty text means that the root has to be
  // added. Each branch below then fills or erases the entry.
  std::string& shown = open.state[std::to_string(asset) + name];
  Segment* const segment = design(open.document, asset);
  if (next(2) == 0) request->addAsset(open.document->asset(asset));
  log((shown.empty() ? "add " : "remove ") + std::to_string(asset) + name, &open);
  if (!shown.empty()) {
    open.state.erase(std::to_string(asset) + name);
    return segment->removeRoot(name);
  }
  std::vector<std::wstring> parts;
  // This keeps designs from containing themselves. "sub" may use "bolt" and "nut", while "bolt"
  // finds no part and gets a node or a mesh.
  for (const auto& [path, file] : m_files)
    if (file.at("0name") < open.state.at("0name")) parts.push_back(path);
  shown = text;
  if (next(3) == 0) {
    const StrongRef<Mesh> mesh = Mesh::make(segment, /*external*/ next(2) == 0);
    mesh->bytes(text);
    segment->addRoot(mesh, name);
  } else if (parts.empty() || next(3) == 0) {
    segment->addRoot(Node::make(segment, ToIString(text)), name);
  } else {
    const std::wstring path = any(parts);
    Status status;
    const Document* const part = DocumentMgr::get()->openForReference(path, status, nullptr);
    if (!part) throw std::runtime_error(ToHString(status.toString()));
    segment->addRoot(Component::make(segment, design(part, 0)->rootEntity("name")), name);
    // The component points to the root "name" of the part, so it shows the design's name instead
    // of the new number.
    shown = m_files.at(path).at("0name");
  }
}

// Commits a step of its own within the running request and then undoes and redoes it in turn, up
// to three times. After one or three turns the edit is gone, after none or two it is there.
void RequestHistoryTest::editAndUndo(Open& open, Request* request) {
  TransactionMgr* const mgr = open.document->transactionMgr();
  const State before = open.state;
  mgr->start(L"Inner");
  edit(open, request);
  const State after = open.state;
  mgr->commit();
  for (unsigned i = 0, times = next(4); i < times; ++i) {
    log(i % 2 == 0 ? "undo inside" : "redo inside");
    i % 2 == 0 ? mgr->undo() : mgr->redo();
    open.state = i % 2 == 0 ? before : after;
    compare();
  }
}

// Does what one of the three steps of a request does, or its follow-up.
void RequestHistoryTest::act(Open& open, Request* request, Status& status, bool& hasFailed) {
  // Up to two actions. Choices 10 and 11 do nothing, and so does 9 in three of four cases, so
  // failures stay rare enough for requests to get far.
  for (unsigned n = next(3); n > 0; --n) {
    const unsigned choice = next(12);
    if (choice < 5) edit(open, request);
    if (choice == 5) editAndUndo(open, request);
    // The limit stops the recursion: at most four requests run inside each other. The parameter
    // hides the method's name, hence "this".
    if (choice == 6 && m_depth < 4) this->request(open);
    // Any step may happen inside a request, also on other documents. Those that cannot, such as a
    // crash or the undo of a document being edited, return without effect.
    if (choice == 7 && m_depth < 4) step();
    // The follow-up acts like the request itself and shares its hasFailed, so a failure there also
    // takes back the whole edit.
    if (choice == 8 && m_depth < 4 && request->queuedRequests().empty())
      request->queueRequest(new ScriptedRequest(
          request->asset(), [&](Request* followUp, Status& outcome) { act(open, followUp, outcome, hasFailed); }));
    if (choice == 9 && next(4) == 0) {
      log("fail");
      // Set before either kind of failure, as request() compares it with the outcome that the
      // processor reports.
      hasFailed = true;
      if (next(2) == 0) throw std::runtime_error("Thrown");
      return status.addError(L"Failed");
    }
    // An edit may have loaded a part, and an undo may have let one go.
    discover();
  }
}

// Runs one or two requests under a single processor, so they form one step and fail together. The
// model is put back to the state before if one of them fails. Requests inside have their own
// hasFailed, so their failure does not make the outer one fail.
void RequestHistoryTest::request(Open& open) {
  log("request", &open);
  ++m_depth;
  for (const unsigned asset : {0, 1}) design(open.document, asset);
  // False if a request around this one already edits the document. Only the outermost one adds a
  // step to the history and removes the mark again.
  const bool isOutermost = m_edited.insert(open.document).second;
  const State before = open.state;
  // Gives the id of the step that an undo would take back, or 0 if there is none.
  const auto lastStep = [session = open.document->transactionMgr()->sessionTransaction()] {
    const Transaction* const step = session->transactionToUndo();
    return step ? step->id() : 0;
  };
  const auto stepBefore = lastStep();
  bool hasFailed = false;
  {
    // The block ends the processor before the history is looked at below, so the step is complete
    // by then.
    TransactedRequestProcessor processor(open.document->asset(next(2)), "Edit");
    for (unsigned n = 1 + next(2); n > 0 && !hasFailed; --n) {
      const RequestPtr request(new ScriptedRequest(
          open.document->asset(next(2)), [&](Request* self, Status& status) { act(open, self, status, hasFailed); }));
      Status status;
      const bool isDone = processor.execute(request.get(), status);
      // The processor must turn exceptions into a failed result too. An unexpected exception is
      // noticed here, because hasFailed is still false.
      EXPECT_EQ(isDone, !hasFailed) << ToHString(status.toString());
    }
  }
  --m_depth;
  log(hasFailed ? "taken back" : "done");
  if (isOutermost) m_edited.erase(open.document);
  if (hasFailed) open.state = before;
  // Requests that changed nothing or were taken back leave no step, and then the model must not
  // get one either.
  if (isOutermost && lastStep() != stepBefore) {
    open.done.push_back(before);
    // A new step makes the undone ones unreachable.
    open.undone.clear();
  }
  discover();
  compare();
}

void RequestHistoryTest::replay(Open& open, bool undoing) {
  std::vector<State>& from = undoing ? open.done : open.undone;
  // While requests edit the document, its last finished step is not what an undo would reach, so
  // the model could not follow.
  if (from.empty() || m_edited.contains(open.document)) return;
  log(undoing ? "undo" : "redo", &open);
  undoing ? open.document->transactionMgr()->undo() : open.document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.state, from.back()));
  from.pop_back();
}

Open& RequestHistoryTest::openWindow() {
  Status status;
  Document* const document = DocumentMgr::get()->open(any(m_files).first, status);
  if (!document || status.isError()) throw std::runtime_error(ToHString(status.toString()));
  discover();
  Open& open = modelOf(document);
  // Opening a file again may give the same document. It is locked only once, as close() releases
  // one lock.
  if (!std::exchange(open.hasWindow, true)) document->addLock(L"window");
  log("open", &open);
  return open;
}

void RequestHistoryTest::close(Open& open) {
  if (m_edited.contains(open.document)) return;
  log("close", &open);
  // Must come before the lock is released, since discover() expects that a document which vanishes
  // has no window. Afterwards the reference may be dangling.
  open.hasWindow = false;
  open.document->releaseLock(L"window");
  discover();
}

// Searches anew each time, because close() can remove entries from the list. No request may be
// running: close() skips documents being edited, and the loop would not end.
void RequestHistoryTest::closeAll() {
  while (std::ranges::any_of(m_open, &Open::hasWindow)) close(*std::ranges::find_if(m_open, &Open::hasWindow));
}

void RequestHistoryTest::save(Open& open, bool as) {
  log(as ? "save as" : "save", &open);
  for (const Document* const document : m_edited)  // A request marks its assets when it ends.
    for (const unsigned asset : {0, 1}) document->asset(asset)->markDirty(/*newRevision*/ true);
  if (as) open.uselessFiles.clear();  // the old file still uses them
  Status status;
  as ? open.document->saveAs(newPath("copy"), status) : static_cast<void>(open.document->save(status));
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  discover();
  // Follows the references down to the parts, since saving a document must save its changed parts
  // as well. Copies are exempt. It ends because designs use only those of lower names.
  const std::function<void(const Document*)> expectSaved = [&](const Document* document) {
    const Open& saved = modelOf(document);
    EXPECT_TRUE(saved.isCopy() || m_files[document->path()] == saved.state) << ToHString(document->path());
    for (const unsigned asset : {0, 1})
      for (unsigned i = 0; i < document->asset(asset)->refdAssets(); ++i)
        expectSaved(document->asset(asset)->refdAsset(i)->document());
  };
  expectSaved(open.document);
}

// All documents close as in a crash. The changed ones come back as they were, whatever the options are then.
void RequestHistoryTest::crash() {
  // Running requests hold references to their documents, which must not vanish beneath them.
  if (!m_edited.empty()) return;
  log("crash");
  PersistenceOptionGroup::binaryPersistence(true);  // otherwise there are no backups
  deliverUntil([] { return !controller().isInAutoSavingProcess(); });
  // Notes the state of each changed document before it closes. One whose backup is out of date
  // gets a new one first.
  for (const Open& open : m_open) {
    if (open.isCopy() || !(open.document->isDirty(/*askAdapters*/ false) || open.document->needsAutoSave())) continue;
    EXPECT_TRUE(!open.document->needsAutoSave() || controller().forceCrashRecoveryBackup(open.document));
    m_recovered[open.document->path()] = open.state;
  }
  controller().remoteTermination(true);
  // The documents close while the termination is announced, so that their backups remain for the
  // recovery below.
  closeAll();
  controller().remoteTermination(false);
  switchOption();
  std::vector<AutoSavedFileInfo> records;
  controller().getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  // The outcome must not depend on the order, for instance on whether a part or its user comes
  // back first.
  std::ranges::shuffle(records, m_random);
  for (const AutoSavedFileInfo& record : records) {
    Status status;
    EXPECT_TRUE(controller().recover(record, status)) << ToHString(status.toString());
  }
  // Must run before m_recovered is emptied, as it gives the recovered documents their states.
  discover();
  for (const auto& [path, state] : std::exchange(m_recovered, {}))
    EXPECT_TRUE(DocumentMgr::get()->document(path)) << ToHString(path);
  // Compares everything, including what compare() would skip as not loaded. The histories start
  // empty, and each document that is no copy gets a window, even if it was only a part before.
  for (Open& open : m_open) {
    EXPECT_EQ(read(open.document), open.state);
    if (open.isCopy()) continue;
    open.document->addLock(L"window");
    open.hasWindow = true;
  }
}

void RequestHistoryTest::switchOption() {
  using Persistence = PersistenceOptionGroup;
  using Threads = MultiThreadOptionGroup;
  using General = GeneralOptionGroup;
  switch (next(5)) {
    case 0: return flip<Persistence::binaryPersistence, Persistence::binaryPersistence>("binary");
    case 1: return flip<Persistence::referenceSpecificVersion, Persistence::referenceSpecificVersion>("copies");
    case 2: return flip<Threads::multiThreadLoad, Threads::multiThreadLoad>("loading threads");
    case 3: return flip<Threads::multiThread, Threads::multiThread>("threads");
    default: return flip<General::isOpenAsDirty, General::isOpenAsDirty>("open as dirty");
  }
}

// Registers a file for deletion. Another document may have registered it under another spelling.
void RequestHistoryTest::registerFile(Open& open) {
  // Takes up the last known file if it still exists, so that several documents come to share one.
  const bool isKnown = next(2) == 0 && !m_linkedFiles.empty() && m_linkedFiles.rbegin()->second;
  const std::wstring path = isKnown ? m_linkedFiles.rbegin()->first : newPath("linked");
  const std::filesystem::path file(path);
  if (!isKnown) std::ofstream(file) << "linked";
  log("no more use for " + file.stem().string() + " in", &open);
  m_linkedFiles[path] = true;
  // For example "linked7.request" is also given as "./linked7.request" in its folder. The model
  // keeps the plain spelling, so both must count as one file.
  const std::filesystem::path spelled = next(2) == 0 ? file : file.parent_path() / "." / file.filename();
  // Must be true just when this document did not have the file yet, which is what insert() tells
  // about the set.
  EXPECT_EQ(ExternalLinkedFileMgr::get()->registerFile(open.document, spelled.wstring()),
            open.uselessFiles.insert(path).second);
}

void RequestHistoryTest::step() {
  // Steps start from documents with a window. Parts are reached through the documents that use
  // them.
  std::vector<Open*> windows;
  for (Open& open : m_open)
    if (open.hasWindow) windows.push_back(&open);
  Open& open = windows.empty() ? openWindow() : *any(windows);
  switch (next(20)) {
    case 0:
    case 1: openWindow(); return;
    case 2: return close(open);
    case 3:
    case 4:
    case 5: return save(open, /*as*/ false);
    case 6: return save(open, /*as*/ true);
    case 7:
    case 8:
    case 9: return replay(open, /*undoing*/ true);
    case 10: return replay(open, /*undoing*/ false);
    case 11:
    case 12: return switchOption();
    case 13: return registerFile(open);
    case 14: return crash();
    case 15: EXPECT_TRUE(RelationshipGraphMgr::get()->create(open.document, /*followDerived*/ true, false)); return;
    default: return request(open);
  }
}

void RequestHistoryTest::compare() {
  for (const Open& open : m_open) {
    // Reading would load the assets, and then no later step would meet a document that is only
    // partly loaded.
    if (!open.document->asset(0u)->fullyInitialized() || !open.document->asset(1u)->fullyInitialized()) continue;
    EXPECT_EQ(read(open.document), open.state) << ToHString(open.document->path());
  }
  for (const auto& [file, isThere] : m_linkedFiles)
    EXPECT_EQ(std::filesystem::exists(std::filesystem::path(file)), isThere) << ToHString(file);
  // Stops the history at the first difference. If a processor swallows the exception, the failure
  // remains recorded, and the next comparison throws again.
  if (HasFailure()) throw std::runtime_error("The documents are not as expected");
}

void RequestHistoryTest::run(unsigned seed) {
  using Threads = MultiThreadOptionGroup;
  // Each history starts with the same options, whatever the one before has switched.
  const BinaryPersistenceSwitch binary(true);
  const ReferenceSpecificVersionSwitch copies(true);
  const OptionSwitch<Threads::multiThreadLoad, Threads::multiThreadLoad> loadingThreads(true);
  const OptionSwitch<Threads::multiThread, Threads::multiThread> threads(true);
  const OptionSwitch<GeneralOptionGroup::isOpenAsDirty, GeneralOptionGroup::isOpenAsDirty> openAsDirty(false);
  m_random.seed(seed);
  m_project = m_folder.path() / std::to_string(seed);
  create_directories(m_project);
  m_files.clear();
  m_linkedFiles.clear();
  m_log = "seed " + std::to_string(seed);
  // In ascending order, so each design can use those made before it.
  for (const char* const name : {"bolt", "nut", "sub", "top"}) makeFile(name);
  for (int i = 0; i < 60; ++i) {
    step();
    discover();
    std::wstring report;
    EXPECT_TRUE(DocumentMgr::get()->validate(report)) << ToHString(report);
    compare();
  }
  closeAll();
  // With the windows gone nothing may hold a document any more, not even as a part.
  EXPECT_TRUE(m_open.empty());
  // Opens each file afresh and compares it with the state at its last save, which shows errors
  // that the documents in memory would hide.
  for (const auto& [path, state] : m_files) {
    Status status;
    Document* const document = DocumentMgr::get()->open(path, status);
    ASSERT_TRUE(document) << ToHString(status.toString());
    EXPECT_EQ(read(document), state) << ToHString(path);
    document->close();
  }
  std::filesystem::remove_all(m_project);
}

// QV_FIRST_SEED repeats a history that failed.
TEST_F(RequestHistoryTest, DocumentsHoldWhatTheRequestsHaveDone) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(20); ++seed) {
    EXPECT_NO_THROW(run(seed));
    // Stops at the first seed that fails. The log begins with the seed and lists the steps up to
    // the failure.
    ASSERT_FALSE(HasFailure()) << m_log;
  }
}
}
}
