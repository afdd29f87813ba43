// A random history of projects that are moved, copied, taken away and brought back, as a whole or file by file, while
// documents elsewhere are edited, undone and saved in other folders. Each component shows the file to which its link
// leads from where its assembly lies now.
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Examples/Assembly/Component.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/DataModel/Whole/Choices.h"
#include "Tests/DataModel/Whole/SaveListener.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <array>
#include <list>
#include <map>
#include <set>

namespace Qv::ProjectHistory {
namespace {
namespace fs = std::filesystem;
using Examples::Component;
using Path = std::string;
struct OpenProjectFile;

struct Way {
  LinkMgmtType::ELinkType type;
  LinkMgmtType::EPathType pathType;
  std::string text;
};

// While part is set, its path counts and way may be old or empty. The way counts when part is
// null.
struct ShownPart {
  OpenProjectFile* part = nullptr;  // null in files, and while the part is missing
  Way way = {};                     // the way that was used when the part was opened
};
using ShownParts = std::map<std::string, ShownPart>;  // the keys are the names of the roots

// The content that the test expects of a file on disk. Here part is null in each entry, as saved()
// sees to, because these records outlive the open documents.
struct ProjectFile {
  int level = 0;  // a file shows only files of lower levels
  ShownParts parts;
};

struct OpenProjectFile : ProjectFile {
  Document* document = nullptr;
  Path path;            // the path of the original
  bool isCopy = false;  // opened from "_XRef_"
  bool hasWindow = false;
  std::vector<ShownParts> done = {}, undone = {};
};

class ProjectHistoryTest : public LinkedDocumentsTest,
                           public testing::WithParamInterface<bool>,
                           protected WholeTests::Choices {
protected:
  void run(unsigned seed);

private:
  using Open = OpenProjectFile;
  void log(const std::string& step, const Path& path) {
    m_log += "\n" + step + " " + fs::relative(path, m_root).string();
  }
  // The counter makes each path new within a run: if the seventh call has the folder /r/p and the
  // name d, it gives /r/p/d7.
  Path newPath(const Path& folder, const std::string& name) { return folder + "/" + name + std::to_string(++m_nPaths); }
  static Segment* design(const Open& open) { return root(open.document)->segment(); }

  // Places
  Path linkToRoot() const {
    return fs::path(m_root).replace_filename("@" + fs::path(m_root).filename().string()).string();
  }
  static Path real(const Path&);
  std::wstring spelled(const Path&);
  Path anyFolder();
  static Path leadsTo(const Way&, const Path& from);
  void moveFiles();

  // Documents
  Open* find(const Document*);
  Open* find(const Path&, bool isCopy);
  void discover();
  void forgetClosed();
  bool canOpen(const Path&);
  Open* open(const Path&);
  void close(Open&);
  void closeAll();
  void make(const Path&, int level);
  Way wayTo(const Open&, const std::string& name) const;
  void saved(const Document*);
  void save(Open&);
  void saveAs(Open&);

  // Edits
  void insert(Open&, const std::string& name);
  void edit(Open&);
  void replay(Open&, bool undoing);
  void compare();
  void lookIntoAllFiles();
  void step();

  const ReferenceSpecificVersionSwitch m_copies{GetParam()};
  unsigned m_nPaths = 0;
  Path m_root;
  std::map<Path, ProjectFile> m_files;
  // A list, because ShownPart points to its elements, and these must stay where they are when
  // others come and go.
  std::list<Open> m_open;
  std::map<Path, std::pair<Path, std::map<Path, ProjectFile>>> m_away;  // the key is the place where they were
  // Declared last and so destroyed first, before the records to which saved() writes.
  const WholeTests::SaveListener m_saves{[this](const Document* document) { saved(document); }};
};

// Places. Beside the root of a project lies a symbolic link to it, whose name begins with "@".

Path ProjectHistoryTest::real(const Path& path) {
  // Works on the text alone, so it serves for missing files as well: /t/@3/p/../q/0c.design
  // becomes /t/3/q/0c.design. No other name in the path may contain an @, since each one is
  // erased.
  Path real = fs::path(path).lexically_normal().string();
  std::erase(real, '@');
  return real;
}

// Names one file in different ways: directly, through the link beside the root, by a detour over
// "..", or relative to the current folder. The path must lie below m_root, whose length is cut
// off.
std::wstring ProjectHistoryTest::spelled(const Path& path) {
  const fs::path folder = fs::path(path).parent_path(), name = fs::path(path).filename();
  const std::array all{path, path, linkToRoot() + path.substr(m_root.size()),
                       (folder / ".." / folder.filename() / name).string(), fs::relative(path).string()};
  return ToIString(any(all));
}

// Chooses among the folders that have a project file somewhere below them, without the root
// itself. Each path in m_files must lie below m_root, or the climb would not end.
Path ProjectHistoryTest::anyFolder() {
  std::set<Path> all;
  for (const auto& [path, file] : m_files)
    for (fs::path folder = fs::path(path).parent_path(); folder != m_root; folder = folder.parent_path())
      all.insert(folder.string());
  return any(all);
}

Path ProjectHistoryTest::leadsTo(const Way& way, const Path& from) {
  const fs::path folder = fs::path(from).parent_path();
  // Joining with an absolute path yields that path, so folder matters for the other two kinds.
  // From /r/p/1a.design, ../q/0c.design leads to /r/q/0c.design, while a link without a path looks
  // for 0c.design in /r/p.
  return real(folder / (way.pathType == EPathType::eNoPath ? fs::path(way.text).filename() : fs::path(way.text)));
}

// Moves a folder or a file. No document of it may be open unless it is only copied.
void ProjectHistoryTest::moveFiles() {
  const auto isInUse = [&](const Path& place) {
    // The added slash lets a file match itself and a folder match what lies in it, but keeps /r/d1
    // from matching /r/d10.
    return std::ranges::any_of(m_open, [&](const Open& open) { return (open.path + "/").starts_with(place + "/"); });
  };
  if (next(4) == 0 && !m_away.empty()) {
    const auto [place, away] = any(m_away);
    if (fs::exists(place) || isInUse(place)) return;
    log("bring back", place);
    fs::create_directories(fs::path(place).parent_path());
    fs::rename(away.first, place);
    m_files.insert(away.second.begin(), away.second.end());
    m_away.erase(place);
    return;
  }
  const bool isFile = next(2) == 0;
  const Path from = isFile ? any(m_files).first : anyFolder();
  std::map<Path, ProjectFile> files;
  for (const auto& [path, file] : m_files)
    if ((path + "/").starts_with(from + "/")) files[path] = file;
  // The limit keeps copies of whole folders from multiplying the files without end.
  const bool isCopied = next(3) == 0 && m_files.size() < 20;
  // At least one file has to stay, as later steps choose from m_files.
  if (!isCopied && (isInUse(from) || files.size() == m_files.size())) return;
  // There is one entry for each place; a second would replace the first and lose its files.
  if (next(3) == 0 && !isCopied && !m_away.contains(from)) {
    log("take away", from);
    const Path away = newPath(m_root, "away");
    fs::rename(from, away);
    m_away[from] = {away, files};
    for (const auto& [path, file] : files) m_files.erase(path);
    return;
  }
  const Path folder = next(3) == 0 ? m_root : anyFolder();
  // A file keeps its name, which begins with its level. Whatever comes to lie at its former path
  // later thus has the same level, and links still lead to lower levels.
  const Path to = isFile ? folder + "/" + fs::path(from).filename().string() : newPath(folder, "d");
  // A file directly in the root would give anyFolder() no folder to choose.
  if (fs::path(to).parent_path() == m_root && isFile) return;
  if ((to + "/").starts_with(from + "/") || fs::exists(to) || isInUse(to)) return;
  log(isCopied ? "copy" : "move", from);
  log("  to", to);
  isCopied ? fs::copy(from, to, fs::copy_options::recursive) : fs::rename(from, to);
  // The stored links stay as they are; only the key is new. With from /r/p and to /r/q/d7,
  // /r/p/parts/0b.design becomes /r/q/d7/parts/0b.design. For a single file, nothing is left after
  // from, and the key is to itself.
  for (const auto& [path, file] : files) {
    m_files[to + path.substr(from.size())] = file;
    if (!isCopied) m_files.erase(path);
  }
}

// ---- Documents ----

ProjectHistoryTest::Open* ProjectHistoryTest::find(const Document* document) {
  const auto found = std::ranges::find(m_open, document, &Open::document);
  return found == m_open.end() ? nullptr : &*found;
}

ProjectHistoryTest::Open* ProjectHistoryTest::find(const Path& path, bool isCopy) {
  const auto isIt = [&](const Open& open) { return open.path == path && open.isCopy == isCopy; };
  const auto found = std::ranges::find_if(m_open, isIt);
  return found == m_open.end() ? nullptr : &*found;
}

// Adds the documents that an operation has opened, which are as their files were. A part that was missing may be back.
void ProjectHistoryTest::discover() {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    Document* const document = DocumentMgr::get()->document(i);
    if (find(document)) continue;
    // The document may be a copy or may have been opened by another spelling, while m_files has
    // the plain path of the original.
    const Path path = real(ToHString(LinkUtility::originalPathOf(document)));
    m_open.push_back({m_files.at(path), document, path, document->openedForReference()});
  }
  // Comes after all documents have been added, since a part may stand behind its assembly in the
  // list of the manager. An entry without a part gets it here, and it must be the one to which the
  // link leads.
  for (Open& open : m_open)
    for (auto& [name, shown] : open.parts) {
      const StrongRef<Component> component = design(open)->rootEntity(name);
      if (shown.part || !component || !component->part()) continue;
      shown.part = find(component->part()->segment()->document());
      EXPECT_EQ(shown.part->path, leadsTo(shown.way, open.path)) << open.path << " " << name;
    }
}

void ProjectHistoryTest::forgetClosed() {
  std::set<const Open*> closed;
  for (const Open& open : m_open)
    if (!DocumentMgr::get()->isValid(open.document, /*acceptOpening*/ false)) closed.insert(&open);
  // The elements end here. Afterwards closed serves to compare addresses, and its pointers must
  // not be followed.
  m_open.remove_if([&](const Open& open) { return closed.contains(&open); });
  for (Open& open : m_open)
    for (auto& [name, shown] : open.parts) {
      // An open assembly has to keep its parts open. The exception ends the run, and
      // EXPECT_NO_THROW reports it.
      if (closed.contains(shown.part)) throw std::runtime_error(open.path + " has lost the part of " + name);
    }
}

// Tells whether the whole tree of parts can be loaded. A missing part matters if its link is
// required; one that is there must be open or openable, whatever its link. The recursion ends
// because each part has a lower level.
bool ProjectHistoryTest::canOpen(const Path& path) {
  return std::ranges::all_of(m_files.at(path).parts, [&](const auto& one) {
    const Path part = leadsTo(one.second.way, path);
    if (!m_files.contains(part)) return one.second.way.type != ELinkType::eRequired;
    return find(part, GetParam()) || canOpen(part);
  });
}

// Returns null when the open has to fail for want of a required part. Otherwise discover() must
// come before find(), as the open may bring in the document together with its parts.
ProjectHistoryTest::Open* ProjectHistoryTest::open(const Path& path) {
  log("open", path);
  Status status;
  if (!find(path, false) && !canOpen(path)) {
    Alerts alerts;
    EXPECT_FALSE(DocumentMgr::get()->open(spelled(path), status));
    return nullptr;
  }
  Document* const document = DocumentMgr::get()->open(spelled(path), status);
  if (!document || status.isError()) throw std::runtime_error(ToHString(status.toString()));
  discover();
  Open* const open = find(document);
  // A document gets one lock however often it is opened here, because close() releases one.
  if (!std::exchange(open->hasWindow, true)) document->addLock(L"window");
  return open;
}

// The release may close the document and remove its record, so the caller must not use open after
// this.
void ProjectHistoryTest::close(Open& open) {
  log("close", open.path);
  open.hasWindow = false;
  open.document->releaseLock(L"window");
  forgetClosed();
}

// Searches anew after each close, since that may remove elements of m_open. Once no window is
// left, no document may stay open.
void ProjectHistoryTest::closeAll() {
  while (std::ranges::any_of(m_open, &Open::hasWindow)) close(*std::ranges::find_if(m_open, &Open::hasWindow));
  EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
}

// Adds the record by hand, because discover() would look for the path in m_files, where it first
// appears with the save. Files of lower levels have to be made earlier, or there is nothing to
// show.
void ProjectHistoryTest::make(const Path& path, int level) {
  fs::create_directories(fs::path(path).parent_path());
  log("make", path);
  Open& made = m_open.emplace_back();
  made.document = create(fs::relative(path, folder()).replace_extension().string());
  made.level = level;
  made.path = path;
  made.hasWindow = true;
  made.document->addLock(L"window");
  for (const char* const name : {"a", "b"}) insert(made, name);
  save(made);
  close(made);
}

// How the link to the part is stored.
Way ProjectHistoryTest::wayTo(const Open& open, const std::string& name) const {
  const ShownPart& shown = open.parts.at(name);
  const StrongRef<Component> component = design(open)->rootEntity(name);
  const std::shared_ptr<LinkInfo> link = component->reference()->link();
  Way way{link->linkType(), link->pathType(), ToHString(link->toPath())};
  const Path target = leadsTo(way, open.path), expected = shown.part ? shown.part->path : leadsTo(shown.way, open.path);
  EXPECT_EQ(target, expected) << open.path << " " << name;
  return way;
}

// The listener also reports documents that have no record here and copies; both are passed over,
// as they do not stand for a file of the project.
void ProjectHistoryTest::saved(const Document* document) {
  const Open* const open = find(document);
  if (!open || open->isCopy) return;
  ProjectFile& file = m_files[open->path] = *open;
  for (auto& [name, shown] : file.parts) {
    shown.way = wayTo(*open, name);
    const Path folder = fs::path(open->path).parent_path().string();
    if (shown.way.pathType == EPathType::eRelative) {
      EXPECT_EQ(shown.way.text, fs::path(leadsTo(shown.way, open->path)).lexically_relative(folder).string());
    }
    shown.part = nullptr;
  }
}

void ProjectHistoryTest::save(Open& open) {
  log("save", open.path);
  LinkedDocumentsTest::save(open.document);
}

// Saves the document under another name. The links of documents that use it follow, and their next save stores that.
void ProjectHistoryTest::saveAs(Open& open) {
  const auto isByName = [&](const auto& one) { return wayTo(open, one.first).pathType == EPathType::eNoPath; };
  if (std::ranges::any_of(open.parts, isByName)) return;  // in another folder, the name alone may mean another file
  log("save", open.path);
  // The path changes before the save, because saved() files the record under open.path. The former
  // file stays in m_files with its old record.
  const Path former = std::exchange(open.path, newPath(anyFolder(), std::to_string(open.level) + "-") + ".design");
  log("  as", open.path);
  // A relative link to a missing part would lead elsewhere from the new folder, so the record
  // takes the absolute path that it meant before.
  for (auto& [name, shown] : open.parts)
    if (!shown.part) shown.way = {shown.way.type, EPathType::eAbsolute, leadsTo(shown.way, former)};
  for (Open& one : m_open) {  // a component that comes back would look for its part by the former name
    one.done.clear();
    one.undone.clear();
  }
  Status status;
  open.document->saveAs(ToIString(open.path), status);
  EXPECT_FALSE(status.isError()) << ToHString(status.toString());
}

// ---- Edits ----

void ProjectHistoryTest::insert(Open& open, const std::string& name) {
  std::vector<Path> files;
  for (const auto& [path, file] : m_files)
    if (file.level < open.level && (find(path, GetParam()) || canOpen(path))) files.push_back(path);
  if (files.empty()) return;
  const Path path = any(files);
  Open* part = next(4) == 0 ? find(path, false) : nullptr;  // a user may pick a part from an open window
  if (!part) {
    Status status;
    const Document* const document = DocumentMgr::get()->openForReference(spelled(path), status, nullptr);
    discover();
    part = find(document);
  }
  const bool isBeside = fs::path(path).parent_path() == fs::path(open.path).parent_path();
  const ELinkType type = next(2) == 0 ? ELinkType::eRequired : ELinkType::eAssociative;
  // The last kind is left out by next(2): a name alone leads to the part only if both files lie in
  // one folder.
  const std::array pathTypes{EPathType::eAbsolute, EPathType::eRelative, EPathType::eNoPath};
  const StrongRef<Component> component =
      Component::make(design(open), root(part->document), type, pathTypes[next(isBeside ? 3 : 2)]);
  design(open)->addRoot(component, name);
  log("  " + name + " shows", path);
  open.parts[name] = {part};
}

void ProjectHistoryTest::edit(Open& open) {
  log("edit", open.path);
  const ShownParts before = open.parts;
  Segment* const segment = design(open);  // the first load starts the history
  open.document->transactionMgr()->start(L"Edit");
  // A name without a component may get one, one with an open part loses it, and one whose part is
  // missing is left as it is.
  for (const std::string name : {"a", "b", "c"}) {
    if (next(2) == 0) continue;
    const auto found = open.parts.find(name);
    if (found == open.parts.end()) {
      insert(open, name);
    } else if (found->second.part) {
      m_log += " -" + name;
      segment->removeRoot(name);
      open.parts.erase(found);
    }
  }
  open.document->asset(0u)->markDirty(/*newRevision*/ true);
  open.document->transactionMgr()->commit();
  // Adds one state for each commit, also when no component has changed, so that done keeps step
  // with the history of the document.
  open.done.push_back(before);
  open.undone.clear();
}

// The present parts go to the other pile, and the newest of this one takes their place: with A and
// B in done and C as parts, an undo leaves A in done, B as parts and C in undone.
void ProjectHistoryTest::replay(Open& open, bool undoing) {
  std::vector<ShownParts>& from = undoing ? open.done : open.undone;
  if (from.empty()) return;
  log(undoing ? "undo" : "redo", open.path);
  undoing ? open.document->transactionMgr()->undo() : open.document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.parts, from.back()));
  from.pop_back();
}

