/*
 * Tests that an entity can carry named values of many types, among them numbers, texts, dates,
 * references to other entities and vectors. A sample person becomes a root of a segment, gets its
 * values and is read back in memory; the segment is then written to a file and loaded, and the
 * person is found again by the name of its root. The abort test uses no file: it counts the
 * references to an entity that a named value holds, before and after a transaction is aborted.
 */
#include "DataModel/entity/UnitTests/EntityNameValueMapUnitTest.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TestSupport/ReloadedSegment.h"
#include "DataModel/Utility/TestSupport/TransactionSteps.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/TestFiles.h"

namespace Qv {
namespace {
// The person is stored and looked up under this one name. The lookup after a reload depends on it,
// as no pointer from before is of use there.
constexpr const char* c_root = "person";

StrongRef<SimplePerson> makeRootPerson(Segment* segment) {
  StrongRef<SimplePerson> person = SimplePerson::make(segment, L"Pete", "Pete_ssn", true, 30);
  segment->addRoot(person, c_root);
  return person;
}

// Gives the woman no root, so she lasts just as long as a strong reference to her, from the test
// or from a named value.
StrongRef<SimplePerson> makeWoman(Segment* segment, const std::wstring& name, unsigned short age) {
  return SimplePerson::make(segment, name, "ssn", false, age);
}

// The type of the argument decides the type of the stored value: 0u is stored as unsigned and 2 as
// int. Name the type explicitly where the literal has another one.
template <class T>
void add(const StrongRef<SimplePerson>& person, const std::string& name, const T& value) {
  auto* const stored = new T(value);
  // The map takes over the allocated copy when it accepts it. When addValue returns false the copy
  // still belongs to this function, which must delete it.
  if (!person->addValue(name, stored)) delete stored;
}

// Checks that the value exists, and returns it.
template <class T>
T get(const StrongRef<SimplePerson>& person, const std::string& name) {
  // The braces give a defined value, such as 0 or an empty text, to return when the person is null
  // or has no such value. The assertion reports that case.
  T value{};
  const bool bFlag = person && person->getValue(name, value);
  QV_ASSERT(bFlag);
  return value;
}

// Takes strong and passive references alike by turning them into a strong one first. An empty
// reference yields false instead of being dereferenced.
template <class Ref>
bool isNamed(const Ref& reference, const std::wstring& name) {
  const StrongRef<SimplePerson> person = StrongRef<Entity>(reference);
  return person && person->name() == name;
}

StrongRef<SimplePerson> rootPerson(const ReloadedSegment& reloaded) { return reloaded.segment()->rootEntity(c_root); }
}

void EntityNameValueMapUnitTest::saveAndLoad(bool binary) {
  const std::wstring title = L"Software Engineer", title2 = L"Senior Software Engineer";
  const std::string city = "Shanghai";
  const boost::uuids::uuid secureId = UuidGenerator::generateRandomUuid();
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const segment = finder.primarySegment();
  const StrongRef<SimplePerson> first = makeRootPerson(segment), second = makeWoman(segment, L"Rose", 25),
                                third = makeWoman(segment, L"Sue", 27);
  // The literal is an int, so the type is given to store it as uint64, the type that check asks
  // for.
  add<uint64>(first, "employeeID", 111456);
  add(first, "title", title);
  add(first, "city", city);
  add(first, "secureId", secureId);
  add(first, "friend", StrongRef<Entity>(second));
  // Sue is referred to passively here and has no root. The strong reference that Rose gets below
  // links her to the root person: first holds Rose, and Rose holds Sue.
  add(first, "canBecomeFriend", PassiveRef<Entity>(third));
  add(second, "friend", StrongRef<Entity>(third));

  // Used before saving and after loading. It therefore compares friends by name, because the
  // loaded people are other objects than the ones made here.
  const auto check = [&](const StrongRef<SimplePerson>& person, const std::wstring& expectedTitle) {
    QV_ASSERT(get<uint64>(person, "employeeID") == 111456);
    QV_ASSERT(get<std::wstring>(person, "title") == expectedTitle);
    QV_ASSERT(get<std::string>(person, "city") == city);
    QV_ASSERT(get<boost::uuids::uuid>(person, "secureId") == secureId);
    QV_ASSERT(isNamed(get<StrongRef<Entity>>(person, "friend"), L"Rose"));
    QV_ASSERT(isNamed(get<PassiveRef<Entity>>(person, "canBecomeFriend"), L"Sue"));
  };
  check(first, title);
  // In memory the value must lead to the very same entity, which the comparison by name in check
  // would not prove.
  QV_ASSERT(get<StrongRef<Entity>>(first, "friend") == second);
  // Replaces the value under a name that is already taken. The new title is also what the reloaded
  // person must show.
  first->setValue("title", new std::wstring(title2));
  QV_ASSERT(get<std::wstring>(first, "title") == title2);

  // The name is new this time, so setValue must add the value as well as replace one.
  first->setValue("grade", new unsigned(10));
  QV_ASSERT(get<unsigned>(first, "grade") == 10);
  bool bFlag = first->deleteValue("grade");
  QV_ASSERT(bFlag);
  // A second deletion finds nothing and must report that by returning false, and the lookup after
  // it must give a null pointer.
  bFlag = first->deleteValue("grade");
  QV_ASSERT(!bFlag);
  bFlag = first->getValue<unsigned>("grade") != nullptr;
  QV_ASSERT(!bFlag);

  const TestScratchFile file(binary ? L"NameValueMapTest.dat" : L"NameValueMapTest.xml", /*startClean*/ true, false);
  const ReloadedSegment reloaded(segment, file, binary);
  // Expecting the second title proves that the replacement was written, not the value first added.
  check(rootPerson(reloaded), title2);
}

void TestEntityNameValueMapUnitTestInBinary::run() { saveAndLoad(/*binary*/ true); }
void TestEntityNameValueMapUnitTestInXml::run() { saveAndLoad(/*binary*/ false); }

void TestEntityNameValueMapValueMetaTypeUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  const StrongRef<SimplePerson> person = makeRootPerson(finder.primarySegment());
  const Date birthday_save(11, 22, 2011);
  add(person, "birthday", birthday_save);
  const Date birthday_get = get<Date>(person, "birthday");
  QV_ASSERT(birthday_get == birthday_save);

