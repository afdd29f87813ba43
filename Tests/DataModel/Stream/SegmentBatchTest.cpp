// Steps that have to wait until all segments of an asset are read: references between segments, and the hooks of
// values.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Date.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentEvents.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

#include <algorithm>
#include <functional>

namespace Qv::BatchTests {
// A value whose first field has the same address as the value. Both want the hook.
struct Span {
  // Has to stay the first field, since the tests want a value and a part of it at one address.
  Date from;
  // Counts the hooks. It isn't in the member set, so it isn't stored and starts from 0 in a loaded
  // value.
  int loads = 0;
  static ConcreteValueMetaType<Span>* s_metaType() {
    static ConcreteValueMetaType<Span> type("SegmentBatchTest.Span", 0, "Span");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) {
    set->addNewMember("from", &from);
    // The meta type keeps a pointer to the callback, so the callback has to outlive each single
    // value.
    static struct Counter : DataModelCallback {
      void onPostSegmentLoad(void* span, Segment*) override { ++static_cast<Span*>(span)->loads; }
    } counter;
    counter.performPostSegmentLoad();
    s_metaType()->dataModelCallback(&counter);
  }
};

// Holds spans directly, in a vector, in a pair, and in a map within that pair, so that the hooks
// have to reach values at each depth.
class Calendar : public Entity {
  QV_ENTITY_CLASS(Calendar)
public:
  explicit Calendar(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Calendar(Segment* segment, uint64 id) : Entity(segment, id) {
    initializeMemberSetIfNeeded();
    // Loading uses this constructor, and new entities use the one above. A failure set here
    // therefore hits the load and not the making of the test data.
    if (atLoad) atLoad();
  }
  static inline std::function<void()> atLoad;
  std::wstring onToString() override { return {}; }
  Span plain;
  std::vector<Span> row{1};
  std::pair<Span, std::map<int, Span>> mixed{{}, {{1, {}}}};
};
QV_IMPLEMENT_ENTITY_CLASS(Calendar, Entity, "", "7D0B6C52-5D0F-4B67-9C0E-3A1F1B9E4C11", 0)
void Calendar::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("plain", &plain);
  set->addNewMember("row", &row);
  set->addNewMember("mixed", &mixed);
}

// An entity that changes itself in both hooks of a save.
class Stamp : public Entity {
  QV_ENTITY_CLASS(Stamp)
public:
  explicit Stamp(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Stamp(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
  // The change has to be announced before the number is raised, so that the old number is recorded
  // and an abort can bring it back.
  void raise() {
    const EntityChange change(this);
    ++number;
  }
  // Starts from the id, so each stamp has its own expected number and a mix-up between stamps
  // would show.
  uint64 number = id();
};
QV_IMPLEMENT_ENTITY_CLASS(Stamp, Entity, "", "SegmentBatchTest.Stamp", 0)
void Stamp::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("number", &number);
  static struct Raiser : DataModelCallback {
    void onPreSegmentSave(Entity* entity) override {
      // Stamps with an even id rise in this hook and the others in the one below, so a save raises
      // each by one: id 6 goes to 7 here, and id 7 goes to 8 there.
      if (entity->id() % 2 == 0) static_cast<Stamp*>(entity)->raise();
    }
    void onPreSave(Entity* entity, IWriteStreamBase*, Context context) override {
      // Writing the state for an undo, redo or abort runs through this hook too. Without the
      // check, such a write would raise the number again.
      if (entity->id() % 2 != 0 && !context.isUndoRedoOrAbort()) static_cast<Stamp*>(entity)->raise();
    }
  } raiser;
  raiser.performPreSegmentSave();
  s_metaType()->dataModelCallback(&raiser);
}

class SegmentBatchTest : public DocumentsTest {
protected:
  // Both options are global, so the tests after this one would inherit what a test has set.
  ~SegmentBatchTest() override {
    MultiThreadOptionGroup::multiThreadLoad(true);
    PersistenceOptionGroup::binaryPersistence(true);
  }
  Segment* segment(SegmentType::EVelkornType type) const { return m_document->activeAsset()->segment(type); }
  StrongRef<Manager> makeRoot(SegmentType::EVelkornType type, const char* name) const {
    const StrongRef<Manager> manager = Manager::make(segment(type), L"M", "1", true, 50, Date(), 1, L"D", nullptr);
    segment(type)->addRoot(manager, name);
    return manager;
  }
  std::wstring path() const { return (m_folder.path() / "a.design").wstring(); }
  // The asset is read completely before the save, since open() alone leaves its segments unread.
  // It is marked dirty so that a round in which nothing was changed is written as well.
  void saveAndClose() {
    Status status;
    m_document->path(path());
    m_document->activeAsset()->fullyInitializeIfNeeded(status);
    m_document->activeAsset()->markDirty(/*newRevision*/ true);
    EXPECT_TRUE(m_document->save(status, nullptr) && m_document->close());
  }
  void open() {
    Status status;
    m_document = DocumentMgr::get()->open(path(), status, nullptr);
  }
  // Stops before the segments are read, so that a test can set up receivers or options and then
  // start the load itself. Use reopen() when the load is expected to succeed.
  void reopenHalf() {
    saveAndClose();
    open();
  }
  void reopen() {
    reopenHalf();
    Status status;
    m_document->activeAsset()->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isOk());
  }

