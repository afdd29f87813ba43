#pragma once
// The fixtures of the built-in migration tests: types that declare the sample migrators, a document of them in a
// scratch file, and receivers that note what they are told.
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Commands/TestFiles.h"

#include <string>
#include <utility>
#include <vector>

namespace Qv {
class Segment;

// Registers its types while it lives. At its end it closes the documents of the test.
class MigrationUnitTestContext {
public:
  explicit MigrationUnitTestContext(UnitTest* test);

  // These make an empty document with one asset, or with two, and save it. They return the design segment of its last
  // asset.
  Segment* createNewDoc1(bool binary);
  Segment* createNewDoc2(bool binary);
  // Opens the file with all its entities, and checks that it has been migrated. Throws when it doesn't open.
  void reopenNewDoc1();
  void reopenNewDoc2();
  void closeNewDoc1();
  void closeNewDoc2();

  Document* m_pNewDoc1 = nullptr;
  Asset* m_pNewAsset1 = nullptr;
  Segment* m_pNewSegment1 = nullptr;
  Document* m_pNewDoc2 = nullptr;
  Asset* m_pNewAsset2_1 = nullptr;
  Segment* m_pNewSegment2_1 = nullptr;
  Asset* m_pNewAsset2_2 = nullptr;
  Segment* m_pNewSegment2_2 = nullptr;

  const TestScratchFile m_migrationFile;
  DocumentType m_docType;
  AssetType m_assetType;
  SegmentType m_designSegmentType;
  SegmentType m_browserSegmentType;
  UnitTestUtils m_utils;

private:
  Document* create(int assets, bool binary);
  void useNewDoc1(Document* document);
  void useNewDoc2(Document* document);
};

// Notes the migrated documents that are about to be saved.
class MigrationDebugDocMgmtHandler : public IDocMgmtHandler {
public:
  // With false, the other handlers decide.
  explicit MigrationDebugDocMgmtHandler(bool allowSaving) : m_bAllowSaving(allowSaving) {}
  const std::vector<std::wstring>& migratedFilesPaths() const { return m_migratedFilesPaths; }

private:
  EDocMgmtOpCode onSavingMigratedFiles(const Documents& documents) override;

  std::vector<std::wstring> m_migratedFilesPaths;
  const bool m_bAllowSaving;
};

// Notes the steps of assets and documents on their way into memory.
class TestDocumentAssetEventSite : public AssetEventSite, public DocumentEventSite {
public:
  TestDocumentAssetEventSite();
  ~TestDocumentAssetEventSite() override;

  std::vector<std::pair<void*, std::string>> m_documentsEventsOrder;  // the asset or document, and the handler's name

private:
  void assetHalfOpened(AssetEvent* event) override;
  void assetFullyInitialized(AssetEvent* event) override;
  void assetOutOfContextChange(AssetEvent* event) override;
  void documentHalfOpened(DocumentEvent* event) override;
  void documentMigratorsCompleted(DocumentEvent* event) override;
  void note(void* subject, const char* handler) { m_documentsEventsOrder.emplace_back(subject, handler); }
};

void registerTestMigrators();  // registers test migrators that only note their run
}
