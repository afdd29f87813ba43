// An assembly "top" uses "sub", which uses "part". It is opened with its graph, and the results of computing "sub" are
// kept.
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/MemberSet/Samples/MockEntity.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/RelationshipGraph/ComputeCacheMgr.h"
#include "DataModel/RelationshipGraph/ScopedDatabase.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Blob/Blobs.h"
#include "Tests/FailingCall.h"
#include "Tests/TemporaryFolder.h"

#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <future>

namespace Qv {
namespace {
// Checks that computed results survive in a copy of a design that is kept per hash, and that an
// SQLite table records such copies truthfully. The fixture saves three chained designs. A test
// then calls openByGraph(), which opens the assembly as a cloud graph describes it, compute(),
// which puts a marker into the open "sub", and keep(), which hands the assembly to the cache
// manager. restart() closes the documents and reloads the table, so later checks see what reached
// the disk. Pointers set by openByGraph() must not be used after restart(), while the hash stays
// valid for asking the table.
class ComputeCacheMgrTest : public BlobsTest {
protected:
  // A design has to be saved before the next one can reference it, hence the order. The restart at
  // the end leaves nothing open, so the first openByGraph() reads from disk.
  ComputeCacheMgrTest() {
    Document* below = nullptr;
    for (const char* const name : {"part", "sub", "top"}) {
      Document* const document = CloudFolder::create(assetType(), name);
      if (below) CloudFolder::reference(document, below);
      Status status;
      EXPECT_TRUE(document->save(status, nullptr));
      if (name == std::string("sub")) subIdentifier = document->identifier();
      below = document;
    }
    restart();
  }

  // Calling closeAll() alone would leave the rows of the table in memory, a difference that one of
  // the tests relies on.
  void restart() {
    DocumentMgr::get()->impl()->closeAll();
    database->reset();
    database->readDatabase();
  }

  // A failed ASSERT leaves only this function, so callers wrap it in ASSERT_NO_FATAL_FAILURE and
  // don't go on with null pointers. The attribute sits on the relationship from "sub" to "part",
  // and it is "sub" that then needs computing.
  void openByGraph(bool needsCompute) {
    std::vector<Design> below{{.name = "part", .attribute = needsCompute ? "BUComputeNeeded_OAL" : ""}};
    if (isDerived) below.push_back({.name = "source", .type = "eDerived"});
    cloud.publish({"top", {{"sub", below}}});
    const auto graph =
        RelationshipGraphUtility::createRelationshipGraph(CloudFolder::lineageUrn("top"), eComposition::eAsSaved, "");
    // Must precede the open: it gives the nodes the redirected paths, which the document of "sub"
    // is expected to have below.
    RelationshipGraphUtility::repairFilePaths(graph->getRootNode());
    Status status;
    top = DocumentMgr::get()->open(L"", status, graph);
    ASSERT_TRUE(top && status.isOk()) << status.toString().c_str();
    sub = LinkMgr::get(top)->linkInfo(L"sub")->toDocument();
    subNode = graph->getRootNode()->relationships().front()->docNode();
    hash = std::to_wstring(subNode->hash());
    ASSERT_TRUE(sub);
    EXPECT_EQ(sub->path(), subNode->xRefFilePath());
    // The document lives at its copy but remembers the file it was copied from, and its link still
    // names the original of "part".
    EXPECT_EQ(sub->originalPath(), CloudFolder::file("sub"));
    const auto toPart = LinkMgr::get(sub)->linkInfo(L"part");
    EXPECT_EQ(toPart->fullToPath(), CloudFolder::file("part"));
    part = toPart->toDocument();
  }

  Segment* designOfSub() {
    Status status;
    sub->activeAsset()->fullyInitializeIfNeeded(status);
    return sub->activeAsset()->segment(SegmentType::eDesign);
  }
  // A named root plays the part of a result. Marking the asset dirty without a new revision tells
  // it from an edit: keep() accepts this state, but refuses while "part" has an unsaved new
  // revision.
  void compute() {
    designOfSub()->addRoot(MockEntity::make(designOfSub()), "result");
    sub->activeAsset()->markDirty(/*newRevision*/ false);
  }
  bool hasResult() { return static_cast<bool>(designOfSub()->rootEntity("result")); }
  void keep() { ComputeCacheMgr::get()->saveBUComputeResults(top); }
  static std::wstring run(const wchar_t* line) {
    return TextCommandMgr::get()->executeCommandWithoutOutput(line).message;
  }

