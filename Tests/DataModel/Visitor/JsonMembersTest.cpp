// Members of entities are written as JSON texts, and set from such texts.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/MemberSet/Samples/Student.h"
#include "DataModel/MemberSet/Samples/Worker.h"
#include "DataModel/Migration/Samples/DateM.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "DataModel/Visitor/JSONGetMembersVisitor.h"
#include "DataModel/Visitor/JSONSetMembersVisitor.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "DataModel/entity/NamedValues.h"
#include "DataModel/entity/TextCommands/EntityTextCommands.h"
#include "Tests/DataModel/Documents.h"

#include <cmath>
#include <limits>

namespace Qv {
namespace {
// A struct with a reference. The entities below hold a list of such structs.
struct JsonLink {
  static ConcreteValueMetaType<JsonLink>* s_metaType() {
    static ConcreteValueMetaType<JsonLink> type("Test.JsonLink", 0, "JsonLink");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) {
    set->addNewMember("target", &target);
    set->addNewMember("weight", &weight);
  }
  StrongRef<Entity> target;
  int weight = 0;
};

// A struct that has a hash, but no order.
struct JsonPoint {
  static ConcreteValueMetaType<JsonPoint>* s_metaType() {
    static ConcreteValueMetaType<JsonPoint> type("Test.JsonPoint", 0, "JsonPoint");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("x", &x); }
  bool operator==(const JsonPoint& other) const { return x == other.x; }
  struct Hash {
    std::size_t operator()(const JsonPoint& point) const { return static_cast<std::size_t>(point.x); }
  };
  int x = 0;
};

// Holds the kinds of members that are hard to set from a text: a list of structs with references,
// a pair that holds a collection, and a set without an order.
class JsonBase : public Entity {
public:
  JsonBase(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }
  int baseSize = 1;
  std::vector<JsonLink> links;
  std::pair<std::vector<int>, int> pair;
  std::unordered_set<JsonPoint, JsonPoint::Hash> points;
  QV_ENTITY_CLASS(JsonBase)
};

class JsonDerived : public JsonBase {
public:
  // The call is repeated here because inside the base constructor the object still counts as a
  // JsonBase.
  JsonDerived(Segment* segment, uint64 id) : JsonBase(segment, id) { initializeMemberSetIfNeeded(); }
  int size = 2;
  QV_ENTITY_CLASS(JsonDerived)
};

QV_IMPLEMENT_ENTITY_CLASS(JsonBase, Entity, "", "Test.JsonBase", 0)
QV_IMPLEMENT_ENTITY_CLASS(JsonDerived, JsonBase, "", "Test.JsonDerived", 0)
void JsonBase::initializeMemberSet(std::uint32_t, MemberSet* set) {
  // The third argument gives the member the same name in texts as JsonDerived::size. In a text for
  // the derived class the base member is then called size1.
  set->addNewMember("baseSize", &baseSize, "size");
  set->addNewMember("links", &links);
  set->addNewMember("pair", &pair);
  set->addNewMember("points", &points);
}
void JsonDerived::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("size", &size); }

struct JsonMembersTest : DocumentsTest {
  // Declared before segment, which is initialized from it.
  const SegmentFinder finder{SegmentFinder::makeNewThenDelete()};
  Segment* const segment = finder.primarySegment();

