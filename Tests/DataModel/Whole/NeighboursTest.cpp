// Random edits, undos, saves and new starts of an assembly, its part and the part's bolt. The entities of each observe
// and own those of the next one. Each document takes back its own changes alone, whatever the others have done since,
// and a plain record of the edits says who observes and owns whom, in memory and in the files.
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <array>
#include <random>
#include <set>

namespace Qv::NeighboursTests {
namespace {
using EntityTests::Watcher;
// The order counts: document + 1 is the document below, document - 1 the one above. Ownership
// leads one step down, and observation stays in a document or leads one step down.
enum EDocument : unsigned { eTop, ePart, eBolt };
constexpr EDocument allDocuments[] = {eTop, ePart, eBolt};
using Key = std::pair<unsigned, uint64>;  // the document and id of an entity
constexpr uint64 nobody = PassiveRefBase::nullId;

// An entity. One that has lost its name lives on while an entity that exists in the document above owns it.
struct Item {
  // Empty once the entity is no longer a root.
  std::string name;
  int64 number = 0;
  uint64 owned = nobody;  // an entity of the next document
  // Entities of the same document or the next. Keys of entities that no longer exist may remain,
  // and expected() skips them.
  std::set<Key> observed = {};
};
using State = std::map<uint64, Item>;
using States = std::array<State, std::size(allDocuments)>;

// A transaction in the history of a document, with the state that it leads back (or on) to.
struct Step {
  // The whole state of the one document, so a replay just swaps states and needs no inverse of
  // each edit.
  State state;
  unsigned global;  // 0 when the step is of this document alone
};
using Steps = std::array<std::vector<Step>, std::size(allDocuments)>;  // the last step is the next to undo or redo
struct Histories {
  States states;
  Steps done, undone;
};

// With the parameter true, all documents but the assembly are copies that nothing changes.
class NeighboursTest : public LinkedDocumentsTest, public testing::WithParamInterface<bool> {
protected:
  void run(unsigned seed);
  std::string m_log;

private:
  // The argument must not be 0. The same seed gives the same draws, so a failing run can be
  // repeated.
  unsigned next(std::size_t below) { return static_cast<unsigned>(m_random() % below); }
  State& state(unsigned document) { return m_now.states[document]; }
  Segment* design(unsigned document) const { return m_documents[document]->asset(0u)->segment(SegmentType::eDesign); }
  StrongRef<Watcher> entity(const Key& key) const { return design(key.first)->entity(key.second); }
  uint64 any(unsigned document) {  // any entity that has a name
    std::vector<uint64> ids;
    for (const auto& [id, item] : state(document))
      if (!item.name.empty()) ids.push_back(id);
    return ids.empty() ? nobody : ids[next(ids.size())];
  }
  static bool hasName(const States& states, const Key& key) {
    const auto found = states[key.first].find(key.second);
    return found != states[key.first].end() && !found->second.name.empty();
  }
  // Follows owners upwards until one has a name. Say bolt 5 and its owner, part 3, have no names,
  // but top 1 owns part 3 and is called "a": the calls go from {2, 5} to {1, 3} to {0, 1}, which
  // has a name, so bolt 5 exists. Were top 1 nameless too, the search would end there with false.
  static bool exists(const States& states, const Key& key) {
    if (hasName(states, key)) return true;
    // The top document has nobody above it. An id that the document's own state lacks does not
    // exist, even if an entity above still names it as owned.
    if (key.first == eTop || !states[key.first].contains(key.second)) return false;
    const unsigned above = key.first - 1;
    return std::ranges::any_of(states[above], [&](const auto& owner) {
      return owner.second.owned == key.second && exists(states, {above, owner.first});
    });
  }
  std::string file(unsigned document) const {
    static constexpr const char* names[] = {"/top", "/part", "/bolt"};
    return m_folder + names[document];
  }

  void make();
  void open();
  void close();
  void add(unsigned document, const std::string& name);
  void paste(unsigned document, uint64 id, const std::string& name);
  void remove(unsigned document, uint64 id);
  void observe(unsigned document, uint64 id);
  void edit(unsigned document);
  void transaction();
  void twoAtOnce();
  static void forget(Steps&, unsigned document);
  void trim();
  static void replayStep(Histories&, unsigned document, bool undoing);
  static void replay(Histories&, unsigned document, bool undoing);
  void replay(bool undoing);
  void save(unsigned document);
  void reopen();
  std::string expected() const;
  std::string found() const;

