// Processes that share a home and are killed at random moments. Each keeps a journal of what it has finished, and the
// next one checks that nothing of that is lost, and that nothing newer is taken back.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/KilledProcess.h"
#include "Tests/Seeds.h"

#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <random>
#include <sstream>
#include <thread>
#include <unistd.h>

namespace Qv {
namespace {
namespace fs = std::filesystem;
using namespace std::chrono_literals;

const char* setting(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "";
}

// Each save gives a document a higher number, which its root and a blob beside the package show. Besides the designs
// there are drafts, which begin without a file. A saved draft has a name like "draft3 7": the number of the draft,
// which its root also has, and that of the file.
class KilledWorker : public LinkedDocumentsTest, public AutoSaveEventSite {
protected:
  static constexpr const char* designs[] = {"bolt", "nut", "sub", "top", "top2"};

  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  unsigned next(unsigned below) { return static_cast<unsigned>(m_random() % below); }
  std::string design(const std::string& name) const { return (m_place / name).string(); }
  // A part may be older than its assembly knows it, when its changes in a context were set aside. That is only a
  // warning.
  Document* open(const std::string& name) const {
    Status status;
    Document* const document = DocumentMgr::get()->open(path(name), status, nullptr);
    if (document) document->asset(0u)->fullyInitializeIfNeeded(status);
    if (!document || status.isError()) throw std::runtime_error(ToHString(status.toString()));
    return document;
  }

  // In the journal, "name value ;" means that a save or a backup has finished, and "name - ;" that the work in the
  // context may be gone. A process that is killed may leave half a line.
  void note(const std::string& line) const {
    const std::string text = "\n" + line + " ;";
    ASSERT_EQ(::write(m_journal, text.data(), text.size()), std::ssize(text));
  }
  std::map<std::string, int> readJournal() const {
    std::map<std::string, int> finished;
    std::ifstream file(m_place / "journal");
    for (std::string line; std::getline(file, line);) {
      std::istringstream words(line);
      std::string name, value;
      if (!line.ends_with(';') || !(words >> name >> value)) continue;
      if (value == "-")
        finished.erase(name);
      else
        finished[name] = std::max(finished[name], std::stoi(value));
    }
    return finished;
  }
  static int value(const Document* document) { return std::stoi(root(document)->name()); }
  static int draft(const Document* document) { return static_cast<int>(root(document)->number()); }  // 0: a design
  static StrongRef<Note> blob(const Document* document) {
    return StrongRef<Note>(document->asset(0u)->segment(SegmentType::eDesign)->rootEntity("note"));
  }
  // The names of the designs, and the name of the last saved file of each draft.
  std::vector<std::string> files() const {
    std::map<int, int> drafts;
    for (const fs::directory_entry& entry : fs::directory_iterator(m_place)) {
      int number = 0, file = 0;
      if (entry.path().extension() == ".design" &&
          std::sscanf(entry.path().stem().c_str(), "draft%d %d", &number, &file) == 2)
        drafts[number] = std::max(drafts[number], file);
    }
    std::vector<std::string> names(std::begin(designs), std::end(designs));
    for (const auto& [number, file] : drafts)
      names.push_back("draft" + std::to_string(number) + " " + std::to_string(file));
    return names;
  }
  // In the journal, documents in a context have names of their own. If nothing referenced such a document, it comes
  // back as another version of its original.
  std::string nameOf(const Document* document) const {
    if (draft(document) != 0) return "draft" + std::to_string(draft(document));
    const fs::path path = document->absolutePath();
    if (path.empty() || !path.string().starts_with(m_place.string())) return "?";
    const std::string name = path.stem().string();
    const std::size_t other = name.find(" (other version");
    return (document->openedForReferenceinXA() || other != name.npos ? "context-" : "") + name.substr(0, other);
  }

