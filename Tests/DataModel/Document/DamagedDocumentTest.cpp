// Files whose package is sound, but whose contents are damaged at random. An open either fails and leaves nothing, or
// gives a document that can be saved and opened again.
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/Seeds.h"
#include "Tests/TemporaryFolder.h"

#include <cstring>
#include <random>

namespace Qv {
namespace {
// Each seed goes through one cycle: good.design is damaged and saved as a.design, opened, saved
// again as b.design and opened once more, and the text of both documents must agree. The test
// methods share the folder, the random generator and the two counters, so makeFile must come
// before the first run.
class DamagedDocumentTest : public DocumentsTest {
protected:
  // Both options are global and are changed by makeFile and run, so they are put back here even
  // when a test stops early.
  ~DamagedDocumentTest() override {
    MultiThreadOptionGroup::multiThreadLoad(true);
    PersistenceOptionGroup::binaryPersistence(true);
  }
  void makeFile(bool isBinary);
  void run(unsigned seed, Alerts& alerts);
  void runAll(bool isBinary);
  // Documents that opened in spite of the damage, and those of them whose saved file was due to be
  // compared. At its end runAll uses both to show that the seeds reached each outcome.
  unsigned m_opened = 0, m_saved = 0;

private:
  // A damaged version number makes a file look old. Then the application decides whether it is saved.
  struct : IDocMgmtHandler {
    EDocMgmtOpCode onSavingMigratedFiles(const Documents&) override { return eProceed; }
  } m_handler;
  // Holds the name and not the part itself, so each use looks the part up again in its folder.
  struct Part {
    ZipFolder* folder;
    std::wstring name;
  };
  std::wstring path(const wchar_t* name) const { return (m_folder.path() / name).wstring(); }
  // Gives 0 to below - 1. The plain remainder yields the same numbers with every standard library,
  // which std::uniform_int_distribution doesn't promise. For 0 it returns 0 and draws nothing.
  std::size_t next(std::size_t below) { return below ? m_random() % below : 0; }
  // The items must not be empty: next would give 0, and items[0] doesn't exist then.
  template <class Items>
  auto& any(Items& items) {
    return items[next(std::size(items))];
  }
  static std::string bytes(const Part&);
  static void bytes(const Part&, const std::string&);
  static void collect(ZipFolder*, std::vector<ZipFolder*>&, std::vector<Part>&);
  void damage(std::string& bytes);
  void damage(AssetManifest&, const AssetManifest& other);
  void damage(ZipFolder* root);
  static std::string contents(const Document*);
  Document* open(const wchar_t* name, Status&) const;