  CloudFolder cloud;
  ComputeCacheDBHandler* const database = ComputeCacheDBHandler::get();
  boost::uuids::uuid subIdentifier{};
  bool isDerived = false;  // true: "sub" is derived from "source"
  Document *top = nullptr, *sub = nullptr, *part = nullptr;
  std::shared_ptr<DocumentNode> subNode;
  std::wstring hash;
  const std::wstring heading = L"****** Logging ComputeCache database ****** \n\n";
};
}

TEST_F(ComputeCacheMgrTest, ResultsAreThereAfterARestart) {
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  // "sub" needs computing and gets a folder named after the hash of its node, while "part" goes to
  // the plain folder that assemblies share.
  EXPECT_EQ(sub->path(), CloudFolder::folder() + L"/_XRef_/Computed/" + hash + L"/sub_LV1.ovx");
  EXPECT_EQ(part->path(), CloudFolder::folder() + L"/_XRef_/part_LV1.ovx");
  compute();
  keep();
  // Keeping writes to the copy but does not mark the open document as saved.
  EXPECT_TRUE(sub->isDirty(false));

  restart();
  EXPECT_EQ(run(L"ComputeCacheMgr.dump"), heading + L"Hash: " + hash + L", Saved: true\n");
  // The graph no longer asks for a computation, so it is the recorded row that leads to the copy
  // with the results.
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ false));
  EXPECT_TRUE(hasResult());
  EXPECT_EQ(sub->identifier(), subIdentifier);
  {
    // Set to fail the very first call. Since no failure is reported, a second keep() with nothing
    // new has not tried to write.
    const FailingCall anyWrite(1);
    keep();
    EXPECT_FALSE(anyWrite.hasFailed());
  }

  restart();
  EXPECT_EQ(run(L"ComputeCacheMgr.reset"), L"Cache reset finished.");
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ false));
  EXPECT_FALSE(hasResult());
  compute();
  keep();  // keeps nothing: a plain copy is shared with other assemblies
  EXPECT_EQ(run(L"ComputeCacheMgr.dump"), heading);
}

TEST_F(ComputeCacheMgrTest, WhatAnotherThreadComputesIsKeptLater) {
  AppLogMgr::receiver([](const AppLogMgr::Entry&) {});
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  compute();
  // The two promises fix the order: keep() runs after the worker has taken over the transaction
  // manager of "sub" and before it gives it back. Without them the first check would depend on
  // timing.
  std::promise<void> hasIt, mayEnd;
  const auto worker = std::async(std::launch::async, [&] {
    const TransactionUtil::TxnMgrThreadScope owner(sub->transactionMgr());
    hasIt.set_value();
    mayEnd.get_future().wait();
  });
  hasIt.get_future().wait();
  keep();
  EXPECT_FALSE(database->isBUComputeSaved(hash));
  mayEnd.set_value();
  worker.wait();
  keep();
  EXPECT_TRUE(database->isBUComputeSaved(hash));
  AppLogMgr::receiver({});
}

TEST_F(ComputeCacheMgrTest, ACopyThatIsMadeAnewHasNoResults) {
  // The files change without a new version; "" stands for a missing copy.
  for (const std::string changed : {"", "sub", "part"}) {
    SCOPED_TRACE(changed);
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    compute();
    // Both paths are taken while "sub" is open, because the restart below closes it.
    const std::filesystem::path original = ToHString(CloudFolder::file(changed)), copy = ToHString(sub->path());
    // The file changes after the computation but before keep(). The copy is thus written later
    // than the change, and the next open must still see that its contents are older.
    if (!changed.empty()) last_write_time(original, std::filesystem::file_time_type::clock::now());
    keep();
    restart();
    EXPECT_TRUE(database->isBUComputeSaved(hash));
    if (changed.empty()) remove(copy);
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    EXPECT_FALSE(hasResult());
    restart();
    // Asked after another reload, so the row must have gone from the file and not just from
    // memory.
    EXPECT_FALSE(database->isBUComputeSaved(hash));
  }
}