void ProjectHistoryTest::compare() {
  discover();
  for (const Open& open : m_open)
    for (const auto& [name, shown] : open.parts) {
      const StrongRef<Component> component = design(open)->rootEntity(name);
      ASSERT_TRUE(component) << open.path << " " << name;
      const Entity* const part = component->part().target();
      EXPECT_EQ(part ? part->segment()->document() : nullptr, shown.part ? shown.part->document : nullptr)
          << open.path << " " << name;
    }
}

void ProjectHistoryTest::lookIntoAllFiles() {
  // Everything is read from disk again, without edits that were not saved.
  closeAll();
  for (const auto& [path, file] : std::map(m_files)) {
    if (HasFailure() || !open(path)) continue;
    compare();
    for (const Open& open : m_open)
      for (const auto& [name, shown] : open.parts) {
        const Path part = leadsTo(shown.way, open.path);
        // A part is missing exactly when no file lies where its link leads.
        EXPECT_EQ(shown.part != nullptr, m_files.contains(part)) << open.path << " " << name;
      }
    closeAll();
  }
}

void ProjectHistoryTest::step() {
  std::vector<Open*> windows;
  for (Open& open : m_open)
    if (open.hasWindow) windows.push_back(&open);
  // Without a window this holds each time, so a file is opened. With one window it holds for two
  // of five numbers, with two for two of eight.
  if (next(2 + 3 * windows.size()) < 2) {
    open(any(m_files).first);
    return;
  }
  // From 0 to 4 files move, 5 to 8 edit, 9 and 10 undo, 11 redoes, 12 to 14 save, 15 saves under
  // another name, 16 to 18 close, and 19 reads all files.
  const unsigned choice = next(20);
  if (choice < 5 || windows.empty()) return moveFiles();
  Open& open = *any(windows);
  if (choice < 12 && open.level < 2) return;  // only files that no other file shows are edited
  if (choice < 9) return edit(open);
  if (choice < 12) return replay(open, /*undoing*/ choice < 11);
  if (choice < 15) return save(open);
  if (choice < 16) return saveAs(open);
  if (choice < 19) return close(open);
  lookIntoAllFiles();
}

