// Two programs with one home work on the same files, and are killed, while a file manager renames, overwrites, links,
// copies and deletes what they have open. Nothing that a save or a backup has finished is lost, and what the user has
// put somewhere stays. Each edit leaves a number in its document for ever, so that any later version still has it.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Blob/Impl/ExternalFolder.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Request/OpenDocumentRequest.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/Json.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipBlock.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/KilledProcess.h"
#include "Tests/Seeds.h"

#include <list>
#include <random>
#include <sstream>

namespace Qv::FileManagerTests {
namespace {
namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Numbers = std::set<int>;

Numbers numbersIn(const std::string& text) {
  std::istringstream stream(text);
  return {std::istream_iterator<int>(stream), {}};
}

// Each line tells what has happened to a number or a path: "saved 7;", "backed-up 7;", "closed 7;", "put FILE;", "took
// FILE;". A process that is killed may leave half a line.
class Journal {
public:
  explicit Journal(const fs::path& place)
      : m_path(place / "journal"), m_file(::open(m_path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666)) {}
  ~Journal() { ::close(m_file); }
  Journal(const Journal&) = delete;
  Journal& operator=(const Journal&) = delete;

  void note(const std::string& event, const std::string& subject) const {
    const std::string line = "\n" + event + " " + subject + ";";
    EXPECT_EQ(::write(m_file, line.data(), line.size()), std::ssize(line));
  }
  void note(const std::string& event, const Numbers& numbers) const {
    for (const int number : numbers) note(event, std::to_string(number));
  }
  std::set<std::string> subjects(const std::string& begins, const std::string& ends) const {
    std::set<std::string> subjects;
    std::ifstream file(m_path);
    for (std::string line; std::getline(file, line);) {
      if (!line.ends_with(';')) continue;
      const std::size_t space = line.find(' ');
      const std::string event = line.substr(0, space), subject = line.substr(space + 1, line.size() - space - 2);
      if (event == begins) subjects.insert(subject);
      if (event == ends) subjects.erase(subject);
    }
    return subjects;
  }

private:
  const fs::path m_path;
  const int m_file;
};

const char* setting(const char* name) {
  const char* const value = std::getenv(name);
  return value ? value : "";
}

class Session : public LinkedDocumentsTest {
protected:
  static constexpr const char* designs[] = {"bolt", "nut", "sub", "top", "cart"};

  unsigned next(std::size_t below) { return static_cast<unsigned>(m_random() % below); }
  std::string design(const std::string& name) const { return (m_place / "files" / name).string(); }
  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  static Numbers numbersOf(const Document* document) { return numbersIn(ToHString(root(document)->name())); }

  void begin();
  void makeFiles();
  void fill(Document*) const;
  void edit(Document*);
  Document* openFile(const std::wstring& path) const;
  std::vector<AutoSavedFileInfo> offered() const;
  static Numbers numbersInFile(const fs::path&);
  static Numbers numbersBelow(const fs::path& folder);
  static void checkBlobs(const fs::path& folder);
  void check();
  void recoverSome();
  std::vector<Document*> editable() const;
  void save(Document*);
  void backUp(Document*);
  void closeAll();
  void workOn();