  // With nulls false, empty values such as an empty name are left out of the text.
  static std::string get(Entity* entity, bool nulls = true) {
    JSONGetMembersVisitor visitor(entity);
    visitor.returnNulls(nulls);
    return visitor.getMembers();
  }
  // Returns the number of updates; 0 means that the text was refused, named nothing known, or
  // brought no new value.
  static unsigned int set(Entity* entity, const std::string& text) {
    return JSONSetMembersVisitor(entity, text).setMembers();
  }
};

TEST_F(JsonMembersTest, WhatIsGotCanBeSet) {
  const StrongRef<SimplePerson> from = SimplePerson::make(segment, L"Zoë \"Z\" \\", "1", true, 30);
  from->dob(Date(1, 2, 2003));
  from->memo({L"memo", Date(4, 5, 2006)});
  from->parentsAgesToChange() = {57, 58};
  from->childrenAgesToChange() = {{L"Ada", 3}, {L"Ben", 2}};
  from->friendsToChange() = {L"x", L"x"};
  from->raises(Raises(Date(7, 8, 2009), {Raise(Date(1, 1, 2011), 0.7f)}));
  // The smallest int64 has no positive counterpart, so its digits can't be read first and negated
  // afterwards within the type.
  from->addValue("number", new int64(std::numeric_limits<int64>::min()));
  from->addValue("age", new int(7));  // stored before the class had a member of that name
  const std::string text = get(from.target());
  EXPECT_TRUE(JSONNode(text).isValid()) << text;

  const StrongRef<SimplePerson> to = SimplePerson::make(segment, L"", "", false, 0);
  to->addValue("number", new int64(0));
  to->addValue("age", new int(8));
  EXPECT_GT(set(to.target(), text), 10u);
  // The named value age is 7 in one person and 8 in the other, yet the texts are equal: the member
  // of that name hides it, so it is neither written nor set.
  EXPECT_EQ(get(to.target()), text);
  EXPECT_EQ(set(to.target(), "{\"age\" : 31}"), 1u);
  EXPECT_EQ(set(to.target(), "{\"age\" : 31}"), 0u);
  EXPECT_EQ(to->age(), 31);
  EXPECT_EQ(*to->getValue<int>("age"), 8);
  for (const char* const nothing : {"", "no JSON", "{\"age\" : \"x\"}", "{\"other\" : 1}", "[1]"})
    EXPECT_EQ(set(to.target(), nothing), 0u) << nothing;
}

TEST_F(JsonMembersTest, OptionsChooseMembers) {
  const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"", "", false, 30);
  person->addValue("n", new int(1));
  // The interface and the segment lead the text even when the options choose a single member.
  const std::string frame = "{ \"interfaceId\" : \"" + person->getInterfaceId()->name() +
                            "\", \"segment\" : " + std::to_string(segment->sessionWideID());
  JSONGetMembersVisitor age(person.target()), custom(person.target());
  age.limitTo("age");
  age.noCustom(true);
  EXPECT_EQ(age.getMembers(), frame + ", \"age\" : 30}");
  custom.customOnly(true);
  EXPECT_EQ(custom.getMembers(), frame + ", \"n\" : 1}");
  const std::string few = get(person.target(), /*nulls*/ false);
  // An empty list is kept where an empty name is left out: it is a value, not a null.
  EXPECT_NE(few.find("\"parentsAges\" : []"), few.npos) << few;
  EXPECT_EQ(few.find("\"name\""), few.npos) << few;
}

// No text may leave a reference to an entity of another class, nor an array that is shorter than its count.
TEST_F(JsonMembersTest, ValuesThatDontFitChangeNothing) {
  const StrongRef<Manager> manager = Manager::make(segment, L"Ann", "1", false, 50, Date(), 1, L"", {});
  const StrongRef<Worker> worker = Worker::make(segment, L"Bob", "2", true, 40, Date(), 1, L"", {});
  segment->addRoot(manager, "Ann");
  const auto managedBy = [](const StrongRef<Entity>& entity) {
    return "{\"rManagedBy\" : " + EntityRefConvertor::EntityRefToJSON(entity) + "}";
  };
  EXPECT_EQ(set(worker.target(), managedBy(worker)), 0u);
  EXPECT_EQ(set(worker.target(), managedBy(manager)), 1u);
  EXPECT_EQ(worker->managedBy().target(), manager.target());

  // A count must come with an array of the same length: 3 alone and 3 with two elements are
  // refused, and 2 with two elements is taken.
  EXPECT_EQ(set(worker.target(), "{\"arrayCount\" : 3}"), 0u);
  EXPECT_EQ(set(worker.target(), "{\"arrayCount\" : 3, \"arrayData\" : [1, 2]}"), 0u);
  EXPECT_EQ(worker->arrayCount(), 0u);
  EXPECT_EQ(set(worker.target(), "{\"arrayCount\" : 2, \"arrayData\" : [1, 2]}"), 3u);
  EXPECT_EQ(worker->arrayData()[1], 2);
  // NaN differs from itself, so a plain comparison would report an update on the second pass too.
  // The setter has to treat two NaNs as equal to return 0.
  for (const unsigned updates : {1u, 0u})  // null stands for a number that is not finite
    EXPECT_EQ(set(worker.target(), "{\"arrayCount\" : 2, \"arrayData\" : [3, null]}") != 0, updates != 0);
  EXPECT_TRUE(worker->arrayData()[0] == 3 && std::isnan(worker->arrayData()[1]));
}

