/*
 * Follows a detector that pairs source entities with derived ones and marks a pair out of date
 * when its source changes. The fixture keeps four nodes and the detector as roots of one document.
 * The tests drive it through edit(), which wraps a step in a transaction, or call it directly.
 * Nearly everything is judged by state(), which turns the pairs and the observed nodes into one
 * string. Save and load tests must go through reopen(), because the helpers find their entities
 * through the document that it sets.
 */
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Migration/UnitTests/MigrationDebugHelper.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/EntityChangeDetector.h"
#include "DataModel/entity/EntityEvents.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/TemporaryFolder.h"

#include <functional>

namespace Qv::EntityTests {
namespace {
using Detector = EntityChangeDetector;
// The kind that nearly all pairs here watch. A change of another kind, such as
// eComponentRevisionGUID, leaves such a pair as it is.
const DataChange::EChangeType& watchedKind = DataChange::eProperties;

// Notes the kinds of the detector's own changes, by their numbers.
class DetectorChanges : public EntityEventSite {
public:
  // One digit for each change, in order of arrival: "23" means a change of kind 2 and then one of
  // kind 3.
  std::string text;
  void postChange(EntityChangeEvent* event) override {
    // The segment also reports changes of the nodes. Their details are of another type or null, so
    // the cast yields null and they are skipped.
    if (const auto* const details = dynamic_cast<EntityChangeDetectorDataChange*>(event->details()))
      text += std::to_string(details->trackedEntityChangeType());
  }
};

class EntityChangeDetectorTest : public DocumentsTest {
protected:
  // The members below are initialized before this body runs, so the folder, the guid and the
  // document already exist. The path is set because save() is later called without one. Being
  // roots keeps the nodes and the detector alive.
  EntityChangeDetectorTest() {
    m_pDocument->path((m_folder.path() / "a.design").wstring());
    edit([&] {
      for (const char* const name : {"a", "b", "c", "d"}) segment()->addRoot(Node::make(segment()), name);
      segment()->addRoot(Detector::make(segment(), m_guid), "detector");
    });
  }

  // Looked up at each call, because reopen() replaces the document and with it the segment and its
  // entities. Don't keep these pointers across a reopen.
  Segment* segment() const { return m_pDocument->asset(0u)->segment(SegmentType::eDesign); }
  // The temporary reference ends with this statement. The pointer stays good only because the
  // segment still holds the entity as a root.
  Detector* detector() const { return StrongRef<Detector>(segment()->rootEntity("detector")).target(); }
  Node* node(const char* name) const { return StrongRef<Node>(segment()->rootEntity(name)).target(); }
  void change(const char* name, const DataChange::EChangeType& kind = watchedKind) const {
    // The change is announced by the life of this object, which ends with the function. Nothing in
    // the node has to differ for the detector to react.
    const EntityChange scope(node(name), kind);
  }
  // Everything in one step belongs to one transaction, so a single undo takes all of it back.
  void edit(const std::function<void()>& step) const {
    m_pDocument->transactionMgr()->start(L"Edit", L"", Change::eIdentified, L"", L"");
    step();
    m_pDocument->transactionMgr()->commit(/*handOverChildren*/ false);
  }
  void saveAndClose() {
    Status status;
    // The callers have changed the detector outside a transaction, so the asset is marked by hand
    // before it is saved.
    m_pDocument->asset(0u)->markDirty(/*newRevision*/ true);
    ASSERT_TRUE(m_pDocument->save(status, nullptr));
    ASSERT_TRUE(m_pDocument->close());
  }
  // Only the first asset is initialized in full. Others may stay unloaded, which
  // KeepsASourceThatIsNotLoaded relies on.
  void reopen() {
    Status status;
    m_pDocument = DocumentMgr::get()->open((m_folder.path() / "a.design").wstring(), status, nullptr);
    m_pDocument->asset(0u)->fullyInitializeIfNeeded(status);
    ASSERT_TRUE(status.isOk());
  }

  // Shows "a>b!" for each entry with a source, and ">b!" for an entry without one. "!" marks an entry that is out of
  // date. Then follow the entities that the detector observes.
  std::string state() const {
    // In an entry, item 0 is the entity on the other side, item 1 the watched kinds and item 2
    // whether it is up to date.
    std::string entries, observed;
    const auto nameOf = [](const PassiveRef<Entity>& entity) { return entity ? entity->isRoot().second : ""; };
    for (const char* const name : {"a", "b", "c", "d"}) {
      if (!node(name)) continue;
      if (const auto [isTracked, entry] = detector()->isTrackingSourceEntity(node(name)); isTracked)
        entries += name + (">" + nameOf(std::get<0>(entry))) + (std::get<2>(entry) ? " " : "! ");
      // Entries with a source were printed under that source. This adds only those without one, so
      // none appears twice.
      if (const auto [isTracked, entry] = detector()->isTrackingDerivedEntity(node(name));
          isTracked && !std::get<0>(entry))
        entries += ">" + (name + std::string(std::get<2>(entry) ? " " : "! "));
      if (node(name)->hasEntityObserver(detector())) observed += name;
    }
    return entries + "(" + observed + ")";
  }