  const TestScratchFile file(L"NameValueMapTest.zip", /*startClean*/ false, false);
  const ReloadedSegment reloaded(finder.primarySegment(), file, /*binary*/ true);
  const Date birthday_load = get<Date>(rootPerson(reloaded), "birthday");
  QV_ASSERT(birthday_load == birthday_save);
}

void TestEntityNameValueMapVectorUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const segment = finder.primarySegment();
  const StrongRef<SimplePerson> person = makeRootPerson(segment), friend1 = makeWoman(segment, L"Friend1", 25),
                                friend2 = makeWoman(segment, L"Friend2", 27);
  const std::vector<unsigned> uint32Vector_save{11, 22};
  const std::vector<std::wstring> istringVector_save{L"IString1", L"IString2"};
  add(person, "uint32Vector", uint32Vector_save);
  add(person, "istringVector", istringVector_save);
  // The friends have no roots. This vector holds them strongly, and the passive one below refers
  // to the same two entities.
  add(person, "strongRefVector", std::vector<StrongRef<Entity>>{friend1, friend2});
  add(person, "passiveRefVector",
      std::vector<PassiveRef<Entity>>{PassiveRef<Entity>(friend1), PassiveRef<Entity>(friend2)});

  // The generic parameter lets one lambda serve both kinds of vector. Size and order must both
  // match: Friend1 at index 0 and Friend2 at index 1.
  const auto areFriends = [](const auto& references) {
    return references.size() == 2 && isNamed(references[0], L"Friend1") && isNamed(references[1], L"Friend2");
  };
  const auto check = [&](const StrongRef<SimplePerson>& from) {
    QV_ASSERT(get<std::vector<unsigned>>(from, "uint32Vector") == uint32Vector_save);
    QV_ASSERT(get<std::vector<std::wstring>>(from, "istringVector") == istringVector_save);
    QV_ASSERT(areFriends(get<std::vector<StrongRef<Entity>>>(from, "strongRefVector")));
    QV_ASSERT(areFriends(get<std::vector<PassiveRef<Entity>>>(from, "passiveRefVector")));
  };
  check(person);
  const TestScratchFile file(L"NameValueMapTest.zip", /*startClean*/ false, false);
  const ReloadedSegment reloaded(segment, file, /*binary*/ true);
  check(rootPerson(reloaded));
}

void TestEntityNameValueMapAbortUnitTest::run() {
  const SegmentFinder finder(SegmentFinder::makeNewThenDelete());
  Segment* const segment = finder.primarySegment();
  {
    const StrongRef<SimplePerson> first = makeRootPerson(segment), second = makeWoman(segment, L"Tina", 25);
    // This root shares its name with the value added below, but the two are separate holders, and
    // both count as references later.
    segment->addRoot(second, "friend");
    const unsigned short _age = second->age();
    QV_ASSERT(25 == _age);
    add(first, "friend", StrongRef<Entity>(second));
    add(second, "id", 0u);
  }
  // The asset must be transacting before T0 is started, so this is done just if it is not so yet.
  if (!finder.asset()->isTransacting()) finder.asset()->startTransacting();
  TransactionMgr* const transactionMgr = finder.asset()->transactionMgr();
  QV_ASSERT_AS("pTxnMgr != NULL", transactionMgr != NULL);
  QV_ASSERT_AS("pTxnMgr->isTransacting()", transactionMgr->isTransacting());
  transactionMgr->start(L"T0", L"", Change::eIdentified, L"", L"");

  // This person is held by its root, by the named value, and by the test.
  const auto friendOfFirst = [&] { return get<StrongRef<Entity>>(segment->rootEntity(c_root), "friend"); };
  {
    const StrongRef<SimplePerson> first = segment->rootEntity(c_root), second = friendOfFirst();
    // The block above has ended and released its references, which leaves three: the root, the
    // value "friend" and the local variable here.
    QV_ASSERT(second->refCount() == 3);
    add(second, "id", 2);
    // The change object lives until the end of this block, so it is gone before the transaction is
    // aborted.
    const EntityChange change(first.target());
    second->age(100);
  }
  const StrongRef<Entity> second = friendOfFirst();
  // The variables of the block are gone and this one takes their place, so the count is three
  // again.
  QV_ASSERT(second->refCount() == 3);
  transactionMgr->abort(false);
  // The abort must restore the values without gaining or losing a reference: root, named value and
  // test still make three.
  QV_ASSERT(second->refCount() == 3);
}
}
