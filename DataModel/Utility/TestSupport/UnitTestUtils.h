#pragma once
// For built-in tests. Drives the application through text commands, as a user would.
#include <functional>
#include <set>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
class Entity;
class Manager;
class Status;
template <class T>
class StrongRef;
class UnitTest;
class Worker;

// Lives as long as the test runs. Its end closes every document that was opened meanwhile.
class UnitTestUtils {
public:
  UnitTestUtils(UnitTest* test, bool deleteClosedDocuments);
  ~UnitTestUtils();
  UnitTestUtils(const UnitTestUtils&) = default;
  UnitTestUtils& operator=(const UnitTestUtils&) = default;

  // Documents of the application. The result is null when the command has failed.
  Document* createDocument(const std::string& assetTypeId, const std::wstring& path, int numAssets, bool withSample);
  Document* openDocument(const std::wstring& path, bool fullyInitialize);
  Document* openDocumentAtTime(const std::string& documentId, const std::wstring& path,
                               const std::wstring& resolutionTime, bool);
  bool saveDocument(Document*, bool binary = true, bool waitForUpload = false);
  bool saveDocumentAs(Document*, const std::wstring& path, bool binary, bool waitForUpload);
  bool closeDocument(const std::wstring& path);  // true when no document has the path any more
  bool closeDocument(Document*);
  bool deleteDocument(const std::wstring& path);
  bool insertLink(Document*, const std::wstring& path);
  bool validateInMemoryData() const;

  // ---- Documents of the library alone ----
  Document* createServerDocument(const std::string& assetTypeId, const std::wstring& path, int numAssets,
                                 bool withSample);
  Document* createServerDocument(const std::wstring& assetTypeId, const std::wstring& path, int numAssets,
                                 bool withSample);
  Document* createServerDocument(const std::wstring& path, int numAssets, bool withSample);     // for unit tests
  Document* createServerTxnDocument(const std::wstring& path, int numAssets, bool withSample);  // with transactions
  Document* openServerDocument(const std::wstring& path, bool fullyLoad);
  bool closeServerDocument(const std::wstring& path);
  bool closeServerDocument(Document*);
  // Leaves the documents open that were open at the beginning, and those that they reference.
  void closeAllOpenedDocuments();

  // ---- Assets ----
  Asset* createNewAsset(Document*, const std::string& assetTypeId, bool hidden, bool withSample);
  Asset* createServerAsset(Document*, Asset* parent, bool withSample, const std::string& assetTypeId);
  bool activateAsset(Asset*);
  bool activateDesignAsset(Document*);
  bool createComponentStructure(Asset*, const std::wstring& name, bool multiAsset, bool multiDocument, bool multiBody,
                                int first, int second);

  // The sample data of an asset: manager 1 leads manager 2 and worker 1, and manager 2 leads workers 2 and 3.
  void createSampleData(Asset*);
  void changeSampleData(Asset*);
  void getDataInAsset(const Asset*, StrongRef<Manager>& manager1, StrongRef<Manager>& manager2,
                      StrongRef<Worker>& worker1, StrongRef<Worker>& worker2, StrongRef<Worker>& worker3);

  // Writes a file that depends only on the contents of the entities; see ValidationXml.h.
  static void saveEntitiesValidationXml(const std::vector<Entity*>& entities, const std::wstring& path, Status& status);

private:
  static bool succeeds(const std::wstring& line);
  static void givePath(Document*);  // gives the document a path, since commands name documents by their paths
  void fillDocument(Document*, int numAssets, bool withSample, const std::function<void()>& createAsset);
  bool closePass();  // true when a document was closed
  std::vector<Document*> documentsToClose() const;

  UnitTest* m_pTest;
  std::set<int> m_docSessionIdsOpenAtBegin;
  bool m_bDeleteClosedDocuments;
  std::vector<std::wstring> m_closedDocumentPaths;
  bool m_bRunningTestsBefore;
};
}