  const TemporaryFolder m_folder;
  // Given to the detector when it is made, and compared again after a save to see that it was
  // kept.
  const boost::uuids::uuid m_guid = UuidGenerator::generateRandomUuid();
  Document* m_pDocument = createDocument();
};

TEST_F(EntityChangeDetectorTest, EveryStepCanBeUndoneAndRedone) {
  // Each row builds on the state that the row before it left. For example, "a>b! b>c (abc)" with
  // "4" means that two changes of a made its entry out of date but were reported once, and that b,
  // as a source and a derived entity, is observed as well.
  const struct {
    std::function<void()> step;
    const char *state, *changes;
  } steps[] = {
      {[&] {
         detector()->addEntities({{node("a"), node("b")}, {node("b"), node("c")}}, watchedKind, true);
       },
       "a>b b>c (abc)", "00"},
      {[&] { change("a", DataChange::eComponentRevisionGUID), change("c"); }, "a>b b>c (abc)", ""},
      {[&] {
         // While the transaction is a preview, a change of a watched source must not make its
         // entry out of date.
         m_pDocument->transactionMgr()->currentTransaction()->markAsPreview(true);
         change("a");
       },
       "a>b b>c (abc)", ""},
      {[&] { change("a"), change("a"); }, "a>b! b>c (abc)", "4"},
      {[&] { detector()->entityUpdated(node("a"), node("d")); }, "a>d b>c (abcd)", "5"},  // b is still a source
      {[&] { detector()->entityUpdated(node("a"), node("d")), change("b"); }, "a>d b>c! (abcd)", "4"},
      {[&] { detector()->markUptoDateForDerivedEntity(node("c")); }, "a>d b>c (abcd)", "5"},
      {[&] { detector()->replaceSourceEntity(node("b"), node("d"), false); }, "a>d d>c! (acd)", "5"},
      {[&] { detector()->markUptoDate(); }, "a>d d>c (acd)", "5"},
      {[&] { segment()->removeRoot("d"); }, "a> >c! (ac)", "23"},
      {[&] { segment()->removeRoot("c"); }, "a> (a)", "31"},
      {[&] { detector()->replaceSourceEntity(node("a"), {}, true); }, "()", "5"},
      {[&] { detector()->addEntity(node("b"), watchedKind, false); }, "b>! (b)", "0"},
      {[&] { detector()->reset(); }, "()", ""},
  };
  // The first item is the state before all steps, so states[i] precedes step i and states[i + 1]
  // follows it.
  std::vector<std::string> states{state()};
  for (const auto& one : steps) {
    DetectorChanges changes;
    // Subscribed only while the step runs, so that later undos and redos add nothing to the text.
    segment()->entityEventSource()->subscribe(&changes);
    edit(one.step);
    segment()->entityEventSource()->unsubscribe(&changes);
    EXPECT_EQ(state(), one.state);
    EXPECT_EQ(changes.text, one.changes) << one.state;
    states.push_back(state());
  }
  EXPECT_TRUE(detector()->isUptoDate());
  // With 14 steps, i runs from 13 to 0. The first undo takes back the reset and must bring back
  // states[13], "b>! (b)". This works only if each step, even one without effect on the detector,
  // is exactly one transaction to undo.
  for (std::size_t i = std::size(steps); i-- > 0;) {
    m_pDocument->transactionMgr()->undo(nullptr);
    EXPECT_EQ(state(), states[i]) << i;
  }
  for (std::size_t i = 1; i < states.size(); ++i) {
    m_pDocument->transactionMgr()->redo(nullptr);
    EXPECT_EQ(state(), states[i]) << i;
  }
}

TEST_F(EntityChangeDetectorTest, ComesBackWithItsComparatorAfterItsDeletion) {
  edit([&] {
    // The entry starts out of date, and a plain change of a would leave it so. It can become up to
    // date below only if the comparator is asked and returns true, for which it must get a guid
    // that is not nil.
    detector()->addEntity(node("a"), node("b"), watchedKind, false);
    detector()->entityComparator([](const Detector::Ref&, const Detector::Ref&, DataChange::EChangeType,
                                    const DataChange*, const boost::uuids::uuid& guid) { return !guid.is_nil(); });
  });
  edit([&] { segment()->removeRoot("detector"); });
  m_pDocument->transactionMgr()->undo(nullptr);
  EXPECT_EQ(state(), "a>b! (ab)");
  edit([&] { change("a"); });
  EXPECT_EQ(state(), "a>b (ab)");
}

TEST_F(EntityChangeDetectorTest, RefusesWhatItCannotTrack) {
  // Two sources may share the derived entity b, but a source may have only one entry.
  detector()->addEntities({{node("a"), node("b")}, {node("c"), node("b")}}, watchedKind, true);
  // These three throw: an empty source, an update for b, which is no source, and a question about
  // a, which is tracked as a source only.
  EXPECT_THROW(detector()->addEntity({}, watchedKind, true), std::invalid_argument);
  EXPECT_THROW(detector()->entityUpdated(node("b"), node("a")), std::invalid_argument);
  EXPECT_THROW(detector()->isUptoDate(node("a")), std::invalid_argument);
  Alerts alerts;
  // Making a source twice, by adding or by replacing, raises an alert instead of an exception and
  // leaves both entries unchanged.
  detector()->addEntity(node("a"), watchedKind, false);
  detector()->replaceSourceEntity(node("c"), node("a"), false);
  EXPECT_EQ(alerts.take().size(), 2u);
  EXPECT_EQ(state(), "a>b c>b (abc)");
}

TEST_F(EntityChangeDetectorTest, GoesOnWatchingAfterASave) {
  DataChange::EChangeType kinds = watchedKind;
  // Two kinds in one value, so that a form which stored just one of them would be noticed.
  DataChange::set(kinds, DataChange::eComponentRevisionGUID);
  detector()->addEntity(node("a"), node("b"), kinds, true);
  detector()->addEntity(node("c"), node("d"), kinds, false);
  // The second round saves what the first one has loaded, so the entries pass through both forms
  // in turn.
  for (const bool binary : {true, false}) {
    const BinaryPersistenceSwitch form(binary);
    Status status;
    m_pDocument->saveAs((m_folder.path() / "b.design").wstring(), status);
    ASSERT_TRUE(m_pDocument->close());
    // reopen() reads "a.design", so the saved copy is moved there, over the file of the round
    // before. The document has to be closed first.
    std::filesystem::rename(m_folder.path() / "b.design", m_folder.path() / "a.design");
    reopen();
    EXPECT_EQ(m_pDocument->isBinary(), binary);
    EXPECT_EQ(state(), "a>b c>d! (abcd)");
    EXPECT_EQ(std::get<1>(detector()->isTrackingSourceEntity(node("a")).second), kinds);
    EXPECT_EQ(detector()->derivedAssetGuid(), m_guid);
  }
  change("a");
  EXPECT_EQ(state(), "a>b! c>d! (abcd)");
}

TEST_F(EntityChangeDetectorTest, KeepsASourceThatIsNotLoaded) {
  Asset* const other = createAsset(m_pDocument, L"Other");
  m_pDocument->asset(0u)->addAssetRef(other, LinkMgmtType::ELinkType::eAuxiliary, LinkMgmtType::EPathType::eAbsolute);
  // Called anew each time, since the source is another object after the document was reopened.
  const auto source = [&] { return m_pDocument->asset(1u)->segment(SegmentType::eDesign)->rootEntity("source"); };
  other->segment(SegmentType::eDesign)->addRoot(Node::make(other->segment(SegmentType::eDesign)), "source");
  detector()->addEntity(source(), watchedKind, false);
  saveAndClose();
  reopen();
  ASSERT_FALSE(m_pDocument->asset(1u)->segmentsLoaded());
  // The entry was added as out of date and its source is not in memory now. That it is up to date
  // below shows that this call reached it all the same.
  detector()->markUptoDate();

  Status status;
  m_pDocument->asset(1u)->fullyInitializeIfNeeded(status);
  // The detector could not observe the source while that was unloaded. Without this call the
  // change of the number would go unnoticed.
  detector()->subscribeToLoadedBaseEntities(m_pDocument->asset(1u));
  EXPECT_TRUE(detector()->isDerivedEntityUptoDate(source()));
  StrongRef<Node>(source())->number(1);
  EXPECT_FALSE(detector()->isDerivedEntityUptoDate(source()));
}

TEST_F(EntityChangeDetectorTest, ReadsVersion0) {
  {
    // Lives for this block only, so the old version applies to the saving and not to the reading
    // in reopen().
    MigrationDebugHelper old;
    old.changeMetaTypeVersion(Detector::s_metaType(), 0);
    detector()->doInitializeMigrationHelpers();
    // The entry is put into the helper in its old form, with the kind as index 3 and not up to
    // date. The detector itself has no entries at this point.
    detector()->migrationHelper()->trackerEntities = {{{node("a"), node("b")}, {3, false}}};
    saveAndClose();
  }
  reopen();
  detector()->subscribeToLoadedBaseEntities(m_pDocument->asset(0u));
  EXPECT_EQ(state(), "a>b! (ab)");
  EXPECT_EQ(std::get<1>(detector()->isTrackingSourceEntity(node("a")).second), DataChangeMigrator::fromOldIndex(3));
  EXPECT_FALSE(detector()->migrationHelper());
}
}
}
