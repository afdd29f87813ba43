// An old file is converted once, and completely or not at all.
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Date.h"
#include "DataModel/Migration/DocumentMigrator.h"
#include "DataModel/Migration/MigrationStateValidator.h"
#include "DataModel/Migration/Samples/InternWorkerM.h"
#include "DataModel/Migration/Samples/SimplePersonM.h"
#include "DataModel/Migration/Samples/SimpleWorkerM.h"
#include "DataModel/Migration/Samples/StudentM.h"
#include "DataModel/Migration/UnitTests/MigrationDebugHelper.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/MultiThread/DocumentOpener.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/Document/Listener.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

#include <fstream>
#include <functional>
#include <list>
#include <sstream>

namespace Qv::MigrationTests {
class Gauge;

// Holds what a gauge of version 0 stored and the current class has no member for. It lives until
// the migration of its gauge is complete, and the spare gauge and the old dates go with it.
struct GaugeHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  short tens = 0;
  StrongRef<Gauge> spare;
  std::vector<RaiseM> dropped;
  std::list<Date> dates;
};

// Version 0 stored tens, owned a spare gauge and had more raises. Each migrator leaves a digit in the converted value.
class Gauge : public Entity {
  QV_ENTITY_CLASS(Gauge)
  QV_MIGRATION_HELPER(GaugeHelper)

public:
  // Decides in postMigrate whether a gauge waits for the four migrators or is complete at once. It
  // is shared by all gauges, so a test that clears it relies on the fixture to set it again.
  static inline bool s_bGoesToMigrators = true;
  static StrongRefCreator<Gauge> make(Segment* segment) {
    StrongRefCreator<Gauge> gauge = created(new Gauge(segment));
    // Makes the helper even for a new gauge, so that a test can fill in the old members before it
    // writes a file of version 0.
    gauge->doInitializeMigrationHelpers();
    return gauge;
  }
  Gauge(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  int value() const { return m_value; }
  void value(int value) {
    // Must exist before the assignment, because it notes the state that an undo brings back. A
    // gauge changed without it would keep the new value.
    const EntityChange change(this);
    m_value = value;
  }
  std::vector<RaiseM> raises;
  std::map<int, RaiseM> raisesByYear;
  std::vector<Date> dates;
  std::map<int, Date> datesByYear;

private:
  explicit Gauge(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
  // Runs for a gauge that was read in version 0, and sets the leading digit. With tens = 1 the
  // value starts at 10000, and the migrators add 1000, 100, 10 and 1, so 11111 means that each ran
  // once. A 0 marks one that is missing, a 2 one that ran twice.
  EMigrationStatus postMigrate(std::uint32_t) {
    m_value = migrationHelper()->tens * 10000;
    // Version 0 kept its times in a list, now owned by the helper, and the current class keeps
    // them in a vector. They are copied here, because the list goes with the helper.
    dates.assign(migrationHelper()->dates.begin(), migrationHelper()->dates.end());
    if (!s_bGoesToMigrators) return EMigrationStatus::eComplete;
    segment()->segmentMigrator("segment")->addEntity(this);
    asset()->assetMigrator("asset")->addEntity(this);
    asset()->delayedAssetMigrator("delayed")->addEntity(this);
    asset()->document()->documentMigrator("document")->addEntity(this);
    // Keeps the helper alive, because the migrators still read tens from it.
    return EMigrationStatus::eIncomplete;
  }
  int m_value = 0;
};
QV_IMPLEMENT_ENTITY_CLASS(Gauge, Entity, "", "MigrationTests.Gauge", 1)

void Gauge::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("raises", &raises);
  set->addNewMember("raisesByYear", &raisesByYear);
  set->addNewMember("datesByYear", &datesByYear);
  // The three members above are the same in both versions. "times" is declared in both too, but
  // leads to the vector of the gauge here and to the list of the helper below. A current gauge
  // returns early, so its set doesn't touch the helper.
  if (version >= 1) {
    set->addNewMember("value", &m_value);
    set->addNewMember("times", &dates);
    return;
  }
  migrationHelper().addNewMember(set, "times", &GaugeHelper::dates);
  migrationHelper().addNewMember(set, "tens", &GaugeHelper::tens);
  migrationHelper().addNewMember(set, "spare", &GaugeHelper::spare);
  migrationHelper().addNewMember(set, "dropped", &GaugeHelper::dropped);
}

// What the migrators of the running test do after their work.
std::function<void(Migrator&)> g_afterWork;

// A migrator that adds the old tens to the value at its own digit. So the value tells which migrators have run, how
// often, and that the helper was still there.
template <class Family, const char* name, int digit>
class Adding : public Family {
public:
  Adding() : Family(name) {}
  void migrate() override {
    for (const StrongRef<Gauge> gauge : this->entitesToMigrate())
      gauge->value(gauge->value() + gauge->migrationHelper()->tens * digit);
    // Comes after the values have been changed, so a test that throws here leaves work behind that
    // the load has to take back or keep from being saved.
    if (g_afterWork) g_afterWork(*this);
  }
};
// Named arrays, because a string literal can't be a template argument of type const char*.
constexpr char segmentName[] = "segment", assetName[] = "asset", delayedName[] = "delayed", documentName[] = "document",
               lastName[] = "last";

// Answers the question that comes before converted files are written. It agrees unless a test sets
// another answer.
struct Answering : IDocMgmtHandler {
  EDocMgmtOpCode onSavingMigratedFiles(const Documents&) override { return answer; }
  EDocMgmtOpCode answer = eProceed;
};

class MigrationTest : public DocumentsTest {
protected:
  MigrationTest() {
    SegmentMigrator::registerClass<Adding<SegmentMigrator, segmentName, 1000>>();
    AssetMigrator::registerClass<Adding<AssetMigrator, assetName, 100>>();
    AssetMigrator::registerClass<Adding<AssetMigrator, delayedName, 10>>();
    DocumentMigrator::registerClass<Adding<DocumentMigrator, documentName, 1>>();
  }
  ~MigrationTest() override {
    // The documents use the types that are members of this fixture, so they have to close before
    // those are destroyed. The other lines put globals back that would otherwise change the next
    // test.
    closeAll();
    g_afterWork = nullptr;
    Gauge::s_bGoesToMigrators = true;
    MultiThreadOptionGroup::multiThreadLoad(true);
  }

  // Declares the migrators in a module that older files don't know.
  void declareMigrators(unsigned ofDocument = 1) {
    // Whether a test calls this before or after writing its file matters: a file records the
    // numbers of the migrators that are known when it is saved, so those declared earlier count as
    // done. The delayed migrator gets 2 because it shares its count with the other asset
    // migrators.
    m_design.appendSegmentMigrator("segment", 1, "", "", "Gauges");
    m_assetType.appendAssetMigrator("asset", 1, "", "", "Gauges");
    m_assetType.appendDelayedAssetMigrator("delayed", 2, "", "", "Gauges");
    m_documentType.appendDocumentMigrator("document", ofDocument, "", "", "Gauges");
  }