// A derived design keeps what it has taken from its source. It opens the source only when that is needed.
TEST_F(ComputeCacheMgrTest, ResultsOutliveASourceThatIsNewer) {
  Status status;
  Document *const derived = DocumentMgr::get()->open(CloudFolder::file("sub"), status, nullptr),
                  *const source = CloudFolder::create(assetType(), "source");
  EXPECT_TRUE(source->save(status, nullptr));
  std::wstring name = L"source";
  derived->activeAsset()->addAssetRef(source->activeAsset(), name, LinkInfo::ELinkType::eDerived,
                                      LinkInfo::EPathType::eRelative);
  derived->activeAsset()->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(derived->save(status, nullptr)) << status.toString();
  restart();
  // One second ahead makes the source newer than anything saved before. For "part" a newer file
  // costs the results, but a derived design doesn't follow its source.
  last_write_time(std::filesystem::path(ToHString(CloudFolder::file("source"))),
                  std::filesystem::file_time_type::clock::now() + std::chrono::seconds(1));
  isDerived = true;
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  compute();
  keep();
  restart();
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  EXPECT_TRUE(hasResult());
}

TEST_F(ComputeCacheMgrTest, ACopyThatIsMadeAnewLosesTheRowOfAnotherInstance) {
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  const std::filesystem::path copy = ToHString(sub->path());
  restart();
  EXPECT_FALSE(database->isBUComputeSaved(hash));
  // The row is written through a separate connection after the handler has read the table, so the
  // handler doesn't know of it. The plain CREATE TABLE would fail if opening the assembly had
  // already made the table.
  const std::string sql =
      "CREATE TABLE ComputeCacheTab (Hash TEXT PRIMARY KEY, Saved INTEGER DEFAULT 0);"
      "INSERT INTO ComputeCacheTab VALUES ('" +
      ToHString(hash) + "', 1)";
  ASSERT_TRUE(SQLite::ScopedDatabase(ComputeCacheDBHandler::databasePath(), {}).execute(sql.c_str()));
  // Without its copy "sub" has to be copied again, and that must delete the row in the file even
  // though memory shows none.
  remove(copy);
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  restart();
  EXPECT_FALSE(database->isBUComputeSaved(hash));
}

TEST_F(ComputeCacheMgrTest, ADamagedDatabaseIsReplaced) {
  AppLogMgr::receiver([](const AppLogMgr::Entry&) {});
  const std::filesystem::path file = ComputeCacheDBHandler::databasePath().string();
  create_directories(file.parent_path());
  std::ofstream(file).flush();
  // A file cut to nothing, to its header, and to the page that describes the table.
  for (const int wholeBytes : {0, 100, 4096})
    for (const bool beforeTheOpen : {true, false}) {
      SCOPED_TRACE(std::to_string(wholeBytes) + (beforeTheOpen ? " before" : " after"));
      const auto damage = [&] {
        database->reset();  // waits for the load
        // An fstream opens without cutting the file, so the first wholeBytes bytes stay as the
        // previous pass left them, and the rest up to 12288 is overwritten. For 100 that means
        // 12188 times "x" behind an intact header.
        std::fstream(file).seekp(wholeBytes) << std::string(3 * 4096 - wholeBytes, 'x');
        database->readDatabase();
      };
      // The database lies beside the folders of the hashes. In the first pass the hash is still
      // empty and the path would name that whole folder, hence the check.
      if (!hash.empty()) remove_all(file.parent_path() / hash);
      if (beforeTheOpen) damage();
      ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
      if (!beforeTheOpen) damage();
      compute();
      keep();
      restart();
      EXPECT_TRUE(database->isBUComputeSaved(hash));
    }
  AppLogMgr::receiver({});
}

