/*
 * Checks that copy and paste through the clone manager reproduces a hierarchy of ten employees and
 * honours the cut-offs, replacements and meta types that were set before. A clipboard object wraps
 * a round: it clears the shared manager, copies, pastes and keeps the map from originals to
 * clones, which the checks then read. The first test passes one sample through several checks
 * whose order matters, since they leave roots in the segments or change the sample. The second
 * test clones a manager as its base type and checks that this setting lasts for one round only.
 */
#include "DataModel/Cloning/UnitTests/CloningEmployeeSampleUnitTests.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Cloning/Samples/EmployeeCSample.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Commands/TestFiles.h"

namespace Qv {
namespace {
Segment* designOf(const Document* document, unsigned asset) {
  return document->asset(asset)->segment(SegmentType::eDesign);
}

// Clears the clone manager before and after a test.
class Clipboard {
public:
  // The manager is one shared object, so settings left by an earlier round would change the result
  // of this one.
  Clipboard() { manager->clear(); }
  ~Clipboard() { manager->clear(); }

  void copy(const PassiveRef<Entity>& entity) {
    // paste() needs the source segment again, as the key that is mapped to the target.
    m_pSource = entity.getSegment();
    QV_ASSERT_AS("true == pCloneMgr->copy(toBeClonedEntities, ctx)", manager->copy({entity}, context));
  }
  void paste(Segment* target, std::size_t expectedClones) {
    clones.clear();
    QV_ASSERT_AS("true == pCloneMgr->paste(segMap, origToClonedEntityMap, ctx)",
                 manager->paste({{m_pSource, target}}, clones, context));
    QV_ASSERT(clones.size() == expectedClones);
    for (const auto& [original, clone] : clones) QV_ASSERT(clone->segment() == target);
  }
  // Returns null when the original wasn't cloned, and also when its clone isn't a T.
  template <class T>
  StrongRef<T> cloneOf(const StrongRef<T>& original) const {
    const auto found = clones.find(original);
    return found == clones.end() ? nullptr : dynamic_cast_StrongRef<T>(found->second);
  }