  std::wstring path(const wchar_t* name = L"old.gauges") const { return (m_folder.path() / name).wstring(); }
  static Segment* design(const Document* document, unsigned asset = 0) {
    return document->asset(asset)->segment(SegmentType::eDesign);
  }
  static StrongRef<Gauge> gauge(const Document* document, unsigned asset = 0) {
    return design(document, asset)->rootEntity("0");
  }

  // Saves a document of two assets, both filled by the function.
  void writeFile(const std::function<void(Segment*)>& fill) {
    Status status;
    Document* const document = DocumentMgr::get()->create(&m_assetType, status, L"");
    Asset::create(document, L"Second", &m_assetType);
    for (const unsigned i : {0, 1}) fill(design(document, i));
    document->path(path());
    ASSERT_TRUE(document->save(status, nullptr)) << ToHString(status.toString());
    closeAll();
  }
  // Saves a hundred old gauges with their spares, which is enough work for several threads.
  void writeOldGauges() {
    MigrationDebugHelper old;
    // The changed version holds as long as this object lives. The file is written within that
    // time, and a later load finds gauges of version 0 where the class is at 1.
    old.changeMetaTypeVersion(Gauge::s_metaType(), 0);
    writeFile([](Segment* segment) {
      for (int i = 0; i < 100; ++i) {
        const StrongRef<Gauge> gauge = Gauge::make(segment);
        gauge->migrationHelper()->tens = 1;
        // The helper is the only owner of the spare. So a segment has 200 entities when it is
        // saved, and 100 once the helpers are gone after a load.
        gauge->migrationHelper()->spare = Gauge::make(segment);
        segment->addRoot(gauge, std::to_string(i));
      }
    });
  }