  std::mt19937 m_random;
  std::string m_folder;
  std::array<Document*, std::size(allDocuments)> m_documents{};
  // What the open documents should hold, and what they can undo and redo.
  Histories m_now;
  // What the files should hold, which reopen() turns into the new state.
  States m_files;
  // Counts committed global transactions. It is raised before use, so the first gets 1, and 0
  // stays free for steps of a single document.
  unsigned m_nGlobals = 0;
  int64 m_number = 0;
};

void NeighboursTest::make() {
  std::filesystem::create_directories(folder() / m_folder);
  // From the bottom up, since a document refers to the one below by opening its file, which must
  // have been saved by then.
  for (const unsigned document : {eBolt, ePart, eTop}) {
    m_documents[document] = createDocument();
    m_documents[document]->path(path(file(document)));
    Status status;
    if (document != eBolt) {
      const Document* const below = DocumentMgr::get()->openForReference(path(file(document + 1)), status, nullptr);
      ASSERT_TRUE(below);
      m_documents[document]->asset(0u)->addAssetRef(below->asset(0u), ELinkType::eRequired, EPathType::eRelative);
    }
    add(document, "a");
    add(document, "b");
    LinkedDocumentsTest::save(m_documents[document]);
    EXPECT_TRUE(m_documents[document]->close());
  }
  m_files = m_now.states;
}

// Opens the documents. When a file names an entity that the other file lacks, that reference is gone.
void NeighboursTest::open() {
  // The top comes first, because each of the others is found through the one above it.
  m_documents[eTop] = LinkedDocumentsTest::open(file(eTop));
  for (const unsigned document : {ePart, eBolt}) {
    m_documents[document] = partOf(m_documents[document - 1]);
    Status status;
    m_documents[document]->asset(0u)->fullyInitializeIfNeeded(status);
    m_documents[document]->addLock(L"window");
  }
}

void NeighboursTest::close() {
  EXPECT_TRUE(m_documents[eTop]->close());
  for (const unsigned document : {ePart, eBolt}) m_documents[document]->releaseLock(L"window");
}

void NeighboursTest::add(unsigned document, const std::string& name) {
  const StrongRef<Watcher> added = Watcher::make(design(document));
  design(document)->addRoot(added, name);
  state(document)[added->id()] = {name};
}

// Copies an entity. The copy observes and owns what the original observes and owns at that moment. When an undo has
// taken away what the original owns, the copy can get it only while somebody holds it.
void NeighboursTest::paste(unsigned document, uint64 id, const std::string& name) {
  Item item = state(document).at(id);
  if (item.owned != nobody && !exists(m_now.states, {document + 1, item.owned})) return;
  Segment* const segment = design(document);
  CloningContext context;
  CloneManager::EntityMap clones;
  const StrongRef<Entity> original = entity({document, id});
  ASSERT_TRUE(CloneManager::get()->copy({original}, context));
  // The segment is mapped to itself, so the copy lands beside its original.
  ASSERT_TRUE(CloneManager::get()->paste({{segment, segment}}, clones, context));
  const StrongRef<Entity> clone = clones.at(original);
  segment->addRoot(clone, name);
  item.name = name;
  // The copied record may still list subjects that are gone now. Left in, they would count for the
  // copy as soon as an undo restored them.
  std::erase_if(item.observed, [&](const Key& key) { return !exists(m_now.states, key); });
  state(document)[clone->id()] = item;
}

void NeighboursTest::remove(unsigned document, uint64 id) {
  Item& item = state(document).at(id);
  design(document)->removeRoot(item.name);
  item.name.clear();
  // An owner in the document above keeps the entity alive, so the item stays, without a name.
  if (exists(m_now.states, {document, id})) return;
  state(document).erase(id);
  // Only observers in the same document lose the key. Those in the document above keep it, so when
  // an undo restores the subject, expected() counts the subscription again.
  for (auto& [_, other] : state(document)) other.observed.erase({document, id});
}

void NeighboursTest::observe(unsigned document, uint64 id) {
  // Bolts observe only each other. Other entities pick a subject in their own document or the
  // next.
  const unsigned where = document == eBolt ? document : document + next(2);
  const Key subject{where, any(where)};
  if (subject.second == nobody || subject == Key(document, id)) return;
  std::set<Key>& observed = state(document).at(id).observed;
  // Turns the present state round: a subject that is already observed is left, and another is
  // joined.
  const bool isObserved = observed.erase(subject) != 0;
  if (!isObserved) observed.insert(subject);
  const StrongRef<Watcher> observer = entity({document, id});
  isObserved ? entity(subject)->unsubscribe(observer.target()) : entity(subject)->subscribe(observer.target());
  m_log += (isObserved ? " leaves " : " observes ") + std::to_string(where) + "#" + std::to_string(subject.second);
}

// Makes one random change to the entities and the same one to the record. Only this document's
// state changes, and exists() works out what that means for the others. This lets an undo restore
// one state without touching the rest.
void NeighboursTest::edit(unsigned document) {
  // Just four names, so that they often clash and are used again after a removal.
  const std::string name(1, static_cast<char>('a' + next(4)));
  const uint64 id = any(document);
  const bool isFree = std::ranges::none_of(state(document), [&](const auto& one) { return one.second.name == name; });
  m_log += "; " + std::to_string(document) + "#" + std::to_string(id);
  // A document without named entities can only get a new one. Otherwise a free name leads to an
  // addition one time in three, and a third of those are copies.
  if (id == nobody || (isFree && next(3) == 0)) {
    const bool isCopy = id != nobody && next(3) == 0;
    m_log += (isCopy ? " copy " : " add ") + name;
    if (isFree) isCopy ? paste(document, id, name) : add(document, name);
    return;
  }
  Item& item = state(document).at(id);
  // Half of the draws, 3 to 5, go to observation.
  switch (next(6)) {
    case 0: m_log += " remove"; return remove(document, id);
    case 1: item.number = ++m_number; return entity({document, id})->number(m_number);
    case 2:
      if (document == eBolt) return;
      // One time in three the entity lets go of what it owns. An owned entity without a name then
      // ceases to exist, unless another existing one owns it.
      item.owned = next(3) == 0 ? nobody : any(document + 1);
      m_log += " owns " + std::to_string(item.owned);
      return entity({document, id})
          ->child(item.owned == nobody ? StrongRef<Watcher>() : entity({document + 1, item.owned}));
    default: return observe(document, id);
  }
}

// Forgets the steps of a document, with the parts of these steps in other documents and all that is based on them.
void NeighboursTest::forget(Steps& steps, unsigned document) {
  // The exchange empties the list first and hands over its steps by value, so the loop can run on
  // while the lists are being cut.
  for (const Step& step : std::exchange(steps[document], {}))
    for (std::vector<Step>& others : steps) {
      // Everything up to and including the part goes, since the steps before it can be replayed
      // only after it. When global 5 is forgotten, another document's list of 0, 5, 0 keeps just
      // its last step.
      const auto part = std::ranges::find(others, step.global, &Step::global);
      // All steps of single documents share 0, so 0 must not be matched.
      if (step.global != 0 && part != others.end()) others.erase(others.begin(), std::next(part));
    }
}

// Runs one to four edits in a transaction of one document or of all three, and ends it with a
// commit or an abort. With copies, the assembly alone is edited.
void NeighboursTest::transaction() {
  const bool isGlobal = !GetParam() && next(5) == 0;
  const unsigned document = GetParam() ? eTop : next(std::size(allDocuments));
  const std::vector<unsigned> documents =
      isGlobal ? std::vector<unsigned>(std::begin(allDocuments), std::end(allDocuments)) : std::vector{document};
  // Serves both endings: an abort goes back to it, and a commit stores each document's share of it
  // as the state to undo to.
  const States before = m_now.states;
  const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
  TransactionMgr* const manager = m_documents[document]->transactionMgr();
  for (const unsigned one : documents) global->addDocument(m_documents[one]);
  m_log += isGlobal ? "\nglobal" : "\nedit";
  isGlobal ? global->start(L"", L"") : manager->start(L"Edit");
  for (unsigned n = 1 + next(4); n > 0; --n) edit(documents[next(documents.size())]);
  for (const unsigned one : documents) m_documents[one]->asset(0u)->markDirty(/*newRevision*/ true);
  if (next(4) == 0) {
    m_log += "; abort";
    isGlobal ? global->abort(false) : manager->abort();
    // The histories stay as they are, so what could be redone before an aborted transaction can
    // still be redone.
    m_now.states = before;
    return;
  }
  isGlobal ? global->commit(false) : manager->commit();
  if (isGlobal) ++m_nGlobals;
  // A commit ends what could be redone. Even one in a single document drops undone global steps
  // from the other documents too.
  for (const unsigned one : documents) forget(m_now.undone, one);
  // A step is recorded even if every edit returned without a change.
  for (const unsigned one : documents) m_now.done[one].push_back({before[one], isGlobal ? m_nGlobals : 0});
}

// Two documents have a transaction each, and these end in any order.
void NeighboursTest::twoAtOnce() {
  const States before = m_now.states;
  std::vector<unsigned> documents(std::begin(allDocuments), std::end(allDocuments));
  // Shuffling and dropping one leaves two documents in random order, of which the last is the
  // first to end.
  std::ranges::shuffle(documents, m_random);
  documents.pop_back();
  m_log += "\ntwo at once";
  for (const unsigned one : documents) m_documents[one]->transactionMgr()->start(L"Edit");
  while (!documents.empty()) {
    // Zero to three edits, in documents whose transaction is still open. After the first has
    // ended, they go to the other alone.
    for (unsigned n = next(4); n > 0; --n) edit(documents[next(documents.size())]);
    const unsigned ending = documents.back();
    documents.pop_back();
    m_documents[ending]->asset(0u)->markDirty(/*newRevision*/ true);
    const bool isAborted = next(3) == 0;
    m_log += (isAborted ? "; abort " : "; commit ") + std::to_string(ending);
    if (isAborted) {
      m_documents[ending]->transactionMgr()->abort();
      // Only this document goes back. The edits of the other one must stay, whether its
      // transaction has ended or not.
      state(ending) = before[ending];
      continue;
    }
    m_documents[ending]->transactionMgr()->commit();
    forget(m_now.undone, ending);
    m_now.done[ending].push_back({before[ending], 0});
  }
}

// Moves the last step from one list to the other, which must not be empty at the start. The added
// step holds the state being left, so the opposite replay restores it: with state B and a step to
// A, an undo gives state A and a redo step to B.
void NeighboursTest::replayStep(Histories& histories, unsigned document, bool undoing) {
  std::vector<Step>& from = (undoing ? histories.done : histories.undone)[document];
  std::vector<Step>& to = (undoing ? histories.undone : histories.done)[document];
  to.push_back({std::exchange(histories.states[document], from.back().state), from.back().global});
  from.pop_back();
}

// For a global step the other documents replay too, from their newest step down to their part of
// it. If global 5 is undone and another document's list ends in 5, 0, that document first undoes
// the 0 and then the 5.
void NeighboursTest::replay(Histories& histories, unsigned document, bool undoing) {
  // Read first, since replayStep() removes the step.
  const unsigned global = (undoing ? histories.done : histories.undone)[document].back().global;
  replayStep(histories, document, undoing);
  for (const unsigned other : allDocuments)
    for (bool isDone = global == 0 || other == document; !isDone;) {
      // Compared before the step is moved. The loop relies on the other documents still having
      // their parts, and forget() keeps to that by dropping the parts together.
      isDone = (undoing ? histories.done : histories.undone)[other].back().global == global;
      replayStep(histories, other, undoing);
    }
}

void NeighboursTest::replay(bool undoing) {
  const unsigned document = next(std::size(allDocuments));
  if ((undoing ? m_now.done : m_now.undone)[document].empty()) return;
  Histories after = m_now;
  replay(after, document, undoing);
  m_log += (undoing ? "\nundo " : "\nredo ") + std::to_string(document);
  TransactionMgr* const manager = m_documents[document]->transactionMgr();
  // One manager is asked even for a global step, and has to take the other documents along.
  undoing ? manager->undo() : manager->redo();
  m_now = std::move(after);
}

void NeighboursTest::trim() {
  const unsigned document = next(std::size(allDocuments));
  const bool undo = next(2) == 0;
  m_log += (undo ? "\ntrim undo " : "\ntrim redo ") + std::to_string(document);
  TransactionMgr* const manager = m_documents[document]->transactionMgr();
  undo ? manager->trimUndo() : manager->trimRedo();
  // Trimming drops steps but no state, so the entities must look the same afterwards.
  forget(undo ? m_now.done : m_now.undone, document);
}

void NeighboursTest::save(unsigned document) {
  // Nothing is saved while an owned entity lacks a name, because reopen() counts an owned entity
  // only if the files have it with a name.
  for (const unsigned owning : {eTop, ePart})
    for (const auto& [id, item] : state(owning))
      if (item.owned != nobody && !hasName(m_now.states, {owning + 1, item.owned})) return;
  m_log += "\nsave " + std::to_string(document);
  Status status;
  EXPECT_TRUE(m_documents[document]->save(status)) << ToHString(status.toString());
  m_files[document] = state(document);
  // A save takes the documents below along, but not those above. Copies are left out, so their
  // recorded files stay as make() wrote them.
  for (unsigned below = document + 1; !GetParam() && below <= eBolt; ++below) m_files[below] = state(below);
}

void NeighboursTest::reopen() {
  m_log += "\nreopen";
  close();
  open();
  m_now = {m_files, {}, {}};
  for (const unsigned document : allDocuments)
    for (auto& [id, item] : state(document)) {
      // Files saved at different times may disagree. Say the top is saved while it owns 7 and then
      // lets it go, and the part is saved after 7 was removed. The top's file then names an entity
      // that the part's file lacks.
      if (item.owned != nobody && !hasName(m_files, {document + 1, item.owned})) item.owned = nobody;
      std::erase_if(item.observed, [&](const Key& key) { return !hasName(m_files, key); });
    }
}

// Gives one line for each existing entity, ordered by document and id. "1#7a3 owns 9 1#8 2#9" is
// entity 7 of the part, named a, with number 3, which owns bolt 9 and observes 8 beside it and 9
// below.
std::string NeighboursTest::expected() const {
  std::string text;
  for (const unsigned document : allDocuments)
    for (const auto& [id, item] : m_now.states[document]) {
      if (!exists(m_now.states, {document, id})) continue;
      text += "\n" + std::to_string(document) + "#" + std::to_string(id) + item.name + std::to_string(item.number);
      if (item.owned != nobody && exists(m_now.states, {document + 1, item.owned}))
        text += " owns " + std::to_string(item.owned);
      for (const Key& key : item.observed)
        if (exists(m_now.states, key)) text += " " + std::to_string(key.first) + "#" + std::to_string(key.second);
    }
  return text;
}

// Lists who observes and owns whom, as the entities themselves know it. Both sides of a subscription must agree.
std::string NeighboursTest::found() const {
  // Sorted by key, like the states and the observed sets, so this text can be compared directly
  // with that of expected().
  std::map<Key, StrongRef<Watcher>> entities;
  // An entity that an undo has taken away may still be owned, and may own others. Those then count as gone, too.
  std::map<const Entity*, bool> owned;
  // From the top down, because whether an entity counts as gone can depend on its owners above.
  for (const unsigned document : allDocuments) {
    std::vector<StrongRef<Entity>> all;
    design(document)->entities(all);
    std::map<const Entity*, bool> ownedBelow;
    for (const StrongRef<Watcher> one : all) {
      const auto owner = owned.find(one.target());
      // A root counts whoever owns it. Without a root's name, an entity is gone if it has owners
      // in the document above and all of them are gone.
      const bool isOnlyOfGone = !one->isRoot().first && owner != owned.end() && !owner->second;
      const bool isGone = one->isScheduledForDeletion() || isOnlyOfGone;
      if (!isGone) entities[{document, one->id()}] = one;
      // An owner that is gone still makes an entry, with false. One existing owner is enough to
      // turn it to true.
      if (one->child()) ownedBelow[one->child().target()] |= !isGone;
    }
    // Hands the ownerships found here to the next round, which looks up the entities of the
    // document below.
    owned.swap(ownedBelow);
  }
  std::string text;
  for (const auto& [key, one] : entities) {
    text += "\n" + std::to_string(key.first) + "#" + std::to_string(key.second) + one->isRoot().second +
            std::to_string(one->number());
    if (one->child() && !one->child()->isScheduledForDeletion()) text += " owns " + std::to_string(one->child()->id());
    for (const auto& [otherKey, other] : entities) {
      // Pairs are checked in both orders and across documents, so a subscription that only one
      // side knows of fails here.
      EXPECT_EQ(other->hasEntityObserver(one.target()), one->isObserving(other.target()));
      if (one->isObserving(other.target()))
        text += " " + std::to_string(otherKey.first) + "#" + std::to_string(otherKey.second);
    }
  }
  return text;
}

// Plays one random history of up to 60 rounds and compares the entities with the record after
// each. It stops at the first failure, so the log ends with the round that failed.
void NeighboursTest::run(unsigned seed) {
  m_random.seed(seed);
  m_log.clear();
  m_folder = std::to_string(seed);
  m_now = {};
  // Both switches last until run() returns, so they cover the making, opening and closing of the
  // documents. Seeds divisible by 4 pass false to the second.
  const ReferenceSpecificVersionSwitch copies(GetParam());
  const BinaryPersistenceSwitch binary(seed % 4 != 0);
  make();
  open();
  for (int i = 0; i < 60 && !HasFailure(); ++i) {
    // Draws 0 and 1 run two transactions at once, or a single one with copies. Draws 2 to 9 run a
    // transaction, 10 to 13 undo, 14 to 16 redo, 17 and 18 save, 19 reopens and 20 trims.
    const unsigned choice = next(21);
    if (choice < 10)
      choice < 2 && !GetParam() ? twoAtOnce() : transaction();
    else if (choice < 17)
      replay(/*undoing*/ choice < 14);
    else if (choice < 19)
      save(GetParam() ? eTop : next(std::size(allDocuments)));
    else
      choice == 19 ? reopen() : trim();
    EXPECT_EQ(found(), expected());
    // Copies must stay unchanged, whatever the assembly observes or owns in them.
    for (const unsigned document : {ePart, eBolt}) {
      const bool hasChanged = m_documents[document]->isDirty(/*askAdapters*/ true) || m_documents[document]->isSmudge();
      EXPECT_FALSE(GetParam() && hasChanged);
    }
  }
  close();
  std::filesystem::remove_all(folder() / m_folder);
}

// Runs each test of the suite twice, including those below that do not read the parameter.
INSTANTIATE_TEST_SUITE_P(, NeighboursTest, testing::Bool(),
                         [](const testing::TestParamInfo<bool>& test) { return test.param ? "copies" : "inPlace"; });

TEST_P(NeighboursTest, EachDocumentTakesBackItsOwnChanges) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(40) && !HasFailure(); ++seed) {
    // An exception, such as one from at() for an unknown id, becomes a failure here, so the seed
    // and the log are still printed.
    EXPECT_NO_THROW(run(seed));
    EXPECT_FALSE(HasFailure()) << "seed " << seed << m_log;
  }
}

