/*
 * Drives real documents and their assets through creation, change, locking, closing, deletion,
 * naming and parenthood, and checks both the resulting state and the events sent on the way.
 * Recorder turns those events into one string, so a single comparison covers which events came, in
 * which order and with which timing. Tests create documents through the DocumentsTest fixture and
 * look them up again in the shared DocumentMgr, which is how they tell an open document from a
 * closed one. Two tests need more than one thread or process, since they cover a close that has to
 * wait and an application that ends.
 */
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DelayDocumentClosing.h"
#include "DataModel/Document/DocumentLocker.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Objects/Operations.h"
#include "Tests/DataModel/Documents.h"

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

namespace Qv {
namespace {
// Writes down each event, with its timing and the state of the document at that moment.
class Recorder : public DocumentEventSite, public AssetEventSite {
public:
  // The event sources are shared by the whole process and are given a bare pointer, so the
  // destructor has to take back both subscriptions.
  Recorder() {
    DocumentEventSource::get()->subscribe(this);
    AssetEventSource::get()->subscribe(this);
  }
  ~Recorder() override {
    DocumentEventSource::get()->unsubscribe(this);
    AssetEventSource::get()->unsubscribe(this);
  }
  // Empties the text as it returns it, so each expectation sees just the events since the previous
  // call.
  std::string take() { return std::exchange(m_text, {}); }

private:
  // The timing is written as its number, 1 for before and 2 for after: "created2 " is a document
  // that has been created. The trailing space separates events and is part of the expected
  // strings.
  void add(const char* name, const Event* event, const std::string& more = {}) {
    m_text += name + std::to_string(event->timing()) + more + " ";
  }
  // An event sent before the change has the old state on both sides, as in "change1(Clean>Clean)";
  // the one sent after it shows the step, as in "change2(Clean>Smudge)".
  static std::string change(const DocumentChangeEvent* event) {
    return "(" + ToHString(Utility::ChangeTypeToString(event->beforeChange())) + ">" +
           ToHString(Utility::ChangeTypeToString(event->afterChange())) + ")";
  }
  void documentCreated(DocumentEvent* event) override { add("created", event); }
  // Adds "(open)" if the event still counts its document as valid. The expected text is a plain
  // "closed1", so the document must already be invalid for listeners at this point.
  void documentClosed(DocumentEvent* event) override { add("closed", event, event->isValid() ? "(open)" : ""); }
  void documentRenamed(DocumentEvent* event) override { add("renamed", event); }
  void onDocumentChange(DocumentChangeEvent* event) override { add("change", event, change(event)); }
  void documentDirtyFlagChanging(DocumentChangeEvent* event) override { add("dirty", event); }
  void documentLineageIdChanged(DocLineageIdChangeEvent* event) override { add("lineage", event); }
  void assetCreated(AssetEvent* event) override { add("assetCreated", event); }
  void assetClosing(AssetEvent* event) override { add("assetClosing", event); }
  void assetDeleting(AssetEvent* event) override { add("assetDeleting", event); }
  void assetHalfOpened(AssetEvent* event) override { add("assetHalfOpened", event); }
  void assetActivated(AssetEvent* event) override { add("assetActivated", event); }