  Document* open(const std::wstring& file) {
    Status status;
    return DocumentMgr::get()->open(file, status, nullptr);
  }
  Document* load(Status& status) {
    Document* const document = DocumentMgr::get()->open(path(), status, nullptr);
    if (document) document->loadAllPersistedSegments(status);
    return document;
  }
  Document* load() {
    Status status;
    Document* const document = load(status);
    EXPECT_FALSE(status.isError()) << ToHString(status.toString());
    return document;
  }
  // Loads the segments and converts them only halfway: the delayed migrators and the document's migrator have not run.
  Document* loadHalf() {
    Status status;
    DocumentOpener({path()}, {path()}, /*forReference*/ false).open(status, DocumentOpener::eLoadSegments, true);
    EXPECT_FALSE(status.isError()) << ToHString(status.toString());
    return DocumentMgr::get()->document(path());
  }
  static Status saveCopy(Document* document, const std::wstring& file) {
    Status status;
    document->saveCopyAs(file, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
    return status;
  }
  static Status copyFirstAsset(const Document* from, Document* into) {
    Status status;
    DocumentMgr::get()->copyAssetsToDocument({from->asset(0u)}, into, status, /*includeHidden*/ false, false, false,
                                             nullptr);
    return status;
  }
  // Marks only the document and no asset. The migration has to see to it that all changes are written.
  static bool save(Document* document) {
    Status status;
    document->markDirty(/*newVersion*/ true);
    return document->save(status, nullptr);
  }
  // Closes the first document until none is left. ASSERT_TRUE returns from the function when one
  // refuses, which keeps the loop from running forever.
  static void closeAll() {
    while (DocumentMgr::get()->documents() != 0) ASSERT_TRUE(DocumentMgr::get()->document(0u)->close());
  }
  std::string bytes() const {
    std::stringstream all;
    all << std::ifstream(ToHString(path()), std::ios::binary).rdbuf();
    return all.str();
  }
  void patch(const wchar_t* partName, const std::function<void(std::string&)>& change) const;

  const TemporaryFolder m_folder;
  Answering m_handler;
  DocumentType m_documentType{"GaugeDocType", L".gauges",       L"Gauges", L"",
                              "TestAddIn",    "GaugeAssetType", nullptr,   nullptr};
  AssetType m_assetType{L"Gauges",        "GaugeAssetType", "",
                        "TestAddIn",      "GaugeDocType",   {SegmentType::eDesign, SegmentType::eZOR},
                        /*hidden*/ false, nullptr,          /*builtIn*/ true};
  // The segment types take the address of m_assetType, so they are declared after it.
  SegmentType m_design{&m_assetType, SegmentType::eDesign, /*transacting*/ true};
  SegmentType m_zor{&m_assetType, SegmentType::eZOR, /*transacting*/ true};
};

// Changes a stream of the second asset's design segment in the file.
void MigrationTest::patch(const wchar_t* partName, const std::function<void(std::string&)>& change) const {
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(path(), status);
  ZipFolder* const folder = package->getRoot()->getFolder(L"Second")->getFolder(L"GaugeDesignSegmentType1");
  const ZipPart* const part = folder->getPart(partName);
  std::string bytes(part->size(), '\0');
  part->read(bytes.data(), static_cast<unsigned>(bytes.size()));
  change(bytes);
  // The part is made anew under its name, so the changed bytes may be longer or shorter than the
  // old ones.
  folder->createPart(partName, 0, 0)->write(bytes.data(), static_cast<unsigned>(bytes.size()));
  package->save(status);
  ASSERT_TRUE(status.isOk());
}

TEST_F(MigrationTest, EachMigratorRunsOnceHoweverTheFileIsLoaded) {
  writeOldGauges();
  const std::string old = bytes();
  declareMigrators();
  Status status;
  // Puts the file that was saved under the other name in the place of the old one, because the
  // checks after each way look at path().
  const auto goOnWithOther = [&] {
    closeAll();
    std::filesystem::rename(path(L"other.gauges"), path());
    load();
  };
  const std::pair<const char*, std::function<void()>> ways[] = {
      {"first use", [&] { open(path())->asset(1u)->fullyInitializeIfNeeded(status); }},
      {"all at once", [&] { load(); }},
      {"by the opener", [&] { loadHalf(); }},
      {"one type of segment",
       [&] {
         // Loads a single type of segment, and not even the one with the gauges. The save that
         // follows has to see to the rest.
         AssetDataLoader({{open(path())->asset(0u), {&m_zor}}}).load(status);
       }},
      {"after a save that has loaded nothing",
       [&] {
         // Nothing is loaded yet, so the save itself must bring about the conversion. Otherwise it
         // would write old data as current.
         EXPECT_TRUE(save(open(path())));
         closeAll();
         load();
       }},
      {"after a save under another name",
       [&] {
         open(path())->saveAs(path(L"other.gauges"), status);
         goOnWithOther();
       }},
      {"before an asset can be closed",
       [&] {
         Document* const document = open(path());
         // An asset can't leave the document while the file is old, neither before nor after the
         // conversion in memory. Both attempts raise one alert, and once the document is saved the
         // asset closes.
         for (const bool isConverted : {false, true}) {
           Alerts alerts;
           if (isConverted) document->loadAllPersistedSegments(status);
           EXPECT_FALSE(document->asset(1u)->close());
           EXPECT_EQ(alerts.take().size(), 1u);
         }
         EXPECT_TRUE(save(document) && document->asset(1u)->close() && save(document));
         closeAll();
         load();
       }},
      {"from a copy that has loaded nothing",
       [&] {
         status += saveCopy(open(path()), path(L"other.gauges"));
         goOnWithOther();
       }},
      {"from a copy of half a migration",
       [&] {
         status += saveCopy(loadHalf(), path(L"other.gauges"));
         goOnWithOther();
       }},
  };
  for (const bool threads : {true, false}) {
    for (const auto& [way, use] : ways) {
      SCOPED_TRACE(way);
      MultiThreadOptionGroup::multiThreadLoad(threads);
      // The stream is a temporary that closes at the end of this statement, so the file is
      // complete before it is opened again.
      std::ofstream(ToHString(path()), std::ios::binary) << old;
      use();
      Document* document = DocumentMgr::get()->document(path());
      ASSERT_TRUE(save(document));
      for (const unsigned asset : {0, 1}) {
        EXPECT_EQ(gauge(document, asset)->value(), 11111);
        EXPECT_EQ(design(document, asset)->entities(), 100u);  // the spares were deleted with the helpers
      }
      closeAll();

      // In the second session a single run of any migrator is a failure. The document must not
      // look changed either, or it would ask to be saved after each load.
      g_afterWork = [](Migrator& migrator) { ADD_FAILURE() << migrator.name() << " runs again"; };
      document = load();
      for (const unsigned asset : {0, 1}) EXPECT_EQ(gauge(document, asset)->value(), 11111);
      EXPECT_FALSE(document->isSmudge() || document->isMigrated() || document->asset(0u)->isSmudge());
      g_afterWork = nullptr;
      closeAll();
    }
  }
  EXPECT_FALSE(status.isError()) << ToHString(status.toString());
}

TEST_F(MigrationTest, AnOldPartIsMigratedInEachSessionAndNeverWritten) {
  writeOldGauges();
  declareMigrators(/*ofDocument*/ 0);
  g_afterWork = [](Migrator& migrator) {
    if (migrator.name() != segmentName) return;
    // The entity made here exists in memory only, since the file of the part is not written. Each
    // session makes it anew.
    Segment* const segment = static_cast<SegmentMigrator&>(migrator).segment();
    segment->addRoot(Gauge::make(segment), "made");
  };
  const std::string before = bytes();
  const std::wstring assembly = (m_folder.path() / "assembly.gauges").wstring();
  Status status;
  Document* top = DocumentMgr::get()->create(&m_assetType, status, L"");
  top->path(assembly);
  const Document* part = DocumentMgr::get()->openForReference(path(), status, nullptr);
  top->asset(0u)->addAssetRef(part->asset(0u), LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eRelative);
  part->asset(0u)->fullyInitializeIfNeeded(status);
  for (int session = 0; session < 2; ++session) {
    EXPECT_EQ(gauge(part)->value(), 11111);
    ASSERT_TRUE(save(top) && top->close());
    top = open(assembly);
    top->asset(0u)->fullyInitializeIfNeeded(status);
    part = top->asset(0u)->refdAsset(0)->document();
  }
  EXPECT_TRUE(status.isOk());
  design(top)->addRoot(Gauge::make(design(top)), "0");
  // Now the assembly refers to an entity that the migrator has made and that the file of the part
  // doesn't contain. The save still succeeds, but its status tells the user to convert the part.
  gauge(top)->setValue("made", new StrongRef<Entity>(design(part)->rootEntity("made")));
  top->asset(0u)->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(top->save(status, nullptr));
  EXPECT_NE(status.toString().find(L"Open and save old.gauges to convert it"), std::wstring::npos);
  EXPECT_TRUE(top->close());
  EXPECT_EQ(bytes(), before);
}

TEST_F(MigrationTest, NoUndoOrAbortTakesAMigrationBack) {
  writeOldGauges();
  declareMigrators(/*ofDocument*/ 0);
  Document* const document = load();
  TransactionMgr* const transactions = document->transactionMgr();
  EXPECT_FALSE(transactions->canUndo());
  transactions->start(L"Edit", L"", Change::eIdentified, L"", L"");
  // An undo of this edit leads back to 11111 and no further. If the transaction had taken in the
  // migration as well, the value would lose its digits, or the spares would return to the segment.
  gauge(document)->value(5);
  transactions->commit(/*handOverChildren*/ false);
  transactions->undo(nullptr);
  EXPECT_EQ(gauge(document)->value(), 11111);
  EXPECT_EQ(design(document)->entities(), 100u);
  EXPECT_FALSE(transactions->canUndo());
  transactions->redo(nullptr);
  EXPECT_EQ(gauge(document)->value(), 5);
}

TEST_F(MigrationTest, AnAssetThatLoadsInsideATransactionStaysMigrated) {
  writeOldGauges();
  const std::string old = bytes();
  declareMigrators();
  for (const bool commits : {false, true}) {
    SCOPED_TRACE(commits);
    std::ofstream(ToHString(path()), std::ios::binary) << old;
    Document* document = nullptr;
    {
      // Tells the document type, for the time of the open, that its count for Gauges is at 1. The
      // document's migrator is then not due, and the value ends at 11110, without its last digit.
      MigrationDebugHelper notDue;
      notDue.changeDocumentTypeVersion(&m_documentType, "Gauges", 1);
      document = open(path());
    }
    // Adds the key to an object and to a list of the document, so that a lost and a repeated entry
    // would both show. A repeated key leaves the object as it is, but makes the list longer.
    const auto addProperty = [&](const std::string& key) {
      JSONNode properties = document->getPropertiesData();
      properties[key] = key;
      document->setPropertiesData(properties);
      JSONNode references = document->getComponentReferenceData();
      references.push_back(key);
      document->setComponentReferenceData(references);
    };
    Status status;
    // The first asset is converted before the transaction starts, when the hook isn't set yet. So
    // the entries checked below come from the second asset alone.
    document->asset(0u)->fullyInitializeIfNeeded(status);
    ASSERT_FALSE(document->asset(1u)->segmentsLoaded());
    TransactionMgr* const transactions = document->transactionMgr();
    transactions->start(L"Edit", L"", Change::eIdentified, L"", L"");
    addProperty("user");
    g_afterWork = [&](Migrator& migrator) {
      addProperty(migrator.name());
      if (migrator.name() == "delayed") Asset::create(document, L"Made", &m_assetType);
    };
    document->asset(1u)->fullyInitializeIfNeeded(status);
    g_afterWork = nullptr;
    // Both ways end the user's transaction without its result. The entry "user" has to go, while
    // what the migrators did in the meantime stays, including the asset that the delayed one made:
    // two assets from the file and this one give 3.
    if (commits) {
      transactions->commit(/*handOverChildren*/ false);
      transactions->undo(nullptr);
    } else {
      transactions->abort(/*handOverChildren*/ false);
    }
    const JSONNode properties = document->getPropertiesData();
    EXPECT_TRUE(properties == JSONNode(R"({"segment":"segment","asset":"asset","delayed":"delayed"})"));
    EXPECT_EQ(document->getComponentReferenceData().stringify(false), R"(["segment","asset","delayed"])");
    EXPECT_EQ(design(document, 1)->entities(), 100u);  // the document migrator that didn't run keeps no entity alive
    ASSERT_TRUE(save(document));
    closeAll();
    document = load();
    EXPECT_EQ(gauge(document, 1)->value(), 11110);
    EXPECT_EQ(document->assets(), 3u);
    closeAll();
  }
}

TEST_F(MigrationTest, AMigratorThatThrowsLeavesTheFileAsItWas) {
  writeOldGauges();
  const std::string old = bytes();
  declareMigrators();
  for (const std::string failing : {"segment", "asset", "delayed", "document"}) {
    SCOPED_TRACE(failing);
    g_afterWork = [&](Migrator& migrator) {
      if (migrator.name() == failing) throw std::runtime_error("No luck");
    };
    Status status;
    Document* const document = load(status);
    for (const std::wstring& text : {std::wstring(L"No luck"), ToIString(failing) + L" of old.gauges failed"})
      EXPECT_NE(status.toString().find(text), std::wstring::npos) << ToHString(status.toString());
    g_afterWork = nullptr;
    EXPECT_EQ(bytes(), old);

    Status again;
    if (failing == "segment" || failing == "asset") {  // nothing is left of the failed load, so it can be tried again
      EXPECT_EQ(design(document)->entities() + design(document, 1)->entities(), 0u);
      document->loadAllPersistedSegments(again);
      EXPECT_EQ(gauge(document)->value(), 11111);
    } else {
      // The delayed migrator and the document's run when the segments are already loaded, so these
      // stay in memory half converted. The saves below must then fail, whether the asset or just
      // the document is marked, and the first still names the error of the load.
      document->asset(0u)->markDirty(/*newRevision*/ true);
      EXPECT_FALSE(document->save(again, nullptr));
      EXPECT_NE(again.toString().find(L"No luck"), std::wstring::npos);
      EXPECT_FALSE(save(document));
    }
    closeAll();
    EXPECT_EQ(bytes(), old);
  }
}

TEST_F(MigrationTest, AMigratorThatIsNotRegisteredIsReported) {
  writeOldGauges();
  declareMigrators();
  // Number 2 follows the 1 of the document's migrator, and no class is registered under this name.
  // One alert reports it, while the others still run and give 11111.
  m_documentType.appendDocumentMigrator("forgotten", 2, "", "", "Gauges");
  Alerts alerts;
  EXPECT_EQ(gauge(load())->value(), 11111);
  const std::vector<std::wstring> texts = alerts.take();
  ASSERT_EQ(texts.size(), 1u);
  EXPECT_NE(texts[0].find(L"No migrator is registered as forgotten"), std::wstring::npos);
}

// The file says that all four migrators have run, and no entity was of an old version then.
TEST_F(MigrationTest, WhatAnOlderProgramHasAddedGoesToAllButTheDocumentsMigrator) {
  // Declared before the write, so the file carries their numbers although its gauges are of
  // version 0. On loading, the gauges themselves call for the migrators of the segment and the
  // asset, which gives 11110. The missing 1 comes with a warning.
  declareMigrators();
  writeOldGauges();
  Status status;
  EXPECT_EQ(gauge(load(status))->value(), 11110);
  EXPECT_TRUE(status.isWarning());
  EXPECT_NE(status.toString().find(L"converted only in part"), std::wstring::npos);
}

TEST_F(MigrationTest, AFailedLoadTakesTheSegmentsOfItsMigratorsAlong) {
  writeOldGauges();
  declareMigrators();
  MultiThreadOptionGroup::multiThreadLoad(false);
  bool fails = true;
  g_afterWork = [&](Migrator& migrator) {
    if (migrator.name() != "asset") return;
    Segment* const made = Segment::create(static_cast<AssetMigrator&>(migrator).asset(), "Made", &m_zor);
    made->addRoot(Gauge::make(made), "0");
    if (fails) throw std::runtime_error("No luck");
  };
  Status status, again;
  Document* const document = load(status);
  // Both assets start with the same number of segments. A segment left over from the failed load
  // in just one of them would make the counts differ.
  EXPECT_EQ(document->asset(0u)->segments(), document->asset(1u)->segments());
  fails = false;
  document->loadAllPersistedSegments(again);
  EXPECT_TRUE(again.isOk());
  EXPECT_EQ(document->asset(0u)->segments(), document->asset(1u)->segments());
}

TEST_F(MigrationTest, InARescuedFileOnlyWhatHasFailedRunsAgain) {
  writeOldGauges();
  declareMigrators();
  DocumentMigrator::registerClass<Adding<DocumentMigrator, lastName, 0>>();
  m_documentType.appendDocumentMigrator("last", 2, "", "", "Gauges");
  MultiThreadOptionGroup::multiThreadLoad(false);
  const std::string old = bytes();
  // The second text lists the migrators that run on loading the rescued file. If "delayed" fails,
  // it runs once for each of the two assets, and the two of the document follow. If "last" fails,
  // the others are recorded as done and it runs alone.
  for (const auto& one :
       {std::pair<std::string, std::string>("delayed", "delayed delayed document last "), {"last", "last "}}) {
    std::ofstream(ToHString(path()), std::ios::binary) << old;
    g_afterWork = [&](Migrator& migrator) {
      if (migrator.name() == one.first) throw std::runtime_error("No luck");
    };
    Status status, rescued;
    load(status)->saveAs(path(L"rescued.gauges"), rescued);
    closeAll();
    std::filesystem::rename(path(L"rescued.gauges"), path());
    std::string runs;
    // Tries to save from inside a running migrator. The document is marked first, so the refusal
    // can't come from having nothing to write.
    g_afterWork = [&](Migrator& migrator) {
      runs += migrator.name() + ' ';
      Document* const document = DocumentMgr::get()->document(path());
      document->markDirty(/*newVersion*/ true);
      EXPECT_FALSE(save(document)) << "It is only half converted.";
    };
    load();
    EXPECT_EQ(runs, one.second);
    closeAll();
  }
}

// At that moment the first asset has its current members, but lacks what the document migrator makes of the old ones.
// The second asset is damaged, or its add-in is missing.
TEST_F(MigrationTest, AnAssetThatCannotBeConvertedKeepsTheOthersFromBeingSavedHalfConverted) {
  // The first fault adds bytes at the end of the stream. The second swaps the class name for an
  // unknown one with the same 11 characters at that place, so nothing behind it moves.
  const std::pair<const wchar_t*, std::function<void(std::string&)>> faults[] = {
      {L"BulkStream.dat", [](std::string& bytes) { bytes += "more"; }},
      {L"MetaStream.dat", [](std::string& bytes) { bytes.replace(bytes.find("Tests.Gauge"), 11, "Tests.Other"); }}};
  writeOldGauges();
  declareMigrators();
  const std::string whole = bytes();
  for (const auto& [part, change] : faults) {
    SCOPED_TRACE(ToHString(part));
    std::ofstream(ToHString(path()), std::ios::binary) << whole;
    patch(part, change);
    const std::string old = bytes();
    Alerts alerts;
    Document* const document = open(path());
    Status status;
    // Asks for the good asset only. Its own migrators run and give 11110, but the document's
    // migrator needs both assets, and the second can't be loaded. So the status has an error
    // although the first asset is there.
    document->asset(0u)->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isError());
    ASSERT_TRUE(document->asset(0u)->segmentsLoaded());
    EXPECT_EQ(gauge(document)->value(), 11110);
    EXPECT_FALSE(save(document));
    EXPECT_EQ(bytes(), old);
    closeAll();
  }
}

TEST_F(MigrationTest, AutoSaveWaitsUntilTheMigrationHasEnded) {
  writeOldGauges();
  declareMigrators();
  Document* const document = loadHalf();
  BackupsTest::enableAutoSave();
  AutoSaveController* const controller = AutoSaveController::get();
  document->markDirty(/*newVersion*/ true);
  EXPECT_FALSE(controller->forceCrashRecoveryBackup(document));
  EXPECT_TRUE(controller->getAutoSavedFile(document).empty());
  Status status;
  document->impl()->migrators().finish(status);
  EXPECT_TRUE(controller->forceCrashRecoveryBackup(document)) << ToHString(status.toString());
  AutoSaveController::setDisabledInServiceContext(true);
}

// A backup takes the place of the file when it is recovered, and a copied asset is saved with the document that gets
// it.
TEST_F(MigrationTest, HalfConvertedDataNeverPassesForWhole) {
  writeOldGauges();
  const std::string old = bytes();
  declareMigrators();
  Document* const document = loadHalf();
  g_afterWork = [](Migrator& migrator) {
    if (migrator.name() == "document") throw std::runtime_error("No luck");
  };
  Status status, rescued;
  Document* const other = DocumentMgr::get()->create(&m_assetType, status, L"");
  // Fails in the document's migrator, and the document stays half converted for the rest of the
  // test.
  document->impl()->migrators().finish(status);
  {
    const Backups backups;
    EXPECT_FALSE(AutoSaveController::get()->forceCrashRecoveryBackup(document));
  }
  EXPECT_TRUE(copyFirstAsset(document, other).isError());
  EXPECT_EQ(other->assets(), 1u);

  document->saveAs(path(L"rescued.gauges"), rescued);
  // Another file may get the half converted data, since the old one still exists. Both ways pass
  // on the message without an error, so the caller learns of it.
  for (const Status& elsewhere : {rescued, saveCopy(document, path(L"copy.gauges"))}) {
    EXPECT_FALSE(elsewhere.isError());
    EXPECT_NE(elsewhere.toString().find(L"No luck"), std::wstring::npos);
  }
  // The document has moved to its new name, so this copy would overwrite the old file, which is
  // still whole.
  EXPECT_TRUE(saveCopy(document, path()).isError());
  EXPECT_TRUE(bytes() == old);

  Document* const unloaded = open(path());
  unloaded->markDirty(/*newVersion*/ true);
  other->path(path(L"other.gauges"));
  // The second document is converted, and fails, while the first one of the same save is being
  // written. A check made only before the save began would miss that.
  const Listener loader([&](const std::string& event) {
    if (event == "assetSaving") unloaded->loadAllPersistedSegments(status);
  });
  Status saving;
  DocumentMgr::get()->save({other, unloaded}, saving);
  EXPECT_TRUE(saving.isError());
  EXPECT_TRUE(bytes() == old);
}

TEST_F(MigrationTest, AFileThatAReceiverLoadsIsNotConvertedUnasked) {
  writeOldGauges();
  const std::string old = bytes();
  declareMigrators();
  Status status;
  Document* const other = DocumentMgr::get()->create(&m_assetType, status, L"");
  other->path(path(L"other.gauges"));
  Document* const unloaded = open(path());
  unloaded->markDirty(/*newVersion*/ true);
  const Listener loader([&](const std::string& event) {
    if (event == "assetSaving") unloaded->loadAllPersistedSegments(status);
  });
  // The listener converts the old file in the middle of a save. After a cancel the file keeps its
  // old bytes, and after a proceed it has changed.
  for (const auto answer : {IDocMgmtHandler::eCancel, IDocMgmtHandler::eProceed}) {
    m_handler.answer = answer;
    DocumentMgr::get()->save({other, unloaded}, status);
    EXPECT_EQ(bytes() == old, answer == IDocMgmtHandler::eCancel);
  }
}

// The backup was left by an older program that was killed.
TEST_F(MigrationTest, NoRecoveryPassesOverAMigrationThatFails) {
  const Backups backups;
  AutoSaveController* const controller = AutoSaveController::get();
  {
    MigrationDebugHelper old;
    old.changeMetaTypeVersion(Gauge::s_metaType(), 0);
    Status status;
    Document* const document = DocumentMgr::get()->create(&m_assetType, status, L"");
    const StrongRef<Gauge> gauge = Gauge::make(design(document));
    gauge->migrationHelper()->tens = 1;
    design(document)->addRoot(gauge, "0");
    document->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(controller->forceCrashRecoveryBackup(document));
  }
  // Lets the documents close as in a program that was killed, so that the backup stays for the
  // recovery.
  controller->remoteTermination(true);
  closeAll();
  controller->remoteTermination(false);
  declareMigrators();
  std::vector<AutoSavedFileInfo> records;
  controller->getAllRecoverFiles(records, /*excludeOwn*/ false, /*reread*/ true);
  ASSERT_EQ(records.size(), 1u);
  // The first recovery fails and must return no document. The second uses the same record, so the
  // failure must not have used up the backup.
  for (const bool fails : {true, false}) {
    g_afterWork = [&](Migrator& migrator) {
      if (fails && migrator.name() == "document") throw std::runtime_error("No luck");
    };
    Status status;
    EXPECT_EQ(controller->recover(records[0], status) == nullptr, fails);
    EXPECT_EQ(status.toString().find(L"No luck") != std::wstring::npos, fails) << ToHString(status.toString());
  }
}

TEST_F(MigrationTest, ADocumentIsMigratedBeforeItGetsACurrentAsset) {
  writeOldGauges();
  declareMigrators();
  Status status;
  Document* const current = DocumentMgr::get()->create(&m_assetType, status, L"");
  design(current)->addRoot(Gauge::make(design(current)), "0");
  g_afterWork = [](Migrator& migrator) {
    if (migrator.name() != "document") return;
    // The copy brings the third asset. A count of two at this moment shows that the migrator runs
    // before it, and doesn't meet an asset that is already current.
    EXPECT_EQ(static_cast<DocumentMigrator&>(migrator).document()->assets(), 2u);
  };
  Document* const old = open(path());
  EXPECT_FALSE(copyFirstAsset(current, old).isError());
  EXPECT_EQ(old->assets(), 3u);
  EXPECT_EQ(gauge(old)->value(), 11111);
}

TEST_F(MigrationTest, APasteIntoAnOldFileIsUndoneWithoutItsMigration) {
  writeOldGauges();
  declareMigrators();
  Status status;
  Segment* const source = design(DocumentMgr::get()->create(&m_assetType, status, L""));
  source->addRoot(Gauge::make(source), "pasted");
  CloningContext context;
  context.keepAsRootEntity();
  ASSERT_TRUE(CloneManager::get()->copy({source->rootEntity("pasted")}, context));
  Document* const document = open(path());
  document->startTransacting();
  TransactionMgr* const transactions = document->transactionMgr();
  transactions->start(L"Paste", L"", Change::eIdentified, L"", L"");
  CloneManager::EntityMap clones;
  // The segment of the old file is loaded by the paste, inside the user's transaction. So the
  // transaction has to take in the clone and leave out the migration.
  ASSERT_TRUE(CloneManager::get()->paste({{source, design(document)}}, clones, context));
  // The map refers to the clone, and would keep it in memory after the undo.
  clones.clear();
  transactions->commit(/*handOverChildren*/ false);
  EXPECT_EQ(design(document)->entities(), 101u);
  transactions->undo(nullptr);
  EXPECT_EQ(design(document)->entities(), 100u);
  EXPECT_EQ(gauge(document)->value(), 11111);
}

// The paste finds the current classes, although the asset is still migrating.
TEST_F(MigrationTest, AMigratorCanCopyAndPaste) {
  writeOldGauges();
  declareMigrators();
  MultiThreadOptionGroup::multiThreadLoad(false);
  g_afterWork = [](Migrator& migrator) {
    if (migrator.name() != "asset") return;
    Asset* const asset = static_cast<AssetMigrator&>(migrator).asset();
    EXPECT_TRUE(asset->isMigrating() && asset->getMigrationStateValidator());
    Segment* const segment = asset->segment(SegmentType::eDesign);
    CloningContext context;
    CloneManager::EntityMap clones;
    ASSERT_TRUE(CloneManager::get()->copy({segment->rootEntity("0")}, context));
    ASSERT_TRUE(CloneManager::get()->paste({{segment, segment}}, clones, context));
    // The clone is taken at 10000 + 1000 + 100. The delayed migrator and the document's were given
    // the loaded gauges and not this one, so it stays at 11100.
    segment->addRoot(clones.begin()->second, "clone");
    CloneManager::get()->clear();
  };
  const Document* const document = load();
  EXPECT_EQ(StrongRef<Gauge>(design(document)->rootEntity("clone"))->value(), 11100);
  EXPECT_FALSE(document->asset(0u)->getMigrationStateValidator());
}

TEST_F(MigrationTest, TheCommandThatLoadsASegmentRefusesAnOldFile) {
  const auto run = [&](const wchar_t* command) {
    SegmentFinder::useExistingAsset(nullptr);
    return TextCommandMgr::get()->executeCommandWithoutOutput(command + path(L"segment.zip"));
  };
  {
    MigrationDebugHelper old;
    old.changeMetaTypeVersion(Gauge::s_metaType(), 0);
    writeFile([&](Segment* segment) {
      if (segment->asset()->name() == L"Second") return;
      const StrongRef<Gauge> gauge = Gauge::make(segment);
      gauge->migrationHelper()->tens = 1;
      segment->addRoot(gauge, "0");
      // Saves the segment alone while its class is still at version 0, so the load below meets old
      // data outside of a document file.
      EXPECT_EQ(run(L"Segment.Save ").code, 0);
    });
  }
  declareMigrators();
  Status status;
  Document* const document = DocumentMgr::get()->create(&m_assetType, status, L"");
  EXPECT_NE(run(L"Segment.Load /Bulk ").message.find(L"older version"), std::wstring::npos);
  // The refusal leaves nothing behind: no gauge in the segment, and no mark of an unfinished
  // migration that would keep the new document from being saved.
  EXPECT_EQ(design(document)->entities(), 0u);
  EXPECT_FALSE(design(document)->impl()->isBehind());
  document->path(path(L"new.gauges"));
  EXPECT_TRUE(save(document));
}

TEST_F(MigrationTest, AnOlderProgramKeepsTheNumbersOfANewerFile) {
  declareMigrators();
  // Empty assets are enough, because the hook of a migrator runs even when it was given no gauge.
  writeFile([](Segment*) {});
  {
    MigrationDebugHelper older;
    // Plays a program that knows the numbers up to 1, while the file has 2 from the delayed
    // migrator. If its save lowered the 2 to 1, that migrator would run again on the last load.
    older.changeSegmentTypeVersion(&m_design, "Gauges", 1);
    older.changeAssetTypeVersion(&m_assetType, "Gauges", 1);
    older.changeDocumentTypeVersion(&m_documentType, "Gauges", 1);
    Document* const document = load();
    document->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(save(document));
    closeAll();
  }
  g_afterWork = [](Migrator& migrator) { ADD_FAILURE() << migrator.name() << " runs again"; };
  load();
}

// No class and no asset is older. So only the migration tells the save what to write.
TEST_F(MigrationTest, WhatAMigratorAloneHasChangedIsSaved) {
  const auto change = [](Segment* segment) { StrongRef<Gauge>(segment->rootEntity("0"))->value(7); };
  for (const bool ofDocument : {false, true}) {
    // Written before the migrator of this pass is declared, so that one is due. In the second pass
    // the segment's migrator is already recorded, and the document's runs alone, as the cast in
    // the hook requires.
    writeFile([](Segment* segment) { segment->addRoot(Gauge::make(segment), "0"); });
    if (ofDocument)
      m_documentType.appendDocumentMigrator("document", 1, "", "", "Gauges");
    else
      m_design.appendSegmentMigrator("segment", 1, "", "", "Gauges");
    g_afterWork = [&](Migrator& migrator) {
      change(ofDocument ? design(static_cast<DocumentMigrator&>(migrator).document())
                        : static_cast<SegmentMigrator&>(migrator).segment());
    };
    ASSERT_TRUE(save(load()));
    closeAll();
    g_afterWork = [](Migrator& migrator) { ADD_FAILURE() << migrator.name() << " runs again"; };
    EXPECT_EQ(gauge(load())->value(), 7);
    closeAll();
  }
}

TEST_F(MigrationTest, BothListsOfAnAssetTypeShareTheirNumbers) {
  declareMigrators();
  m_assetType.appendAssetMigrator("last", 3, "", "", "Gauges");
  // The number 3 stays used after its migrator has been erased. With 1 left in one list and 2 in
  // the other, a new asset still starts at 3 and not at 2.
  m_assetType.eraseAssetMigrator("last", /*delayed*/ false);
  Status status;
  const Asset* const asset = DocumentMgr::get()->create(&m_assetType, status, L"")->activeAsset();
  EXPECT_EQ(asset->impl()->migrators().maxNumbers().of("Gauges"), 3u);
}

// ---- Values ----

TEST_F(MigrationTest, ValuesAreConvertedWhereverTheyLie) {
  const std::pair<unsigned, const wchar_t*> versions[] = {{0, L"new wage: 1000 reason: "},
                                                          {1, L"new wage: 5 reason: Good performance!"},
                                                          {2, L"new wage: 5 reason: narrow"}};
  // The same raise is written in each version, with a wage of 5 and the old reason "narrow". What
  // comes back differs: version 0 ends with a wage of 1000 and no reason, version 1 keeps the wage
  // and gets a fixed reason, and version 2 keeps both.
  for (const auto& one : versions) {
    {
      MigrationDebugHelper old;
      old.changeMetaTypeVersion(RaiseM::s_metaType(), one.first);
      RaiseM raise;
      old.createMigrationHelpers(RaiseM::s_metaType(), &raise);
      raise.newWage(5);
      raise.migrationHelper()->reason = "narrow";
      writeFile([&](Segment* segment) {
        const StrongRef<Gauge> gauge = Gauge::make(segment);
        // The raise lies in a vector, in a map and in a named value, and must be converted in all
        // three.
        gauge->raises = {raise};
        gauge->raisesByYear[2001] = raise;
        gauge->addValue("named", new RaiseM(raise));
        segment->addRoot(gauge, "0");
      });
    }
    {
      const StrongRef<Gauge> loaded = gauge(load());
      for (RaiseM* const raise :
           {&loaded->raises.at(0), &loaded->raisesByYear.at(2001), loaded->getValue<RaiseM>("named")}) {
        EXPECT_EQ(raise->toString(), L"Raise date: 0/0/0 new wage rate: 0 " + std::wstring(one.second));
        EXPECT_FALSE(raise->migrationHelper());
      }
    }
    closeAll();
  }
}

// The dates that were read have gone with the helper by then.
TEST_F(MigrationTest, TheHookAfterALoadFindsValuesWhereTheConversionHasPutThem) {
  {
    MigrationDebugHelper old;
    old.changeMetaTypeVersion(Gauge::s_metaType(), 0);
    writeFile([](Segment* segment) {
      const StrongRef<Gauge> gauge = Gauge::make(segment);
      // Two dates go into the list of the helper. After the load they lie as copies in the vector
      // of the gauge, and the hook must reach those, once each. The date in the map doesn't move,
      // and must also count 1.
      gauge->migrationHelper()->dates.resize(2);
      gauge->datesByYear[2000];
      segment->addRoot(gauge, "0");
    });
  }
  Gauge::s_bGoesToMigrators = false;
  const StrongRef<Gauge> loaded = gauge(load());
  ASSERT_EQ(loaded->dates.size(), 2u);
  for (const Date& date : loaded->dates) EXPECT_EQ(date.postAssetLoadCount(), 1);
  EXPECT_EQ(loaded->datesByYear.at(2000).postAssetLoadCount(), 1);
}

// Counts the values that the migrator of the raises was given, while that migrator still has them.
class RaiseCounter : public AssetMigrator {
public:
  static inline std::atomic<int> s_wages = 0;
  RaiseCounter() : AssetMigrator("counter") {}
  void migrate() override {
    for (void* const raise : asset()->assetMigrator("TestEntityAddedAssetMigrator")->valueInstancesToMigrate())
      s_wages += static_cast<int>(static_cast<RaiseM*>(raise)->newWage());
  }
};

TEST_F(MigrationTest, AMigratorGetsOnlyValuesThatAreStillThere) {
  {
    MigrationDebugHelper old;
    old.changeMetaTypeVersion(Gauge::s_metaType(), 0);
    old.changeMetaTypeVersion(RaiseM::s_metaType(), 3);
    writeFile([](Segment* segment) {
      const auto raiseOf = [](double wage) {
        RaiseM raise;
        raise.newWage(wage);
        return raise;
      };
      const StrongRef<Gauge> gauge = Gauge::make(segment), spare = Gauge::make(segment);
      // Each place has its own power of ten, so the sum tells which raises the migrator was given.
      // The 11 of an asset is 1 from the gauge plus 10 from its spare, while the 100 in the map
      // and the dropped 1000 are not in it. Two assets give 22.
      gauge->raises = {raiseOf(1)};
      spare->raises = {raiseOf(10)};  // the only owner of the spare is a member that the class has lost
      gauge->raisesByYear[2001] = raiseOf(100);
      gauge->migrationHelper()->dropped = spare->migrationHelper()->dropped = {raiseOf(1000)};
      gauge->migrationHelper()->spare = spare;
      segment->addRoot(gauge, "0");
    });
  }
  AssetMigrator::registerClass<RaiseCounter>();
  // The counter is declared first, so that it looks before the other migrator has worked off its
  // values.
  m_assetType.appendAssetMigrator("counter", 0, "", "", "");
  m_assetType.appendAssetMigrator("TestEntityAddedAssetMigrator", 0, "", "", "");
  Gauge::s_bGoesToMigrators = false;
  RaiseCounter::s_wages = 0;
  const Document* const document = load();
  EXPECT_EQ(RaiseCounter::s_wages, 2 * 11);
  EXPECT_EQ(design(document)->entities(), 1u);
  EXPECT_FALSE(gauge(document)->raises[0].migrationHelper());
}

// ---- Damaged files ----

// A class that has lost its base EmployeeM, and has no helper for the members of that base.
class Orphan : public Entity {
  QV_ENTITY_CLASS(Orphan)

private:
  Orphan(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
};
QV_IMPLEMENT_ENTITY_CLASS(Orphan, Entity, "", "5B0C7D1E-93A4-4F1B-8D26-7E0A4C5F9B38", 1)

void Orphan::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  // Names a base of which the object has no part, so the stored members of that base have no place
  // to go.
  if (version == 0) set->base(EmployeeM::s_metaType()->memberSet());
}

TEST_F(MigrationTest, TheStoredBaseMustBeAPartOfTheObject) {
  {
    MigrationDebugHelper old;
    old.changeMetaTypeVersion(InternWorkerM::s_metaType(), 0);
    old.changeMetaTypeVersion(StudentInfoM::s_metaType(), 1);
    writeFile([](Segment* segment) {
      segment->addRoot(InternWorkerM::make(segment, L"Ann", DateM(1, 2, 2003), 4, L"Mason"), "worker");
      segment->addRoot(StudentM::make(segment, L"Bob", 1, 2, 3, 4, 5, 6, 7, 8, 9, 10), "student");
    });
  }
  const std::string good = bytes();
  const auto idOf = [](const MetaType* type) { return type->identifier()->name(); };
  const std::string worker = idOf(InternWorkerM::s_metaType()), info = idOf(StudentInfoM::s_metaType());
  const struct {
    std::string type, base;
    bool opens;
  } cases[] = {
      // PersonM is a part of the object, but its members don't follow in the record.
      {worker, idOf(StudentM::s_metaType()), false},
      {worker, worker, false},
      {worker, idOf(PersonM::s_metaType()), false},
      {worker, info, false},
      {info, idOf(RaiseM::s_metaType()), false},
      {info, info, false},
      {info, worker, false},
      {worker, "00000000-0000-0000-0000-00000000DEAD", true},  // the members of an unknown base are skipped
      {worker, idOf(EmployeeM::s_metaType()), true},           // the true base still works after all these wrong ones
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.type + " from " + one.base);
    std::ofstream(ToHString(path()), std::ios::binary) << good;
    patch(L"MetaStream.dat", [&](std::string& bytes) {
      // Finds the record of the type and writes another base id over the one that follows its own
      // id. The length stays the same, so the rest of the stream doesn't move.
      bytes.replace(bytes.find(one.type) + one.type.size() + 4, one.base.size(), one.base);
    });
    Status status;
    load(status);
    EXPECT_EQ(!status.isError(), one.opens) << ToHString(status.toString());
    closeAll();
  }
  std::ofstream(ToHString(path()), std::ios::binary) << good;
  // Here the type itself is exchanged. The stored members of EmployeeM stay, but an Orphan can't
  // take them, which the message has to say.
  patch(L"MetaStream.dat",
        [&](std::string& bytes) { bytes.replace(bytes.find(worker), worker.size(), idOf(Orphan::s_metaType())); });
  Status status;
  load(status);
  EXPECT_NE(status.toString().find(L"OrphanMetaType has no part for EmployeeMMetaType"), std::wstring::npos);
}