// Two assets don't reference each other, so either may be loaded first, and changed or copied before the other is
// loaded.
TEST_P(NeighboursTest, ASubscriptionWaitsForTheAssetOfItsSubject) {
  Document* document = create("pair");
  Segment* const segment = createAsset(document, L"Other")->segment(SegmentType::eDesign);
  segment->addRoot(Watcher::make(segment), "root");
  // The root of asset 0 is the subject, and the root of asset 1 observes it.
  root(document)->subscribe(StrongRef<Watcher>(segment->rootEntity("root")).target());
  // Each round also saves what the one before has left, so the subscription has to last through
  // all four.
  for (const auto& [first, isAborted] : {std::pair(0u, false), {0u, true}, {1u, false}, {1u, true}}) {
    document->asset(1u)->markDirty(/*newRevision*/ true);
    LinkedDocumentsTest::save(document);
    document->close();
    Status status;
    document = DocumentMgr::get()->open(path("pair"), status);
    const auto load = [&](unsigned asset) {
      document->asset(asset)->fullyInitializeIfNeeded(status);
      return StrongRef<Node>(document->asset(asset)->segment(SegmentType::eDesign)->rootEntity("root"));
    };
    const StrongRef<Node> changed = load(first);
    CloningContext context;
    CloneManager::EntityMap clones;
    ASSERT_TRUE(CloneManager::get()->copy({changed}, context));
    // Pasted before the transaction starts, so the abort or undo below must leave the copy alone.
    ASSERT_TRUE(CloneManager::get()->paste({{changed->segment(), changed->segment()}}, clones, context));
    TransactionMgr* const manager = document->transactionMgr();
    manager->start(L"Edit");
    changed->number(1);
    // The other asset arrives in the middle of the transaction. Taking back the new number must
    // not take back the subscription between the two.
    load(1 - first);
    if (isAborted) {
      manager->abort();
    } else {
      manager->commit();
      manager->undo();
    }
    EXPECT_TRUE(load(0)->hasEntityObserver(StrongRef<Watcher>(load(1)).target())) << first << isAborted;
    const StrongRef<Watcher> clone(clones.at(changed));
    // With first 1 the copy is of the observer, and must observe the subject too. With first 0 it
    // is of the subject, and must not be among the observers. A missing copy counts as false.
    EXPECT_EQ(clone && load(0)->hasEntityObserver(clone.target()), first == 1) << isAborted;
  }
}