  const fs::path m_place = setting("QV_KILL_PLACE");
  const unsigned m_seed = static_cast<unsigned>(std::atoi(setting("QV_KILL_SEED")));
  std::mt19937 m_random{m_seed};
  int m_number = static_cast<int>(m_seed + 1) * 1000;
  std::unique_ptr<Journal> m_journal;
  const Alerts m_expected;  // many files are not as the library left them, which raises alerts
};

void Session::fill(Document* document) const {
  Segment* const segment = document->asset(0u)->segment(SegmentType::eDesign);
  if (!root(document)) segment->addRoot(Node::make(segment), "root");
  segment->addRoot(Note::make(segment, "0", /*external*/ false), "inside");
  segment->addRoot(Note::make(segment, "0", /*external*/ true), "beside");
  root(document)->name(L"0");
  document->asset(0u)->markDirty(/*newRevision*/ true);
}

void Session::makeFiles() {
  const auto makeFile = [this](Document* document) {
    fill(document);
    LinkedDocumentsTest::save(document);
    document->close();
  };
  makeFile(create(design("bolt")));
  makeFile(create(design("nut")));
  for (const auto& [name, parts] : std::map<std::string, Names>{{"sub", {"bolt", "nut"}}, {"top", {"sub"}}}) {
    Document* const document = create(design(name));
    for (const std::string& part : parts) use(document, design(part));
    makeFile(document);
  }
  makeFile(CloudFolder::create(assetType(), "wheel"));
  Document* const cart = create(design("cart"));
  Status status;
  CloudFolder::reference(cart, DocumentMgr::get()->openForReference(CloudFolder::file("wheel"), status, nullptr),
                         EPathType::eCloudFileItem);
  makeFile(cart);
  const auto archive = ZipPackage::create((m_place / "files" / "box.o3z").wstring(), status);
  archive->getRoot()->createPartFromJSONNode(L"Manifest.json", JSONNode(R"({"root":"sub.design"})"));
  for (const char* const name : {"sub", "bolt", "nut"})
    archive->getRoot()->createPartFromFile(path(design(name)), ToIString(std::string(name) + ".design"));
  EXPECT_TRUE(archive->save(status));
}

void Session::begin() {
  Document* const registersClasses = createDocument();
  fill(registersClasses);
  registersClasses->close();
  for (const char* const name : {"home", "files", "trash"}) fs::create_directories(m_place / name);
  PathInfo::root((m_place / "home").string());
  new CloudFolder;  // never deleted: its end would delete the folder
  PersistenceOptionGroup::referenceSpecificVersion(m_place.filename().string().back() % 2 == 0);
  m_journal = std::make_unique<Journal>(m_place);
  if (!fs::exists(m_place / "ready")) {
    makeFiles();
    std::ofstream(m_place / "ready").flush();
  }
  AutoSaveController::setDisabledInServiceContext(false);
  controller().restTime(0ms);
}

void Session::edit(Document* document) {
  const std::wstring numbers = root(document)->name() + L" " + std::to_wstring(++m_number);
  root(document)->name(numbers);
  for (const char* const name : {"inside", "beside"})
    StrongRef<Note>(document->asset(0u)->segment(SegmentType::eDesign)->rootEntity(name))->text(ToHString(numbers));
  document->asset(0u)->markDirty(/*newRevision*/ true);
}

// Null when the open fails, and when the file manager has left a file that is no document with these entities.
Document* Session::openFile(const std::wstring& path) const {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status, nullptr);
  return document && document->assets() != 0 && root(document) ? document : nullptr;
}

std::vector<AutoSavedFileInfo> Session::offered() const {
  std::vector<AutoSavedFileInfo> records;
  controller().getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ true);
  return records;
}

// Whether the file is a document. One that a killed save has not finished is none.
bool isDocumentFile(const fs::path& file) {
  return fs::is_regular_file(file) && !Zip::AsideFile::isOne(file) && ZipPackage::IsZipPackage(file.wstring());
}

// The numbers of the notes inside the package. A file that is no document has none.
Numbers Session::numbersInFile(const fs::path& file) {
  Status status;
  const auto package = isDocumentFile(file) ? ZipPackage::open(file.wstring(), status) : nullptr;
  Numbers numbers;
  if (!package) return numbers;
  for (const ZipPart* const part : package->getRoot()->partsThatEndWith(L".note")) {
    const ZipContent content = part->content();
    const auto block = content.bytes();
    numbers.merge(numbersIn({reinterpret_cast<const char*>(block->bytes()), content.size}));
  }
  return numbers;
}

// The numbers in all files below the folder, except in shared copies.
Numbers Session::numbersBelow(const fs::path& folder) {
  Numbers numbers;
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder))
    if (entry.path().parent_path().filename() != "_XRef_") numbers.merge(numbersInFile(entry.path()));
  return numbers;
}

void Session::checkBlobs(const fs::path& folder) {
  Status status;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    const std::wstring file = entry.path().wstring();
    if (!isDocumentFile(entry.path())) continue;
    for (const ExternalRecord& record : ExternalRecord::allIn(*ZipPackage::open(file, status)->getRoot()))
      EXPECT_FALSE(record.file(file).empty()) << entry.path() << " lacks " << ToHString(record.relativePlace());
  }
}