TEST_F(ComputeCacheMgrTest, ADatabaseThatTakesNoRowsIsReplaced) {
  AppLogMgr::receiver([](const AppLogMgr::Entry&) {});
  // Either damage leaves a file that opens and can be read, so the trouble shows when a row is to
  // be changed.
  const std::function<void(const std::filesystem::path&)> damages[] = {
      [](const std::filesystem::path& file) {
        std::fstream(file).seekp(18).put(9);
      },  // a file of a later version, which this program may only read
      [](const std::filesystem::path& file) {
        SQLite::ScopedDatabase database(file.string(), {});
        EXPECT_TRUE(database.execute("ALTER TABLE ComputeCacheTab RENAME COLUMN Saved TO Kept"));
      }};
  for (const auto& damage : damages) {
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    compute();
    keep();
    restart();
    damage(ComputeCacheDBHandler::databasePath().string());
    const std::filesystem::path original = ToHString(CloudFolder::file("sub"));
    // A nanosecond is enough to make the copy outdated, so times must be compared exactly and not
    // rounded. Copying anew then has to touch the row in the damaged table.
    last_write_time(original, last_write_time(original) + std::chrono::nanoseconds(1));
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    compute();
    keep();
    restart();
    EXPECT_TRUE(database->isBUComputeSaved(hash));
    // Makes the copy outdated once more, so the next pass starts with a fresh one and not with
    // these results.
    last_write_time(original, last_write_time(original) + std::chrono::nanoseconds(1));
  }
  AppLogMgr::receiver({});
}

TEST_F(ComputeCacheMgrTest, BlobsAreKeptWithTheResults) {
  Images expected{{"inside", "1"}, {"outside", "2"}};
  Document* const original = open(CloudFolder::file("sub"));
  addNote(original->activeAsset(), "inside", "1", /*external*/ false);
  addNote(original->activeAsset(), "outside", "2", /*external*/ true);
  save(original);
  // The first pass keeps a document whose design was not loaded beforehand, the second one that
  // has gained an external blob of its own.
  for (const bool isLoaded : {false, true}) {
    database->reset();  // waits for the load
    std::filesystem::remove_all(ToHString(CloudFolder::folder() + L"/_XRef_/Computed"));
    restart();
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    if (isLoaded) {
      designOfSub();
      addNote(sub->activeAsset(), "result", expected["result"] = "3", /*external*/ true);
    }
    keep();
    // Loading after keep() shows that the open document can still reach its blobs once its copy
    // has been written.
    designOfSub();
    EXPECT_EQ(contents(sub).at("inside"), "1");
    restart();
    EXPECT_TRUE(database->isBUComputeSaved(hash));
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ false));
    designOfSub();
    EXPECT_EQ(contents(sub), expected);
    restart();
  }
  // The blob added in the second pass belongs to the computed copy alone; the original file must
  // not have it.
  expected.erase("result");
  EXPECT_EQ(contents(CloudFolder::file("sub")), expected);
}

TEST_F(ComputeCacheMgrTest, AFailedWriteRecordsNothingFalse) {
  AppLogMgr::receiver([](const AppLogMgr::Entry&) {});
  int failures = 0;
  // Each pass lets a later call fail, until one pass ends without a failure. If keep() made 5 such
  // calls, passes 1 to 5 would fail once each and pass 6 would end the loop.
  for (int call = 1;; ++call) {
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    compute();
    bool hasFailed = false;
    {
      Alerts alerts;
      const FailingCall failing(call);
      keep();
      hasFailed = failing.hasFailed();
    }
    const bool wasRecorded = database->isBUComputeSaved(hash);
    restart();
    // Memory and file must agree after a failure, whichever way it went.
    EXPECT_EQ(database->isBUComputeSaved(hash), wasRecorded);
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    // A failed call may still leave a recorded row, but then the results have to be there. The
    // reverse, results without a row, is harmless and allowed.
    EXPECT_TRUE(!wasRecorded || hasResult()) << call;
    failures += !wasRecorded;
    restart();
    // Leaves before the clean-up, so the row of the undisturbed pass is there for the last check.
    if (!hasFailed) break;
    database->reset();  // waits for the load
    std::filesystem::remove_all(ToHString(CloudFolder::folder() + L"/_XRef_/Computed"));
    restart();
  }
  AppLogMgr::receiver({});
  EXPECT_GE(failures, 3);
  EXPECT_TRUE(database->isBUComputeSaved(hash));
}

