// Values of every kind are written to a stream of each form, read into an empty object, and written again.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/TangentPointData.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/Alerts.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>

namespace Qv {
namespace {
struct Inner {
  std::wstring text;
  int number = 0;
  std::set<std::string> names;

  bool operator==(const Inner&) const = default;
  static ConcreteValueMetaType<Inner>* s_metaType() {
    // Made at the first call and shared by all later ones, so the returned pointer stays valid
    // between reads and writes.
    static ConcreteValueMetaType<Inner> type("MemberTypesTest.Inner", 0, "Inner");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) {
    set->addNewMember("text", &text);
    set->addNewMember("number", &number);
    set->addNewMember("names", &names);
  }
};

// One field of each kind. The last ones lie in the implementation object.
struct Everything {
  bool flag = false;
  char i8 = 0;
  short i16 = 0;
  int i32 = 0;
  std::int64_t i64 = 0;
  unsigned char u8 = 0;
  unsigned short u16 = 0;
  unsigned int u32 = 0;
  std::size_t u64 = 0;
  // The values lie below zero in a single signed byte: eHigh is -2.
  enum class Kind : std::int8_t { eLow = -3, eHigh } kind = Kind::eLow;
  float f = 0;
  double d = 0;
  std::string narrow;
  std::wstring wide;
  boost::uuids::uuid uuid{};
  Inner inner;
  std::pair<std::wstring, Inner> pair;
  std::vector<double> numbers;
  std::vector<bool> bits;
  std::vector<std::wstring> texts;
  std::vector<std::vector<unsigned short>> table;
  std::vector<Inner> inners;
  std::list<unsigned int> list;
  unsigned short array[2] = {};
  std::set<std::wstring> set;
  std::multiset<int> multiSet;
  std::map<std::string, std::map<int, Inner>> map;
  std::multimap<int, std::string> multiMap;
  std::unordered_set<unsigned short> hashSet;
  std::unordered_map<int, std::vector<int>> hashMap;
  std::unique_ptr<Inner> owned;
  // An array from new[] that this object owns. countedSize is its length, so the two have to
  // change together.
  float* counted = nullptr;
  unsigned int countedSize = 0;
  struct Impl {
    std::wstring name;
    int weight = 0;
  };
  std::unique_ptr<Impl> impl = std::make_unique<Impl>();

  Everything() = default;
  // A copy would share the counted array, and both destructors would delete it.
  Everything(const Everything&) = delete;
  ~Everything() { delete[] counted; }

  static ConcreteValueMetaType<Everything>* s_metaType() {
    static ConcreteValueMetaType<Everything> type("MemberTypesTest.Everything", 0, "Everything");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* members) {
// The field's name becomes the member's name: X(i8) adds a member "i8" at the address of i8.
#define X(field) members->addNewMember(#field, &field);
    X(flag)
    X(i8)
    X(i16)
    X(i32)
    X(i64)
    X(u8)
    X(u16)
    X(u32)
    X(u64)
    X(kind)
    X(f)
    X(d)
    X(narrow)
    X(wide)
    X(uuid)
    X(inner)
    X(pair)
    X(numbers)
    X(bits)
    X(texts)
    X(table)
    X(inners)
    X(list)
    X(array)
    X(set)
    X(multiSet)
    X(map)
    X(multiMap)
    X(hashSet)
    X(hashMap)
#undef X
    addPrivatePointer(members, "owned", reinterpret_cast<Inner**>(&owned));
    // The array finds its length by the member name "count", not by the field name, and the length
    // is added first. LateCount below has them the other way round.
    members->addNewMember("count", &countedSize);
    addVariableArray(members, "counted", &counted, "count");
    // Passes the address of the pointer itself along with the address of each field behind it. The
    // cast relies on a unique_ptr with the default deleter being laid out like a plain pointer.
    // Taking &impl->name also needs an existing Impl, so impl must not be null here.
    auto** const implementation = reinterpret_cast<void**>(&impl);
    members->addNewMember("name", &impl->name, {}, implementation);
    members->addNewMember("weight", &impl->weight, {}, implementation);
  }
};

// Three ways in which the visitors of segments write members. The binary visitors mostly go the direct way.
enum EForm { eDirect, eVisited, eXml };
constexpr EForm forms[] = {eDirect, eVisited, eXml};

// Loads or saves one value through the meta types of its members. walk() passes a single stream
// and null for the other, so a visitor either reads or writes.
class StreamVisitor : public Visitor {
public:
  StreamVisitor(IVisitable* node, const IReadStreamBase* read, IWriteStreamBase* write, EForm form)
      : Visitor(node), m_pRead(read), m_pWrite(write) {
    followStrongRefs(false);
    // This is all that tells eDirect from eVisited. Both work on a package part, so their bytes
    // can be compared.
    if (form == eDirect) {
      readsDirectlyFrom(binary(read));
      writesDirectlyTo(binary(write));
    }
  }
  bool wantsIntrinsicCollectionElementVisits() const override { return false; }
  bool needVisitedCheck() const override { return false; }

private:
  VisitorResult onVisit(NestedMember* p, bool back) override { return handle(p->data(), p->meta(), back); }
  VisitorResult onVisit(Member* p, bool back) override {
    return handle(p->realAddress(visitorContext()), p->meta(), back);
  }
  // Nothing is loaded or saved for a set itself, only for its members.
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity*, bool) override { return {}; }
  // The visit with back false loads or saves. The one with back true runs the matching post step,
  // when the visitor returns from what lies below the member.
  VisitorResult handle(void* p, MemberMetaType* meta, bool back) {
    if (m_pRead && !back) meta->load(p, m_pRead, visitorContext());
    if (m_pRead && back) meta->postLoad(p, visitorContext());
    if (m_pWrite && !back) meta->save(p, m_pWrite, visitorContext());
    if (m_pWrite && back) meta->postSave(p, visitorContext());
    return {};
  }
  const IReadStreamBase* m_pRead;
  IWriteStreamBase* m_pWrite;
};

class MemberTypesTest : public testing::Test {
protected:
  Status status;
  // Uses status in its initializer, so status has to be declared above it.
  std::unique_ptr<ZipPackage> package = ZipPackage::create({}, status);
  int parts = 0;

