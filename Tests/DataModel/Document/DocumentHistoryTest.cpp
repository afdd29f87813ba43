// Random edits of a document's assets, with undo, redo, saves that may fail, and new starts from the file. The file
// always holds what a plain record of the edits says.
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Streams/Json.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/FailingCall.h"
#include "Tests/Seeds.h"
#include "Tests/TemporaryFolder.h"

#include <map>
#include <random>
#include <set>

namespace Qv {
namespace {
// Drives a document and a simple model of it side by side and compares them through the file. The
// run method sets both up and then picks random steps; each step changes the document and makes
// the same change in m_state. Committed transactions are kept as pairs of states in m_done and
// m_undone, which have to stay in step with the document's own undo and redo. A successful save
// opens a copy of the file and compares its contents with what the model expects.
class DocumentHistoryTest : public DocumentsTest {
protected:
  void run(unsigned seed);

private:
  // The parent is the id of an asset, not its name. It may name an asset that is no longer in the
  // map, as a deletion removes only the asset's own entry.
  struct Item {
    std::wstring parent;  // empty for visible assets
    int age;              // the age of the person in the asset
  };
  // Copied whole before each transaction, so that going back is a plain assignment. Names are left
  // out on purpose, as a rename is not undone.
  struct State {
    std::map<std::wstring, Item> assets;
    std::wstring active;
    std::string property;
  };
  using Texts = std::set<std::string>;

  // Gives 0 to below - 1, so below must not be 0. The sequence of mt19937 is fixed by the
  // standard, and a plain remainder keeps the choices for a seed the same with every library. An
  // added or removed call shifts all later choices.
  unsigned next(unsigned below) { return static_cast<unsigned>(m_random() % below); }
  // Hidden assets can be chosen too.
  Asset* anyAsset() { return m_document->allAsset(next(m_document->allAssets())); }
  // There are only four names, N0 to N3, so clashes are frequent.
  std::wstring anyName() { return L"N" + std::to_wstring(next(4)); }
  // The guid outlives renames and a new start from the file, so the model can use it as its key
  // throughout.
  static std::wstring id(const Asset* asset) { return fromUuid(asset->guid()); }
  // The asset is loaded first, since after a reopen only the active one is. The result is empty if
  // the asset has no such root.
  static StrongRef<SimplePerson> person(Asset* asset) {
    Status status;
    asset->fullyInitializeIfNeeded(status);
    return StrongRef<SimplePerson>(asset->segment(SegmentType::eDesign)->rootEntity("Ann"));
  }
  std::wstring path() const { return (m_folder.path() / m_fileName).wstring(); }

  // Each fill or change of age takes a new m_value, so an older state in the file cannot pass for
  // the expected one.
  void fill(Asset* asset, const std::wstring& parent) {
    Segment* const segment = asset->segment(SegmentType::eDesign);
    segment->addRoot(SimplePerson::make(segment, L"Ann", "1", false, ++m_value), "Ann");
    asset->markDirty(/*newRevision*/ true);
    m_state.assets[id(asset)] = {parent, m_value};
  }

  // For example "N1 in N0 7 active" for a hidden active asset, or "N1 in  7" for a visible one,
  // with two spaces where the parent is empty.
  static std::string text(const std::wstring& name, const std::wstring& parent, int age, bool isActive) {
    return ToHString(name + L" in " + parent) + " " + std::to_string(age) + (isActive ? " active" : "");
  }
  // What the document has to show. A hidden asset whose parent was deleted comes back visible.
  Texts expected() {
    Texts texts{m_state.property};
    for (const auto& [id, item] : m_state.assets) {
      // False both for an empty parent, which is never a key, and for the id of a deleted one.
      const bool hasParent = m_state.assets.count(item.parent) != 0;
      texts.insert(text(m_names[id], hasParent ? m_names[item.parent] : L"", item.age, id == m_state.active));
    }
    return texts;
  }
  static Texts contents(const Document* document) {
    Texts texts{document->getPropertiesData()["p"].asHString()};
    for (unsigned i = 0; i < document->allAssets(); ++i) {
      Asset* const asset = document->allAsset(i);
      const StrongRef<SimplePerson> ann = person(asset);
      // An asset without its person gets the age -1, which no edit hands out.
      texts.insert(text(asset->name(), asset->isVisible() ? L"" : asset->parentAsset()->name(), ann ? ann->age() : -1,
                        asset == document->activeAsset()));
    }
    return texts;
  }
  // The status is dropped, so callers have to check the pointer.
  static Document* open(const std::wstring& path) {
    Status status;
    return DocumentMgr::get()->open(path, status, nullptr);
  }

