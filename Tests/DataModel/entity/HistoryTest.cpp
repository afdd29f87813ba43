// Random edits of entities, in nested transactions and outside transactions: they are made, changed, owned, named,
// renamed, held and let go. Everything that the roots reach must come back.
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/Transactions/HistoryModel.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/Seeds.h"

#include <gtest/gtest.h>
#include <set>

namespace Qv::EntityTests {
namespace {
class History {
public:
  History(unsigned seed, Asset* asset, const Asset* other)
      : m_bCircles(seed % 2),
        m_segment(asset->segment(SegmentType::eDesign)),
        m_pOther(other->segment(SegmentType::eZOR)),
        m_history(seed, asset->transactionMgr(), [this] { return dump(); }) {}

  ~History() {
    for (const StrongRef<Watcher>& node : living())
      if (m_bCircles) node->child(nullptr);
  }

  void step() {
    if (!m_history.step()) {
      edit();
      breakCircles();
    }
    if (!m_bCircles) return;
    m_held.clear();
    EXPECT_EQ(unreached().size(), 0u);
  }

private:
  std::size_t next(std::size_t below) { return m_history.next(below); }
  Segment* anySegment() { return next(3) ? m_segment : m_pOther; }
  std::string id(const StrongRef<Watcher>& node) const {
    return (node->segment() == m_segment ? "" : "z") + std::to_string(node->id());
  }

  // Describes the roots by name, with all that they own, their observers and named values. An entity is printed once.
  std::string dump() const {
    std::string text;
    std::vector<std::string> names;
    std::set<std::string> seen;
    std::vector<StrongRef<Watcher>> nodes;
    m_segment->rootEntityIds(names);
    for (const std::string& name : names) {
      text += name + "=";
      for (StrongRef<Watcher> node = m_segment->rootEntity(name); node; node = node->child()) {
        text += id(node);
        if (!seen.insert(id(node)).second) break;
        nodes.push_back(node);
        text += ToHString(node->name()) + "," + std::to_string(node->number());
        if (const int* const value = node->getValue<int>("value")) text += "," + std::to_string(*value);
        text += ">";
      }
      text += " ";
    }
    for (const StrongRef<Watcher>& node : nodes) text += observers(node, seen);
    return text;
  }
  // Lists only observers that are owned, since others live and die with their holders.
  std::string observers(const StrongRef<Watcher>& node, const std::set<std::string>& owned) const {
    std::vector<IEntityObserver*> observers;
    std::set<std::string> ids;
    node->entityObservers(observers);
    for (IEntityObserver* const found : observers) ids.insert(id(static_cast<Watcher*>(found)));
    std::string text;
    for (const std::string& observer : ids)
      if (owned.count(observer)) text += " " + observer;
    return text.empty() ? text : text + ":" + id(node);
  }

  std::vector<StrongRef<Watcher>> living() const {
    std::vector<StrongRef<Entity>> entities;
    m_segment->entities(entities);
    m_pOther->entities(entities);
    return {entities.begin(), entities.end()};
  }

  std::vector<StrongRef<Watcher>> unreached() const {
    std::vector<StrongRef<Entity>> roots;
    m_segment->rootEntities(roots);
    std::set<const Node*> reached;
    for (StrongRef<Node> node : roots)
      while (node && reached.insert(node.target()).second) node = node->child();
    std::vector<StrongRef<Watcher>> nodes = living();
    std::erase_if(nodes, [&](const StrongRef<Watcher>& node) { return reached.contains(node.target()); });
    return nodes;
  }

  // Breaks the circles of owners. Reference counting needs this from everybody who lets go of such a circle.
  void breakCircles() {
    if (!m_bCircles) return;
    m_held.clear();
    for (const StrongRef<Watcher>& node : unreached()) node->child(nullptr);
  }

  void edit() {
    std::vector<std::string> names;
    m_segment->rootEntityIds(names);
    const std::string newName(1, static_cast<char>('a' + next(8)));
    const bool isFree = std::find(names.begin(), names.end(), newName) == names.end();
    StrongRef<Watcher> node = pick(names);
    switch (next(12)) {
      case 0: m_held.push_back(Watcher::make(anySegment(), std::to_wstring(++m_value))); break;
      case 1:
        if (isFree) m_segment->addRoot(Watcher::make(m_segment, L"r"), newName);
        break;
      case 2:
        if (isFree && node && node->segment() == m_segment) m_segment->addRoot(node, newName);
        break;
      case 3:
        if (!names.empty()) m_segment->removeRoot(names[next(names.size())]);
        break;
      case 4:
        if (const StrongRef<Watcher> child = pick(names); node && (m_bCircles || mayOwn(node, child)))
          node->child(child);
        break;
      case 5:
        if (node) node->child(Watcher::make(anySegment(), L"c"));
        break;
      case 6:
        if (node) m_held.push_back(node);
        break;
      case 7:
        if (!m_held.empty()) m_held.erase(m_held.begin() + next(m_held.size()));
        break;
      case 8:
        if (node) next(3) ? node->setValue("value", new int(++m_value)) : void(node->deleteValue("value"));
        break;
      case 9: watch(node, pick(names)); break;
      default:
        if (node) node->number(++m_value);
    }
  }
  static void watch(const StrongRef<Watcher>& node, const StrongRef<Watcher>& observer) {
    if (!node || !observer || node == observer) return;
    if (observer->isObserving(node.target()))
      node->unsubscribe(observer.target());
    else
      node->subscribe(observer.target());
  }
  // In a history where entities are held, there must be no circles. An entity that an undo has taken back still owns
  // what it did, and could close a circle.
  static bool mayOwn(const StrongRef<Watcher>& node, StrongRef<Watcher> child) {
    if (child && child->isScheduledForDeletion()) return false;
    while (child && child != node) child = child->child();
    return child.isNull();
  }
  // Picks a root, an entity below it, or one that is held.
  StrongRef<Watcher> pick(const std::vector<std::string>& names) {
    StrongRef<Watcher> node;
    if (!m_held.empty() && next(3) == 0) node = m_held[next(m_held.size())];
    if (!node && !names.empty()) node = m_segment->rootEntity(names[next(names.size())]);
    while (node && node->child() && next(2)) node = node->child();
    return node;
  }

  // True: owners may form circles, and nothing is held, so exactly what the roots reach is alive.
  const bool m_bCircles;
  Segment* const m_segment;
  Segment* const m_pOther;  // a segment without roots, perhaps of another asset
  HistoryModel<std::string> m_history;
  std::vector<StrongRef<Watcher>> m_held;
  int m_value = 0;
};
}

class EntityHistory : public DocumentsTest {};

TEST_F(EntityHistory, EveryStateComesBack) {
  const int bulletins = Bulletin::getObjectCount();
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(300) && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Document* const document = createDocument();
    {
      Asset *const asset = createAsset(document, L"asset"), *const second = createAsset(document, L"second");
      History history(seed, asset, seed % 4 < 2 ? asset : second);
      for (int i = 0; i < 100 && !HasFailure(); ++i) history.step();
    }
    EXPECT_TRUE(document->impl()->docTransactorEntity());
    EXPECT_TRUE(document->close());
  }
  EXPECT_EQ(bulletins, Bulletin::getObjectCount());
}
}