// The open either fails or gives a document. Nothing stays in memory, and the file is only read.
TEST_F(MigrationTest, EachByteOfOldRecordsMayBeWrong) {
  m_assetType.appendAssetMigrator("StudentMAssetMigrator", 1, "", "", "");
  m_assetType.appendAssetMigrator("SimplePersonMAssetMigrator", 2, "", "", "");
  {
    MigrationDebugHelper old;
    for (MetaType* const type : std::initializer_list<MetaType*>{
             SimplePersonM::s_metaType(), PersonM::s_metaType(), EmployeeM::s_metaType(), StudentM::s_metaType(),
             SimpleWorkerM::s_metaType(), StudentInfoM::s_metaType(), RaiseM::s_metaType(), DateM::s_metaType()})
      old.changeMetaTypeVersion(type, 0);
    writeFile([](Segment* segment) {
      const StrongRef<Entity> entities[] = {SimplePersonM::make(segment, L""),
                                            StudentM::make(segment, L"Bob", 1, 2, 3, 4, 5, 6, 7, 8, 9, 10),
                                            SimpleWorkerM::s_metaType()->create(segment)};
      for (const StrongRef<Entity>& entity : entities) {
        entity->doInitializeMigrationHelpers();
        entity->markMigrating();
        segment->addRoot(entity, entity->metaType()->name());
      }
      // Helpers belong to a single object. So the person inside the first helper, and the info
      // inside the student, need their own before their old members can be filled or written.
      StrongRef<SimplePersonM>(entities[0])->migrationHelper()->person->doInitializeMigrationHelpers();
      StudentInfoM& info = const_cast<StudentInfoM&>(StrongRef<StudentM>(entities[1])->studentInfo());
      info.migrationHelper().createMigrationHelper(&info, StudentInfoM::s_metaType(), segment);
      // The old class kept a number here, and the current one gives the text "12" after the
      // conversion.
      info.migrationHelper()->classes = 12;
    });
  }
  const Document* const whole = load();
  EXPECT_EQ(StrongRef<StudentM>(design(whole)->rootEntity("StudentMMetaType"))->studentInfo().classes(), "12");
  EXPECT_EQ(StrongRef<SimpleWorkerM>(design(whole)->rootEntity("SimpleWorkerMMetaType"))->experience(), 21);
  EXPECT_EQ(design(whole)->entities(), 3u);
  closeAll();

  const std::string good = bytes();
  Alerts alerts;
  int errors = 0;
  // The size isn't known before the part is read, so the loop starts with 1 and gets the true size
  // in its first pass.
  for (std::size_t at = 0, size = 1; at < size; ++at) {
    std::ofstream(ToHString(path()), std::ios::binary) << good;
    patch(L"BulkStream.dat", [&](std::string& bytes) {
      size = bytes.size();
      // The XOR with 3 flips the two lowest bits, so the byte changes whatever it was. A 0 becomes
      // 3, for example.
      bytes[at] ^= 3;
    });
    const std::string damaged = bytes();
    Status status;
    load(status);
    errors += status.isError();
    closeAll();
    // Neither the load nor the close may write, even if the damaged record was converted without
    // an error.
    ASSERT_EQ(bytes(), damaged);
  }
  // A changed byte can still give a valid record, so a pass without an error is allowed. The lower
  // bound shows that the damage does reach the reader.
  EXPECT_GT(errors, 50);
}
}
