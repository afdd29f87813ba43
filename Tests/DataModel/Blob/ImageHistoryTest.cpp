// Whatever is done to a document, its images and charts show the bytes of a model, although the images' files are
// deleted after each save.
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <array>
#include <random>

namespace Qv {
namespace {
// A random walk over edits, undo, redo, saves, copies and reopening. Alongside the document the
// test keeps m_states, the expected images at the points of the undo history, and m_now, the point
// where the document stands. A step has to move both in the same way.
class ImageHistoryTest : public BlobsTest {
protected:
  // Step 13 may have switched the option off, and as it belongs to no document, later tests would
  // inherit that.
  ~ImageHistoryTest() override { PersistenceOptionGroup::binaryPersistence(true); }

  void run(unsigned seed) {
    m_random.seed(seed);
    m_states = {{}};
    m_now = 0;
    m_pDocument = createDocument();
    createAsset(m_pDocument, L"B")->markDirty(/*newRevision*/ true);
    m_pDocument->path(path(newName(".design")));
    std::string steps;
    for (int i = 0; i < 40 && !HasFailure(); ++i) {
      const unsigned kind = pick(17);
      SCOPED_TRACE("seed " + std::to_string(seed) + ", steps" + (steps += " " + std::to_string(kind)));
      step(kind);
      if (pick(3) == 0 || i == 39) {
        EXPECT_TRUE(contents(m_pDocument) == model());
      }  // reading the images writes their files out
    }
    EXPECT_TRUE(m_pDocument->close());
  }

private:
  // The C++ standard fixes the output of mt19937, so a reported seed repeats the same picks with
  // another standard library. A distribution wouldn't promise that.
  unsigned pick(unsigned count) { return static_cast<unsigned>(m_random() % count); }
  // The counter runs on from one seed to the next, because the runs share a fixture and so a
  // folder.
  std::string newName(const char* extension) { return std::to_string(m_names++) + extension; }
  const Images& model() const { return m_states[m_now]; }

  void step(unsigned kind) {
    Status status;
    switch (kind) {
      case 0:
      case 1:
      case 2:
      case 3: change(/*remove*/ false); break;
      case 4:
      case 5: change(/*remove*/ true); break;
      case 6:
      case 7:
      case 8:
        if (m_now == 0) break;
        m_pDocument->transactionMgr()->undo(nullptr);
        --m_now;
        break;
      case 9:
      case 10:
        // The states after m_now can be redone: with 4 states and m_now at 1, these are two.
        if (m_now + 1 == m_states.size()) break;
        m_pDocument->transactionMgr()->redo(nullptr);
        ++m_now;
        break;
      case 11:
      case 12: saveInPlace(); break;
      case 13:
        PersistenceOptionGroup::binaryPersistence(pick(3) != 0);
        m_pDocument->saveAs(path(newName(".design")), status);
        deleteSources();
        break;
      case 14: copy(status); break;
      case 15: deleteAsset(status); break;
      default: saveInPlace(); reopen();
    }
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  }

  void change(bool remove) {
    const bool inFirst = m_pDocument->assets() == 1 || pick(2) == 0;
    const std::string name = std::array{"a", "b", "chart"}[pick(3)], key = (inFirst ? "" : "B/") + name;
    Asset* const asset = m_pDocument->asset(inFirst ? 0u : 1u);
    Images images = model();
    if (remove) {
      // A missing image leaves the document alone, so no transaction arises that m_states would
      // lack.
      if (images.erase(key) == 0) return;
      setImage(asset, name, L"");
    } else if (name == "chart") {
      if (!images.emplace(key, key).second) return;
      addChart(asset, name, key);
    } else {
      images[key] = randomBytes(pick(4) == 0 ? 40'000 : 20, m_names);
      m_sources.push_back(writeFile(newName(".png"), images[key]));
      setImage(asset, name, m_sources.back());
    }
    // A new change ends what could be redone. With 5 states and m_now at 2, states 0 to 2 stay and
    // the new one becomes state 3.
    m_states.resize(++m_now);
    m_states.push_back(images);
  }

  void deleteAsset(Status& status) {
    if (m_pDocument->assets() == 1) return;
    TransactionMgr* const history = m_pDocument->transactionMgr();
    // One transaction holds both edits, as the model gains one state for them, even if B had no
    // images.
    history->start(L"Delete");
    Asset* const asset = m_pDocument->asset(L"B");
    if (pick(2) == 0 && image(asset, "a")) setImage(asset, "a", L"");
    asset->markForDelete(status);
    history->commit();
    Images images = model();
    std::erase_if(images, [](const auto& image) { return image.first.starts_with("B/"); });
    m_states.resize(++m_now);
    m_states.push_back(images);
  }

  void saveInPlace() {
    m_pDocument->markDirty(/*newVersion*/ true);
    save(m_pDocument);
    // From here on the document can't fall back on the files that its images came from.
    deleteSources();
    const std::wstring file = path(newName(".design"));
    std::filesystem::copy_file(m_pDocument->path(), file);
    // The counts differ if a removed or replaced image leaves its part behind. Charts have no such
    // part.
    EXPECT_EQ(std::ssize(partsOf(file, ".png")), countImages(model()));
    EXPECT_TRUE(contents(file) == model());
  }

  void copy(Status& status) {
    std::wstring file = path(newName(".design"));
    // The sources stay in place here: the document itself isn't saved, so it may still need them.
    if (pick(2) == 0) {
      m_pDocument->saveCopyAs(file, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
    } else {
      std::filesystem::copy_file(Backups::force(m_pDocument), file);
    }
    EXPECT_EQ(std::ssize(partsOf(file, ".png")), countImages(model()));
    EXPECT_TRUE(contents(file) == model());
  }

  void reopen() {
    const std::wstring file = m_pDocument->path();
    EXPECT_TRUE(m_pDocument->close());
    m_pDocument = open(file, /*initialize*/ false);
    Status status;
    // Half of the time the copy is made before the assets are initialized, and it must be complete
    // even so.
    if (pick(2) == 0) copy(status);
    for (unsigned i = 0; i < m_pDocument->assets(); ++i) m_pDocument->asset(i)->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    // model() reads m_now, so the present state must be taken before m_now returns to 0. Undo
    // can't go back behind the reopening, hence the single state.
    m_states = {model()};
    m_now = 0;
  }

  static std::ptrdiff_t countImages(const Images& model) {
    return std::ranges::count_if(model, [](const auto& one) { return !one.first.ends_with("chart"); });
  }

  void deleteSources() {
    for (const std::wstring& file : std::exchange(m_sources, {})) std::filesystem::remove(file);
  }

  const Backups m_backups;
  std::mt19937 m_random;
  unsigned m_names = 0;
  Document* m_pDocument = nullptr;
  std::vector<Images> m_states;
  std::size_t m_now = 0;
  std::vector<std::wstring> m_sources;
};
}

TEST_F(ImageHistoryTest, RandomHistoriesShowTheBytesOfAModel) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(25) && !HasFailure(); ++seed) run(seed);
}
}