  CloneManager* const manager = CloneManager::get();
  CloningContext context;
  CloneManager::EntityMap clones;

private:
  Segment* m_pSource = nullptr;
};

struct RootKeepingClipboard : Clipboard {
  // Set before the copy. The tests later ask isRoot() of a pasted CEO and take it out with
  // removeRoot("CEO").
  RootKeepingClipboard() { context.keepAsRootEntity(); }
};

// Returns false where going on would use a missing employee or observer. Observers in the wrong
// order are reported, but don't change the result.
bool isWhole(const EmployeeCSample& sample) {
  if (!QV_ASSERT_OF(sample.ceo, sample.ceo->manages().size() == 3)) return false;
  for (std::size_t i = 0; i < sample.seniors.size(); ++i) {
    if (!QV_ASSERT_OF(sample.seniors[i], sample.seniors[i]->manages().size() == 2)) return false;
    std::vector<IEntityObserver*> observers;
    sample.seniors[i]->entityObservers(observers);
    // Senior i goes with workers 2i and 2i + 1, so senior 2 is compared with workers 4 and 5.
    if (!QV_ASSERT(observers.size() == 2 && sample.workers[2 * i] && sample.workers[2 * i + 1])) return false;
    QV_ASSERT(observers[0] == sample.workers[2 * i].target());
    QV_ASSERT(observers[1] == sample.workers[2 * i + 1].target());
  }
  return true;
}

void cloneWhole(const EmployeeCSample& original, Segment* target) {
  RootKeepingClipboard clipboard;
  clipboard.copy(original.ceo);
  // One CEO, three seniors and six workers make 10.
  clipboard.paste(target, 10);
  const EmployeeCSample cloned = getEmployeeCSample(target);
  if (!isWhole(cloned)) return;
  QV_ASSERT(cloned.ceo == clipboard.cloneOf(original.ceo));
  QV_ASSERT(cloned.ceo->name() == original.ceo->name());
  QV_ASSERT(cloned.seniors[0] == clipboard.cloneOf(original.seniors[0]));
  const EmployeeC::PromotionDates& dates = original.workers[0]->promotionDates();
  QV_ASSERT(cloned.workers[0]->promotionDates().size() == dates.size());
  // Cloning moves a promotion date by one day: day 3 becomes 4, and 5 in a clone of the clone.
  // Only the day numbers are compared, so the sample's dates must stay clear of the end of a
  // month.
  for (const auto& [key, date] : cloned.workers[0]->promotionDates())
    QV_ASSERT(dates.contains(key) && date.day() == dates.at(key).day() + 1);
}

void cloneWithCutOffs(const EmployeeCSample& sample, Segment* target) {
  RootKeepingClipboard clipboard;
  clipboard.manager->setCutOff(sample.seniors[0]);
  clipboard.manager->setCutOff(sample.seniors[1]);
  clipboard.manager->replaceReference(sample.workers[4], nullptr);
  clipboard.manager->replaceReference(sample.workers[5], nullptr);
  clipboard.copy(sample.ceo);
  // The CEO and three seniors make 4. The cut-offs keep out workers 0 to 3, and the null
  // replacements keep out workers 4 and 5.
  clipboard.paste(target, 4);
  const auto manages = [&](const StrongRef<ManagerC>& original, const std::vector<StrongRef<EmployeeC>>& employees) {
    const StrongRef<ManagerC> clone = clipboard.cloneOf(original);
    return clone && clone->manages() == employees;
  };
  QV_ASSERT(manages(sample.ceo, {clipboard.cloneOf(sample.seniors[0]), clipboard.cloneOf(sample.seniors[1]),
                                 clipboard.cloneOf(sample.seniors[2])}));
  QV_ASSERT(manages(sample.seniors[0], {}));
  QV_ASSERT(manages(sample.seniors[1], {}));
  // A reference replaced by null keeps its place in the list, whereas a cut-off leaves the list
  // empty.
  QV_ASSERT(manages(sample.seniors[2], {nullptr, nullptr}));
}

void cloneWithSharedSeniors(const EmployeeCSample& sample, Segment* target) {
  RootKeepingClipboard clipboard;
  // Replacing a senior by itself makes the pasted CEO refer to the original seniors, so the CEO is
  // the only clone.
  for (const StrongRef<ManagerC>& senior : sample.seniors) clipboard.manager->replaceReference(senior, senior);
  clipboard.copy(sample.ceo);
  clipboard.paste(target, 1);
  const StrongRef<ManagerC> ceo = clipboard.cloneOf(sample.ceo);
  QV_ASSERT_OF(ceo, ceo->name() == sample.ceo->name());
  QV_ASSERT_OF(ceo, ceo->isRoot().first);
  QV_ASSERT_OF(ceo, ceo->manages() == sample.ceo->manages());
}

void cloneWithEarlierClone(const EmployeeCSample& sample, Segment* target) {
  RootKeepingClipboard clipboard;
  clipboard.copy(sample.workers[0]);
  clipboard.paste(target, 1);
  const StrongRef<WorkerC> worker = clipboard.cloneOf(sample.workers[0]);
  // The replacement has to be set after clear(), which drops the settings. The local reference
  // still holds the worker when the next paste empties the map.
  clipboard.manager->clear();
  clipboard.manager->replaceReference(sample.workers[0], worker);
  clipboard.copy(sample.seniors[0]);
  // The senior and its second worker make 2, since the first worker is represented by its earlier
  // clone.
  clipboard.paste(target, 2);
  const StrongRef<ManagerC> senior = clipboard.cloneOf(sample.seniors[0]);
  QV_ASSERT_OF(senior && worker, senior->manages().size() == 2 && senior->manages()[0] == worker);
}

template <class T>
void dismiss(ManagerC& manager, StrongRef<T>& employee) {
  const PassiveRef<Entity> original(employee);
  QV_ASSERT(original.isNotNull());
  manager.removeManages(employee);
  // The caller's reference must go too, because a strong reference would keep the entity alive and
  // the last check would fail.
  employee.reset();
  QV_ASSERT(original.isNull());
}

// Expects all 10 clones although originals are gone by then, so the paste must live on what copy()
// took. It leaves null references in the sample and therefore has to run last.
void pasteAfterDeletions(EmployeeCSample& sample, Segment* target) {
  RootKeepingClipboard clipboard;
  clipboard.copy(sample.ceo);
  dismiss(*sample.ceo, sample.seniors[2]);
  dismiss(*sample.seniors[0], sample.workers[0]);
  clipboard.paste(target, 10);
}

void checkClonedAs(const StrongRef<ManagerC>& manager, const EntityMetaType* expected) {
  Clipboard clipboard;
  clipboard.copy(manager);
  clipboard.paste(manager->segment(), 1);
  if (const StrongRef<EmployeeC> clone = clipboard.cloneOf<EmployeeC>(manager); QV_ASSERT(clone)) {
    QV_ASSERT(clone->metaType() == expected);
    // The manager was made with {1, 3, 2001}, so the clone's first number is one higher.
    QV_ASSERT(clone->hireDate().toString() == L"2/3/2001");
    QV_ASSERT(clone->name() == manager->name());
  }
  clipboard.manager->clear();
  QV_ASSERT(manager->cloneAsMetaType() == nullptr);
}
}

void TestCloneEmployeeSampleUnitTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const TestScratchFile file(L"cloningTest0.test", true, false);
  const Document* const document = utils.createDocument("OrvidaAssetType", file.toString(), 5, /*withSample*/ false);
  if (!QV_ASSERT_AS("pDoc0", document)) return;
  Segment* const segments[] = {designOf(document, 0), designOf(document, 1), designOf(document, 2),
                               designOf(document, 3)};
  EmployeeCSample sample = createEmployeeCSample(segments[0]);
  if (!isWhole(sample)) return;
  CloneManager::get()->documentLinkType(LinkMgmtType::ELinkType::eRequired);