void ProjectHistoryTest::run(unsigned seed) {
  m_random.seed(seed);
  m_nPaths = 0;
  m_root = fs::canonical(folder()).string() + "/" + std::to_string(seed);
  m_files.clear();
  m_away.clear();
  m_log = "seed " + std::to_string(seed);
  fs::create_directory(m_root);
  fs::create_directory_symlink(m_root, linkToRoot());
  const std::pair<const char*, int> files[] = {{"/p/0a", 0}, {"/p/parts/0b", 0}, {"/q/0c", 0},
                                               {"/p/1a", 1}, {"/q/1b", 1},       {"/p/2a", 2}};
  for (const auto& [name, level] : files) make(m_root + name + ".design", level);
  for (int i = 0; i < 80 && !HasFailure(); ++i) {
    step();
    if (HasFailure()) return;
    compare();
  }
  if (HasFailure()) return;
  // Also closes all documents, as the removal of the folder and the next seed need.
  lookIntoAllFiles();
  fs::remove_all(m_root);
}

INSTANTIATE_TEST_SUITE_P(, ProjectHistoryTest, testing::Bool(),
                         [](const testing::TestParamInfo<bool>& test) { return test.param ? "copies" : "inPlace"; });

TEST_P(ProjectHistoryTest, ComponentsShowTheirPartsWhereverTheseLie) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(10); ++seed) {
    EXPECT_NO_THROW(run(seed));
    ASSERT_FALSE(HasFailure()) << m_log;
  }
}
}
}