// The subject ends outside transactions. One undo brings it back, and takes away its observer, which is in another
// asset.
TEST_P(NeighboursTest, AnUndoneSubscriptionLeavesTheFile) {
  Document* document = create("pair");
  Segment* const segment = createAsset(document, L"Other")->segment(SegmentType::eDesign);
  segment->addRoot(Watcher::make(segment), "watcher");
  TransactionMgr* const manager = document->transactionMgr();
  manager->start(L"Observe");
  root(document)->subscribe(StrongRef<Watcher>(segment->rootEntity("watcher")).target());
  segment->asset()->markDirty(/*newRevision*/ true);
  manager->commit();
  LinkedDocumentsTest::save(document);
  root(document)->segment()->removeRoot("root");
  document->asset(0u)->markDirty(/*newRevision*/ true);
  manager->undo();
  // The file already holds the subscription from the first save, so this save has to take it out.
  LinkedDocumentsTest::save(document);
  document->close();
  document = LinkedDocumentsTest::open("pair");
  Status status;
  // The observer's asset is loaded as well, since a subscription left in the file could otherwise
  // still be waiting for it and go unseen.
  document->asset(1u)->fullyInitializeIfNeeded(status);
  std::vector<IEntityObserver*> observers;
  root(document)->entityObservers(observers);
  EXPECT_TRUE(observers.empty());
}

// This holds also for a part, whose entities the histories of other documents may name.
TEST_P(NeighboursTest, WhatHasComeAndGoneStaysGone) {
  LinkedDocumentsTest::make("bolt");
  LinkedDocumentsTest::make("top", {"bolt"});
  // The bolt is reached through the top, so it is open as a part of another document.
  Document* const bolt = partOf(LinkedDocumentsTest::open("top"));
  TransactionMgr* const manager = bolt->transactionMgr();
  manager->start(L"Edit");
  root(bolt)->number(1);
  manager->commit();
  // Made outside a transaction and not kept here, before anything listens to the hooks.
  EntityTests::Hooked::make(root(bolt)->segment());
  std::string told;
  EntityTests::Hooked::told = [&](const std::string& hook) { told += hook + " "; };
  // The second round replays steps that the first has already moved back and forth.
  for (int i = 0; i < 2; ++i) {
    manager->undo();
    manager->redo();
  }
  // The function refers to a local string, so it must not outlast this test.
  EntityTests::Hooked::told = nullptr;
  EXPECT_EQ(told, "");
}
}
}