  cloneWhole(sample, segments[1]);
  if (const EmployeeCSample cloned = getEmployeeCSample(segments[1]); isWhole(cloned)) cloneWhole(cloned, segments[2]);
  segments[1]->removeRoot("CEO");
  segments[2]->removeRoot("CEO");
  cloneWithCutOffs(sample, segments[2]);
  segments[2]->removeRoot("CEO");
  cloneWithSharedSeniors(sample, segments[1]);
  cloneWithEarlierClone(sample, segments[2]);
  // The CEO in this asset refers to the original seniors. It is closed before
  // pasteAfterDeletions() expects one of them to vanish.
  QV_ASSERT_AS("pAsset1->close()", segments[1]->asset()->close());
  pasteAfterDeletions(sample, segments[3]);
}

void TestCloneEntityAsBaseMetaTypeTest::run() {
  UnitTestUtils utils(this, /*deleteClosedDocuments*/ false);
  const TestScratchFile file(L"cloningTest1.test", true, false);
  const Document* const document = utils.createDocument("OrvidaAssetType", file.toString(), 1, /*withSample*/ false);
  if (!QV_ASSERT_AS("pDoc", document)) return;
  const StrongRef<ManagerC> manager = ManagerC::make(designOf(document, 0), L"Senior Manager A", {1, 3, 2001}, nullptr);
  manager->cloneAsMetaType(EmployeeC::s_metaType());
  checkClonedAs(manager, EmployeeCMetaType::get());
  // The same call now expects the manager's own type, because the first round ended with clear().
  checkClonedAs(manager, ManagerCMetaType::get());
}
}
