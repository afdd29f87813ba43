/*
 * Copies entities with the clone manager and pastes them into segments, then checks what was
 * cloned, where the clones' references lead, which hooks ran and what a failure leaves behind. A
 * test calls copy() with the originals and a context, then paste() with a map from source to
 * target segments, and finds the clones in m_clones under their originals. A paste needs a copy
 * that succeeded, and one copy can serve several pastes. The manager and the hooks of Referrer
 * outlive a single test, so the fixture clears both at its end.
 */
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Cloning/CloningStream.h"
#include "DataModel/Cloning/Samples/EmployeeCSample.h"
#include "DataModel/Cloning/Samples/EmployeeNodeC.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/AppLog.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/TemporaryFolder.h"

#include <functional>
#include <thread>

namespace Qv::CloningTests {
using EntityTests::Node;

// An entity that refers to others in each way, and runs the test's code in its hooks.
class Referrer : public Entity {
  QV_ENTITY_CLASS(Referrer)

public:
  static StrongRefCreator<Referrer> make(Segment* segment) { return created(new Referrer(segment)); }
  Referrer(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

  StrongRef<Entity> strong, shared;  // a clone doesn't follow the references `shared` and `kept`
  PassiveRef<Entity> passive, kept;
  // Static, because the clones on which onPaste runs don't exist yet when a test sets it. onCopy
  // gets the original, onPaste the clone.
  static inline std::function<void(Referrer*, CloningStream*)> onCopy, onPaste;

private:
  explicit Referrer(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
};
QV_IMPLEMENT_ENTITY_CLASS(Referrer, Entity, "", "5D0C1B6E-7C57-4B0B-9B55-3E1F0A2C7E11", 0)

void Referrer::initializeMemberSet(std::uint32_t, MemberSet* set) {
  struct Callback : DataModelCallback {
    void onPreCloneCopy(Entity* entity, CloningStream* stream, CloningContext*) override {
      // Tests set the hooks they need; calling an empty std::function would throw and so make the
      // copy fail.
      if (onCopy) onCopy(static_cast<Referrer*>(entity), stream);
    }
    void onPostClonePaste(Entity* entity, CloningStream* stream, CloningContext*) override {
      if (onPaste) onPaste(static_cast<Referrer*>(entity), stream);
    }
  };
  set->addNewMember("strong", &strong);
  // The flag keeps a copy from going on to the target. If the target is cloned for another reason,
  // the clone's reference still leads to that clone.
  set->addNewMember("shared", &shared)->set(Member::eNoFollowOnClone);
  set->addNewMember("passive", &passive);
  set->addNewMember("kept", &kept)->set(Member::eNoFollowOnClone);
  // The meta type keeps the address of the callback beyond this function, so the object must be
  // static.
  static Callback callback;
  callback.performPreCloneCopy();
  callback.performPostClonePaste();
  s_metaType()->dataModelCallback(&callback);
}

class Cloning : public DocumentsTest {
protected:
  Cloning() {
    AppLogMgr::receiver([this](const AppLogMgr::Entry& entry) { m_log += entry.text; });
  }
  // The receiver and the hooks hold pointers to this fixture and to locals of the test, which are
  // gone or about to go. The clones and the manager let go of their entities here, before the base
  // class cleans up.
  ~Cloning() override {
    AppLogMgr::receiver({});
    Referrer::onCopy = Referrer::onPaste = nullptr;
    m_clones.clear();
    m_pManager->clear();
  }

  static Segment* design(const Asset* asset) { return asset->segment(SegmentType::eDesign); }
  static Segment* browser(const Asset* asset) { return asset->segment(SegmentType::eBrowser); }
  // A function of its own without a result, as ASSERT_TRUE can't be used in one that returns a
  // value.
  static void reference(Asset* from, Asset* to) {
    ASSERT_TRUE(from->addAssetRef(to, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute));
  }
  // The former clones are dropped first, so after a failed paste the map can't show those of an
  // earlier one.
  bool paste(const CloneManager::SegmentMap& segments) {
    m_clones.clear();
    return m_pManager->paste(segments, m_clones, m_context);
  }
  // An original without a clone makes at() throw, which fails the test at once.
  StrongRef<Referrer> cloneOf(const PassiveRef<Entity>& original) const { return m_clones.at(original); }

  CloneManager* const m_pManager = CloneManager::get();
  CloningContext m_context;
  CloneManager::EntityMap m_clones;
  Document* const m_pDocument = createDocument();
  Asset* const m_pFrom = createAsset(m_pDocument, L"From");
  Asset* const m_pInto = createAsset(m_pDocument, L"Into");
  Asset* const m_pThird = createAsset(m_pDocument, L"Third");
  std::wstring m_log;
};

// Just the original is copied, so its target has no clone. The clone's references may then lead to
// the target itself or to nothing, but not to an entity of the target asset that happens to have
// the same id.
TEST_F(Cloning, ReferenceToWhatWasNotClonedHitsNoUnrelatedEntity) {
  Asset* const referencing = createAsset(m_pDocument, L"Referencing");
  reference(referencing, m_pFrom);
  const struct {
    Segment* target;
    Asset* pastedInto;
    std::string expected;  // which of the references shared, passive and kept still lead to the target
  } cases[] = {{design(m_pFrom), m_pFrom, "spk"},     {browser(m_pFrom), m_pFrom, "spk"},
               {design(m_pFrom), m_pInto, "--k"},     {browser(m_pFrom), m_pInto, "--k"},
               {design(m_pFrom), referencing, "s-k"}, {design(m_pInto), m_pInto, "spk"},
               {design(m_pThird), m_pInto, "spk"}};
  for (const auto& [segment, pastedInto, expected] : cases) {
    std::vector<StrongRef<Node>> unrelated;  // so many that one of them has the target's id
    for (int i = 0; i < 500; ++i) unrelated.push_back(Node::make(i % 2 ? design(pastedInto) : browser(pastedInto)));
    const StrongRef<Entity> target = Node::make(segment);
    const StrongRef<Referrer> original = Referrer::make(design(m_pFrom));
    original->shared = target;
    original->passive = original->kept = target;
    ASSERT_TRUE(m_pManager->copy({original}, m_context) && paste({{design(m_pFrom), design(pastedInto)}}));
    const auto mark = [&](const RefCounted* found, char letter) {
      // A question mark stands for an entity other than the target. It occurs in no expected text,
      // so a hit on one of the unrelated nodes fails the comparison.
      return !found ? '-' : target == found ? letter : '?';
    };
    const StrongRef<Referrer> clone = cloneOf(original);
    EXPECT_EQ((std::string{mark(clone->shared.get(), 's'), mark(clone->passive.target(), 'p'),
                           mark(clone->kept.target(), 'k')}),
              expected);
    m_clones.clear();
  }
}

TEST_F(Cloning, CloneFindsATargetThatAnUndoBringsBack) {
  const Document* const other = createDocument();
  Segment* const segment = design(other->asset(0u));
  // The root is added before the transaction starts, so the later undo brings back the removal
  // alone.
  segment->addRoot(Node::make(segment), "target");
  const StrongRef<Referrer> original = Referrer::make(design(m_pFrom));
  original->passive = segment->rootEntity("target");
  other->transactionMgr()->start(L"Delete");
  segment->removeRoot("target");
  other->transactionMgr()->commit();
  ASSERT_TRUE(m_pManager->copy({original}, m_context) && paste({{design(m_pFrom), design(m_pInto)}}));
  const StrongRef<Referrer> clone = cloneOf(original);
  // The target is away while the clone is made. The clone must still remember whom it refers to,
  // or the undo below couldn't restore the reference.
  EXPECT_FALSE(clone->passive);
  other->transactionMgr()->undo();
  EXPECT_TRUE(clone->passive && clone->passive == original->passive);
}

TEST_F(Cloning, ReferencesBetweenSegmentsAndAssetsFindTheirClones) {
  const StrongRef<Referrer> first = Referrer::make(browser(m_pFrom)), second = Referrer::make(design(m_pFrom)),
                            third = Referrer::make(design(m_pThird));
  // The references form a circle between two segments and go on to a second asset, so some of them
  // are read before the clone of their target exists.
  first->strong = second;
  second->passive = first;
  second->kept = third;
  Referrer::onPaste = [&](Referrer* clone, CloningStream*) {
    // While a paste runs, the manager finds the original of a clone and the clone of an original,
    // and one lookup undoes the other.
    EXPECT_EQ(m_pManager->clonedEntity(m_pManager->originalEntity(clone)), clone);
  };
  // The originals are handed over in the reverse of the order in which they refer to each other;
  // the result mustn't depend on it.
  ASSERT_TRUE(m_pManager->copy({third, second, first}, m_context));
  for (int pastes = 0; pastes < 2; ++pastes) {
    ASSERT_TRUE(paste({{browser(m_pFrom), browser(m_pInto)},
                       {design(m_pFrom), design(m_pInto)},
                       {design(m_pThird), design(m_pInto)}}));
    EXPECT_EQ(cloneOf(first)->strong, cloneOf(second));
    EXPECT_TRUE(cloneOf(second)->passive == cloneOf(first));
    // third was copied in its own right, so even a reference that isn't followed leads to its
    // clone.
    EXPECT_TRUE(cloneOf(second)->kept == cloneOf(third));
    // After the paste the manager no longer knows the pairs; from then on they are found in
    // m_clones alone.
    EXPECT_TRUE(m_pManager->clonedEntity(first).isNull());
  }
}

TEST_F(Cloning, ReplacementIsNeverClonedNorTakenForItsClone) {
  const StrongRef<Referrer> original = Referrer::make(design(m_pFrom));
  const StrongRef<Entity> replaced = Node::make(design(m_pFrom)), replacement = Node::make(design(m_pFrom));
  original->strong = replacement;
  // The original reaches the replaced entity by a named value and the replacement by a member, so
  // both ways meet in one copy.
  original->addValue("named", new StrongRef<Entity>(replaced));
  m_pManager->replaceReference(replaced, replacement);
  ASSERT_TRUE(m_pManager->copy({original}, m_context) && paste({{design(m_pFrom), design(m_pFrom)}}));
  // The two are the original and the replacement, which is cloned as the target of strong like any
  // other entity. The replaced one has no clone.
  EXPECT_EQ(m_clones.size(), 2u);
  EXPECT_EQ(cloneOf(original)->strong, m_clones.at(replacement));
  // Where the replaced entity stood, the clone refers to the replacement itself and not to the
  // replacement's clone.
  EXPECT_EQ(*cloneOf(original)->getValue<StrongRef<Entity>>("named"), replacement);
}

TEST_F(Cloning, CutOffEntityMayBeDeletedBeforeThePaste) {
  const StrongRef<Node> top = Node::make(design(m_pFrom), L"top");
  top->child(Node::make(design(m_pFrom), L"cut off"));
  const StrongRef<Node> next = Node::make(design(m_pFrom), L"next");
  m_pManager->setCutOff(top->child());
  ASSERT_TRUE(m_pManager->copy({top, next}, m_context));
  // Drops the child between copy and paste. The paste has to manage without it, since the copy
  // stopped at the cut.
  top->child(nullptr);
  ASSERT_TRUE(paste({{design(m_pFrom), design(m_pInto)}}));
  // The clone of the top has an empty node for its child. That next is read correctly after it
  // shows that the cut doesn't shift the data which follows.
  EXPECT_EQ(StrongRef<Node>(m_clones.at(top))->child()->name(), L"");
  EXPECT_EQ(StrongRef<Node>(m_clones.at(next))->name(), L"next");
}

TEST_F(Cloning, RelatedEntitiesGoToTheSegmentsOfTheirType) {
  struct Context : CloningContext {
    bool relatedEntitiesToClone(const PassiveRef<Entity>& entity, RelatedEntities& related) override {
      const StrongRef<Referrer> referrer = StrongRef<Entity>(entity.target());
      // A Node doesn't convert to a Referrer and gives a null reference here, so the related nodes
      // bring in no entities of their own.
      if (!referrer || !referrer->kept) return false;
      related[referrer->kept->segment()].push_back(referrer->kept);
      // The paste below maps the browser segment alone. Announcing the design segment here lets
      // the manager find the one of the same type in the target asset.
      addRelatedSegmentCloned(referrer->kept->segment());
      return true;
    }
  } context;
  const StrongRef<Referrer> owner = Referrer::make(browser(m_pFrom)), owned = Referrer::make(browser(m_pFrom));
  const StrongRef<Entity> ofOwner = Node::make(design(m_pFrom)), ofOwned = Node::make(design(m_pFrom));
  owner->strong = owned;
  owner->kept = ofOwner;
  owned->kept = ofOwned;
  ASSERT_TRUE(m_pManager->copy({owner}, context));
  ASSERT_TRUE(m_pManager->paste({{browser(m_pFrom), browser(m_pInto)}}, m_clones, context));
  // owner, owned through strong, and the related node of each: the context is also asked about
  // entities that the copy reaches by a reference.
  EXPECT_EQ(m_clones.size(), 4u);
  EXPECT_EQ(cloneOf(owned)->kept->segment(), design(m_pInto));
  // The list holds for one paste, so the context must come out of it empty.
  EXPECT_TRUE(context.relatedSegmentsCloned().empty());
}

TEST_F(Cloning, HooksRunInPassesAndTheFinalOnesLast) {
  const StrongRef<Referrer> a = Referrer::make(design(m_pFrom)), b = Referrer::make(design(m_pFrom));
  std::string calls;
  Referrer::onPaste = [&](Referrer* clone, CloningStream* stream) {
    const bool isA = stream->originalEntity(clone) == a;
    calls += m_context.processingFinalCallbacks() ? (isA ? 'A' : 'B') : (isA ? 'a' : 'b');
    // True just once, in the hook of b's clone during the first pass, so the requests aren't
    // repeated in later passes.
    if (calls != "ab") return;
    // b asks for a normal call and twice for a final one, a twice for a normal one. This comes to
    // one more call for a and one final call for b, hence a and then B after the first pass.
    for (const bool final : {false, true, true}) stream->addPostClonePasteCallback(clone, final);
    for (int i = 0; i < 2; ++i) stream->addPostClonePasteCallback(stream->clonedEntity(a).target(), false);
  };
  ASSERT_TRUE(m_pManager->copy({a, b}, m_context) && paste({{design(m_pFrom), design(m_pInto)}}));
  EXPECT_EQ(calls, "abaB");
}

TEST_F(Cloning, FailedPasteLeavesNothingAndTheNextOneWorks) {
  const StrongRef<Referrer> original = Referrer::make(design(m_pFrom));
  original->strong = Node::make(design(m_pThird));
  // Third already refers to Into. A clone in Into whose strong reference leads to the node in
  // Third would close the circle, so the first paste is refused.
  reference(m_pThird, m_pInto);
  ASSERT_TRUE(m_pManager->copy({original}, m_context));
  // Counted after the copy, so the number includes what the copy itself holds and any clone left
  // by a failed paste shows.
  const int entities = Entity::getObjectCount();
  EXPECT_FALSE(paste({{design(m_pFrom), design(m_pInto)}}));
  EXPECT_EQ(m_log, L"Cloning will introduce circular links between source Asset Into and target asset Third!");

  Alerts alerts;
  // The map also names the browser segment, from which nothing was copied, and this paste fails
  // too.
  EXPECT_FALSE(paste({{design(m_pFrom), design(m_pFrom)}, {browser(m_pFrom), browser(m_pFrom)}}));
  Referrer::onPaste = [](Referrer* clone, CloningStream* stream) {
    // The hook asks for a final call before it throws. That request must be dropped with the
    // failed paste; the count of hooks further down would otherwise be 2.
    stream->addPostClonePasteCallback(clone, /*final*/ true);
    throw 1;
  };
  EXPECT_FALSE(paste({{design(m_pFrom), design(m_pFrom)}}));
  EXPECT_EQ(alerts.take().size(), 2u);
  EXPECT_EQ(Entity::getObjectCount(), entities);

  int hooks = 0;
  Referrer::onPaste = [&](Referrer*, CloningStream*) {
    ++hooks;
    // A hook runs in the middle of a paste: a new copy is refused there and clear() mustn't take
    // the data away, as the paste still has to succeed.
    EXPECT_FALSE(m_pManager->copy({original}, m_context));
    m_pManager->clear();
  };
  EXPECT_TRUE(paste({{design(m_pFrom), design(m_pFrom)}}));
  EXPECT_EQ(hooks, 1);
  // The node in Third is referred to and not cloned, because its segment isn't in the map.
  EXPECT_EQ(m_clones.size(), 1u);
}

TEST_F(Cloning, HooksCannotCloseWhatTheyWorkOn) {
  Document* const other = createDocument();
  Asset* const into = createAsset(other, L"Into");
  Segment* const source = design(m_pFrom);
  for (const char* name : {"a", "b"}) source->addRoot(Referrer::make(source), name);
  Alerts alerts;
  // The document is tried only after the asset has refused, so the expectation holds if both stay
  // open. The copy has to protect the source, the paste the target.
  Referrer::onCopy = [&](Referrer*, CloningStream*) { EXPECT_FALSE(m_pFrom->close() || m_pDocument->close()); };
  Referrer::onPaste = [&](Referrer*, CloningStream*) { EXPECT_FALSE(into->close() || other->close()); };
  ASSERT_TRUE(m_pManager->copy({source->rootEntity("a"), source->rootEntity("b")}, m_context));
  ASSERT_TRUE(paste({{source, design(into)}}));
  EXPECT_EQ(m_clones.size(), 2u);
  // m_clones holds entities of the document, so it lets go of them before the closing that now has
  // to succeed.
  m_clones.clear();
  EXPECT_TRUE(other->close());
}

TEST_F(Cloning, FailedCopyIsForgotten) {
  const StrongRef<Referrer> original = Referrer::make(design(m_pFrom));
  Alerts alerts;
  // A null entry costs an alert and is skipped; the rest is copied.
  EXPECT_TRUE(m_pManager->copy({nullptr, original}, m_context));
  EXPECT_EQ(alerts.take().size(), 1u);
  Referrer::onCopy = [](Referrer*, CloningStream*) { throw Exception(L"No room"); };
  EXPECT_FALSE(m_pManager->copy({original}, m_context));
  EXPECT_TRUE(m_log.ends_with(L"No room"));
  // The earlier copy of the same entity succeeded, but the failed one has replaced it, so there is
  // nothing to paste.
  EXPECT_FALSE(paste({{design(m_pFrom), design(m_pInto)}}));
}

TEST_F(Cloning, ManagerLetsGoOfAssetsThatClose) {
  design(m_pFrom)->addRoot(Node::make(design(m_pFrom)), "copied");
  ASSERT_TRUE(m_pManager->copy({design(m_pFrom)->rootEntity("copied")}, m_context));
  ASSERT_TRUE(paste({{design(m_pFrom), design(m_pInto)}}));
  m_clones.clear();
  ASSERT_TRUE(m_pInto->close());
  // The copied entity belongs to From, so it survives the closing of Into. The segment map named a
  // segment of Into and has to go.
  EXPECT_EQ(m_pManager->entitiesToBeCloned().size(), 1u);
  EXPECT_TRUE(m_pManager->segmentMap().empty());
  ASSERT_TRUE(m_pFrom->close());
  EXPECT_TRUE(m_pManager->entitiesToBeCloned().empty());

  // The manager now holds a node of Third as a replacement, which mustn't keep the asset from
  // being deleted or the document from closing.
  m_pManager->replaceReference(nullptr, Node::make(design(m_pThird)));
  Status status;
  m_pThird->markForDelete(status);
  EXPECT_TRUE(m_pDocument->close());
}

TEST_F(Cloning, UpgradedCloneGetsTheWrittenMembersAndIsSaved) {
  struct Upgrading : AssetAdapter {
    explicit Upgrading(Asset* asset) : AssetAdapter(asset) {}
    void onSavePreview() override {}
    bool onSaveThumbnail(const std::wstring&, bool) override { return false; }
    // Whatever type is about to be pasted into this asset becomes a ManagerC. The worker is thus
    // set to be cloned as an EmployeeC and upgraded once more on its way in.
    EntityMetaType* onUpgradeMetaType(EntityMetaType*) override { return ManagerC::s_metaType(); }
  };
  new Upgrading(m_pInto);
  const StrongRef<WorkerC> worker = WorkerC::make(design(m_pFrom), L"Ann", {1, 2, 2003}, nullptr);
  worker->cloneAsMetaType(EmployeeC::s_metaType());
  {
    Alerts alerts;
    worker->cloneAsMetaType(PersonC::s_metaType());  // an abstract class raises an alert
    EXPECT_EQ(alerts.take().size(), 1u);
  }
  ASSERT_TRUE(m_pManager->copy({worker}, m_context) && paste({{design(m_pFrom), design(m_pInto)}}));
  // If the clone had another type, the conversion would leave a null reference, which the next
  // line catches.
  const StrongRef<ManagerC> clone = m_clones.at(worker);
  ASSERT_TRUE(clone);
  EXPECT_EQ(clone->name() + clone->hireDate().toString(), L"Ann2/2/2003");
  EXPECT_TRUE(clone->addinMissing());
  EXPECT_FALSE(m_pInto->isAddInMissing());  // otherwise no save would write the asset
  m_pManager->clear();
  EXPECT_EQ(worker->cloneAsMetaType(), nullptr);  // the setting holds for one copy only
}

TEST_F(Cloning, AnObserverCanBeClonedAsABaseClassThatIsNone) {
  const StrongRef<EntityTests::Watcher> watcher = EntityTests::Watcher::make(design(m_pFrom), L"Ann");
  const StrongRef<Node> watched = Node::make(design(m_pFrom));
  // The watcher observes its own child. A plain Node can't observe, so the clone has to leave the
  // subscription out and still read the members that Node shares.
  watched->subscribe(watcher.target());
  watcher->child(watched);
  watcher->cloneAsMetaType(Node::s_metaType());
  ASSERT_TRUE(m_pManager->copy({watcher}, m_context) && paste({{design(m_pFrom), design(m_pInto)}}));
  const StrongRef<Node> clone = m_clones.at(watcher);
  EXPECT_TRUE(clone && clone->name() == L"Ann" && clone->metaType() == Node::s_metaType());
  EXPECT_FALSE(clone->isHasEntitySubjects());
}

TEST_F(Cloning, NoClonePushesARootOutOfItsName) {
  design(m_pFrom)->addRoot(Node::make(design(m_pFrom), L"original"), "root");
  // Clones of roots become roots under the same name. As the paste goes into the same segment,
  // that name is already taken.
  m_context.keepAsRootEntity();
  ASSERT_TRUE(m_pManager->copy({design(m_pFrom)->rootEntity("root")}, m_context));
  Alerts alerts;
  ASSERT_TRUE(paste({{design(m_pFrom), design(m_pFrom)}}));
  EXPECT_EQ(alerts.take().size(), 1u);
  // The keys of m_clones are originals, so finding the root among them shows that the name still
  // belongs to the original.
  EXPECT_TRUE(m_clones.contains(design(m_pFrom)->rootEntity("root").target()));
}

// Puts a segment into one line that tests can compare: the number of entities, then name, hire
// date and manager for each worker. A lost subscription or a link out of the segment adds a word
// that the expected text doesn't have.
std::wstring describeCompany(const Segment* segment) {
  const EmployeeCSample company = getEmployeeCSample(segment);
  std::wstring text = std::to_wstring(segment->entities());
  for (const StrongRef<WorkerC>& worker : company.workers) {
    // In a segment without the company the workers are null, and the text is just the number of
    // entities.
    if (!worker) continue;
    text += L" " + worker->name() + L"," + worker->hireDate().toString() + L"," + worker->managedBy()->name();
    if (!worker->managedBy()->hasEntityObserver(worker.target())) text += L",unsubscribed";
    if (worker->managedBy()->segment() != segment || worker->graphicsNode()) text += L",foreign";
  }
  return text;
}

TEST_F(Cloning, CompanyInAnotherDocumentIsUndoneRedoneSavedAndReopened) {
  const TemporaryFolder folder;
  const std::wstring path = (folder.path() / "pasted.design").wstring();
  Document* document = createDocument();
  Segment* const target = design(document->asset(0u));
  document->startTransacting();
  m_context.keepAsRootEntity();
  ASSERT_TRUE(m_pManager->copy({createEmployeeCSample(design(m_pFrom)).ceo}, m_context));
  TransactionMgr* const mgr = document->transactionMgr();
  const std::wstring before = describeCompany(target);
  // The first round aborts and the second commits, both from the same copy. The check at the start
  // of the second round shows that the abort has removed all clones.
  for (const bool commits : {false, true}) {
    EXPECT_EQ(describeCompany(target), before);
    mgr->start(L"Paste", L"", Change::eIdentified, {}, {});
    ASSERT_TRUE(paste({{design(m_pFrom), target}}));
    // The references to the clones go before the transaction ends, so they can't keep aborted
    // entities alive.
    m_clones.clear();
    commits ? mgr->commit(false) : mgr->abort(false);
  }
  const std::wstring pasted = describeCompany(target);
  EXPECT_EQ(pasted,
            L"10 Worker 1,11/10/2001,Senior Manager A Worker 2,31/3/2003,Senior Manager A "
            L"Worker 3,23/12/2002,Senior Manager B Worker 4,21/4/2012,Senior Manager B "
            L"Worker 5,23/6/2010,Senior Manager C Worker 6,13/8/2008,Senior Manager C");
  mgr->undo(nullptr);
  EXPECT_EQ(describeCompany(target), before);
  mgr->redo(nullptr);
  EXPECT_EQ(describeCompany(target), pasted);

  Status status;
  document->path(path);
  ASSERT_TRUE(document->save(status, {}) && document->close());
  document = DocumentMgr::get()->open(path, status, {});
  ASSERT_TRUE(document);
  // The description reads entities of the segment directly, so the segments must be loaded first.
  // The segment is also fetched anew, since target belonged to the closed document.
  document->loadAllPersistedSegments(status);
  EXPECT_EQ(describeCompany(design(document->asset(0u))), pasted);
}

TEST(CloneManager, EachThreadHasItsOwn) {
  CloneManager* other = nullptr;
  std::thread([&] {
    other = CloneManager::get();
    EXPECT_EQ(CloneManager::get(), other);
  }).join();
  // The other thread has ended, so its manager is compared by address and not used.
  EXPECT_NE(CloneManager::get(), other);
  CloneManager::clearTempCloneManagers();
}

TEST(CloningContext, PersistentIdsOutliveAPaste) {
  CloningContext context;
  const std::wstring pid = context.allocNewPid(L"old");
  // The context keeps the pairs of old and new ids between pastes, so a second paste gives the
  // same old id the same new one.
  context.prepareForNextPaste();
  EXPECT_EQ(CloningContext::allocNewPid(&context, L"old"), pid);
  EXPECT_NE(context.allocNewPid(L"other"), pid);
  // Without a context there is no memory of earlier ids, and the same old id gets a fresh one.
  EXPECT_NE(CloningContext::allocNewPid(nullptr, L"old"), pid);
}
}