  void documentAutoSaveStartedInBackground(AutoSaveEventBase* event) override {
    m_beingBackedUp = value(event->document());
  }
  void documentAutoSavedInBackground(AutoSaveEvent* event) override {
    const Document* const topLevel = controller().documentBeingAutoSaved();
    const std::lock_guard lock(m_mutex);
    const fs::path copy = controller().getAutoSavedFile(event->document());
    if (copy.empty() || m_bClosing) return;  // the copy is deleted, so nothing is noted
    const std::string name = nameOf(event->document());
    const bool isInContextFolder = copy.parent_path().filename().string().ends_with("_");
    if (isInContextFolder) {
      m_finishedBelow[topLevel][name] = m_beingBackedUp;
      return;
    }
    note(name + " " + std::to_string(m_beingBackedUp));
    for (const auto& [below, number] : std::exchange(m_finishedBelow[event->document()], {}))
      note(below + " " + std::to_string(number));
  }
  void forget(const std::string& name) {
    const std::lock_guard lock(m_mutex);
    for (auto& [topLevel, finished] : m_finishedBelow) finished.erase(name);
    note(name + " -");
  }

  void begin();
  std::map<std::string, int> valuesOfFiles() const;
  void recoverAll();
  void check(const std::map<std::string, int>& atLeast) const;
  void checkDrafts(const std::map<std::string, int>& inFiles) const;
  void workOn();
  void edit(Document* document) {
    root(document)->name(std::to_wstring(++m_value));
    blob(document)->text(std::to_string(m_value));
    document->asset(0u)->markDirty(/*newRevision*/ true);
  }
  Document* editInContext(const std::string& name, Document* parent);
  Document* createDraft();
  void save(Document*);
  void closeAll();

  const fs::path m_place = setting("QV_KILL_PLACE");
  const unsigned m_seed = static_cast<unsigned>(std::atoi(setting("QV_KILL_SEED")));
  std::mt19937 m_random{m_seed};
  int m_journal = -1;
  int m_value = static_cast<int>(m_seed + 1) * 10000;
  int m_beingBackedUp = 0;
  std::mutex m_mutex;  // guards the members below
  // The copies in a context folder count only when the backup of their top-level document has finished, too.
  std::map<const Document*, std::map<std::string, int>> m_finishedBelow;
  bool m_bClosing = false;
  // True when the next save is killed after it has replaced the files, but before it deletes the copies.
  bool m_bKilledInLastStep = false;
};

void KilledWorker::begin() {
  fs::create_directories(m_place);
  createDraft()->close();  // registers the classes
  std::ofstream(m_place / "processes", std::ios::app) << OS::platformProcessId() << std::endl;
  PathInfo::root((m_place.parent_path() / "home").string());
  PersistenceOptionGroup::referenceSpecificVersion(m_place.filename() == "copies");
  m_journal = ::open((m_place / "journal").c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
  if (!fs::exists(file(design("ready")))) {
    fs::remove_all(m_place / "_XRef_");
    make(design("bolt"));
    make(design("nut"));
    make(design("sub"), {design("bolt"), design("nut")});
    make(design("top"), {design("sub")});
    make(design("top2"), {design("bolt")});
    for (const char* const name : designs) {
      Document* const document = open(design(name));
      root(document)->name(L"0");
      Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
      segment->addRoot(Note::make(segment, "0", /*external*/ true), "note");
      LinkedDocumentsTest::save(document);
    }
    DocumentMgr::get()->impl()->closeAll();
    std::ofstream(file(design("ready"))).flush();
  }
  if (next(10) == 0)
    std::ofstream(ToHString(AutoSaveOptionsGroup::get()->crashRecoveryLocation()) + "/AutoSavedFileList.xml")
        << "no XML";
  AutoSaveController::setDisabledInServiceContext(false);
  controller().restTime(0ms);
  AutoSaveEventSource::get()->subscribe(this);
  g_onAddInHook = [this](const std::string& hook) {
    if (m_bKilledInLastStep && hook == "onPostAssetSave") ::kill(::getpid(), SIGKILL);
  };
}

std::map<std::string, int> KilledWorker::valuesOfFiles() const {
  std::map<std::string, int> values;
  for (const std::string& name : files()) {
    const Document* const document = open(design(name));
    values[name] = value(document);
    EXPECT_EQ(blob(document)->storedText(), std::to_string(value(document))) << name;
  }
  DocumentMgr::get()->impl()->closeAll();
  return values;
}

void KilledWorker::recoverAll() {
  std::set<std::uint32_t> processes;
  std::ifstream file(m_place / "processes");
  for (std::uint32_t process; file >> process;) processes.insert(process);
  const auto isOfThisPlace = [&](const AutoSavedFileInfo& record) {
    const std::string source = ToHString(record.oriSourceFile());
    return source.empty() ? processes.contains(record.orvidaPID()) : source.starts_with(m_place.string() + "/");
  };
  const auto offered = [&] {
    std::vector<AutoSavedFileInfo> records;
    controller().getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ true);
    std::erase_if(records, [&](const auto& one) { return !isOfThisPlace(one); });
    return records;
  };
  std::vector<AutoSavedFileInfo> records = offered();
  std::shuffle(records.begin(), records.end(), m_random);
  for (const AutoSavedFileInfo& record : records) {
    Status status;
    EXPECT_TRUE(controller().recover(record, status)) << ToHString(record.oriSourceFile());
    // There may be warnings: the context has taken a document from its file, which was opened anew, or has ended, or
    // the changes in the context were set aside. A document that had no file yet may find another one at its path.
    const std::string text = ToHString(status.toString());
    EXPECT_TRUE(status.isOk() || text.find("is open already") != text.npos ||
                text.find("was edited in an assembly") != text.npos ||
                text.find("is older than the version") != text.npos ||
                text.find("has changed since the state") != text.npos)
        << text;
  }
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    EXPECT_NE(nameOf(DocumentMgr::get()->document(i)), "?") << openFiles();
  EXPECT_TRUE(offered().empty());
}

void KilledWorker::check(const std::map<std::string, int>& atLeast) const {
  std::map<std::string, int> values;
  for (const std::string& name : files()) open(design(name));
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    const Document* const document = DocumentMgr::get()->document(i);
    if (document->openedForReference() && !document->openedForReferenceinXA()) continue;
    values[nameOf(document)] = std::max(values[nameOf(document)], value(document));
    EXPECT_EQ(blob(document)->storedText(), std::to_string(value(document))) << nameOf(document);
  }
  // What was saved in a context is kept beside the original. The process may have been killed before the journal could
  // say that the context's copy is gone.
  for (const fs::directory_entry& entry : fs::directory_iterator(m_place)) {
    const std::string name = entry.path().stem().string();
    if (name.find(" (other version") == name.npos || DocumentMgr::get()->document(path(design(name)))) continue;
    Document* const kept = open(design(name));
    values[nameOf(kept)] = std::max(values[nameOf(kept)], value(kept));
    kept->close();
  }
  for (const auto& [name, number] : atLeast)
    EXPECT_GE(values[name.substr(0, name.find(' '))], number) << name << " in " << openFiles();
}

// No state that is older than a saved draft may come back, neither without a file nor with an earlier file of the
// draft.
void KilledWorker::checkDrafts(const std::map<std::string, int>& inFiles) const {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    const Document* const document = DocumentMgr::get()->document(i);
    if (draft(document) == 0) continue;
    const auto own = inFiles.find(fs::path(document->absolutePath()).stem().string());
    if (own != inFiles.end() && own->second == value(document)) continue;
    for (const auto& [name, inFile] : inFiles)
      if (name.starts_with("draft" + std::to_string(draft(document)) + " ")) {
        EXPECT_GT(value(document), inFile) << name << " and " << ToHString(document->path());
      }
  }
}

