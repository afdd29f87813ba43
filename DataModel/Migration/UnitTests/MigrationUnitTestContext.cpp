/*
 * Sets up document, asset and segment types that declare the sample migrators, and makes, reopens
 * and closes documents of these types in one scratch file. Creating or reopening a document hands
 * it to useNewDoc1 or useNewDoc2, which refresh the public pointers that the tests work with. The
 * receivers further down collect paths and events while they live, so a test makes one just before
 * the step that it observes. The test migrators at the end are declared to the types by name, and
 * log that name when they run.
 */
#include "DataModel/Migration/UnitTests/MigrationUnitTestContext.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/DocumentMigrator.h"
#include "DataModel/Migration/Samples/MigratorRuns.h"
#include "DataModel/Migration/SegmentMigrator.h"
#include "Platform/Commands/UnitTest.h"

namespace Qv {
// The context

MigrationUnitTestContext::MigrationUnitTestContext(UnitTest* test)
    : m_migrationFile(L"migrationUniTest.zip", /*startClean*/ true, false),
      m_docType("DummyDocType", L".zip", L"Dummy", L"For testing", "For testing", "Dummy", nullptr, nullptr),
      m_assetType(L"Dummy", "DummyAssetType", "", "", "DummyDocType",
                  {SegmentType::eBrowser, SegmentType::eDesign, SegmentType::eZOR}, /*hidden*/ false, nullptr,
                  /*builtIn*/ true),
      m_designSegmentType(&m_assetType, SegmentType::eDesign, /*transacting*/ true),
      m_browserSegmentType(&m_assetType, SegmentType::eBrowser, /*transacting*/ true),
      m_utils(test, /*deleteClosedDocuments*/ false) {
  const std::string author = "Tests", extension = "Test case for extension document migrator";
  // A migrator is due when its number is at least the number stored with the data; number 0 runs
  // whenever anything is migrated. The order of these calls is the order of running, whatever the
  // numbers: data stored with 1 goes through 0, 3, 1, 2, 0, and data stored with 2 skips
  // StudentMAssetMigrator. The tests compare whole lists in this order.
  m_assetType.appendServerAssetMigrator("TestDummyServerAssetMigrator", 0, author,
                                        "Only for testing server asset migrator purpose");
  m_assetType.appendAssetMigrator("TestEntityAddedAssetMigrator", 3, author,
                                  "Test case for entity has been added into an asset migrator and we will run it "
                                  "anyway whether do any migration or not",
                                  "");
  m_assetType.appendAssetMigrator("StudentMAssetMigrator", 1, author,
                                  "Moved lastPromoted and pastPromoted to relative class StudentInfoM", "");
  m_assetType.appendAssetMigrator("SimplePersonMAssetMigrator", 2, author, "Removed old parent PersonM", "");
  m_assetType.appendAssetMigrator(
      "TestAlwaysRunMeIfMigrationAssetMigrator", 0, author,
      "Test case for migrator number is 0 which means that migrator will be always run if do any migration", "");
  m_designSegmentType.appendSegmentMigrator("StudentMSegmentMigrator", 1, author,
                                            "Moved id to relative class StudentInfoM");
  m_docType.appendDocumentMigrator("PeekEntitiesInAllAssetsDocumentMigrator", 1, author,
                                   "Test case for document migrator to peek at all entities in all Assets", "");
  m_docType.appendDocumentMigrator(
      "PeekEntitiesToMigrateDocumentMigrator", 2, author,
      "Test case for document migrator to peek entities which were add into migrator to be migrated", "");
  // Numbers count separately for each module, so both extensions can start at 100. With 1 stored
  // for Extension1 and 101 for Extension2, the first of these runs, the second is skipped, and the
  // one with 200 runs.
  m_docType.appendDocumentMigrator("TestFirstExtension1DocumentMigrator", 100, author, extension, "Extension1");
  m_docType.appendDocumentMigrator("TestFirstExtension2DocumentMigrator", 100, author, extension, "Extension2");
  m_docType.appendDocumentMigrator("TestSecondExtension2DocumentMigrator", 200, author, extension, "Extension2");
}

Document* MigrationUnitTestContext::create(int assets, bool binary) {
  Document* const document =
      m_utils.createServerDocument(L"DummyAssetType", m_migrationFile, assets, /*withSample*/ false);
  // The document goes to disk while it is still empty, and this first save settles the format: a
  // document first saved as XML stays XML when the filled document is saved. When creation fails,
  // null is returned and useNewDoc1 or useNewDoc2 throws.
  if (document) m_utils.saveDocument(document, binary);
  return document;
}

void MigrationUnitTestContext::useNewDoc1(Document* document) {
  // Throws instead of asserting, since a failed assertion lets the test go on and the next lines
  // need a document.
  if (!document) throw Exception(L"The document of the test is missing.");
  m_pNewDoc1 = document;
  m_pNewAsset1 = document->asset(0u);
  QV_ASSERT(m_pNewAsset1 == m_pNewDoc1->activeAsset());
  m_pNewSegment1 = m_pNewAsset1->segment(SegmentType::eDesign);
}

void MigrationUnitTestContext::useNewDoc2(Document* document) {
  if (!document || document->assets() != 2) throw Exception(L"The document of the test is missing, or an asset of it.");
  m_pNewDoc2 = document;
  m_pNewAsset2_1 = document->asset(0u);
  m_pNewAsset2_2 = document->asset(1u);
  m_pNewSegment2_1 = m_pNewAsset2_1->segment(SegmentType::eDesign);
  m_pNewSegment2_2 = m_pNewAsset2_2->segment(SegmentType::eDesign);
}

Segment* MigrationUnitTestContext::createNewDoc1(bool binary) {
  useNewDoc1(create(1, binary));
  return m_pNewSegment1;
}

Segment* MigrationUnitTestContext::createNewDoc2(bool binary) {
  useNewDoc2(create(2, binary));
  return m_pNewSegment2_2;
}

void MigrationUnitTestContext::reopenNewDoc1() {
  useNewDoc1(m_utils.openServerDocument(m_migrationFile, /*fullyLoad*/ true));
  // Migration has to leave the asset clean, although its content no longer matches the file;
  // isSmudge is the sign that it was migrated.
  QV_ASSERT_AS("!m_pNewAsset1->isDirty()", !m_pNewAsset1->isDirty(/*askAdapter*/ true));
  QV_ASSERT(m_pNewAsset1->isSmudge());
}

void MigrationUnitTestContext::reopenNewDoc2() {
  useNewDoc2(m_utils.openServerDocument(m_migrationFile, /*fullyLoad*/ true));
  QV_ASSERT_AS("!m_pNewAsset2_1->isDirty()", !m_pNewAsset2_1->isDirty(/*askAdapter*/ true));
  QV_ASSERT(m_pNewAsset2_1->isSmudge());
}

void MigrationUnitTestContext::closeNewDoc1() {
  m_utils.closeServerDocument(m_migrationFile.toString());
  // The asset and segment pointers keep their old values until the next document is made or
  // opened, so use them only while this pointer is set.
  m_pNewDoc1 = nullptr;
}

void MigrationUnitTestContext::closeNewDoc2() {
  m_utils.closeServerDocument(m_migrationFile.toString());
  m_pNewDoc2 = nullptr;
}

// ---- The receivers ----

IDocMgmtHandler::EDocMgmtOpCode MigrationDebugDocMgmtHandler::onSavingMigratedFiles(const Documents& documents) {
  for (const Document* const document : documents) m_migratedFilesPaths.push_back(document->path());
  return m_bAllowSaving ? eProceed : eNotHandled;
}

TestDocumentAssetEventSite::TestDocumentAssetEventSite() {
  // The object has two bases that receive events, and the casts pick the one that each source
  // expects. The destructor uses the same casts, so the sources get back the pointers they were
  // given here.
  AssetEventSource::get()->subscribe(static_cast<AssetEventSite*>(this));
  DocumentEventSource::get()->subscribe(static_cast<DocumentEventSite*>(this));
}

TestDocumentAssetEventSite::~TestDocumentAssetEventSite() {
  DocumentEventSource::get()->unsubscribe(static_cast<DocumentEventSite*>(this));
  AssetEventSource::get()->unsubscribe(static_cast<AssetEventSite*>(this));
}

// __func__ gives the bare name of the handler, such as assetHalfOpened. DocumentChain::checkEvents
// compares it with string literals, so renaming a handler means changing them too.
void TestDocumentAssetEventSite::assetHalfOpened(AssetEvent* event) { note(event->asset(), __func__); }
void TestDocumentAssetEventSite::assetFullyInitialized(AssetEvent* event) { note(event->asset(), __func__); }
void TestDocumentAssetEventSite::assetOutOfContextChange(AssetEvent* event) { note(event->asset(), __func__); }
void TestDocumentAssetEventSite::documentHalfOpened(DocumentEvent* event) { note(event->document(), __func__); }
void TestDocumentAssetEventSite::documentMigratorsCompleted(DocumentEvent* event) { note(event->document(), __func__); }

// ---- The test migrators ----

#define QV_TEST_MIGRATORS(X)                           \
  X(Asset, TestAlwaysRunMeIfMigrationAssetMigrator)    \
  X(Asset, TestEntityAddedAssetMigrator)               \
  X(Segment, TestDummyServerSegmentMigrator)           \
  X(Asset, TestDummyServerAssetMigrator)               \
  X(Asset, TestInsertedAssetMigrator)                  \
  X(Asset, TestFirstExtension1AssetMigrator)           \
  X(Asset, TestFirstExtension2AssetMigrator)           \
  X(Asset, TestSecondExtension1AssetMigrator)          \
  X(Asset, TestAppendDelayedAssetMigrator)             \
  X(Asset, TestInsertDelayedAssetMigrator)             \
  X(Document, PeekEntitiesInAllAssetsDocumentMigrator) \
  X(Document, TestFirstExtension1DocumentMigrator)     \
  X(Document, TestFirstExtension2DocumentMigrator)     \
  X(Document, TestSecondExtension2DocumentMigrator)

// #Class becomes the migrator's name, which has to equal the name that a type declares it by.
// Family picks both the base class and the log: X(Asset, ...) derives from AssetMigrator and calls
// recordAssetMigratorRun.
#define X(Family, Class)                                             \
  class Class : public Family##Migrator {                            \
  public:                                                            \
    Class() : Family##Migrator(#Class) {}                            \
    void migrate() override { record##Family##MigratorRun(name()); } \
  };
QV_TEST_MIGRATORS(X)
#undef X

void registerTestMigrators() {
// The same list is expanded a second time, so a new line in it both defines a migrator and
// registers it.
#define X(Family, Class) Family##Migrator::registerClass<Class>();
  QV_TEST_MIGRATORS(X)
#undef X
}
}