  void edit();
  void transaction();
  void replay(bool undoing);
  void erase();
  void rename();
  void save(bool fails);
  void reopen();

  const TemporaryFolder m_folder;
  std::string m_fileName;
  std::mt19937 m_random;
  Document* m_document;
  State m_state;
  std::map<std::wstring, std::wstring> m_names;  // by id; not part of the history
  // Each pair holds the state before and the state after one transaction: an undo takes the first,
  // a redo the second.
  std::vector<std::pair<State, State>> m_done, m_undone;
  unsigned short m_value = 0;
};

void DocumentHistoryTest::edit() {
  Asset* const asset = anyAsset();
  switch (next(7)) {
    case 0: return fill(createAsset(m_document, m_document->uniqueAssetName(anyName())), L"");
    case 1:
      return fill(Asset::createHidden(m_document, asset, m_document->uniqueAssetName(anyName()), assetType(), nullptr),
                  id(asset));
    case 2: {
      // The active asset is not deleted, so m_state.active keeps naming an existing asset. The
      // edit then changes nothing.
      if (asset == m_document->activeAsset()) return;
      Status status;
      m_state.assets.erase(id(asset));
      asset->markForDelete(status);
      return m_document->markDirty(/*newVersion*/ true);
    }
    case 3:
      // Picks by assets(), not allAssets() as anyAsset() does.
      m_document->activeAsset(m_document->asset(next(m_document->assets())));
      m_state.active = id(m_document->activeAsset());
      return m_document->markDirty(/*newVersion*/ true);
    case 4:
      m_state.property = std::to_string(++m_value);
      m_document->setPropertiesData(JSONNode("{\"p\":\"" + m_state.property + "\"}"));
      return m_document->markDirty(/*newVersion*/ true);
    default:
      m_state.assets[id(asset)].age = ++m_value;
      person(asset)->age(m_value);
      // Goes both ways at random, since the change has to reach the file with a new revision or
      // without one.
      asset->markDirty(/*newRevision*/ next(2) == 0);
  }
}

void DocumentHistoryTest::transaction() {
  // Taken before the first edit: it is what an abort returns to and what a later undo expects.
  const State before = m_state;
  TransactionMgr* const mgr = m_document->transactionMgr();
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  for (unsigned n = 1 + next(3); n > 0; --n) edit();
  if (next(4) == 0) {
    mgr->abort(false);
    // Half of the aborts leave the waiting tasks in the queue, so that the next steps run with
    // them still pending.
    if (next(2)) Application::get()->tasks().executeAll();
    m_state = before;
  } else {
    mgr->commit(false);
    m_done.emplace_back(before, m_state);
    // A new commit ends the chance to redo, as it does in the document.
    m_undone.clear();
  }
}

void DocumentHistoryTest::replay(bool undoing) {
  auto& from = undoing ? m_done : m_undone;
  // Without a recorded transaction the document is not asked either.
  if (from.empty()) return;
  undoing ? m_document->transactionMgr()->undo(nullptr) : m_document->transactionMgr()->redo(nullptr);
  m_state = undoing ? from.back().first : from.back().second;
  (undoing ? m_undone : m_done).push_back(from.back());
  // Removed only after the pair was copied to the other list, as from.back() refers to it until
  // then.
  from.pop_back();
}

void DocumentHistoryTest::erase() {  // no undo brings the asset back
  Asset* const asset = anyAsset();
  // As in edit(), the active asset stays.
  if (asset == m_document->activeAsset()) return;
  Status status;
  m_state.assets.erase(id(asset));
  asset->erase(status);
  EXPECT_TRUE(status.isOk());
  m_document->markDirty(/*newVersion*/ true);
  m_done.clear();
  m_undone.clear();
}

void DocumentHistoryTest::rename() {
  Asset* const asset = anyAsset();
  Status status;
  // The status is not checked, because save() reads from the document whatever name the asset then
  // has.
  asset->rename(status, anyName());
  m_document->markDirty(/*newVersion*/ true);
}

void DocumentHistoryTest::save(bool fails) {
  // Names are read just before each save, as expected() looks them up in m_names.
  for (unsigned i = 0; i < m_document->allAssets(); ++i)
    m_names[id(m_document->allAsset(i))] = m_document->allAsset(i)->name();
  Status status;
  if (fails) {
    Alerts alerts;
    const FailingCall call(1 + next(3));
    // A failed save ends here with the model unchanged, so the next good save must still write
    // everything. If the save succeeds all the same, the file is checked as usual.
    if (!m_document->save(status, nullptr)) return;
  } else {
    EXPECT_TRUE(m_document->save(status, nullptr)) << ToHString(status.toString());
  }
  // The document is still open under its own path. A copy under another name makes sure that the
  // contents come from the file and not from memory.
  const std::filesystem::path copy = m_folder.path() / "copy.design";
  std::filesystem::copy_file(path(), copy);
  Document* const stored = open(copy.wstring());
  ASSERT_TRUE(stored);
  EXPECT_EQ(contents(stored), expected());
  stored->close();
  // copy_file does not overwrite an existing file, so the copy has to go before the next save.
  std::filesystem::remove(copy);
}

// Saves, closes and opens the document. Only the active asset is loaded then.
void DocumentHistoryTest::reopen() {
  save(/*fails*/ false);
  m_document->close();
  m_document = open(path());
  ASSERT_TRUE(m_document && person(m_document->activeAsset()));
  // Until now an undo could have brought the parent back and hidden the asset again. With the
  // history gone the asset stays visible, so the model forgets the parent.
  for (auto& [id, item] : m_state.assets)
    if (m_state.assets.count(item.parent) == 0) item.parent.clear();
  m_done.clear();
  m_undone.clear();
}

void DocumentHistoryTest::run(unsigned seed) {
  m_random.seed(seed);
  m_fileName = std::to_string(seed) + ".design";
  m_document = createDocument();
  m_state = {{}, id(m_document->activeAsset()), ""};
  m_done.clear();
  m_undone.clear();
  // Comes after m_state was set, as it adds the entry of the active asset to it.
  fill(m_document->activeAsset(), L"");
  m_document->path(path());
  // Five of the fifteen numbers, 10 to 14, fall to transactions. A failure ends the loop, since
  // the model and the document may differ from then on.
  for (int i = 0; i < 60 && !HasFailure(); ++i) switch (next(15)) {
      case 0: save(/*fails*/ true); break;
      case 1:
      case 2: save(/*fails*/ false); break;
      case 3: reopen(); break;
      case 4:
        // Only the path changes here, for example from "7.design" to "7.designx"; the next save
        // has to write the whole document to the new file.
        m_fileName += "x";
        m_document->path(path());
        break;
      case 5: rename(); break;
      case 6: erase(); break;
      case 7:
      case 8: replay(/*undoing*/ true); break;
      case 9: replay(/*undoing*/ false); break;
      default: transaction();
    }
  // Checks the edits made since the last save in the loop.
  if (!HasFailure()) save(/*fails*/ false);
  // The pointer is null if reopen() could not open the file.
  if (m_document) m_document->close();
}
}

TEST_F(DocumentHistoryTest, FilesHoldWhatWasDone) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(100) && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    run(seed);
  }
}
}