// This may take the open document away from its file, together with its unsaved changes.
Document* KilledWorker::editInContext(const std::string& name, Document* parent) {
  if (Document* const inPlace = DocumentMgr::get()->document(path(design(name))); inPlace && inPlace->isDirty(false))
    save(inPlace);
  Status status;
  Document* const document = DocumentMgr::get()->openForReferenceXA(path(design(name)), parent, status, {});
  if (!document) throw std::runtime_error(ToHString(status.toString()));
  return document;
}

Document* KilledWorker::createDraft() {
  Document* const document = createDocument();
  Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
  segment->addRoot(Node::make(segment), "root");
  segment->addRoot(Note::make(segment, "", /*external*/ true), "note");
  root(document)->number(m_value);
  edit(document);
  return document;
}

void KilledWorker::save(Document* document) {
  if (const int number = draft(document); number != 0 && (document->path().empty() || next(2) == 0))
    document->path(path(design("draft" + std::to_string(number) + " " + std::to_string(++m_value))));
  // Documents in a context are saved in its folder, and then have no copies. But a backup may be reported meanwhile, so
  // this is done twice.
  const auto forgetContexts = [this] {
    for (const char* const name : designs) forget(std::string("context-") + name);
  };
  forgetContexts();
  m_bKilledInLastStep = next(5) == 0;
  Status status;
  EXPECT_TRUE(document->save(status, nullptr)) << ToHString(status.toString());
  forgetContexts();
  for (const char* const name : designs)
    if (const Document* const saved = DocumentMgr::get()->document(path(design(name))); saved && !saved->isDirty(false))
      note(std::string(name) + " " + std::to_string(value(saved)));
  if (draft(document) != 0) note(nameOf(document) + " " + std::to_string(value(document)));
}