  std::string m_text;
};

using DocumentTest = DocumentsTest;
}

TEST_F(DocumentTest, NewDocumentsAreCleanAndHaveOneActiveAsset) {
  Recorder events;
  Document* const document = createDocument();
  // The first asset is announced before its document, so a listener to assetCreated hears of an
  // asset whose document has not been announced yet.
  EXPECT_EQ(events.take(), "assetCreated2 created2 ");
  EXPECT_FALSE(document->isDirty(true) || document->isSmudge() || document->isOnDisk());
  EXPECT_EQ(document->path(), L"");
  EXPECT_EQ(document->displayName(), L"Untitled");
  // A new document begins its own lineage, with its identifier as text.
  EXPECT_EQ(document->lineageId(), fromUuid(document->identifier()));
  ASSERT_EQ(document->assets(), 1u);
  Asset* const asset = document->asset(0u);
  EXPECT_EQ(document->activeAsset(), asset);
  std::string kinds;
  // Joins the type numbers in index order, so the check covers the order of the segments as well
  // as their presence.
  for (unsigned i = 0; i < asset->segments(); ++i)
    kinds += std::to_string(asset->segment(i)->segmentType()->velkornType());
  EXPECT_EQ(kinds, "15624");
  EXPECT_TRUE(asset->isTransacting());
  EXPECT_EQ(DocumentMgr::get()->document(document->identifier(), 0), std::pair(1u, document));

  EXPECT_TRUE(document->close());
  // The asset closes after its document has been announced as closed.
  EXPECT_EQ(events.take(), "closed1 assetClosing2 ");
}

TEST_F(DocumentTest, ChangesAreAnnouncedAndReachTheAssets) {
  Document* const document = createDocument();
  Asset* const asset = document->activeAsset();
  // Gives the document first and its asset second: "Smudge/Clean" is a smudged document with a
  // clean asset.
  const auto state = [&] {
    return ToHString(Utility::ChangeTypeToString(document->changeType()) + L"/" +
                     Utility::ChangeTypeToString(asset->changeType()));
  };
  // The last two flags tell whether the change must give the document a new current version and
  // the asset a new revision.
  struct Case {
    const char* name;
    std::function<void()> change;
    const char* state;
    const char* events;
    bool newVersion;
    bool newRevision;
  };
  Recorder events;
  for (const Case& c : {
           // The rows build on each other, each starting from the state that the one before left,
           // so their order matters. A change of the asset also reaches the document, but a smudge
           // of the document alone stays there. Marking a dirty asset as dirty again sends just
           // "dirty2", and a smudge cannot lower Dirty. Clearing Dirty keeps the version, while
           // clearing a smudge gives a new one.
           Case{"smudge", [&] { asset->markSmudge(); }, "Smudge/Smudge", "change1(Clean>Clean) change2(Clean>Smudge) ",
                false, false},
           Case{"dirty", [&] { asset->markDirty(true); }, "Dirty/Dirty",
                "change1(Smudge>Smudge) dirty2 change2(Smudge>Dirty) ", true, true},
           Case{"again", [&] { asset->markDirty(false); }, "Dirty/Dirty", "dirty2 ", false, false},
           Case{"no way down", [&] { asset->markSmudge(); }, "Dirty/Dirty", "", false, false},
           Case{"clear", [&] { document->clearChange(false); }, "Clean/Clean",
                "change1(Dirty>Dirty) change2(Dirty>Clean) ", false, false},
           Case{"smudge document", [&] { document->markChange(EChangeType::eSmudge, false); }, "Smudge/Clean",
                "change1(Clean>Clean) change2(Clean>Smudge) ", false, false},
           Case{"clear smudge", [&] { document->clearChange(false); }, "Clean/Clean",
                "change1(Smudge>Smudge) change2(Smudge>Clean) ", true, false},
       }) {
    SCOPED_TRACE(c.name);
    // Both are read before the change, because the checks below compare them with the values after
    // it.
    const auto version = document->currentVersion(), revision = asset->revisionGuid();
    c.change();
    EXPECT_EQ(state(), c.state);
    EXPECT_EQ(events.take(), c.events);
    EXPECT_EQ(document->currentVersion() != version, c.newVersion);
    EXPECT_EQ(asset->revisionGuid() != revision, c.newRevision);
  }
}

TEST_F(DocumentTest, LocksKeepDocumentsAndAssetsOpen) {
  Document* const document = createDocument();
  Asset* const first = document->activeAsset();
  Asset* const second = createAsset(document, L"second");
  std::wstring link;
  using namespace LinkMgmtType;
  // From here on second needs first, which is what keeps first from being closed or erased.
  ASSERT_TRUE(second->addAssetRef(first, link, ELinkType::eRequired, EPathType::eAbsolute));
  EXPECT_FALSE(first->addAssetRef(second, link, ELinkType::eRequired, EPathType::eAbsolute));  // a cycle
  {
    Alerts alerts;
    EXPECT_FALSE(first->close());
    // An active asset cannot be deleted anyway. Making the other one active leaves the reference
    // as the reason for the refusal.
    document->activeAsset(second);
    Status status;
    first->erase(status);
    EXPECT_TRUE(status.isError());
    // Locks are counted even under the same name: after two calls, one release still leaves the
    // document open.
    document->addLock(L"");
    document->addLock(L"");
    EXPECT_FALSE(document->close());
    EXPECT_EQ(alerts.take().size(), 2u);
  }
  document->releaseLock(L"");
  EXPECT_TRUE(DocumentMgr::get()->isValid(document, false));
  document->releaseLock(L"");  // the release of the last lock closes the document, the referencing asset first
  EXPECT_FALSE(DocumentMgr::get()->isValid(document, false));
}

// While the application ends, assets stay as they are, and the application may let go of entities later.
TEST_F(DocumentTest, AssetsOfAnEndingApplicationKeepTheirDocument) {
  // With this style the child process runs the test program afresh up to the statement, instead of
  // going on from a fork of a process that may have threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The statement runs in a child process, as the state of an ending application would spoil the
  // tests that follow. The person is let go only after the close, to show that its segment can
  // still be used then. Exit code 0 needs both halves: the manager lists no document, yet one
  // Document object still exists for the assets that were kept. _Exit leaves at once, without
  // running static destructors.
  EXPECT_EXIT(
      {
        Document* const document = createDocument();
        Segment* const segment = document->activeAsset()->segment(SegmentType::eDesign);
        StrongRef<SimplePerson> person = SimplePerson::make(segment, L"Ann", "1", false, 1);
        OperationContext::startOperation(OperationContext::eApplicationClosing, L"", nullptr);
        document->close();
        person.reset();
        DocumentMgr::get()->closeUnreferencedAssets();
        std::_Exit(DocumentMgr::get()->documents() == 0 && Document::getObjectCount() == 1 ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

TEST_F(DocumentTest, ALockerClosesOnlyWhatItHeldBack) {
  // Each action runs while the locker holds the document; closes tells whether the document must
  // be gone once the locker is.
  const struct {
    const char* name;
    std::function<void(Document*)> meanwhile;
    bool closes;
  } cases[] = {
      {"nothing", [](Document*) {}, false},
      {"a close",
       [](Document* document) {
         Alerts alerts;
         EXPECT_FALSE(document->close());
       },
       true},
      {"the release of the last other lock",
       [](Document* document) {
         document->addLock(L"");
         document->releaseLock(L"");
       },
       true},
  };
  for (const auto& [name, meanwhile, closes] : cases) {
    SCOPED_TRACE(name);
    Document* const document = createDocument();
    {
      // The inner block ends the locker before the last check. Its own release closes nothing in
      // the first case, but it completes a close that was refused or that the release of another
      // lock would have brought about.
      const DocumentLocker locker(L"", {document});
      meanwhile(document);
      EXPECT_TRUE(DocumentMgr::get()->isValid(document, false));
    }
    EXPECT_EQ(DocumentMgr::get()->isValid(document, false), !closes);
  }
}

// The main thread closes the document while a second thread holds the close up, first by a delay
// and in the last case by owning the transaction manager. A lock added during either wait must
// still make the close fail, so the close has to look at the locks after waiting.
TEST_F(DocumentTest, ClosingWaitsForWhoeverDelaysIt) {
  enum { eNever, eWhileItDelays, eWhileItOwns };
  for (const auto locks : {eNever, eWhileItDelays, eWhileItOwns}) {
    Document* const document = createDocument();
    std::atomic<bool> delayed = false, done = false;
    std::thread user([&] {
      // Being optional, the delay can end early in the last case; otherwise it lasts until the
      // thread function returns.
      std::optional<DelayDocumentClosing> delay(document);
      EXPECT_TRUE(delay->documentCloseDelayed());
      // Tells the main thread that it may call close. Without this signal the close could win the
      // race and no delay would be granted.
      delayed = true;
      while (!document->isClosing()) std::this_thread::yield();
      EXPECT_FALSE(DelayDocumentClosing(document).documentCloseDelayed());  // too late
      // A close that waits has not taken anything apart yet, so whoever delays it can still use
      // the assets.
      EXPECT_EQ(document->assets(), 1u);
      std::optional<TransactionUtil::TxnMgrThreadScope> ownership;
      if (locks == eWhileItOwns) {
        // Ownership is taken before the delay is dropped, so there is no moment at which the close
        // could slip through between them.
        ownership.emplace(document->transactionMgr());
        delay.reset();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));  // the close goes on to wait for the document
      }
      if (locks != eNever) document->addLock(L"user");
      // Set while the delay or the ownership is still held. If close returns with done set, it has
      // really waited.
      done = true;
    });
    while (!delayed) std::this_thread::yield();
    Alerts alerts;
    const bool isClosed = document->close();
    EXPECT_TRUE(done);
    // Comes before the ASSERT, which may leave the function: destroying a thread that has not been
    // joined would terminate the program.
    user.join();
    ASSERT_EQ(isClosed, locks == eNever);
    EXPECT_EQ(alerts.take().size(), locks == eNever ? 0u : 1u);
    // Releasing the only lock closes the document after all, so each round ends with none open.
    if (!isClosed) document->releaseLock(L"user");
    EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
  }
}

TEST_F(DocumentTest, DeletedAssetsComeBackWhole) {
  Document* const document = createDocument();
  Asset* const active = document->activeAsset();
  Asset* const asset = createAsset(document, L"second");
  Asset* const hidden = Asset::createHidden(document, asset, L"below", assetType(), nullptr);
  ZipFolder* const root = document->impl()->zipPackage()->getRoot();
  // Puts a part into the asset's folder in the package, so the test can see stored data vanish and
  // return with the asset.
  document->impl()->assetZipFolder(L"second", /*create*/ true)->createPart(L"part", 0, 0);
  // The digits count visible assets, hidden assets and hidden children of the second asset. "211
  // folder" means two, one and one, with the folder in place.
  const auto state = [&] {
    return std::to_string(document->assets()) + std::to_string(document->hiddenAssets()) +
           std::to_string(asset->hiddenChildAssets().size()) + (root->getFolder(L"second") ? " folder" : "");
  };
  Recorder events;
  Status status;
  active->markForDelete(status);
  EXPECT_TRUE(status.isError());

  asset->markForDelete(status);
  EXPECT_EQ(state(), "111");
  hidden->markForDelete(status);
  EXPECT_EQ(state(), "100");
  // The marks are taken back in the opposite order, as an undo would do, so the child returns
  // while its parent is still marked and must find it again.
  hidden->impl()->clearMarkedForDelete();
  asset->impl()->clearMarkedForDelete();
  EXPECT_EQ(state(), "211 folder");
  EXPECT_EQ(hidden->parentAsset(), asset);
  EXPECT_EQ(events.take(),
            "assetDeleting1 assetDeleting2 assetDeleting1 assetDeleting2 assetHalfOpened2 assetHalfOpened2 ");

  // The other asset takes over before the deletion is finished, so listeners hear assetActivated
  // between the two assetDeleting events. Its folder gets the [Active] suffix.
  EXPECT_TRUE(active->impl()->setUndone());  // the creation of the active asset is undone
  EXPECT_EQ(document->activeAsset(), asset);
  EXPECT_TRUE(root->getFolder(L"second[Active]"));
  EXPECT_EQ(events.take(), "assetDeleting1 assetActivated2 assetDeleting2 ");
  active->impl()->clearUndone();
  EXPECT_EQ(document->assets(), 2u);
  // Sends the events that are still queued, so that take sees them.
  DelayedEventMgr::get()->fireEvents();
  EXPECT_EQ(events.take(), "assetHalfOpened2 assetActivated2 ");
  asset->markForDelete(status);  // assets that are marked when the document closes go with it
}

TEST_F(DocumentTest, AssetsAreFoundByTheirSubType) {
  Document* const document = createDocument();
  createAsset(document, L"B");
  const auto subType = AssetSubTypeMgr::get().registerSubType(assetType(), L"Sheet", "DocumentTest.Sheet", "");
  Asset* const sheet = Asset::create(document, L"Sheet", assetType(), nullptr, subType);
  const AssetType* const type = assetType();
  const std::string id = type->identifier();
  const std::vector<Asset*> one{sheet};
  // A literal converts to bool more readily than to std::string, so it could be taken for
  // includeSubTypes and find all three assets. The next line asks the same with a real string.
  EXPECT_EQ(document->findAssets(id, "DocumentTest.Sheet"), one);
  EXPECT_EQ(document->findAssets(id, std::string("DocumentTest.Sheet")), one);
  EXPECT_EQ(document->findAssets(type, subType), one);
  EXPECT_EQ(document->findAssets(type, subType.get()), one);
  // An unknown subtype finds nothing; it does not fall back to the whole type.
  EXPECT_EQ(document->findAssets(id, "Nonsense").size(), 0u);
  EXPECT_EQ(document->findAssets(id, /*includeSubTypes*/ true).size(), 3u);
}

TEST_F(DocumentTest, PropertiesAreAddedByName) {
  Document* const document = createDocument();
  // The third object replaces the value of "a" and leaves "b" alone, which gives 3 and 2.
  for (const char* const data : {R"({"a":1})", R"({"b":2})", R"({"a":3})"}) document->addPropertiesData(JSONNode(data));
  EXPECT_EQ(document->getPropertiesData().stringify(false), R"({"a":3,"b":2})");
}

TEST_F(DocumentTest, AssetNamesAreUnique) {
  Document* const document = createDocument();
  for (const wchar_t* const name : {L"Body", L"Body_2", L"Part_7", L"Bracket_-1", L"Last_4294967295", L"A_b", L"C_"})
    createAsset(document, name);
  std::wstring names;
  // A free name stays as it is. Otherwise the number after the last underscore goes up until the
  // name is free, ignoring letter case: body meets Body and Body_2 and becomes body_3. A suffix of
  // -1 goes to 0, and 4294967295 wraps to 0 as well. Where no number follows the underscore, as in
  // A_b and C_, a new _2 is appended.
  for (const wchar_t* const name : {L"New", L"body", L"Part_7", L"Bracket_-1", L"Last_4294967295", L"A_b", L"C_"})
    names += document->uniqueAssetName(name) + L" ";
  EXPECT_EQ(names, L"New body_3 Part_8 Bracket_0 Last_0 A_b_2 C__2 ");
  Asset* const active = document->activeAsset();
  EXPECT_EQ(Asset::createHidden(document, active, L"Body", assetType(), nullptr)->name(), L"Body_3");
  Status status;
  // Refused are an empty name, the suffix that marks the folder of the active asset, in any letter
  // case, and half of a surrogate pair, which is no valid text.
  for (const wchar_t* const name : {L"", L"X[Active]", L"X[ACTIVE]", L"X\xd800"}) {
    const Alerts alerts;
    EXPECT_FALSE(Asset::createHidden(document, active, name, assetType(), nullptr));
    EXPECT_FALSE(active->rename(status, name));
  }
  EXPECT_TRUE(document->asset(L"Body_2")->rename(status, L"Renamed"));
  // The rename has freed Body_2, so the lowest number is given out again.
  EXPECT_EQ(document->uniqueAssetName(L"Body"), L"Body_2");
}

TEST_F(DocumentTest, AVisibleAssetOutlivesTheParentsThatItWasGiven) {
  Document* const document = createDocument();
  Asset* const child = createAsset(document, L"Child");
  Status status;
  // The second call replaces the first parent. Having a parent does not hide an asset that was
  // created visible.
  for (const wchar_t* const name : {L"First", L"Second"}) child->parentAsset(createAsset(document, name));
  EXPECT_TRUE(child->isVisible());
  document->asset(L"Second")->erase(status);
  EXPECT_EQ(child->parentAsset(), nullptr);
  const boost::uuids::uuid guid = child->guid();
  child->erase(status);
  // What remains is the document's first asset and First.
  EXPECT_EQ(document->allAssets(), 2u);
  EXPECT_EQ(document->findInAllAsset(guid), nullptr);
}

TEST_F(DocumentTest, AHiddenAssetComesBackVisibleWhenItsParentHasGone) {
  Document* const document = createDocument();
  Asset* const parent = createAsset(document, L"Parent");
  Asset* const child = Asset::createHidden(document, parent, L"Child", assetType(), nullptr);
  Status status;
  // The abort takes back the child's mark but not the erasure of the parent, so the child has no
  // parent to be hidden under and returns as a visible asset.
  document->transactionMgr()->start(L"Delete");
  child->markForDelete(status);
  parent->erase(status);
  document->transactionMgr()->abort();
  EXPECT_TRUE(document->asset(L"Child") == child && child->isVisible());
}

TEST_F(DocumentTest, HiddenAssetsMayBeActive) {
  Document* const document = createDocument();
  Asset* const visible = document->activeAsset();
  // The chain is visible, above, below, so making below the parent of above would close a circle.
  Asset* const above = Asset::createHidden(document, visible, L"above", assetType(), nullptr);
  Asset* const below = Asset::createHidden(document, above, L"below", assetType(), nullptr);
  {
    Alerts alerts;
    above->parentAsset(below);  // a circle of parents would have no end
    EXPECT_EQ(alerts.take().size(), 1u);
    EXPECT_EQ(above->parentAsset(), visible);
  }
  document->activeAsset(below);
  below->makeVisible();
  EXPECT_EQ(document->activeAsset(), below);
  document->activeAsset(above);
  // Closing the active asset hands the role to another one, here its parent.
  EXPECT_TRUE(above->close());
  EXPECT_EQ(document->activeAsset(), visible);
}

TEST_F(DocumentTest, AdaptersAreAskedWhetherTheyAreDirty) {
  struct Adapter : AssetAdapter {
    explicit Adapter(Asset* asset) : AssetAdapter(asset) {}
    void onSavePreview() override {}
    bool onSaveThumbnail(const std::wstring&, bool) override { return false; }
    bool onIsAssetDirty() const override { return isDirty; }
    bool isDirty = false;
  };
  Document* const document = createDocument();
  auto* const adapter = new Adapter(document->activeAsset());
  EXPECT_FALSE(document->isDirty(/*askAdapters*/ true));
  // Only the adapter's answer changes. The document's own state stays clean, so the result depends
  // on whether adapters are asked.
  adapter->isDirty = true;
  EXPECT_TRUE(document->isDirty(/*askAdapters*/ true));
  EXPECT_FALSE(document->isDirty(/*askAdapters*/ false));
}

TEST_F(DocumentTest, SegmentFindersShareTheirSegment) {
  Segment* segment;
  {
    // This finder leaves its document open when it goes, which lets the next one find the same
    // segment.
    const SegmentFinder made(SegmentFinder::makeNew());
    segment = made.primarySegment();
    ASSERT_TRUE(segment);
    EXPECT_EQ(made.asset()->name(), L"VelkornAssetTesting");
    EXPECT_TRUE(made.document()->isDirty(false));
  }
  // The temporary finder lives to the end of the statement and then closes the document, hence the
  // count of 0.
  EXPECT_EQ(SegmentFinder(SegmentFinder::useExistingThenDelete()).primarySegment(), segment);
  EXPECT_EQ(DocumentMgr::get()->documents(), 0u);
  // With no document open, this mode finds nothing and creates nothing.
  const SegmentFinder nothing{SegmentFinder::useExisting()};
  EXPECT_FALSE(nothing.primarySegment() || nothing.asset() || nothing.document());
  SegmentFinder(SegmentFinder::makeNewThenDelete()).document()->close();  // closes the document before the finder does
}
}