  // The running number gives each part of the package a name of its own: Part0, Part1 and so on.
  ZipPart* newPart() { return package->getRoot()->createPart(L"Part" + std::to_wstring(parts++), 0, 0x20000); }

  template <class T>
  Status walk(T& value, const IReadStreamBase* read, IWriteStreamBase* write, EForm form) {
    // The value itself is the root of the walk, wrapped as a nested member that belongs to no
    // entity.
    NestedMember node(&value, T::s_metaType(), false, 0);
    StreamVisitor visitor(&node, read, write, form);
    visitor.visit();
    return visitor.visitorStatus();
  }
  template <class T>
  std::string write(T& value, EForm form) {
    if (form == eXml) {
      XmlBulkStream stream;
      // The XML document starts without a root, and the values need an element to go into.
      stream.document().setRoot(stream.document().createNode(L"Values"));
      EXPECT_TRUE(walk(value, nullptr, &stream, form).isOk());
      return stream.document().toText();
    }
    ZipPart* const part = newPart();
    EXPECT_TRUE(walk(value, nullptr, part, form).isOk());
    // Writing leaves the position at the end, so the part is rewound before its bytes are read.
    part->seek(0);
    std::string bytes(part->size(), '\0');
    if (!bytes.empty()) part->read(bytes.data(), static_cast<unsigned int>(bytes.size()));
    return bytes;
  }
  // Returns the status of the walk instead of expecting success, because some tests pass damaged
  // bytes on purpose.
  template <class T>
  Status read(T& value, const std::string& bytes, EForm form) {
    if (form == eXml) {
      XmlBulkStream stream(nullptr, /*isReading*/ true, nullptr);
      EXPECT_TRUE(stream.document().parse(bytes, status));
      return walk(value, &stream, nullptr, form);
    }
    ZipPart* const part = newPart();
    part->write(bytes.data(), static_cast<unsigned int>(bytes.size()));
    part->seek(0);
    return walk(value, part, nullptr, form);
  }
};

template <class T>
void extremes(Everything& e, T Everything::*field, bool lowest) {
  // T comes from the field. For a 16-bit short this gives -32768 or 32767, and for an unsigned
  // type the lowest value is 0.
  e.*field = lowest ? std::numeric_limits<T>::lowest() : std::numeric_limits<T>::max();
}

// Expects an object whose counted array is still null, since a former array would not be deleted.
void fillOdd(Everything& e, bool lowest) {
  e.flag = true;
  extremes(e, &Everything::i8, lowest);
  extremes(e, &Everything::i16, lowest);
  extremes(e, &Everything::i32, lowest);
  extremes(e, &Everything::i64, lowest);
  extremes(e, &Everything::u8, lowest);
  extremes(e, &Everything::u16, lowest);
  extremes(e, &Everything::u32, lowest);
  extremes(e, &Everything::u64, lowest);
  e.f = lowest ? -std::numeric_limits<float>::infinity() : std::numeric_limits<float>::denorm_min();
  // NaN differs even from itself, and -0.0 equals 0.0. Comparing values would prove nothing here,
  // so the test compares the written bytes.
  e.d = lowest ? std::numeric_limits<double>::quiet_NaN() : -0.0;
  // The length counts the zero byte: 4 + 1 + 6 = 11. Without it the string would end after "zero".
  e.narrow = std::string("zero\0inside", 11);
  // The last character lies beyond 16 bits, so it takes two units where wchar_t has 16 bits.
  e.wide = L"Grüße, 世界 \U0001F600";
  e.uuid = fromString(L"01234567-89ab-cdef-0123-456789abcdef");
  e.inner = {L"ü", -7, {"b", "a"}};
  e.pair = {L"", {L"in a pair", 1, {""}}};
  e.numbers = {NAN, INFINITY, -INFINITY, 1e-320};
  e.bits = {true, false, true, true};
  e.texts = {L"", L"Ω"};
  // Empty rows at both ends show whether a reader keeps its place around a row without elements.
  e.table = {{}, {1, 65535}, {}};
  e.inners = {{}, e.inner};
  e.list = {3, 1, 2};
  e.array[1] = 9;
  e.set = {L"z", L"Z", L""};
  e.multiSet = {5, 5, -5};
  e.map = {{"", {}}, {"m", {{1, e.inner}, {-1, {}}}}};
  // Equal keys keep the order in which they were inserted, so "first" has to stay ahead of
  // "second".
  e.multiMap = {{1, "first"}, {1, "second"}, {0, ""}};
  e.hashSet = {1, 2, 3};
  e.hashMap = {{7, {7, 7}}, {8, {}}};
  e.owned = std::make_unique<Inner>(e.inner);
  // The size expression also sets countedSize, so the length and the array agree.
  e.counted = new float[e.countedSize = 3]{1, NAN, 3};
  *e.impl = {L"behind a pointer", 12};
}

void fillHuge(Everything& e) {
  constexpr int many = 100000;
  e.narrow.assign(1000000, 'x');
  e.wide.assign(300000, L'é');
  for (int i = 0; i < many; ++i) {
    e.numbers.push_back(i / 3.0);
    e.bits.push_back(i % 3 == 0);
    e.texts.push_back(std::to_wstring(i));
    // Only every tenth number goes on to the sets and the map, which makes 10,000 entries in each.
    if (i % 10) continue;
    e.set.insert(std::to_wstring(i));
    // Numbers above 65535 wrap around: 65540 becomes 4. Wrapped numbers end in 4 and the others in
    // 0, so none of them coincide.
    e.hashSet.insert(static_cast<unsigned short>(i));
    e.map["m"][i].number = i;
  }
}

TEST_F(MemberTypesTest, ValuesOfEveryKindComeBack) {
  const struct {
    const char* name;
    std::function<void(Everything&)> fill;
  } cases[] = {
      {"empty", [](Everything&) {}},
      {"largest", [](Everything& e) { fillOdd(e, false); }},
      {"lowest", [](Everything& e) { fillOdd(e, true); }},
      {"huge", fillHuge},
  };
  for (const auto& c : cases) {
    Everything original;
    c.fill(original);
    // Both binary forms must give the same bytes, whichever way the visitor goes.
    EXPECT_TRUE(write(original, eVisited) == write(original, eDirect));
    for (const EForm form : forms) {
      // A failure is reported with the case and the number of the form, such as "largest2" for
      // XML.
      SCOPED_TRACE(c.name + std::to_string(form));
      const std::string bytes = write(original, form);
      Everything copy;
      fillOdd(copy, true);  // the read has to replace what was there before
      ASSERT_TRUE(read(copy, bytes, form).isOk());
      EXPECT_TRUE(write(copy, form) == bytes);
      // Catches a value that the form drops whenever it writes. Both texts of the check above
      // would lack it and still agree, but the direct bytes would differ.
      EXPECT_TRUE(write(copy, eDirect) == write(original, eDirect));
    }
  }
}

// A struct with a single member. "size" sorts before "value".
template <class T>
struct One {
  // Comes first in the bytes of every One, so the inputs below start with a number for it. It is
  // the length of value only if T is a pointer.
  unsigned int size = 0;
  T value{};
  ~One() {
    if constexpr (std::is_pointer_v<T>) delete[] value;
  }
  static ConcreteValueMetaType<One>* s_metaType() {
    // A fixed name would be the same for every T, while typeid tells the instantiations apart.
    static ConcreteValueMetaType<One> type(typeid(One).name(), 0, "One");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) {
    set->addNewMember("size", &size);
    if constexpr (std::is_pointer_v<T>)
      addVariableArray(set, "value", &value, "size");
    else
      set->addNewMember("value", &value);
  }
};

struct Owner {
  Inner* inner = nullptr;
  ~Owner() { delete inner; }
  static ConcreteValueMetaType<Owner>* s_metaType() {
    static ConcreteValueMetaType<Owner> type("MemberTypesTest.Owner", 0, "Owner");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) { addPrivatePointer(set, "pInner", &inner); }
};

struct Tree {
  // In binary form a Tree is the number of its kids followed by the kids, so a row of ones is a
  // chain with one more level for each number.
  std::vector<Tree> kids;
  static ConcreteValueMetaType<Tree>* s_metaType() {
    static ConcreteValueMetaType<Tree> type("MemberTypesTest.Tree", 0, "Tree");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("kids", &kids); }
};

// Gives the numbers as they lie in memory, four bytes each where an unsigned int has 32 bits.
std::string u32(std::initializer_list<unsigned int> values) {
  return {reinterpret_cast<const char*>(values.begin()), values.size() * sizeof(unsigned int)};
}

TEST_F(MemberTypesTest, StructsThatCanMigrate) {
  TangentPointData original(1.5, 0, -2), copy;
  EXPECT_EQ(copy.toString(), L"TangentPointData tangentPointParam0=-1 tangentPointParam1=-1 tangentPointParam2=-1");
  // Written in one binary form and read in the other. The copy starts with -1 everywhere, so
  // equality shows that all three values were replaced.
  EXPECT_TRUE(read(copy, write(original, eDirect), eVisited).isOk());
  EXPECT_EQ(copy, original);
  const ValueMetaType& type = *TangentPointData::s_metaType();
  EXPECT_EQ(type.memberSet(~0u)->size(), 3u);
  EXPECT_EQ(type.memberSet(7), nullptr);  // no migration has asked for that version
}

TEST_F(MemberTypesTest, NestedStructsTakeNeitherTheStackNorTheMemory) {
  // The first input is a chain of 400,000 levels, too deep for a call per level. The others claim
  // a huge number of kids at each level: 60 numbers are only 240 bytes, yet each promises
  // 1,048,576 kids. All of them end before the innermost kids, so each read has to fail.
  for (const auto& [levels, count] : {std::pair(400000, 1u), {60, 0x100000u}, {50000, 100000u}}) {
    std::string bytes;
    for (int i = 0; i < levels; ++i) bytes += u32({count});
    Tree tree;
    EXPECT_TRUE(read(tree, bytes, eDirect).isError());
    // After a wide input, at most two levels along the first branch may hold kids. Each test for
    // an empty vector guards the [0] that follows it.
    EXPECT_TRUE(count == 1 || tree.kids.empty() || tree.kids[0].kids.empty() || tree.kids[0].kids[0].kids.empty());
  }
  One<int*> counted;
  // The bytes give 7 as the size and then an array of 0 elements. The array's own count wins, and
  // size is set to match it.
  EXPECT_TRUE(read(counted, u32({7, 0}), eDirect).isOk());
  EXPECT_EQ(counted.size, 0u);
}

// A reader would meet this array before the count that the array must agree with.
struct LateCount {
  int* points = nullptr;
  unsigned int size = 0;
  static ConcreteValueMetaType<LateCount>* s_metaType() {
    static ConcreteValueMetaType<LateCount> type("MemberTypesTest.LateCount", 0, "LateCount");
    return &type;
  }
  void initializeMemberSet(std::uint32_t, MemberSet* set) {
    addVariableArray(set, "points", &points, "size");
    set->addNewMember("size", &size);
  }
};

TEST_F(MemberTypesTest, ACountNeverPromisesElementsThatAreNotThere) {
  One<int*> empty;
  EXPECT_TRUE(read(empty, u32({3, 0}), eDirect).isOk());
  EXPECT_EQ(empty.size, 0u);
  const Alerts alerts;
  LateCount late;
  // The status is not checked. What counts is the next line: the array that comes before its count
  // is left without a meta type.
  read(late, u32({0}), eDirect);
  EXPECT_FALSE(LateCount::s_metaType()->memberSet()->member("points")->meta());
}

TEST_F(MemberTypesTest, LargeCollectionsComeBack) {
  One<std::vector<char>> written, loaded;
  // 33,554,434 elements, two more than 32 << 20. They must load although this test does not switch
  // on the option for large collections.
  written.value.assign((32 << 20) + 2, 'x');
  const Status status = read(loaded, write(written, eDirect), eDirect);
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  EXPECT_TRUE(loaded.value == written.value);
}

struct Nothing {
  static ConcreteValueMetaType<Nothing>* s_metaType() {
    static ConcreteValueMetaType<Nothing> type("MemberTypesTest.Nothing", 0, "Nothing");
    return &type;
  }
  // Without members there is nothing to write, so a vector of these consists of its count alone.
  void initializeMemberSet(std::uint32_t, MemberSet*) {}
};

TEST_F(MemberTypesTest, DamagedCountsEndTheReadWithAnError) {
  // Owns the target for the length of one read, so each case starts with an empty object.
  const auto errorOf = [this](auto value, const std::string& bytes, EForm form) {
    return read(*value, bytes, form).getLastTopLevelStatusCode();
  };
  for (const EForm form : {eDirect, eVisited}) {
    // In all but the last two cases, the first number is One's size and the second a count. Three
    // doubles need 24 bytes but 16 follow, the list lacks its third number, and the second map
    // entry has a key but no text. The fixed array has all three numbers, but room for only two.
    // The counted array says 2 where size says 1. The text announces 5 characters with 4 bytes
    // left.
    const struct {
      const char* name;
      StatusCode code;
    } cases[] = {
        {"vector of numbers", errorOf(std::make_unique<One<std::vector<double>>>(), u32({0, 3, 1, 1, 1, 1}), form)},
        {"list", errorOf(std::make_unique<One<std::list<int>>>(), u32({0, 3, 1, 1}), form)},
        {"map", errorOf(std::make_unique<One<std::map<int, std::string>>>(), u32({0, 2, 1, 0, 1}), form)},
        {"structs", errorOf(std::make_unique<One<std::vector<Inner>>>(), u32({0, 0x1000000, 0}), form)},
        {"fixed array", errorOf(std::make_unique<One<int[2]>>(), u32({0, 3, 1, 1, 1}), form)},
        {"counted array", errorOf(std::make_unique<One<int*>>(), u32({1, 2, 1, 1}), form)},
        {"owned pointer", errorOf(std::make_unique<Owner>(), u32({2, 0, 0, 0, 0, 0, 0}), form)},
        {"text", errorOf(std::make_unique<One<std::wstring>>(), u32({0, 5, 0}), form)},
    };
    for (const auto& c : cases) {
      EXPECT_EQ(c.code.severity(), StatusCode::ESeverity::eError) << c.name << form;
      // Compares the first 42 characters, the length of the expected text, so the message may go
      // on after them.
      EXPECT_EQ(c.code.message().substr(0, 42), L"The file you are trying to open is corrupt") << c.name << form;
    }
  }

  const std::string large = u32({0, 0x100001});  // a count of elements that take no byte each
  One<std::vector<Nothing>> value;
  // Needs the option to be off, as it is until the calls of set() below.
  EXPECT_TRUE(read(value, large, eDirect).isError());
  const auto set = [](const wchar_t* parameter) {
    return TextCommandMgr::get()
        ->executeCommandWithoutOutput(std::wstring(L"Options.AllowLoadingOfLargeCollections ") + parameter)
        .message;
  };
  const std::wstring text = L"Allow loading of designs, which has collection size beyond 33M ";
  for (const wchar_t* const on : {L"/true", L"true", L""}) EXPECT_EQ(set(on), text + L"Enabled");
  EXPECT_TRUE(read(value, large, eDirect).isOk());
  // Switching the option on before each round makes sure that "Disabled" is a real change. The
  // last round leaves it off, as the first read of a large count in this test needs it.
  for (const wchar_t* const off : {L"/false", L"True"}) {  // any text except "true" switches the option off
    set(L"true");
    EXPECT_EQ(set(off), text + L"Disabled");
  }
  EXPECT_EQ(value.value.size(), 0x100001u);
}
}
}