// A list is emptied before it is filled. So it stays as it is unless the whole text fits.
TEST_F(JsonMembersTest, AListStaysWholeOrIsReplacedWhole) {
  const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"", "", false, 30);
  person->parentsAgesToChange() = {57, 58};
  person->childrenAgesToChange() = {{L"Ada", 3}};
  const StrongRef<JsonBase> entity = created(new JsonBase(segment, 77));
  entity->links = {{nullptr, 1}, {nullptr, 2}};
  const std::string before = get(person.target()) + get(entity.target());
  // A bad element anywhere refuses the whole list. In the last text the first link fits, but the
  // weight x in the second one must keep the old links in place.
  for (const char* const text :
       {R"({"parentsAges": ["x", "y"]})", R"({"parentsAges": [1, null]})", R"({"parentsAges": 7})",
        R"({"childrenAges": [1, 2, 3]})", R"({"childrenAges": [["Ben", "x"]]})", R"({"childrenAges": [["a", 1, 2]]})",
        R"({"links": [5]})", R"({"links": [{"weight": 3}, {"weight": "x"}]})"}) {
    // The text goes to both entities; the one without a member of that name ignores it and adds 0.
    EXPECT_EQ(set(person.target(), text) + set(entity.target(), text), 0u) << text;
    EXPECT_EQ(get(person.target()) + get(entity.target()), before) << text;
  }
  EXPECT_GT(set(person.target(), R"({"childrenAges": [["Ben"]]})"), 0u);  // the text leaves out the zeros
  EXPECT_EQ(person->childrenAgesToChange(), (std::map<std::wstring, unsigned short>{{L"Ben", 0}}));
  // The second pass sends the same points, which have no order to compare by, and must still see
  // no change.
  for (const bool isNew : {true, false})
    EXPECT_EQ(set(entity.target(), R"({"points": [{"x": 1}, {"x": 2}, {"x": 3}]})") != 0, isNew);
}

TEST_F(JsonMembersTest, SharedEntitiesAreWrittenOnce) {
  const StrongRef<JsonBase> top = created(new JsonBase(segment, 100));
  StrongRef<JsonBase> last = top;
  for (uint64 id = 101; id < 140; ++id) {  // each entity owns the next one twice
    const StrongRef<JsonBase> next = created(new JsonBase(segment, id));
    last->links = {{next, 0}, {next, 0}};
    last = next;
  }
  JSONGetMembersVisitor visitor(top.target());
  visitor.followStrongRefs(true);
  const JSONNode json(visitor.getMembers());
  // Writing out both references at each step would repeat the last of the 40 entities 2^39 times.
  // Written once each, the entities stay below 300 characters apiece on average.
  EXPECT_LT(visitor.jsonStream().text().size(), 40u * 300);
  // These are the links of entity 101. The first writes out entity 102 in full, and the second
  // holds the bare reference to it.
  const JSONRef links = json["links"][0]["target"]["links"];
  EXPECT_TRUE(links[0]["target"].exists("links"));
  EXPECT_EQ(links[1]["target"].stringify(false),
            JSONNode(EntityRefConvertor::EntityRefToJSON(segment->entity(102))).stringify(false));
}

TEST_F(JsonMembersTest, RepeatedIdsAndReferencesInsideStructs) {
  JsonDerived::s_metaType();
  const StrongRef<JsonDerived> entity = EntityTextCommands::createStandaloneEntity(
      LR"({"interfaceId": "Qv::JsonDerived", "size1": 5})", segment, nullptr);
  ASSERT_TRUE(entity);
  // The name size1 reached the base member, and size kept its default of 2.
  EXPECT_EQ(std::pair(entity->size, entity->baseSize), std::pair(2, 5));
  EXPECT_EQ(set(entity.target(), get(entity.target())), 0u);
  EXPECT_EQ(set(entity.target(), R"({"links": [{"target": 7}]})"), 0u);

  // The first link is the only owner of its target. The target of the second link lies in a segment that isn't loaded.
  Segment* const unloaded = Segment::create(segment->asset(), 9, "far", segment->segmentType());
  entity->links = {{SimplePerson::make(segment, L"", "", true, 1), 1}, {StrongRef<Entity>(unloaded, 3), 2}};
  const std::string owned = EntityRefConvertor::EntityRefToJSON(entity->links[0].target);
  // The list is the only owner of the target that the text names. The target has to be found and
  // held before the list is emptied, or the entity would be gone when the link is filled.
  EXPECT_GT(set(entity.target(), R"({"links": [{"target": )" + owned + R"(, "weight": 8}, {"target": {}}]})"), 0u);
  EXPECT_EQ(EntityRefConvertor::EntityRefToJSON(entity->links[0].target), owned);
  EXPECT_EQ(entity->links[0].weight, 8);
  // An empty object leaves a reference into an unloaded segment as it was, while the null in the
  // next text clears it.
  EXPECT_TRUE(entity->links[1].target.isXSeg());
  EXPECT_GT(set(entity.target(), R"({"links": [{"target": {}}, {"target": null}]})"), 0u);
  EXPECT_FALSE(entity->links[1].target.isXSeg());
  EXPECT_EQ(segment->entities(), 1u);
}