void KilledWorker::closeAll() {
  const auto close = [this](bool isClosing) {
    const std::lock_guard lock(m_mutex);
    m_bClosing = isClosing;
  };
  close(true);
  for (const std::string name : designs)
    for (const std::string& closed : {name, "context-" + name}) forget(closed);
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    if (const Document* const document = DocumentMgr::get()->document(i); draft(document) != 0)
      forget(nameOf(document));
  DocumentMgr::get()->impl()->closeAll();
  close(false);
}

void KilledWorker::workOn() {
  std::vector<Document*> editable;
  for (const char* const name : designs)
    if (next(2) == 0 || DocumentMgr::get()->document(path(design(name)))) editable.push_back(open(design(name)));
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    if (Document* const document = DocumentMgr::get()->document(i);
        document->openedForReferenceinXA() || draft(document) != 0)
      editable.push_back(document);
  if (next(20) == 0) editable.push_back(createDraft());
  if (editable.empty()) return;
  Document* const document = editable[next(static_cast<unsigned>(editable.size()))];
  const unsigned choice = next(20);
  if (choice < 8) {
    edit(document);
  } else if (choice < 11) {
    controller().forceCrashRecoveryBackup(document);
  } else if (choice < 15) {
    controller().wakeUp();
    for (unsigned times = next(100); times > 0; --times) {
      DelayedEventMgr::get()->fireEvents();
      std::this_thread::sleep_for(100us);
    }
  } else if (choice < 17) {
    save(document);
  } else if (choice < 19) {
    Document* const sub = editInContext("sub", open(design("top")));
    edit(next(2) == 0 ? sub : editInContext("nut", sub));
  } else {
    closeAll();
  }
}

// This is no test by itself. The test below starts it in a process of its own.
TEST_F(KilledWorker, DISABLED_Works) {
  begin();
  const std::map<std::string, int> inFiles = valuesOfFiles(), finished = readJournal();
  recoverAll();
  checkDrafts(inFiles);
  check(inFiles);
  check(finished);
  std::cout << "works" << std::endl;
  while (!HasFailure()) workOn();
  std::cout.flush();
  std::quick_exit(1);
}

// An application may end by exit() without a call to the controller.
TEST_F(KilledWorker, DISABLED_ExitsWhileABackupReads) {
  AutoSaveController::setDisabledInServiceContext(false);
  controller().restTime(0ms);
  // exit() destroys the class of the entities first, and then this object. Only after that does it call the controller.
  static const struct EndsSlowly {
    ~EndsSlowly() { std::this_thread::sleep_for(100ms); }
  } endsSlowly;
  Document* const document = createDocument();
  Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
  for (int i = 0; i < 50000; ++i) segment->addRoot(Node::make(segment), std::to_string(i));
  document->asset(0u)->markDirty(/*newRevision*/ true);
  controller().wakeUp();
  while (!AutoSaveGate::isAnythingLent()) DelayedEventMgr::get()->fireEvents();
  std::exit(0);
}

TEST(Kills, AnExitStopsTheBackupFirst) {
  const TemporaryFolder folder;
  for (int i = 0; i < 5; ++i) {
    KilledProcess worker("KilledWorker.*ExitsWhileABackupReads", folder.path() / "exit", /*seed*/ 0);
    EXPECT_EQ(worker.wait(), 0) << worker.log();
  }
}

TEST(Kills, TakeNoFinishedWorkAway) {
  const TemporaryFolder folder;
  std::mt19937 random(firstSeed());
  std::unique_ptr<KilledProcess> workers[3];
  const char* const places[] = {"parts", "copies", "more"};
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(20) && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    const unsigned victim = seed % 3;
    workers[victim].reset();
    workers[victim] = std::make_unique<KilledProcess>("KilledWorker.*Works", folder.path() / places[victim], seed);
    if (random() % 4 != 0) workers[victim]->waitUntilItWorks();
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 300));
  }
}
}
}