void Session::check() {
  // When an assembly opens, it brings back what was saved in its context.
  for (const fs::directory_entry& entry : fs::directory_iterator(m_place / "files"))
    if (entry.path().extension() == ".design") openFile(entry.path().wstring());
  DocumentMgr::get()->impl()->closeAll();
  checkBlobs(m_place / "files");
  checkBlobs(ToHString(CloudFolder::folder()));
  Numbers found;
  for (const fs::path& folder : {m_place / "files", m_place / "trash", fs::path(CloudFolder::folder())})
    found.merge(numbersBelow(folder));
  for (const AutoSavedFileInfo& record : offered()) {
    found.merge(numbersInFile(record.autoSavedFile()));
    for (const AutoSavedFileInfo& below : AutoSaveController::dependentsOf(record))
      found.merge(numbersInFile(below.autoSavedFile()));
  }
  for (const auto& [event, end] : {std::pair("saved", ""), std::pair("backed-up", "closed")})
    for (const std::string& number : m_journal->subjects(event, end))
      EXPECT_TRUE(found.contains(std::stoi(number))) << number << " was " << event;
  for (const std::string& file : m_journal->subjects("put", "took")) EXPECT_TRUE(fs::exists(file)) << file;
}

void Session::recoverSome() {
  for (const AutoSavedFileInfo& record : offered()) {
    Status status;
    if (next(2) == 0) controller().recover(record, status);  // parts that the document needs may be gone
  }
}

std::vector<Document*> Session::editable() const {
  std::vector<Document*> documents;
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    Document* const document = DocumentMgr::get()->document(i);
    if ((!document->openedForReference() || document->openedForReferenceinXA()) && document->assets() != 0 &&
        root(document))
      documents.push_back(document);
  }
  return documents;
}

// Saves the document. The changed documents below it are saved with it.
void Session::save(Document* document) {
  Status status;
  if (!document->save(status, nullptr)) return;
  EXPECT_FALSE(document->isDirty(/*askAdapters*/ false));
  m_journal->note("saved", numbersOf(document));
  for (const Document* const other : editable())
    if (other->openedForReferenceinXA() && !other->isDirty(/*askAdapters*/ false))
      m_journal->note("saved", numbersOf(other));
}

// Backs the document up. The copies below an assembly lie in its context folder, which KillTest checks.
void Session::backUp(Document* document) {
  // The first backup of a file replaces copies that nobody has recovered.
  for (const AutoSavedFileInfo& record : offered())
    if (record.oriSourceFile() == document->absolutePath())
      m_journal->note("closed", numbersInFile(record.autoSavedFile()));
  if (!document->openedForReferenceinXA() && controller().forceCrashRecoveryBackup(document) &&
      !controller().getAutoSavedFile(document).empty())
    m_journal->note("backed-up", numbersOf(document));
}

void Session::closeAll() {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i)
    if (const Document* const document = DocumentMgr::get()->document(i); document->assets() != 0 && root(document))
      m_journal->note("closed", numbersOf(document));
  DocumentMgr::get()->impl()->closeAll();
}

void Session::workOn() {
  const std::vector<Document*> documents = editable();
  const unsigned choice = next(24);
  Status status;
  if (documents.empty() || choice == 0) {
    openFile(path(design(designs[next(std::size(designs))])));
    return;
  }
  Document* const document = documents[next(documents.size())];
  if (choice < 9) {
    edit(document);
  } else if (choice < 14) {
    save(document);
  } else if (choice < 17) {
    backUp(document);
  } else if (choice < 20 && document->asset(0u)->refdAssets() != 0) {
    const Asset* const part = document->asset(0u)->refdAsset(next(document->asset(0u)->refdAssets()));
    if (!part) return;  // the file of the part is gone
    const std::wstring original = LinkUtility::originalPathOf(part->document());
    // The context may take the document away from its file, with its unsaved changes and their backup.
    if (Document* const inPlace = DocumentMgr::get()->document(original); inPlace && root(inPlace)) save(inPlace);
    Document* const edited = DocumentMgr::get()->openForReferenceXA(original, document, status, {});
    if (edited && root(edited)) edit(edited);  // otherwise the file manager has damaged the entities of the part
  } else if (choice == 20) {
    Document* const target = documents[next(documents.size())];
    if (target != document)
      DocumentMgr::get()->copyAssetsToDocument({document->asset(0u)}, target, status, false, false, false, nullptr);
  } else if (choice == 21) {
    OpenDocumentRequest((m_place / "files" / "box.o3z").wstring(), /*withUI*/ false).execute(status);
  } else if (choice == 22) {
    closeAll();
  }
}