TEST_F(JsonMembersTest, AnUndoBringsBackACollectionInAPair) {
  const StrongRef<JsonBase> entity = created(new JsonBase(segment, 7));
  entity->pair = {{1, 2}, 3};
  segment->addRoot(entity, "entity");
  TransactionMgr* const manager = segment->document()->transactionMgr();
  segment->document()->startTransacting();
  manager->start(L"Set");
  EXPECT_EQ(set(entity.target(), R"({"pair": [[1, 2], 3]})"), 0u);
  // The change happens inside the pair, so the old elements have to be recorded before they are
  // cleared, or the undo below would bring back an empty list.
  EXPECT_EQ(set(entity.target(), R"({"pair": [[], 3]})"), 1u);
  EXPECT_TRUE(entity->pair.first.empty());
  manager->commit();
  manager->undo();
  EXPECT_EQ(entity->pair.first, (std::vector{1, 2}));
}

TEST_F(JsonMembersTest, ACallbackShowsAndSetsItsValue) {
  const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"", "", true, 1);
  person->addValue("date", new DateM(1, 2, 2003));
  const std::string text = get(person.target(), /*nulls*/ false);
  EXPECT_EQ(JSONNode(text)["date"]["year"].stringify(/*indented*/ false), "2003") << text;
  EXPECT_EQ(set(person.target(), text), 0u);
  // The day goes from 1 to 9. Month 100 isn't taken and stays 2, and the year isn't named and
  // stays 2003, so one update is counted.
  EXPECT_EQ(set(person.target(), R"({"date": {"day": 9, "month": 100}})"), 1u);
  EXPECT_EQ(*person->getValue<DateM>("date"), DateM(9, 2, 2003));
}

// A hook may enter its own object, and then asks for the text there.
TEST_F(JsonMembersTest, TheTextIsThatOfTheLevelEnteredLast) {
  JSONSetStream stream(R"({"a": 1, "b": [1, 2]})");
  ASSERT_TRUE(stream.makeReady());
  // Choosing a member doesn't enter it: the text is still the whole object until pushDown(), is
  // [1,2] inside, and is the whole object again after popBack().
  stream.setCurrentMember("b");
  std::string texts = stream.currentJSONAsText();
  stream.pushDown();
  texts += stream.currentJSONAsText();
  stream.popBack();
  EXPECT_EQ(texts + stream.currentJSONAsText(), R"({"a":1,"b":[1,2]}[1,2]{"a":1,"b":[1,2]})");
}

TEST_F(JsonMembersTest, NoEntityIsMadeFromBadJson) {
  // Each text gets one step further than the one before: it doesn't parse, has no interfaceId that
  // is a string, names no known class, or names a class of which no entity is made.
  const std::pair<const wchar_t*, const wchar_t*> cases[] = {
      {L"{", L"Bad json to create an entity"},
      {LR"({"interfaceId": 5})", L"No interfaceId property in json to create entity"},
      {LR"({"interfaceId": "Manager"})", L"The interfaceId property in the creation json is not valid"},
      {LR"({"interfaceId": "Qv::Entity"})", L"The entity could not be created from the json"}};
  for (const auto& [json, reason] : cases) {
    std::wstring error;
    EXPECT_FALSE(EntityTextCommands::createStandaloneEntity(json, segment, &error));
    EXPECT_EQ(error, reason);
  }
}

TEST_F(JsonMembersTest, TextsNameEntities) {
  const StrongRef<Entity> root = SimplePerson::make(segment, L"", "", true, 1),
                          other = SimplePerson::make(segment, L"", "", true, 1);
  // Starts with digits, so a reader that stops at the first letter would take it for id 12.
  segment->addRoot(root, "12abc");
  const StrongRef<Entity> numbered = SimplePerson::make(segment, L"", "", true, 1);
  // This root has the id of another entity as its name. The texts of the two must differ, or one
  // would be read back as the other.
  segment->addRoot(numbered, std::to_string(other->id()));
  const std::wstring handle = std::to_wstring(segment->sessionWideID());
  EXPECT_EQ(EntityRefConvertor::EntityRefToString(root), L"(" + handle + L";12abc)");
  for (const StrongRef<Entity>& entity : {root, other, numbered}) {
    EXPECT_EQ(EntityRefConvertor::StringToEntityRef(EntityRefConvertor::EntityRefToString(entity)), entity);
    EXPECT_EQ(EntityRefConvertor::JSONToEntityRef(EntityRefConvertor::EntityRefToJSON(entity)), entity);
  }
  EXPECT_EQ(EntityRefConvertor::EntityRefToJSON(StrongRef<Entity>()), "{}");
  // An empty name, a negative id, a segment that is no number and a segment 0 give a null
  // reference and no exception.
  for (const std::wstring& id :
       {L"(" + handle + L";)", L"(" + handle + L";-1)", std::wstring(L"(x;1)"), std::wstring(L"(0;1)")})
    EXPECT_TRUE(EntityRefConvertor::StringToEntityRef(id).isNull());
}
}
}