  const TemporaryFolder m_folder;
  Document* m_document = createDocument();
};

// Calls a function at each segment event with that number.
class Receiver : SegmentEventSite {
public:
  // Listens from here until the destructor, so the scope of the object decides which loads and
  // closes it hears.
  Receiver(int event, std::function<void(Segment*)> action) : m_event(event), m_action(std::move(action)) {
    SegmentEventSource::get()->subscribe(this);
  }
  ~Receiver() override { SegmentEventSource::get()->unsubscribe(this); }

private:
  void preSegmentLoad(SegmentEvent* event) override { hear(0, event); }
  void entitiesReadFromStream(SegmentEvent* event) override { hear(1, event); }
  void postSegmentLoad(SegmentEvent* event) override { hear(2, event); }
  void segmentClosing(SegmentEvent* event) override { hear(3, event); }
  void hear(int number, const SegmentEvent* event) const {
    if (number == m_event) m_action(event->segment());
  }
  const int m_event;
  const std::function<void(Segment*)> m_action;
};

// The test uses one asset, which is loaded together with another asset that it references.
TEST_F(SegmentBatchTest, ReceiversMayThrowOrClose) {
  // The fourth action reads this through a reference, so it closes the asset just while the test
  // has set it.
  Asset* user = nullptr;
  const std::function<void(Segment*)> actions[] = {
      [](Segment*) { throw std::runtime_error("no"); }, [](Segment* own) { EXPECT_FALSE(own->close()); },
      [](Segment* own) {
        if (Segment* const other = own->asset()->segment(SegmentType::eZOR); other && other != own) other->close();
      },
      [&](Segment*) { EXPECT_FALSE(user && user->close()); },
      [](Segment* own) { EXPECT_FALSE(own->document()->close()); }};
  // Four events times five actions give 20 cases, each with its own document and file.
  for (int event = 0; event < 4; ++event)
    for (const auto& action : actions) {
      SCOPED_TRACE(std::to_string(event) + ", action " + std::to_string(&action - actions));
      makeRoot(SegmentType::eDesign, "root");
      createAsset(m_document, L"User")
          ->addAssetRef(m_document->activeAsset(), LinkMgmtType::ELinkType::eRequired,
                        LinkMgmtType::EPathType::eAbsolute);
      // The file is open but its segments are unread, so the events of the load come after the
      // receiver has been made.
      reopenHalf();
      const Alerts alerts;
      Status status;
      {
        const Receiver receiver(event, action);
        user = m_document->asset(L"User");
        user->fullyInitializeIfNeeded(status);
        // The receiver still listens during the close below. With null here, the fourth action
        // does nothing there and doesn't touch an asset that is going away.
        user = nullptr;
        // Just the throwing action makes the load fail, and just at the events 0 to 2. Event 3
        // belongs to the close, so it can't spoil the status of the load.
        EXPECT_EQ(status.isError(), &action == actions && event < 3);
        // A failed load leaves no roots behind, and a good one leaves some. A state in between
        // would fail here.
        EXPECT_EQ(segment(SegmentType::eDesign)->rootEntities() == 0, status.isError());
        // The close has to succeed in all cases, even when a receiver throws or tries to close
        // something itself during it.
        EXPECT_TRUE(m_document->close());
      }
      // The next case saves under the same path.
      std::filesystem::remove(m_folder.path() / "a.design");
      m_document = createDocument();
    }
}

TEST_F(SegmentBatchTest, CirclesOfOwnersEndWithAFailedLoadAndWithTheClose) {
  {
    // Each manager holds the other by a strong reference, across two segments. Counting references
    // would never free them, so the segments have to break the circle themselves.
    const StrongRef<Manager> near = makeRoot(SegmentType::eDesign, "near"), far = makeRoot(SegmentType::eZOR, "far");
    near->addGroups(far);
    far->addGroups(near);
  }
  Alerts alerts;
  // Saves, closes and opens the document, which together give a single alert.
  reopenHalf();
  EXPECT_EQ(alerts.take().size(), 1u);
  {
    // Fails at event 1, when the entities have been read. The circle may then exist in memory, and
    // the failed load has to clear it away.
    const Receiver receiver(1, [](Segment*) { throw std::runtime_error("no"); });
    Status status;
    m_document->activeAsset()->fullyInitializeIfNeeded(status);
  }
  EXPECT_EQ(segment(SegmentType::eDesign)->entities(), 0u);
}

TEST_F(SegmentBatchTest, WhatNoFileCouldHoldIsRefused) {
  Alerts alerts;
  Asset* const asset = m_document->activeAsset();
  // This kind needs a type object, which the call doesn't give.
  EXPECT_FALSE(Segment::create(asset, SegmentType::eAddIn));
  // The entity belongs to the design segment, so another segment can't take it as a root.
  segment(SegmentType::eZOR)->addRoot(makeRoot(SegmentType::eDesign, "own"), "foreign");
  EXPECT_FALSE(segment(SegmentType::eZOR)->rootEntity("foreign"));
  EXPECT_EQ(alerts.take().size(), 2u);

  for (int i = 0; i < 11; ++i) Segment::create(asset, "A", SegmentType::eDesign);
  EXPECT_FALSE(Segment::create(asset, "A1", SegmentType::eDesign));  // its folder would be that of the eleventh "A"
  // The eleven segments above leave the folder for this name free, so it is accepted.
  EXPECT_TRUE(Segment::create(asset, "A2", SegmentType::eDesign));
  EXPECT_EQ(alerts.take().size(), 1u);
  // What was accepted must also survive a save and a load.
  reopen();
}

TEST_F(SegmentBatchTest, ReferencesAreSettledWhicheverSegmentComesFirst) {
  // With one thread the segments are read one after the other. Swapping the two types in the loop
  // then covers both orders: the owner before the owned, and after it.
  MultiThreadOptionGroup::multiThreadLoad(false);
  for (const auto& [from, to] :
       {std::pair(SegmentType::eDesign, SegmentType::eZOR), {SegmentType::eZOR, SegmentType::eDesign}}) {
    makeRoot(from, "owner")->addGroups(makeRoot(to, "owned"));
    segment(to)->addRoot(SimplePerson::make(segment(to), L"S", "2", true, 20), "simple");
    // The reference is built from a segment and an id, so nothing checks the class here. It names
    // a simple person where a manager is wanted, which the load has to notice.
    makeRoot(from, "misled")->managedBy({segment(to), segment(to)->rootEntity("simple")->id()});
    makeRoot(to, "other");
    StrongRef<SimplePerson> guide = SimplePerson::make(segment(from), L"G", "3", true, 20);
    // Of the three keys just "simple" names an entity of the right class; the other two name
    // managers.
    for (const char* const name : {"owned", "simple", "other"})
      guide->connectSimplePersonsToChange()[{segment(to), segment(to)->rootEntity(name)->id()}] = {};
    segment(from)->addRoot(guide, "guide");
    // A reference held by the test would keep the entity beyond the close of its document.
    guide.reset();
    Alerts alerts;
    reopen();
    // One alert is for the wrong manager of "misled" and two are for the wrong keys of the guide.
    EXPECT_EQ(alerts.take().size(), 3u);
    EXPECT_FALSE(StrongRef<Manager>(segment(from)->rootEntity("misled"))->managedBy());
    // The two wrong keys have become null, and so a single key.
    EXPECT_EQ(StrongRef<SimplePerson>(segment(from)->rootEntity("guide"))->connectSimplePersons().size(), 2u);
    // The entity is no longer a root, but the owner still holds it, so it stays in memory. After
    // the next load the reference in the owner is the one that causes an alert.
    segment(to)->removeRoot("owned");
    EXPECT_TRUE(StrongRef<Manager>(segment(from)->rootEntity("owner"))->groups().front());
    reopen();
    const std::vector<std::wstring> texts = alerts.take();
    // The wrong references from before were saved as null, so they raise no alert a second time.
    ASSERT_EQ(texts.size(), 1u);
    EXPECT_NE(texts[0].find(L"\"groups\""), std::wstring::npos);
  }
}

// The next open may have the add-in that knows the type.
TEST_F(SegmentBatchTest, ASegmentOfAnUnknownTypeKeepsWhatWasStored) {
  for (const bool isBinary : {true, false}) {
    PersistenceOptionGroup::binaryPersistence(isBinary);
    m_document = createDocument();
    {
      // The type ends with the block, so it is gone when the document is opened again.
      SegmentType type("SegmentBatchTest.Extra", "Absent", /*transacting*/ true);
      Segment::create(m_document->activeAsset(), "Extra", &type);
      saveAndClose();
    }
    Alerts alerts;
    // The first round reads what was saved with the type at hand. The second reads what was saved
    // without it, and so shows that the identifier, the add-in and the kind are passed on.
    for (int round = 0; round < 2; ++round) {
      open();
      const SegmentImpl::StoredType stored = m_document->activeAsset()->segment("Extra")->impl()->storedType();
      EXPECT_EQ(std::tuple(stored.identifier, stored.addIn, stored.kind),
                std::tuple("SegmentBatchTest.Extra", "Absent", std::uint32_t(SegmentType::eAddIn)));
      saveAndClose();
    }
    // Each of the two opens gives one alert.
    EXPECT_EQ(alerts.take().size(), 2u);
    std::filesystem::remove(path());
  }
}

TEST_F(SegmentBatchTest, EachValueGetsItsHookOnce) {
  segment(SegmentType::eDesign)->addRoot(created(new Calendar(segment(SegmentType::eDesign))), "calendar");
  // A named value isn't in the member set of the class, so it is a further way by which a hook has
  // to find a span.
  segment(SegmentType::eDesign)->rootEntity("calendar")->addValue("named", new Span);
  reopen();
  const StrongRef<Calendar> calendar = segment(SegmentType::eDesign)->rootEntity("calendar");
  // The list holds copies, which carry the counts with them. Each span expects the pair 1 and 1:
  // one hook for itself and one for its first field. If values were told apart by their address
  // alone, one of the two would be missed.
  for (const Span& span : {calendar->plain, calendar->row.at(0), calendar->mixed.first, calendar->mixed.second.at(1),
                           *calendar->getValue<Span>("named")})
    EXPECT_EQ(std::pair(span.loads, span.from.postAssetLoadCount()), std::pair(1, 1));
}

// The author of the class learns the reason. What could not be loaded is still saved as it was.
TEST_F(SegmentBatchTest, ALoadTellsWhyAnEntityCouldNotBeMade) {
  segment(SegmentType::eDesign)->addRoot(created(new Calendar(segment(SegmentType::eDesign))), "calendar");
  saveAndClose();
  const std::wstring copy = (m_folder.path() / "copy.design").wstring();
  const auto throwText = [] { throw std::runtime_error("boom"); };
  const auto throwNumber = [] { throw 5; };
  // Each case sets the threading, what the constructor throws, and a text that the status must
  // contain. A thrown number has no text, so the status calls it unknown.
  const std::tuple<bool, std::function<void()>, const wchar_t*> cases[] = {{false, throwText, L"boom"},
                                                                           {true, throwText, L"is corrupt"},
                                                                           {false, throwNumber, L"unknown exception"},
                                                                           {true, throwNumber, L"unknown exception"}};
  for (const auto& [multiThreaded, failure, told] : cases) {
    SCOPED_TRACE(&told - &std::get<2>(*cases));
    MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
    std::wstring log;
    AppLogMgr::receiver([&](const AppLogMgr::Entry& entry) { log += entry.text; });
    open();
    Status loading, saving;
    {
      const Alerts alerts;
      // Set for this one load. It is cleared before the save and the second open, which have to
      // make the entity without trouble.
      Calendar::atLoad = failure;
      m_document->activeAsset()->fullyInitializeIfNeeded(loading);
      Calendar::atLoad = nullptr;
      // Saves to another path although the load has failed, so the original file stays as it is
      // for the next case.
      EXPECT_TRUE(m_document->path(copy) && m_document->save(saving)) << ToHString(saving.toString());
    }
    AppLogMgr::receiver({});
    EXPECT_TRUE(loading.isError() && loading.toString().find(told) != log.npos) << ToHString(loading.toString());
    EXPECT_EQ(log.find(L"boom") != log.npos, told != std::get<2>(cases[2]));
    EXPECT_TRUE(m_document->close());
    m_document = DocumentMgr::get()->open(copy, saving);
    m_document->activeAsset()->fullyInitializeIfNeeded(saving);
    // The entity could not be made in the first load, yet the copy has it. The save must have
    // taken over what was stored and not written an empty segment.
    EXPECT_TRUE(segment(SegmentType::eDesign)->rootEntity("calendar"));
    EXPECT_TRUE(m_document->close());
    std::filesystem::remove(copy);
  }
}

TEST_F(SegmentBatchTest, WhatHooksChangeOnTheThreadsOfASaveIsRecorded) {
  std::vector<StrongRef<Stamp>> stamps;
  Segment* const design = segment(SegmentType::eDesign);
  // The vector holds the stamps as well as the segment does, so that the numbers can be read after
  // the save and after the abort.
  for (int i = 0; i < 10000; ++i) design->addRoot(stamps.emplace_back(created(new Stamp(design))), std::to_string(i));
  // Takes the id as the start, so the step is the number of times that each stamp was raised.
  const auto raisedBy = [&](uint64 step) {
    return std::ranges::all_of(stamps, [&](const auto& stamp) { return stamp->number == stamp->id() + step; });
  };
  m_document->path((m_folder.path() / "a.design").wstring());
  // The transaction has to be open before the save, so that it records what the hooks change.
  // Otherwise the abort would have nothing to take back.
  m_document->transactionMgr()->start(L"Save");
  Status status;
  EXPECT_TRUE(m_document->save(status));
  // Exactly one step for each stamp shows that both hooks ran and that no stamp went through
  // twice.
  EXPECT_TRUE(raisedBy(1));
  // Stamp 6, for example, was raised to 7 and has to be 6 again. If a change made during the save
  // were not recorded, its stamp would stay one too high.
  m_document->transactionMgr()->abort();
  EXPECT_TRUE(raisedBy(0));
}
}