// Runs only when the test below starts it. The first program of a round checks what the last round has left.
TEST_F(Session, DISABLED_Works) {
  begin();
  if (m_seed % 2 == 0) check();
  if (m_seed % 2 == 0) recoverSome();
  std::cout << "works" << std::endl;
  while (!HasFailure()) workOn();
  std::cout.flush();
  std::quick_exit(1);
}

// Plays a file manager that knows nothing of the library. It keeps what it deletes or overwrites in the trash.
class FileManager {
public:
  FileManager(const fs::path& place, unsigned seed)
      : m_files(place / "files"), m_trash(place / "trash"), m_journal(place), m_random(seed), m_number(seed * 100) {}

  void act() {
    std::list<ExternalFolder> held;  // held so that nobody copies a document in the middle of its save
    std::vector<fs::path> documents, folders{m_files};
    std::error_code gone;
    for (fs::recursive_directory_iterator entry(m_files, gone), end; !gone && entry != end; entry.increment(gone)) {
      const fs::path& path = entry->path();
      if (path.extension() == ".Blobs") held.emplace_back(path.wstring());
      if (entry->is_directory(gone)) folders.push_back(path);
      if (path.extension() == ".design" && path.parent_path() == m_files) documents.push_back(path);
    }
    if (documents.empty()) return;
    const fs::path file = documents[m_random() % documents.size()], other = documents[m_random() % documents.size()];
    const std::string number = std::to_string(++m_number);
    const fs::path named = m_files / (file.stem().string().substr(0, 9) + number + ".design");
    switch (m_random() % 7) {
      case 0: take(file, named); return put(named);
      case 1: return take(file, m_trash / number);
      case 2: return overwrite(file, other);
      case 3: fs::copy_file(file, named); return put(named);
      case 4: fs::create_hard_link(file, named); return put(named);
      case 5: {
        const fs::path backup = fs::path(file).replace_extension("bak");
        std::error_code exists;
        fs::create_hard_link(file, backup, exists);
        return exists ? void() : put(backup);
      }
      default: {
        const fs::path text = folders[m_random() % folders.size()] / (number + ".txt");
        std::ofstream(text) << number;
        return fs::exists(text) ? put(text) : void();
      }
    }
  }

private:
  void put(const fs::path& file) const { m_journal.note("put", file.string()); }
  void take(const fs::path& from, const fs::path& to) const {
    m_journal.note("took", from.string());
    fs::rename(from, to);
  }
  void overwrite(const fs::path& file, const fs::path& source) const {
    std::ostringstream old, bytes;
    bytes << std::ifstream(source, std::ios::binary).rdbuf();
    const int target = ::open(file.c_str(), O_RDWR | O_CLOEXEC);  // a save may replace the file meanwhile
    old << std::ifstream("/proc/self/fd/" + std::to_string(target), std::ios::binary).rdbuf();
    std::ofstream(m_trash / std::to_string(m_number), std::ios::binary) << old.str();
    EXPECT_EQ(::ftruncate(target, 0), 0);
    EXPECT_EQ(::write(target, bytes.str().data(), bytes.str().size()), std::ssize(bytes.str()));
    ::close(target);
  }

  const fs::path m_files, m_trash;
  const Journal m_journal;
  std::mt19937 m_random;
  unsigned m_number;
};

TEST(FileManagerTest, MeetsProgramsThatLoseNothing) {
  const TemporaryFolder folder;
  const fs::path viewer = folder.path() / "build/dev/bin/viewer";
  fs::create_directories(viewer.parent_path());
  fs::create_directory_symlink(fs::current_path(), folder.path() / "Tests");  // the program lists some of its files
  fs::copy_file(KilledProcess::program(), viewer);
  std::mt19937 random(firstSeed());
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(8) && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    const fs::path place = folder.path() / std::to_string(seed / 8);
    if (seed % 8 == 0) fs::remove_all(folder.path() / std::to_string(seed / 8 - 1));
    fs::create_directories(place);
    std::unique_ptr<KilledProcess> programs[2];
    programs[0] = std::make_unique<KilledProcess>("Session.*Works", place, 2 * seed);
    programs[0]->waitUntilItWorks();
    programs[1] = std::make_unique<KilledProcess>("Session.*Works", place, 2 * seed + 1, viewer);
    FileManager manager(place, seed);
    for (unsigned actions = random() % 8; actions > 0; --actions) {
      std::this_thread::sleep_for(std::chrono::milliseconds(random() % 60));
      manager.act();
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(random() % 60));
    programs[random() % 2].reset();
  }
}
}
}