  const TemporaryFolder m_folder;
  std::mt19937 m_random;
};

// Makes a file with visible and hidden assets that refer to each other, and references between their segments.
void DamagedDocumentTest::makeFile(bool isBinary) {
  // Stays set after this method, so b.design is written in the same format as good.design.
  PersistenceOptionGroup::binaryPersistence(isBinary);
  // The order of the parts must be fixed, so that a seed always means the same damage.
  MultiThreadOptionGroup::multiThreadSave(false);
  Document* const document = createDocument();
  Asset* const first = document->activeAsset();
  Asset* const second = createAsset(document, L"Second");
  Asset* const hidden = Asset::createHidden(document, second, L"Hidden", assetType(), nullptr);
  Asset* const below = Asset::createHidden(document, hidden, L"Below", assetType(), nullptr);
  for (const auto& [from, to] : {std::pair(first, second), {second, below}})
    from->addAssetRef(to, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  // The second asset comes before the first, because the first looks up the root "near" of the
  // second below.
  for (Asset* const asset : {second, first, hidden, below}) {
    Segment* const design = asset->segment(SegmentType::eDesign);
    Segment* const zor = asset->segment(SegmentType::eZOR);
    PeopleSamples::makeEmployees(design);
    PeopleSamples::makeSimplePersons(design);
    PeopleSamples::makeOneOfEach(zor);
    const auto makeManager = [](Segment* segment, const char* name) {
      const StrongRef<Manager> manager =
          Manager::make(segment, L"M", "1", true, 50, Date(1, 1, 2000), 1, L"D", nullptr);
      segment->addRoot(manager, name);
      return manager;
    };
    const StrongRef<Manager> near = makeManager(design, "near");
    // This reference crosses from one segment to another in the same asset. The next line adds one
    // that crosses assets, along the asset reference from first to second.
    near->addManages(makeManager(zor, "far"));
    if (asset == first) near->addGroups(StrongRef<Manager>(second->segment(SegmentType::eDesign)->rootEntity("near")));
  }
  Status status;
  document->path(path(L"good.design"));
  // A failure here or in the close stops runAll before its first seed.
  EXPECT_TRUE(document->save(status, nullptr));
  EXPECT_TRUE(document->close());
  MultiThreadOptionGroup::multiThreadSave(true);
}

std::string DamagedDocumentTest::bytes(const Part& part) {
  const ZipPart* const stored = part.folder->getPart(part.name);
  std::string bytes(stored->size(), '\0');
  stored->seek(0);
  if (!bytes.empty()) stored->read(bytes.data(), static_cast<unsigned>(bytes.size()));
  return bytes;
}

void DamagedDocumentTest::bytes(const Part& part, const std::string& bytes) {
  part.folder->createPart(part.name, 0, 0)->write(bytes.data(), static_cast<unsigned>(bytes.size()));
}

// Goes down depth first. The folder it starts from is not added, so damage never renames, copies
// or deletes the root itself.
void DamagedDocumentTest::collect(ZipFolder* folder, std::vector<ZipFolder*>& folders, std::vector<Part>& parts) {
  for (unsigned i = 0; i < folder->parts(); ++i) parts.push_back({folder, folder->part(i)->getName()});
  for (unsigned i = 0; i < folder->folders(); ++i) {
    folders.push_back(folder->folder(i));
    collect(folder->folder(i), folders, parts);
  }
}

// Works on empty bytes too: at is then 0, erase and insert accept it, and the last two kinds do
// nothing.
void DamagedDocumentTest::damage(std::string& bytes) {
  static constexpr unsigned numbers[] = {0, 1, 2, 0x10000000, 0x7fffffff, 0x80000000, 0xffffffff};
  const std::size_t at = next(bytes.size());
  switch (next(6)) {
    // As at is below the size, this cuts off at least one byte unless there are none.
    case 0: return bytes.resize(at);
    case 1: bytes.erase(at, 1 + next(30)); return;
    // substr makes a copy first, so the bytes can be inserted into the string they come from.
    case 2: bytes.insert(at, bytes.substr(next(bytes.size()), 1 + next(60))); return;
    case 3:
      // Puts a number from the edge of a range over four bytes. With 10 bytes and at = 7 there is
      // no room, and nothing changes.
      if (at + 4 <= bytes.size()) std::memcpy(bytes.data() + at, &any(numbers), 4);
      return;
    default:
      // Flips one bit or sets a random byte. The shift binds before the xor: 0x41 with next(8) = 1
      // becomes 0x41 ^ 2 = 0x43.
      if (!bytes.empty()) bytes[at] = static_cast<char>(next(2) ? bytes[at] ^ 1 << next(8) : next(256));
  }
}

// Changes one value and then always stores a segment as well. The other manifest may come from the
// same folder, so an asset can become its own parent.
void DamagedDocumentTest::damage(AssetManifest& manifest, const AssetManifest& other) {
  static constexpr const wchar_t* names[] = {L"", L"..", L"a/b", L"Second"};
  // This is a copy. Changes to it take effect only when it is stored after the switch.
  AssetManifest::StoredSegment segment =
      manifest.segments.empty() ? AssetManifest::StoredSegment() : any(manifest.segments);
  switch (next(15)) {
    case 0: manifest.name = other.name; break;
    case 1: manifest.name = any(names); break;
    case 2: manifest.guid = other.guid; break;
    // Falls through, so the new parent comes together with a switch between hidden and visible.
    case 3: manifest.parentGuid = other.guid; [[fallthrough]];
    case 4: manifest.isHidden = !manifest.isHidden; break;
    case 5: manifest.typeId = next(2) ? "" : "Unknown"; break;
    case 6: manifest.baseServerTypeId = "Unknown"; break;
    case 7: manifest.persistedVersion = static_cast<unsigned>(next(22)); break;
    case 8: manifest.nextSegmentId = next(2) ? 0 : ~0u; break;
    // Two times in three the id is 0 to 5, which can collide with that of another segment.
    case 9: segment.id = next(3) ? static_cast<unsigned>(next(6)) : ~0u; break;
    case 10: segment.name = next(2) ? "../x" : ""; break;
    case 11: segment.typeId = "Unknown"; break;
    // The copy was taken before, so the manifest ends up with exactly one segment.
    case 12: manifest.segments.clear(); break;
    default:
      manifest.references.push_back({next(3) ? L"" : L"link",
                                     next(4) ? other.guid : boost::uuids::uuid{{1}},
                                     {},
                                     next(2) ? 1 : ~0u,
                                     static_cast<unsigned>(next(6)),
                                     {}});
  }
  // Even an unchanged copy does damage: written over another segment it replaces that one, and
  // appended it is there twice.
  if (next(2) && !manifest.segments.empty())
    any(manifest.segments) = segment;
  else
    manifest.segments.push_back(segment);
}

void DamagedDocumentTest::damage(ZipFolder* root) {
  static constexpr const wchar_t* names[] = {L"..", L"a/b", L"x\\y", L"Second", L"Hidden", L"Manifest.dat"};
  std::vector<ZipFolder*> folders;
  std::vector<Part> parts;
  collect(root, folders, parts);
  // Past this line the root has at least one folder, which the manifest case relies on when it
  // picks one.
  if (folders.empty() || parts.empty()) return;
  ZipFolder* const folder = any(folders);
  const Part& part = any(parts);
  switch (next(12)) {
    case 0: folder->setName(any(names)); return;
    case 1: part.folder->getPart(part.name)->setName(next(2) ? any(names) : any(parts).name); return;
    // Pointers in both lists may dangle after this. Nothing uses them again, and the next call
    // collects afresh.
    case 2: delete folder; return;
    case 3: part.folder->deletePart(part.name); return;
    // The bytes are read into a string before the write starts, so both parts may be the same.
    case 4: return bytes(part, bytes(any(parts)));
    // The target may be the folder itself or one inside it.
    case 5: folder->copyTo(next(2) ? root : any(folders)); return;
    case 6:
    case 7: {
      AssetManifest manifest, other;
      const Part one{root->folder(next(root->folders())), L"Manifest.dat"};
      const ZipPart* const second = root->folder(next(root->folders()))->getPart(L"Manifest.dat");
      try {
        // Earlier damage in the same run may have renamed or deleted either manifest.
        if (!one.folder->getPart(one.name) || !second) return;
        if (!manifest.read(one.folder->getPart(one.name)) || !other.read(second)) return;
      } catch (const std::exception&) {
        return;
      }  // the file is damaged already
      damage(manifest, other);
      // The changed manifest is written through its own class, so the damage lies in its values
      // and not in its syntax.
      return manifest.write(one.folder->createPart(one.name, 0, 0));
    }
    default: {
      std::string changed = bytes(part);
      for (std::size_t n = 1 + next(3); n > 0; --n) damage(changed);
      bytes(part, changed);
    }
  }
}

// Reads what the segment holds through the classes of its entities, as an application does.
std::size_t use(const Segment* segment) {
  std::vector<StrongRef<Entity>> entities;
  segment->entities(entities);
  // The sum goes into the text of contents, so a value that is lost between the two opens shows up
  // as a difference.
  std::size_t sum = 0;
  for (const StrongRef<Entity>& entity : entities) {
    if (const StrongRef<Person> person = entity)
      for (unsigned i = 0; i < person->arrayCount(); ++i) sum += static_cast<std::size_t>(person->arrayData()[i] != 0);
    if (const StrongRef<Employee> employee = entity; employee && employee->managedBy())
      sum += employee->managedBy()->dept().size();
    if (const StrongRef<Manager> manager = entity)
      for (const StrongRef<Employee>& managed : manager->manages()) sum += managed ? managed->name().size() : 0;
  }
  return sum;
}

// Gives the text by which run compares the document before the save and after the second open.
// Transient segments are left out.
std::string DamagedDocumentTest::contents(const Document* document) {
  std::string text;
  for (unsigned i = 0; i < document->allAssets(); ++i) {
    const Asset* const asset = document->allAsset(i);
    text += ToHString(asset->name()) + (asset->isVisible() ? "" : " in " + ToHString(asset->parentAsset()->name()));
    for (unsigned j = 0; j < asset->refdAssets(); ++j)
      if (const Asset* const target = asset->refdAsset(j)) text += " to " + ToHString(target->name());
    for (unsigned j = 0; j < asset->segments(); ++j)
      if (Segment* const segment = asset->segment(j); !segment->isTransient())
        text += "\n  " + segment->userName() + " " + std::to_string(segment->entities()) + " " +
                std::to_string(use(segment)) + " " +
                std::to_string(SegmentSnapshot(segment, SegmentSnapshot::eTraversal).checksum());
    text += "\n";
  }
  return text;
}

Document* DamagedDocumentTest::open(const wchar_t* name, Status& status) const {
  Document* const document = DocumentMgr::get()->open(path(name), status, nullptr);
  // Checked before the assets are initialized, because that can add errors to the status. A
  // document may thus be returned together with an error, which run takes as not whole.
  EXPECT_EQ(document == nullptr, status.isError());
  for (unsigned i = 0; document && i < document->allAssets(); ++i)
    document->allAsset(i)->fullyInitializeIfNeeded(status);
  return document;
}

// Whether the damage has left an entity whose owners are all in other segments. The save has told of it.
bool hasLostEntity(const std::vector<std::wstring>& alerts) {
  // Depends on the exact words of the alert. If they change, such seeds are no longer skipped and
  // their comparison in run can fail.
  return std::any_of(alerts.begin(), alerts.end(), [](const std::wstring& alert) {
    return alert.ends_with(L"which is not saved: no root of its own segment reaches it");
  });
}

void DamagedDocumentTest::run(unsigned seed, Alerts& alerts) {
  m_random.seed(seed);
  MultiThreadOptionGroup::multiThreadLoad(seed % 2);
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(path(L"good.design"), status);
  for (std::size_t n = 1 + next(3); n > 0; --n) damage(package->getRoot());
  package->setFilePath(path(L"a.design"));
  // The package has a new path by now, so good.design stays intact for the next seed.
  ASSERT_TRUE(package->save(status));

  Document* document = open(L"a.design", status);
  // Failing to open is a valid result. The object counts in runAll then check that nothing was
  // left behind.
  if (!document) return;
  ++m_opened;
  // Must be taken now, as the save uses the same status.
  const bool isWhole = !status.isError();
  const std::string before = contents(document);
  // Marks about half of the assets, so that the save meets marked and unmarked ones together.
  for (unsigned i = 0; i < document->allAssets(); ++i)
    if (next(2)) document->allAsset(i)->markDirty(/*newRevision*/ true);
  document->path(path(L"b.design"));
  // Drops the alerts of the open, so that the check below sees only those of the save.
  alerts.take();
  const bool isSaved = document->save(status, nullptr);
  // Only a document that opened with errors may refuse to be saved.
  EXPECT_TRUE(isSaved || !isWhole) << ToHString(status.toString());
  EXPECT_TRUE(document->close());
  // A lost entity is missing from b.design, so the texts could not agree.
  if (!isSaved || hasLostEntity(alerts.take())) return;
  ++m_saved;
  // A fresh status, since the first one may still hold errors from opening the damaged file.
  Status again;
  document = open(L"b.design", again);
  ASSERT_TRUE(document) << ToHString(again.toString());
  EXPECT_TRUE(!again.isError() || !isWhole) << ToHString(again.toString());
  EXPECT_EQ(contents(document), before);
  EXPECT_TRUE(document->close());
}

void DamagedDocumentTest::runAll(bool isBinary) {
  Alerts alerts;
  const unsigned count = seeds(100);
  makeFile(isBinary);
  // These seeds have failed once: an asset read from another's folder, owners without an asset reference, an entity
  // that owns itself, a subject that doesn't exist, a segment counter at its end, an entity whose owners are all
  // elsewhere.
  std::vector<unsigned> all{27445, 2632, 4337, 554, 1057, 13193, 13822, 1035096};
  for (unsigned i = 0; i < count; ++i) all.push_back(firstSeed() + i);
  for (const unsigned seed : all) {
    // An ASSERT leaves only run, so the loop has to look for failures itself. The first bad seed
    // ends the test.
    if (HasFailure()) return;
    SCOPED_TRACE("seed " + std::to_string(seed));
    run(seed, alerts);
    // Counted after each seed, when run has closed its documents, so a leak is reported under the
    // seed that caused it.
    EXPECT_EQ(Entity::getObjectCount(), 0);
    EXPECT_EQ(Document::getObjectCount(), 0);
  }
  EXPECT_GT(m_saved, 0u);
  // Some file must have failed to open, or the damage is too mild. With count = 5 there are only
  // 13 seeds, which might all open, so small counts are exempt.
  EXPECT_TRUE(m_opened < all.size() || count < 100);
}
}

// Each test has its own fixture, and so its own folder and counters that start at 0.
TEST_F(DamagedDocumentTest, RandomDamageInBinary) { runAll(/*isBinary*/ true); }
TEST_F(DamagedDocumentTest, RandomDamageInXml) { runAll(/*isBinary*/ false); }
}
