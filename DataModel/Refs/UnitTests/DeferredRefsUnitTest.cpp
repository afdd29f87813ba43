// Each sample document has a top manager with a manager and a worker, who observes the top manager. The tests also give
// the first top manager employees in other assets, behind derived references, which an open doesn't follow.
#include "DataModel/Refs/UnitTests/DeferredRefsUnitTest.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/PeopleSamples.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "DataModel/entity/IEntityObserver.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/Files.h"

namespace Qv {
namespace {
using LinkMgmtType::ELinkType;
using LinkMgmtType::EPathType;
using Employees = std::vector<StrongRef<Employee>>;

std::wstring deferredRefsFile(const wchar_t* name) { return TestScratchFile(name, /*startClean*/ true, false); }

// True only when both parts hold. To show that an asset is not loaded, openIntraDocData therefore
// tests each part by itself: the negation of this function would pass with just one of them
// missing.
bool isDesignLoaded(const Asset* asset) {
  return asset->fullyInitialized() && asset->segment(SegmentType::eDesign)->isBulkLoaded();
}

// The check for two employees is what lets directWorkerOf use index 1 without a test of its own.
StrongRef<Manager> topManagerOf(const Asset* asset) {
  QV_REQUIRE(asset && asset->segment(SegmentType::eDesign));
  StrongRef<Manager> manager = asset->segment(SegmentType::eDesign)->rootEntity(PeopleSamples::topManagerRoot);
  QV_REQUIRE(manager && manager->manages().size() >= 2);
  return manager;
}

// The sample lists the manager first and the worker second. addEmployee appends behind them, so
// index 1 remains the asset's own worker.
StrongRef<Employee> directWorkerOf(const Asset* asset) { return topManagerOf(asset)->manages()[1]; }

// One call must set both directions of the relation. An employee taken from another asset also
// stays in the list of the top manager there, and the later calls of directWorkerOf for that asset
// count on this.
void addEmployee(const Asset* asset, const StrongRef<Employee>& employee) {
  const StrongRef<Manager> manager = topManagerOf(asset);
  manager->addManages(employee);
  QV_ASSERT(manager->manages().back() == employee);
  QV_ASSERT(employee->managedBy() == manager);
}

// One letter for each employee of the top manager tells whether the employee is loaded.
std::string statesOf(const Employees& employees) {
  // 'l' is loaded and direct, 'w' is waiting: null, pending and not loaded. A mixture gives '?',
  // which no expected string contains, so the comparison fails. isNotNull has to come first,
  // because this look turns a pending reference into a direct one when its entity is in memory,
  // and only then does isXSeg give the current state.
  std::string states;
  for (const StrongRef<Employee>& employee : employees) {
    if (employee.isNotNull())
      states += employee.isTargetLoaded() && !employee.isXSeg() ? 'l' : '?';
    else
      states += !employee.isTargetLoaded() && employee.isXSeg() ? 'w' : '?';
  }
  return states;
}

// The observers must be the direct workers of these assets, in this order and with no others:
// std::equal with both ends given also fails when the lengths differ.
bool isObservedByWorkersOf(const Asset* asset, const std::vector<const Asset*>& assets) {
  std::vector<IEntityObserver*> observers;
  topManagerOf(asset)->entityObservers(observers);
  return std::equal(observers.begin(), observers.end(), assets.begin(), assets.end(),
                    [](const IEntityObserver* observer, const Asset* home) {
                      return observer == directWorkerOf(home)->query<IEntityObserver>();
                    });
}

// Loads through a copy of the reference, so the one in the manager's list is not touched. That one
// becomes direct at the next look, for example in statesOf, because the entity is in memory by
// then.
void loadEmployee(StrongRef<Employee> employee) {
  Status status;
  employee.loadTarget(status);
  QV_ASSERT(status.isOk());
  QV_REQUIRE(employee.isNotNull() && employee.isTargetLoaded());
}

Document* createSampleDocument(UnitTestUtils& utils, const std::wstring& path, unsigned assets) {
  Document* const document = utils.createDocument("OrvidaAssetType", path, assets, /*withSample*/ true);
  QV_REQUIRE(document && document->assets() == assets);
  return document;
}

void saveChanged(UnitTestUtils& utils, Asset* asset) {
  asset->markDirty(/*newRevision*/ true);
  QV_ASSERT(utils.saveDocument(asset->document()));
}

// Compares the number of documents before and after instead of expecting zero, so that documents
// which were open before the test and stay open don't matter.
void closeDocuments(UnitTestUtils& utils, unsigned expected) {
  const unsigned open = DocumentMgr::get()->documents();
  utils.closeAllOpenedDocuments();
  QV_ASSERT(DocumentMgr::get()->documents() == open - expected);
}

// Makes one document. Its first asset requires the second and derives from the third.
void createIntraDocData(UnitTestUtils& utils, const std::wstring& path) {
  Document* const document = createSampleDocument(utils, path, 3);
  Asset *const first = document->asset(0u), *const required = document->asset(1), *const derived = document->asset(2);
  document->activeAsset(first);
  QV_REQUIRE(first->addAssetRef(required, ELinkType::eRequired, EPathType::eAbsolute));
  QV_REQUIRE(first->addAssetRef(derived, ELinkType::eDerived, EPathType::eAbsolute));
  // With the two sample employees, the list becomes: 0 own manager, 1 own worker, 2 top manager of
  // the required asset, 3 top manager and 4 worker of the derived asset. The strings and indexes
  // in the tests depend on this order.
  addEmployee(first, topManagerOf(required));
  addEmployee(first, topManagerOf(derived));
  addEmployee(first, directWorkerOf(derived));
  saveChanged(utils, first);
  closeDocuments(utils, 1);
}

// Makes documents, each of which derives from the next. With three, the first top manager also refers passively to the
// last.
void createInterDocData(UnitTestUtils& utils, const std::vector<std::wstring>& paths) {
  std::vector<Asset*> assets;
  for (const std::wstring& path : paths) {
    Status status;
    QV_ASSERT(writeFileAside(path, ToHString(path), status));  // the first save replaces a file that is no package
    assets.push_back(createSampleDocument(utils, path, 1)->asset(0u));
    saveChanged(utils, assets.back());
  }
  // The last document gets no link. With three documents, 0 derives from 1 and 1 from 2. Writing i
  // + 1 on the left also avoids the wrap of size() - 1 for an empty list.
  for (std::size_t i = 0; i + 1 < assets.size(); ++i) {
    QV_REQUIRE(assets[i]->addAssetRef(assets[i + 1], ELinkType::eDerived, EPathType::eRelative));
    addEmployee(assets[i], topManagerOf(assets[i + 1]));
  }
  // Added after the loop, so it comes last: the first top manager has four employees, the last two
  // of them from the second document, and a second one in a chain of three has three.
  addEmployee(assets[0], directWorkerOf(assets[1]));
  QV_ASSERT(isObservedByWorkersOf(assets[0], {assets[0], assets[1]}));
  if (assets.size() == 3) topManagerOf(assets[0])->managedBy(topManagerOf(assets[2]));
  // Goes from last to first, so each document is saved after the one it derives from.
  for (auto asset = assets.rbegin(); asset != assets.rend(); ++asset) saveChanged(utils, *asset);
  closeDocuments(utils, paths.size());
}

// These open the documents and return the first asset, whose derived employees are not loaded yet.
Asset* openIntraDocData(UnitTestUtils& utils) {
  const std::wstring path = deferredRefsFile(L"TestIntraDoc0.dat");
  createIntraDocData(utils, path);
  const Document* const document = utils.openDocument(path, /*fullyInitialize*/ true);
  QV_REQUIRE(document && document->assets() == 3);
  Asset* const asset = document->asset(0u);
  QV_REQUIRE(asset->refdAssets() == 2);
  QV_REQUIRE(asset->refdAsset(0) == document->asset(1) && asset->refdAsset(1) == document->asset(2));
  // The open follows the required link but not the derived one. The derived asset exists, since it
  // is part of the same document, but it is neither initialized nor is its design segment loaded.
  QV_ASSERT(isDesignLoaded(asset) && isDesignLoaded(asset->refdAsset(0)));
  QV_ASSERT(!asset->refdAsset(1)->fullyInitialized());
  QV_ASSERT(!asset->refdAsset(1)->segment(SegmentType::eDesign)->isBulkLoaded());
  QV_REQUIRE(statesOf(topManagerOf(asset)->manages()) == "lllww");
  // The worker of the derived asset observes this manager too, but is missing here until he is
  // loaded. checkLoaded then expects him as the second observer.
  QV_ASSERT(isObservedByWorkersOf(asset, {asset}));
  return asset;
}

Asset* openInterDocData(UnitTestUtils& utils, std::size_t documents) {
  std::vector<std::wstring> paths;
  for (const wchar_t* const name : {L"TestInterDoc0.dat", L"TestInterDoc1.dat", L"TestInterDoc2.dat"})
    if (paths.size() < documents) paths.push_back(deferredRefsFile(name));
  createInterDocData(utils, paths);
  const unsigned openBefore = DocumentMgr::get()->documents();
  const Document* const document = utils.openDocument(paths[0], /*fullyInitialize*/ true);
  QV_REQUIRE(document && document->assets() == 1);
  QV_ASSERT(DocumentMgr::get()->documents() == openBefore + 1);
  Asset* const asset = document->asset(0u);
  // The link is known, but its asset is null as long as the other document is closed. Within one
  // document the asset is there from the start.
  QV_REQUIRE(asset->refdAssets() == 1 && asset->refdAsset(0) == nullptr);
  QV_REQUIRE(statesOf(topManagerOf(asset)->manages()) == "llww");
  QV_ASSERT(isObservedByWorkersOf(asset, {asset}));
  return asset;
}

// Checks what is loaded once one of the waiting employees has been loaded, and with it the derived asset.
void checkLoaded(const Asset* asset) {
  // The derived link was added last. It is number 1 of two within one document, and number 0 of
  // one between documents.
  const Asset* const derived = asset->refdAsset(asset->refdAssets() - 1);
  QV_REQUIRE(derived && isDesignLoaded(derived));
  const Employees employees = topManagerOf(asset)->manages();
  // Only one employee was asked for, but the load brings in the whole design segment, so the other
  // waiting one must have turned to 'l' as well.
  QV_ASSERT(statesOf(employees) == std::string(employees.size(), 'l'));
  // The last two employees are the derived ones in both kinds of data: 3 and 4 of five, or 2 and 3
  // of four.
  QV_ASSERT(employees[employees.size() - 2] == topManagerOf(derived));
  QV_ASSERT(employees.back() == directWorkerOf(derived));
  QV_ASSERT(isObservedByWorkersOf(asset, {asset, derived}));
}

// Checks that an undo unloads nothing, and leaves the subscription that the load has restored.
void checkUndoOfLoad(const Asset* asset, std::size_t employee) {
  TransactionMgr* const mgr = asset->transactionMgr();
  const StrongRef<Manager> manager = topManagerOf(asset);
  mgr->start(L"Force Load Refd Asset", L"TextCommand", Change::EChangeType(0), {}, {});
  const EntityChange change(manager.target(), DataChange::eNone);
  // The load runs between start and commit, so the undo and redo below cover a transaction in
  // which it took place.
  loadEmployee(manager->manages()[employee]);
  mgr->commit(/*handOverChildren*/ false);
  checkLoaded(asset);
  mgr->undo(nullptr);
  checkLoaded(asset);
  mgr->redo(nullptr);
  checkLoaded(asset);
}
}

void TestdeferredRefsIntraDocCrossAssetBinary::run() {
  // The files must outlast their documents, because the data is saved and closed first and then
  // opened again from the same path.
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const Asset* const asset = openIntraDocData(utils);
  loadEmployee(topManagerOf(asset)->manages()[4]);
  checkLoaded(asset);
}

void TestdeferredRefsIntraDocUndoRedo::run() {
  if (!TransactionOptionGroup::transactionEnable()) return;
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  checkUndoOfLoad(openIntraDocData(utils), 4);
}

void TestdeferredRefsInterDocBinary::run() {
  const ReferenceSpecificVersionSwitch noCopies(false);
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const Asset* const asset = openInterDocData(utils, 2);
  // Asks for the top manager of the second document; the test within one document asks for the
  // worker. Either way checkLoaded expects both.
  loadEmployee(topManagerOf(asset)->manages()[2]);
  checkLoaded(asset);
}

void TestdeferredRefsInterDocUndoRedo::run() {
  if (!TransactionOptionGroup::transactionEnable()) return;
  const ReferenceSpecificVersionSwitch noCopies(false);
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const unsigned openBefore = DocumentMgr::get()->documents();
  const Asset* const asset = openInterDocData(utils, 2);
  checkUndoOfLoad(asset, 2);
  // One document was opened by the test and one by the load. Undo and redo have neither closed the
  // second nor opened it again.
  QV_ASSERT(DocumentMgr::get()->documents() == openBefore + 2);
  QV_ASSERT(DocumentMgr::get()->document(openBefore + 1) == asset->refdAsset(0)->document());
}

void TestdeferredRefsInterThreeDocsBinary::run() {
  const ReferenceSpecificVersionSwitch noCopies(false);
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const unsigned openBefore = DocumentMgr::get()->documents();
  const Asset* const first = openInterDocData(utils, 3);
  // A passive reference across documents waits like a strong one, and copying it loads nothing.
  PassiveRef<Manager> lastManager = topManagerOf(first)->managedBy();
  QV_ASSERT(lastManager.isXSeg() && lastManager.isNull() && !lastManager.isTargetLoaded());

  loadEmployee(topManagerOf(first)->manages()[2]);
  checkLoaded(first);
  // The load goes one step along the chain only: the second document is open, while its own link
  // to the third is still null and its third employee still waits.
  QV_ASSERT(DocumentMgr::get()->documents() == openBefore + 2);
  const Asset* const second = first->refdAsset(0);
  QV_REQUIRE(second->refdAssets() == 1 && second->refdAsset(0) == nullptr);
  QV_REQUIRE(statesOf(topManagerOf(second)->manages()) == "llw");

  Status status;
  lastManager.loadTarget(status);
  QV_ASSERT(status.isOk() && lastManager.isNotNull() && lastManager.isTargetLoaded());
  loadEmployee(topManagerOf(second)->manages()[2]);
  // The passive reference and the employee of the second manager both lead to the third document.
  // The count shows that it was opened only once, and the last check that both arrive at the same
  // entity.
  QV_ASSERT(DocumentMgr::get()->documents() == openBefore + 3);
  QV_REQUIRE(second->refdAssets() == 1 && second->refdAsset(0));
  QV_ASSERT(isDesignLoaded(second->refdAsset(0)));
  QV_ASSERT(lastManager == topManagerOf(second->refdAsset(0)));
}
}