TEST_F(ComputeCacheMgrTest, WaitsForAnotherConnection) {
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  const auto whileLocked = [](const char* sql, const std::function<void()>& work) {
    SQLite::ScopedDatabase other(ComputeCacheDBHandler::databasePath(), {});
    ASSERT_TRUE(other.execute(sql));
    // The future of std::async waits in its destructor, and it is destroyed before "other", so the
    // connection outlives the COMMIT. The work runs meanwhile and has to wait about 250 ms for the
    // lock.
    const auto release = std::async(std::launch::async, [&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(250));
      EXPECT_TRUE(other.execute("COMMIT"));
    });
    work();
  };
  // When keep() gets the lock, the table already exists with rows of others. The row with a NULL
  // hash must not upset the later load, and it doesn't appear in the expected text.
  whileLocked(
      "BEGIN IMMEDIATE; CREATE TABLE ComputeCacheTab (Hash TEXT PRIMARY KEY, Saved INTEGER DEFAULT 0);"
      "INSERT INTO ComputeCacheTab VALUES ('0', 0), (NULL, 1)",
      [&] { keep(); });
  // An exclusive lock also holds up reading, so here it is the load that has to wait.
  whileLocked("BEGIN EXCLUSIVE", [&] {
    restart();
    EXPECT_EQ(database->toString(), heading + L"Hash: 0, Saved: false\nHash: " + hash + L", Saved: true\n");
  });
}

TEST_F(ComputeCacheMgrTest, WithoutACloudCacheNothingIsTouched) {
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  compute();
  const TemporaryFolder users;
  create_directory(users.path() / "temp");
  const auto formerFolder = std::filesystem::current_path();
  const auto cloudCache = PathInfo::cloudCacheDirectory();
  // With no cache directory, a path built from it would be relative and land in the current
  // folder. Moving to an empty user folder makes such stray files visible: just "temp" may be
  // found there.
  current_path(users.path());
  PathInfo::useCloudCacheDirectory({});
  keep();
  const auto withoutFiles = CloudFolder::graphOf({"a", {{"b", {{.name = "c", .attribute = "BUComputeNeeded_OAL"}}}}});
  withoutFiles->getRootNode()->relationships().front()->docNode()->filePath(L"");
  RelationshipGraphUtility::repairFilePaths(withoutFiles->getRootNode());
  // Both settings affect the whole process, so they are restored before the checks and before the
  // temporary folder is removed.
  PathInfo::useCloudCacheDirectory(cloudCache);
  current_path(formerFolder);
  EXPECT_TRUE(users.files() == 1 && exists(users.path() / "temp"));
  EXPECT_FALSE(database->isBUComputeSaved(hash));
}

TEST_F(ComputeCacheMgrTest, OneNodeIsRedirectedByItsNeedAlone) {
  const auto root = CloudFolder::graphOf({"top", {{"sub", {{"part"}}}, {"part", {}, 1, "eDerived"}}})->getRootNode();
  RelationshipGraphUtility::repairFilePaths(root);
  const auto toSub = root->relationships().front();
  const auto node = toSub->docNode();
  const std::wstring plain = CloudFolder::folder() + L"/_XRef_/sub_LV1.ovx";
  EXPECT_EQ(formatText(L"%1% %2% %3%", toSub->fromPath(), toSub->resolvedToPath(), toSub->status()),
            CloudFolder::file("top") + L" " + plain + L" 1");
  // "part" is referenced here as a derivation source, and such a node gets no redirected path.
  EXPECT_EQ(root->relationships().back()->docNode()->xRefFilePath(), L"");

  std::filesystem::remove(ToHString(plain));
  EXPECT_EQ(RelationshipGraphUtility::redirectForReference(node), plain);
  EXPECT_TRUE(std::filesystem::exists(ToHString(plain)));
  // Once the attribute is added, opening this one node leads to the folder of its hash, with no
  // further repair of the whole graph.
  node->relationships().front()->addAttribute("BUComputeNeeded_OAL", L"true");
  Status status;
  const Document* const opened = DocumentMgr::get()->openForReference(node->filePath(), status, node);
  ASSERT_TRUE(opened) << status.toString().c_str();
  EXPECT_EQ(RelationshipGraphUtility::getRGHashFromFilePath(opened->path()), std::to_wstring(node->hash()));
}

