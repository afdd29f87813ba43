/*
 * Exercises the base of the object model: interface queries, reference counts, locks, meta types,
 * object paths, operations, initializers and add-ins. Much of it is registered in tables of the
 * process for the lifetime of a local, so scopes decide when an entry comes and goes. Where a rule
 * is broken on purpose, an Alerts object collects the alert and the test counts it.
 */
#include "DataModel/MemberSet/ScopedLock.h"
#include "Platform/Base/Status.h"
#include "Platform/Objects/AddIn.h"
#include "Platform/Objects/MetaType.h"
#include "Platform/Objects/ObjectPath.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Objects/RefCounted.h"
#include "Tests/Alerts.h"

#include <gtest/gtest.h>
#include <thread>

namespace Qv {
// Plays the class of the strong references, since only that may change a count.
class StrongRefBase {
public:
  static void add(const RefCounted* object) { object->addRef(); }
  static void release(const RefCounted* object) { object->decRef(); }
};
}

using namespace Qv;
namespace {
const UniqueString* intern(const char* text) { return UniqueString::find(text, true); }

// ---- the interface protocol ----

class Walks {
public:
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS
  int legs = 4;

protected:
  // Protected and not virtual, so that nobody can delete an object through a pointer to this base.
  ~Walks() = default;
};
class Pet : public RefCounted, public Walks {
public:
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS
  ~Pet() override { ++s_dead; }
  // The release brings the count of a dying object back to where it was, and must not start a
  // second deletion.
  void onPreDelete() override {
    StrongRefBase::add(this);  // an observer that looks at the dying object takes such a reference
    StrongRefBase::release(this);
    // This reference is not given back, so the object has to stay alive.
    if (isKept) StrongRefBase::add(this);
  }
  bool isKept = false;
  static inline int s_dead = 0;
};
// The names after the id are the direct bases, which a query goes on to search.
QV_IMPLEMENT_INTERFACE(Walks, "Test::Walks")
QV_IMPLEMENT_INTERFACE(Pet, "Test::Pet", RefCounted, Walks)

TEST(Object, AnswersTheAddressOfTheAskedBase) {
  Pet pet;
  const Object& object = pet;
  EXPECT_EQ(object.queryInterface(Walks::interfaceId()), static_cast<Walks*>(&pet));
  // Walks is the second base and has an address of its own inside the Pet. The answer is a bare
  // pointer, so it must already point to that part.
  EXPECT_NE(object.queryInterface(Walks::interfaceId()), static_cast<void*>(&pet));
  EXPECT_EQ(object.isSameOrDerivedFrom(Object::interfaceId()), static_cast<Object*>(&pet));
  EXPECT_EQ(object.queryInterface(intern("Test::Unknown")), nullptr);
  EXPECT_EQ(object.queryInterface(nullptr), nullptr);

  InterfaceIds direct, all;
  object.getInterfaces(&direct, /*all*/ false);
  object.getInterfaces(&all, /*all*/ true);
  // Object comes in through RefCounted, so it is missing from the direct bases.
  EXPECT_EQ(direct, (InterfaceIds{RefCounted::interfaceId(), Walks::interfaceId()}));
  EXPECT_EQ(all, (InterfaceIds{RefCounted::interfaceId(), Object::interfaceId(), Walks::interfaceId()}));
}

TEST(Object, FirstRegistrationOfAnInterfaceStays) {
  Alerts alerts;
  {
    // The second registration of the id is refused with an alert, and its end must not remove the
    // first. Only the end of the first one frees the id.
    InterfaceRegister first("Test::Pet", &Pet::queryInterfaceOrGetInterfaces);
    { InterfaceRegister second("Test::Pet", &Walks::queryInterfaceOrGetInterfaces); }
    EXPECT_EQ(alerts.take().size(), 1u);
    EXPECT_EQ(InterfaceRegister::find(Pet::interfaceId()), &Pet::queryInterfaceOrGetInterfaces);
  }
  EXPECT_EQ(InterfaceRegister::find(Pet::interfaceId()), nullptr);
}

TEST(RefCounted, DiesOnceWhateverItsHooksHandOut) {
  Pet::s_dead = 0;
  auto* pet = new Pet;
  // A new object starts with one reference, so a single release ends it.
  StrongRefBase::release(pet);
  EXPECT_EQ(Pet::s_dead, 1);

  pet = new Pet;
  pet->isKept = true;
  Alerts alerts;
  StrongRefBase::release(pet);
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_EQ(Pet::s_dead, 1);
  // The deletion was called off with an alert, and the reference taken by the hook is now the only
  // one.
  EXPECT_TRUE(pet->unique());
  // If this stayed true, the hook would keep the object again.
  pet->isKept = false;
  StrongRefBase::release(pet);  // releases the reference that was kept
  EXPECT_EQ(Pet::s_dead, 2);
}

// ---- locks ----

TEST(ScopedLock, WaitingWriterKeepsNewReadersOut) {
  LockWord word;
  std::atomic<bool> isWriting{false};
  std::thread writer;
  {
    // The block ends this lock before the join; otherwise the writer would wait forever.
    ScopedLock reader(word, ScopedLock::eReader);
    writer = std::thread([&] {
      ScopedLock lock(word, ScopedLock::eWriter);
      isWriting = true;
    });
    while (ScopedLock(word, ScopedLock::eReader, 0, /*tryOnce*/ 1).isHeld()) std::this_thread::yield();
    // The loop ended because a new reader was refused although only a reader holds the word. So
    // the writer is waiting by now, but not yet writing.
    EXPECT_FALSE(isWriting);
    EXPECT_FALSE(ScopedLock(word, ScopedLock::eWriter, 0, /*tryOnce*/ 1).isHeld());
  }
  writer.join();
  EXPECT_TRUE(ScopedLock(word, ScopedLock::eWriter, 0, /*tryOnce*/ 1).isHeld());
}

TEST(ScopedLock, OneOfTwoUpgradesIsToldOfTheGap) {
  LockWord word;
  int value = 0;
  std::atomic<int> readers{0}, unbroken{0};
  // Both threads hold the word as readers before either asks to upgrade. One can become the writer
  // only after the other has let go, so exactly one upgrade is without a gap. Both write in the
  // end, which makes the value 2.
  auto work = [&] {
    ScopedLock lock(word, ScopedLock::eReader);
    const int seen = value;
    ++readers;
    while (readers < 2) std::this_thread::yield();
    if (lock.upgradeToWriter()) {
      ++unbroken;
      // True promises that nobody wrote in between, so what was read before still holds. After
      // false it would have to be read again.
      EXPECT_EQ(value, seen);
    }
    ++value;
  };
  std::thread other(work);
  work();
  other.join();
  EXPECT_EQ(value, 2);
  EXPECT_EQ(unbroken, 1);
}

#ifdef QV_DEBUG_CHECKS
// A writer that waits between the two locks would keep the second reader out while it waits for
// the first, and the thread would block itself. The lock on the other word lies between, so the
// check has to look past the latest lock.
TEST(ScopedLock, AlertsWhenAThreadTakesAWordItHolds) {
  LockWord word, other;
  ScopedLock first(word, ScopedLock::eReader);
  ScopedLock unrelated(other, ScopedLock::eWriter);
  Alerts alerts;
  { ScopedLock second(word, ScopedLock::eReader); }
  EXPECT_EQ(alerts.take().size(), 1u);
}
#endif

// ---- meta types ----

struct TestType : MetaType {
  TestType(const char* id, const char* base = nullptr)
      : MetaType(id ? intern(id) : nullptr, "TestName", 1, base ? intern(base) : nullptr) {}
};

TEST(MetaType, FindsBasesThatRegisterLater) {
  // The base is named by its id and looked up when asked, so it may be registered later or be
  // replaced.
  TestType derived("Test::Derived", "Test::Base");
  EXPECT_FALSE(MetaType::isBaseOrSame(&derived, nullptr));
  {
    TestType base("Test::Base");
    EXPECT_TRUE(MetaType::isBaseOrSame(&base, &derived));
    EXPECT_FALSE(MetaType::isBaseOrSame(&derived, &base));
    // Both types have the same name here, and the one registered first is found.
    EXPECT_EQ(MetaTypeMgr::get()->metaTypeByName("TestName"), &derived);
  }
  EXPECT_EQ(MetaTypeMgr::get()->metaType(intern("Test::Base")), nullptr);
  TestType newBase("Test::Base", "Test::Derived");  // the two bases form a cycle, and the search must still end
  TestType unrelated("Test::Unrelated");
  EXPECT_TRUE(MetaType::isBaseOrSame(&newBase, &derived));
  EXPECT_FALSE(MetaType::isBaseOrSame(&unrelated, &derived));
}

TEST(MetaType, FirstOneKeepsItsIdentifier) {
  Alerts alerts;
  TestType first("Test::Taken");
  {
    // A taken, an empty and a null identifier are all refused. Each gives an alert, and the types
    // are listed in the order they were made.
    TestType second("Test::Taken"), nameless(""), none(nullptr);
    EXPECT_EQ(alerts.take().size(), 3u);
    EXPECT_EQ(MetaTypeMgr::get()->invalidMetaTypes(), (std::vector<MetaType*>{&second, &nameless, &none}));
  }
  EXPECT_EQ(MetaTypeMgr::get()->metaType(intern("Test::Taken")), &first);
}

// ---- object paths ----

TEST(ObjectPath, LeafValuesGoWithTheLeaf) {
  Pet root, leaf;
  ObjectPath path, sibling;
  path.push(&root);
  path.push(&leaf);
  sibling = path;
  // The qualifier belongs to the path and not to its stack. The sibling therefore still has the
  // same stack, but is no longer equal and sorts before this path.
  path.leafQualifier(7);
  EXPECT_TRUE(sibling < path && sibling != path && sibling.compareOnlyStack(path));
  ObjectPath tail = path;
  // Removing the root from the front leaves the leaf and its 7. Once the leaf itself goes, from
  // either end, the qualifier goes too, and the root that becomes the leaf doesn't inherit it.
  tail.pop_front();
  EXPECT_EQ(tail.leafQualifier(), 7u);
  tail.pop_front();
  path.pop();
  EXPECT_FALSE(tail.isQualified() || path.isQualified());
  EXPECT_EQ(path.leaf(), &root);
}

// ---- operations, add-ins ----

TEST(OperationContext, CountsOverlappingOperations) {
  using Context = OperationContext;
  // Only the addresses of these count; they tell the two operations apart.
  int a, b;
  Context::startOperation(Context::eDocumentOpening, L"a", &a);
  {
    OperationContextSetter other(Context::eDocumentOpening, L"b", &b);
    // The first operation ends while the second still runs, so this kind stays active, though no
    // longer for a.
    Context::endOperation(Context::eDocumentOpening, L"a", false, &a);
    EXPECT_TRUE(Context::isOperationActive(Context::eDocumentOpening));
    EXPECT_FALSE(Context::isOperationActive(Context::eDocumentOpening, &a));
  }
  Alerts alerts;
  // The setter has ended b already. A second end is an alert and must not upset the count.
  Context::endOperation(Context::eDocumentOpening, L"b", false, &b);
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_FALSE(Context::isOperationActive(Context::eDocumentOpening));
}

TEST(Initializer, EachHookRunsOnceThoughOthersFail) {
  // Static, so that the hooks can use it without a capture.
  static std::string log;
  Initializer first(
      [] {
        log += "a";
        throw 1;
      },
      "Test::First", false);
  Initializer second([] { log += "b"; }, "Test::Second", false);
  // Running the second hook by name puts "b" first, and runAll doesn't repeat it. The first hook
  // throws but still counts as run, so the second runAll adds nothing.
  EXPECT_TRUE(Initializer::run("Test::Second"));
  Initializer::runAll();
  Initializer::runAll();
  EXPECT_EQ(log, "ba");
  EXPECT_FALSE(Initializer::run("Test::Unknown"));
}

TEST(AddIn, FailedLoadIsAnErrorEachTime) {
  int loads = 0;
  // The failure is remembered: the second request gets its error without another call of the
  // loader.
  AddIn broken({"Test.Broken"}, [&](Status&) -> Object* {
    ++loads;
    throw Exception(L"no licence");
  });
  Status first, second;
  broken.loadInterface(first, false);
  broken.loadInterface(second, false);
  EXPECT_TRUE(first.isError() && second.isError());
  EXPECT_EQ(loads, 1);
}
}
