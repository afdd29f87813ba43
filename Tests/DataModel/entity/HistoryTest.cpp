// Random edits of entities in nested transactions and beside them: making, changing, owning, naming and renaming,
// holding and letting go. After each abort, undo and redo everything that the roots reach must be as it was.
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <set>

namespace Qv::EntityTests {
namespace {
class History {
public:
  History(unsigned seed, Asset* pAsset)
      : m_random(seed), m_segment(pAsset->segment(SegmentType::eDesign)), m_mgr(pAsset->transactionMgr()) {
    m_levels.push_back({dump(), {}, {}, {}});
  }

  void step() {
    Level& level = m_levels.back();
    switch (next(16)) {
      case 0: return m_levels.size() < 5 ? start() : void();
      case 1: return m_levels.size() > 1 ? commit() : void();
      case 2: return m_levels.size() > 1 ? abort() : void();
      case 3: return level.done.empty() ? void() : undo(1 + next(level.done.size()));
      case 4: return level.undone.empty() ? void() : redo(1 + next(level.undone.size()));
      default: edit();
    }
  }

private:
  struct Step {
    Transaction* transaction;
    std::string before, after;
  };
  struct Level {
    std::string before;  // the transaction of this level
    std::vector<Step> done, undone;
    std::optional<std::string> settled;  // since the last undo or redo; what was edited after it will be dropped
  };

  std::size_t next(std::size_t below) { return m_random() % below; }

  // The roots by name, with all that they own. An entity is printed once.
  std::string dump() const {
    std::string text;
    std::vector<std::string> names;
    std::set<uint64> seen;
    m_segment->rootEntityIds(names);
    for (const std::string& name : names) {
      text += name + "=";
      for (StrongRef<Node> node = m_segment->rootEntity(name); node; node = node->child()) {
        text += std::to_string(node->id());
        if (!seen.insert(node->id()).second) break;
        text += ToHString(node->name()) + "," + std::to_string(node->number()) + ">";
      }
      text += " ";
    }
    return text;
  }

  void edit() {
    std::vector<std::string> names;
    m_segment->rootEntityIds(names);
    const std::string newName(1, static_cast<char>('a' + next(8)));
    const bool isFree = std::find(names.begin(), names.end(), newName) == names.end();
    StrongRef<Node> node = pick(names);
    switch (next(9)) {
      case 0: m_held.push_back(Node::make(m_segment, std::to_wstring(++m_value))); break;
      case 1: if (isFree) m_segment->addRoot(Node::make(m_segment, L"r"), newName); break;
      case 2: if (isFree && node) m_segment->addRoot(node, newName); break;
      case 3: if (!names.empty()) m_segment->removeRoot(names[next(names.size())]); break;
      case 4: if (const StrongRef<Node> child = pick(names); node && !owns(child, node)) node->child(child); break;
      case 5: if (node) node->child(Node::make(m_segment, L"c")); break;
      case 6: if (node) m_held.push_back(node); break;
      case 7: if (!m_held.empty()) m_held.erase(m_held.begin() + next(m_held.size())); break;
      default: if (node) node->number(++m_value);
    }
  }
  static bool owns(StrongRef<Node> owner, const StrongRef<Node>& node) {  // owners in a circle never die
    while (owner && owner != node) owner = owner->child();
    return owner.isNotNull();
  }
  // A root, one of those below it, or one that is held.
  StrongRef<Node> pick(const std::vector<std::string>& names) {
    StrongRef<Node> node;
    if (!m_held.empty() && next(3) == 0) node = m_held[next(m_held.size())];
    if (!node && !names.empty()) node = m_segment->rootEntity(names[next(names.size())]);
    while (node && node->child() && next(2)) node = node->child();
    return node;
  }

  void start() {
    m_levels.push_back({dump(), {}, {}, {}});
    m_mgr->start(L"", L"", Change::eIdentified, L"", L"");
  }
  void commit() {
    const std::string state = dump();
    Transaction* const pTransaction = m_mgr->currentTransaction();
    m_mgr->commit(false);
    EXPECT_EQ(state, dump()) << "commit";
    const std::string before = m_levels.back().before;
    m_levels.pop_back();
    m_levels.back().done.push_back({pTransaction, before, {}});
    m_levels.back().undone.clear();
    m_levels.back().settled.reset();
  }
  void abort() {
    m_mgr->abort(false);
    EXPECT_EQ(m_levels.back().before, dump()) << "abort";
    m_levels.pop_back();
  }
  void undo(std::size_t steps) {
    Level& level = m_levels.back();
    std::string after = level.settled.value_or(dump());
    m_mgr->undo(level.done[level.done.size() - steps].transaction);
    for (; steps > 0; --steps) {
      Step step = level.done.back();
      level.done.pop_back();
      step.after = std::exchange(after, step.before);
      level.undone.push_back(step);
    }
    level.settled = after;
    EXPECT_EQ(after, dump()) << "undo";
  }
  void redo(std::size_t steps) {
    Level& level = m_levels.back();
    m_mgr->redo(level.undone[level.undone.size() - steps].transaction);
    for (; steps > 0; --steps) {
      level.done.push_back(level.undone.back());
      level.undone.pop_back();
    }
    level.settled = level.done.back().after;
    EXPECT_EQ(*level.settled, dump()) << "redo";
  }

  std::mt19937 m_random;
  Segment* const m_segment;
  TransactionMgr* const m_mgr;
  std::vector<StrongRef<Node>> m_held;
  std::vector<Level> m_levels;
  int m_value = 0;
};
}

class EntityHistory : public DocumentsTest {};

TEST_F(EntityHistory, EveryStateComesBack) {
  const int bulletins = Bulletin::getObjectCount();
  for (unsigned seed = 0; seed < 300 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Document* const pDocument = createDocument();
    {
      History history(seed, createAsset(pDocument, L"asset"));
      for (int i = 0; i < 100 && !HasFailure(); ++i) history.step();
    }
    EXPECT_TRUE(pDocument->close());
  }
  EXPECT_EQ(bulletins, Bulletin::getObjectCount());
}
}