TEST_F(ComputeCacheMgrTest, ResultsOfAnOlderPartAreNotTakenForThoseOfAnotherProgram) {
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  compute();
  // Meanwhile another program saves the part and keeps its own results.
  const std::filesystem::path original = ToHString(CloudFolder::file("part")), copy = ToHString(sub->path()),
                              theirs = copy.string() + ".new";
  last_write_time(original, std::filesystem::file_time_type::clock::now());
  copy_file(copy, theirs);
  // Their copy bears the time of the changed part, so by its time it counts as current. Ours was
  // computed with the former part and must not pass for it.
  last_write_time(theirs, last_write_time(original));
  rename(theirs, copy);
  keep();
  restart();
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ false));
  EXPECT_FALSE(hasResult());
}

TEST_F(ComputeCacheMgrTest, ACopyThatAnotherProgramMakesAnewHasNoResults) {
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  compute();
  const std::filesystem::path original = ToHString(CloudFolder::file("sub")), copy = ToHString(sub->path());
  last_write_time(original, std::filesystem::file_time_type::clock::now());
  keep();
  // Just the documents are closed, so the handler goes into the next open with the rows it had in
  // memory.
  DocumentMgr::get()->impl()->closeAll();
  copy_file(original, copy, std::filesystem::copy_options::overwrite_existing);
  // With equal times the copy looks up to date and gives no reason to copy again, yet it holds no
  // results. The row must go all the same.
  last_write_time(copy, last_write_time(original));
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  EXPECT_FALSE(database->isBUComputeSaved(hash));
}

TEST_F(ComputeCacheMgrTest, ResultsOfUnsavedEditsAreNotKept) {
  const ReferenceSpecificVersionSwitch partsAreEditedInPlace(false);
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  compute();
  // The results may depend on an edit that no file holds yet. After the save the same results are
  // kept without computing again.
  part->activeAsset()->markDirty(/*newRevision*/ true);
  keep();
  EXPECT_FALSE(database->isBUComputeSaved(hash));
  save(part);
  keep();
  EXPECT_TRUE(database->isBUComputeSaved(hash));
}

TEST_F(ComputeCacheMgrTest, ResultsWithoutAMissingPartAreNotKept) {
  Document *const original = open(CloudFolder::file("sub")), *const plate = CloudFolder::create(assetType(), "plate");
  save(plate);
  original->activeAsset()->addAssetRef(plate->activeAsset(), LinkInfo::ELinkType::eAssociative,
                                       LinkInfo::EPathType::eRelative);
  original->activeAsset()->markDirty(/*newRevision*/ true);
  save(original);
  const std::filesystem::path file = ToHString(CloudFolder::file("plate")), elsewhere = file.string() + ".away";
  // The first pass opens "sub" while the file of "plate" is away, the second after it has come
  // back. The published graph never mentions "plate", so its absence has to be noticed from the
  // links of the document.
  for (const bool isMissing : {true, false}) {
    restart();
    isMissing ? rename(file, elsewhere) : rename(elsewhere, file);
    ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
    compute();
    keep();
    EXPECT_EQ(database->isBUComputeSaved(hash), !isMissing);
  }
}

// A crash of the machine can leave a damaged copy, since only copies with results wait for the disk.
TEST_F(ComputeCacheMgrTest, ADamagedCopyIsMadeAnew) {
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
  const std::filesystem::path copy = ToHString(sub->path());
  restart();
  const auto time = last_write_time(copy);
  std::ofstream(copy).flush();
  // With its old time the emptied copy looks current, so comparing times can't reveal the damage;
  // the failing open does.
  last_write_time(copy, time);
  const Alerts alerts;  // the first attempt raises an alert
  ASSERT_NO_FATAL_FAILURE(openByGraph(/*needsCompute*/ true));
}
}
