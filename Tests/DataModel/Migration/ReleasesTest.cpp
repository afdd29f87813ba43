// Random histories of documents through three releases of an application, whose classes change, come and go. Each
// release must read what a model says.
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Document/DocMgmtHandlers.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/MemberSet/ConcreteValueMetaType.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/DocumentMigrator.h"
#include "DataModel/Migration/RetiredClasses.h"
#include "DataModel/Migration/SegmentMigrator.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/EntityChangeDetector.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <limits>
#include <list>
#include <random>
#include <set>
#include <sstream>
#include <tuple>

namespace Qv::ReleasesTests {
namespace {
// Plays three releases of one application in a single process and checks that documents survive
// edits, undo, saves, crashes and changed classes. ReleasesTest::run draws random steps from a
// seed, and each step acts on a real document and on a model of it made of text lines. The model
// takes its lines from the document right after an edit, so what is checked is that later steps
// bring the same lines back. Member sets and texts depend on this number, so it changes in the
// constructor of Release, while no document is open.
int g_release = 0;  // the release that the process plays
// Whether the class Gone is retired after release 0. Otherwise it is unknown, and a document migrator would never run.
bool g_retires = false;

// ---- the classes of the application ----

struct NumberHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  int number = 0;
};

// A value struct that stored a whole number in release 0.
struct Size {
  // Both fields are filled, so a Size made in code shows the same value in each release.
  explicit Size(int value = 0) : m_old(value), m_width(value) {}
  int value() const { return g_release == 0 ? m_old : static_cast<int>(m_width); }
  static ConcreteValueMetaType<Size>* s_metaType() {
    static ConcreteValueMetaType<Size> type("ReleasesTest.Size", 0, "Size");
    return &type;
  }
  // "width" keeps its name but changes from int to double. When a later release reads version 0,
  // the stored int must therefore go into the helper, since it does not fit m_width. With 12
  // stored, the helper gets 12, postMigrate makes it 12.0 and value() returns 12 again.
  void initializeMemberSet(std::uint32_t version, MemberSet* set) {
    if (version >= 1)
      set->addNewMember("width", &m_width);
    else if (g_release == 0)
      set->addNewMember("width", &m_old);
    else
      migrationHelper().addNewMember(set, "width", &NumberHelper::number);
  }
  EMigrationStatus postMigrate(std::uint32_t, const VisitorContext&) {
    m_width = migrationHelper()->number;
    return EMigrationStatus::eComplete;
  }

private:
  int m_old;
  double m_width;
  QV_MIGRATION_HELPER(NumberHelper)
};

// The base of all entities here.
struct Thing {
  virtual ~Thing() = default;
  virtual std::string text() const = 0;
  int number = 0;
  StrongRef<Entity> child;
  PassiveRef<Entity> peer;
  std::vector<Size> sizes;
  // Shared by the entity classes, which call it from their own initializeMemberSet. The number is
  // left out because its name and its place differ between the classes and versions.
  void addMembers(MemberSet* set) {
    set->addNewMember("child", &child);
    set->addNewMember("peer", &peer);
    set->addNewMember("sizes", &sizes);
  }
};
// Casts across from Entity to Thing, which are unrelated bases of the classes here. The result is
// null for a null entity and for one that is no Thing, such as an EntityChangeDetector, so callers
// test it or filter first.
Thing* thing(const Entity* entity) { return const_cast<Thing*>(dynamic_cast<const Thing*>(entity)); }

// The macro ends in a protected section, so a class that uses it has to open its public part
// again. Each constructor calls initializeMemberSetIfNeeded itself, once the bases are built.
#define THING_CLASS(Class, Base)                                                                \
  QV_ENTITY_CLASS(Class)                                                                        \
public:                                                                                         \
  static StrongRefCreator<Class> make(Segment* segment) { return created(new Class(segment)); } \
                                                                                                \
protected:                                                                                      \
  explicit Class(Segment* segment) : Base(segment) { initializeMemberSetIfNeeded(); }           \
  Class(Segment* segment, uint64 id) : Base(segment, id) { initializeMemberSetIfNeeded(); }     \
  std::wstring onToString() override { return {}; }

// These are named arrays because Adding takes the name as a template argument, which a string
// literal can't be.
constexpr char ofSegment[] = "ReleasesSegment", ofAsset[] = "ReleasesAsset", delayed[] = "ReleasesDelayed",
               ofDocument[] = "ReleasesDocument";

// Since release 1 the label's number has another name, and since release 2 there is a copy of it.
class Label : public Entity, public Thing {
  THING_CLASS(Label, Entity)
  QV_MIGRATION_HELPER(NumberHelper)
public:
  // The text carries the proof of a full migration. If a migrator is skipped or runs twice, the
  // digits of runs differ from 1111, the words "half converted" appear, and the comparison with
  // the model fails.
  std::string text() const override {
    const bool isConverted = runs == 1111 && (g_release < 2 || copy == 7);
    return "label " + std::to_string(number) + (isConverted ? "" : " half converted");
  }
  // The default is already the finished value, so labels that are new, or that need no migrators,
  // count as converted.
  int runs = 1111;  // a digit for each migrator
  int copy = 7;

private:
  // Migrates a label to the version of the running release. From version 0 the number comes out of
  // the helper; from version 1 only the copy is missing, because runs was read from the file. The
  // early return must match the one in the constructor of Release: without retirement no migrators
  // are appended there, so nothing may be queued for them here.
  EMigrationStatus postMigrate(std::uint32_t stored) {
    copy = 7;
    if (stored == 0) number = migrationHelper()->number;
    if (stored != 0 || !g_retires) return EMigrationStatus::eComplete;
    // Starts from zero, so the sum tells which of the four queued migrators ran: 1000 + 100 + 10 +
    // 1 = 1111. With the delayed one missing it would be 1101.
    runs = 0;
    segment()->segmentMigrator(ofSegment)->addEntity(this);
    asset()->assetMigrator(ofAsset)->addEntity(this);
    asset()->delayedAssetMigrator(delayed)->addEntity(this);
    asset()->document()->documentMigrator(ofDocument)->addEntity(this);
    return EMigrationStatus::eIncomplete;
  }
};
QV_IMPLEMENT_ENTITY_CLASS(Label, Entity, "", "ReleasesTest.Label", 0)
void Label::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  // The version picks the layout. Version 0 has "number", version 1 has "value" and "runs", and
  // version 2 also has "copy". A later release that reads version 0 sends the number through the
  // helper, and postMigrate picks it up there.
  addMembers(set);
  if (version >= 2) set->addNewMember("copy", &copy);
  if (version >= 1) set->addNewMember("runs", &runs);
  if (version >= 1 || g_release == 0)
    set->addNewMember(version >= 1 ? "value" : "number", &number);
  else
    migrationHelper().addNewMember(set, "number", &NumberHelper::number);
}

// Adds its digit to each label that queued itself in Label::postMigrate. One template serves the
// segment, asset, delayed asset and document migrators, which differ in their base, name and
// digit.
template <class Family, const char* name, int digit>
class Adding : public Family {
public:
  Adding() : Family(name) {}
  void migrate() override {
    for (const StrongRef<Label> label : this->entitesToMigrate()) label->runs += digit;
  }
};

// In release 0 a part was no label.
#define PLAIN_CLASS(Class, name)                                                    \
  class Class : public Entity, public Thing {                                       \
    THING_CLASS(Class, Entity)                                                      \
  public:                                                                           \
    std::string text() const override { return name " " + std::to_string(number); } \
  };                                                                                \
  QV_IMPLEMENT_ENTITY_CLASS(Class, Entity, "", "hidden " #Class, 0)                 \
  void Class::initializeMemberSet(std::uint32_t, MemberSet* set) {                  \
    addMembers(set);                                                                \
    set->addNewMember("number", &number);                                           \
  }
PLAIN_CLASS(OldPart, "part")
PLAIN_CLASS(Gone, "gone")  // known only in release 0

class Part : public Label {
  // Release 0 stores parts through OldPart, derived straight from Entity. Later releases read the
  // same identifier into this class, which derives from Label, so migration has to cope with a
  // changed base as well.
  THING_CLASS(Part, Label)
  QV_MIGRATION_HELPER(NumberHelper)
public:
  // Cuts off "label" but keeps the space after it, so "label 12" becomes "part 12". That is what
  // OldPart shows for the same number, and so a model from release 0 still fits.
  std::string text() const override { return "part" + Label::text().substr(5); }

private:
  EMigrationStatus postMigrate(std::uint32_t) {
    number = migrationHelper()->number;
    return EMigrationStatus::eComplete;
  }
};
QV_IMPLEMENT_ENTITY_CLASS(Part, Label, "", "hidden Part", 0)
void Part::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  // Since version 1 a part has no members of its own, as Label brings them all. Version 0 knew no
  // Label, so there the members of Thing and the number have to be declared at this level.
  if (version >= 1) return;
  addMembers(set);
  migrationHelper().addNewMember(set, "number", &NumberHelper::number);
}

// An entity that, after a load, is complete only when its peer is.
class Late : public Entity, public Thing {
  THING_CLASS(Late, Entity)
public:
  std::string text() const override { return (isReady ? "late " : "incomplete ") + std::to_string(number); }
  bool isReady = true;
  // A countdown that load() sets. With 2, the first call below passes and the second one throws;
  // the counter is then 0, so further calls don't throw.
  static inline unsigned s_failsAfter = 0;  // 0 means that it never fails

private:
  bool onFinalizeInitialization() override {
    if (s_failsAfter != 0 && --s_failsAfter == 0) throw Exception(L"No licence");
    const auto* const other = dynamic_cast<const Late*>(peer.target());
    // The first time it is asked, a Late waits for a peer that isn't ready; the second time it
    // agrees in any case. Two that point at each other would otherwise wait forever: A refuses
    // because of B, B refuses because of A, and then A gives in.
    isReady = std::exchange(m_bAsked, true) || !other || other->isReady;
    return isReady;
  }
  bool m_bAsked = false;
};
QV_IMPLEMENT_ENTITY_CLASS(Late, Entity, "", "ReleasesTest.Late", 0)
void Late::initializeMemberSet(std::uint32_t, MemberSet* set) {
  struct Callback : DataModelCallback {
    void onPostSegmentLoad(Entity* entity) override {
      // Only loading makes a Late incomplete, and the asset is told to finish it later. One that
      // stays unfinished shows "incomplete" instead of "late" and differs from the model.
      static_cast<Late*>(entity)->isReady = false;
      entity->asset()->addEntityToInitializeLater(entity);
    }
  };
  // Static, because the meta type keeps a pointer to it after this method returns.
  static Callback callback;
  callback.performPostSegmentLoad();
  s_metaType()->dataModelCallback(&callback);
  addMembers(set);
  set->addNewMember("number", &number);
}

// ---- releases ----

// The process plays this release until the end of the scope. No document may be open when it begins. The meta types are
// made anew, as in a process of that release.
class Release {
public:
  Release(int release, const std::string& goneId) {
    g_release = release;
    const auto version = static_cast<std::uint32_t>(release);
    const MetaType* const entity = Entity::s_metaType();
    // Part gives up its public identifier before OldPart may take it, so the two don't hold
    // "ReleasesTest.Part" together. It is also detached from Label here, before the meta type of
    // Label is destroyed and rebuilt.
    declare(Part::s_metaType(), "hidden Part", 0, entity);
    declare(OldPart::s_metaType(), release == 0 ? "ReleasesTest.Part" : "hidden OldPart", 0, entity);
    declare(Gone::s_metaType(), release == 0 ? goneId : "hidden Gone", 0, entity);
    declare(Label::s_metaType(), "ReleasesTest.Label", version, entity);
    std::destroy_at(Size::s_metaType());
    // Size did not change in release 2, so its version stops at 1 while that of Label goes on to
    // 2.
    std::construct_at(Size::s_metaType(), "ReleasesTest.Size", std::min(version, 1u), "Size");
    if (release == 0) return;
    // Comes last because it needs two things done above: OldPart has dropped the identifier, and
    // the meta type of Label, the new base, has been rebuilt.
    declare(Part::s_metaType(), "ReleasesTest.Part", 1, Label::s_metaType());
    if (!g_retires) return;
    design.appendSegmentMigrator(ofSegment, 1, "", "", "Releases");
    asset.appendAssetMigrator(ofAsset, 1, "", "", "Releases");
    asset.appendDelayedAssetMigrator(delayed, 2, "", "", "Releases");
    document.appendDocumentMigrator(ofDocument, 1, "", "", "Releases");
  }

  DocumentType document{"ReleasesDocType", L".releases",        L"Releases", L"",
                        "TestAddIn",       "ReleasesAssetType", nullptr,     nullptr};
  AssetType asset{
      L"Releases", "ReleasesAssetType", "", "TestAddIn", "ReleasesDocType", {SegmentType::eDesign}, false, nullptr,
      true};
  // Declared after the asset type because it takes its address. The order of these members is the
  // order of their construction.
  SegmentType design{&asset, SegmentType::eDesign, true};

private:
  template <class Type>
  static void declare(Type* type, const std::string& identifier, std::uint32_t version, const MetaType* base) {
    // Rebuilds the meta type at the same address, so pointers that s_metaType() has handed out
    // still lead to the current one.
    std::destroy_at(type);
    std::construct_at(type, "", identifier.c_str(), "ReleasesTestMetaType", version, base, "ReleasesTest");
  }
};

// ---- values ----

using Uuid = boost::uuids::uuid;
using Types =
    std::tuple<StrongRef<Entity>, PassiveRef<Entity>, std::vector<StrongRef<Entity>>, std::vector<PassiveRef<Entity>>,
               bool, char, short, int, long long, unsigned char, unsigned short, unsigned int, unsigned long long,
               float, double, std::string, std::wstring, Uuid, Size, std::vector<char>, std::vector<short>,
               std::vector<int>, std::vector<long long>, std::vector<unsigned char>, std::vector<unsigned short>,
               std::vector<unsigned int>, std::vector<unsigned long long>, std::vector<float>, std::vector<double>,
               std::vector<std::string>, std::vector<std::wstring>, std::vector<Uuid>>;
constexpr std::size_t types = std::tuple_size_v<Types>;

// Calls the function with the name that each type of value has here.
template <std::size_t i = 0, class Call>
void forEachType(const Call& call) {
  call.template operator()<std::tuple_element_t<i, Types>>("v" + std::to_string(i));
  if constexpr (i + 1 < types) forEachType<i + 1>(call);
}

struct Maker {
  std::mt19937& random;
  // Callers put a null first. This makes empty references possible and keeps the modulo in make()
  // from dividing by zero.
  std::vector<Entity*> toOwn, all;  // possible targets

  template <class T>
  void choose(T& value, std::initializer_list<std::type_identity_t<T>> values) const {
    value = *(values.begin() + random() % values.size());
  }
  // Picks a value that is hard to store: limits, negative zero, NaN, markup characters, control
  // characters and text beyond ASCII. A vector gets zero to three elements, each made by a call of
  // this same method.
  template <class T>
  void make(T& value) const {
    using Limits = std::numeric_limits<T>;
    if constexpr (std::is_floating_point_v<T>)
      choose(value,
             {0, T(-0.0), T(1) / 3, Limits::infinity(), Limits::max(), Limits::denorm_min(), Limits::quiet_NaN()});
    else if constexpr (std::is_integral_v<T>)
      choose(value, {0, Limits::min(), Limits::max(), static_cast<T>(random())});
    else if constexpr (std::same_as<T, std::string>)
      choose(value, {"", " <&>\"' ", "\t\r\n x", std::string("\0\1\x1f", 3), "\xc3\xa9"});
    else if constexpr (std::same_as<T, std::wstring>)
      choose(value, {L"", L" <&>\"' ", L"\t\r\n x", std::wstring(L"\0\1\x1f", 3), L"\u00e9\U0001F600"});
    else if constexpr (std::same_as<T, Uuid>)
      value = UuidGenerator::generateRandomUuid();
    else if constexpr (std::same_as<T, Size>)
      value = Size(static_cast<int>(random() % 1000));
    else if constexpr (std::same_as<T, StrongRef<Entity>>)
      value = toOwn[random() % toOwn.size()];
    else if constexpr (std::same_as<T, PassiveRef<Entity>>)
      value = all[random() % all.size()];
    else
      for (auto n = random() % 4; n > 0; --n) make(value.emplace_back());
  }
};

std::string show(const Entity* entity) {
  return entity ? ToHString(entity->asset()->name()) + "#" + std::to_string(entity->id()) : "nothing";
}
template <class T>
requires(!std::is_pointer_v<T>) std::string show(const T& value) {
  // The text must differ whenever values differ. Hexfloat is exact and tells -0.0 from 0, and NaN
  // becomes a text that equals itself. The plus sign prints a char as its number. Strings take the
  // last branch and appear as character codes, so "ab" gives "97 98 " and control characters stay
  // visible.
  std::ostringstream text;
  if constexpr (std::is_floating_point_v<T>)
    text << std::hexfloat << value;
  else if constexpr (std::is_integral_v<T>)
    text << +value;
  else if constexpr (std::same_as<T, Uuid>)
    text << ToHString(fromUuid(value));
  else if constexpr (std::same_as<T, Size>)
    text << value.value();
  else if constexpr (requires { value.target(); })
    text << show(static_cast<const Entity*>(value.target()));
  else
    for (const auto& element : value) text << show(element) << ' ';
  return text.str();
}

// ---- what a document shows ----

using Lines = std::map<std::string, std::string>;

// Follows the three ways to own an entity here: the child, the value "v0" and the vector "v2". The
// order is fixed, which lets describeCopied() compare an original with its clone by position.
std::vector<const Entity*> ownedBy(const Entity* entity) {
  std::vector<const Entity*> all;
  if (const Thing* const one = thing(entity)) all.push_back(one->child.target());
  if (const auto* const named = entity->getValue<StrongRef<Entity>>("v0")) all.push_back(named->target());
  if (const auto* const named = entity->getValue<std::vector<StrongRef<Entity>>>("v2"))
    for (const StrongRef<Entity>& one : *named) all.push_back(one.target());
  std::erase(all, nullptr);
  return all;
}

std::vector<const Entity*> entitiesOf(const Segment* segment) {
  std::vector<std::string> names;
  segment->rootEntityIds(names);
  std::vector<const Entity*> all;
  for (const std::string& name : names) all.push_back(segment->rootEntity(name).target());
  // The list grows while it is walked, so everything owned is reached at any depth. An index is
  // used because push_back would invalidate iterators. An entity with two owners is added once.
  for (std::size_t i = 0; i < all.size(); ++i)
    for (const Entity* const one : ownedBy(all[i]))
      if (std::ranges::find(all, one) == all.end()) all.push_back(one);
  return all;
}

// Describes an entity with the names of all its references, or only what a copied entity and its clone have in common.
std::string describe(const Entity* entity, bool withReferences) {
  const Thing& one = *thing(entity);
  std::string text = show(one.sizes);
  if (withReferences) text += " child " + show(one.child) + " peer " + show(one.peer);
  forEachType([&]<class T>(const std::string& name) {
    constexpr bool isReference =
        std::same_as<T, std::tuple_element_t<0, Types>> || std::same_as<T, std::tuple_element_t<1, Types>> ||
        std::same_as<T, std::tuple_element_t<2, Types>> || std::same_as<T, std::tuple_element_t<3, Types>>;
    // A missing value adds nothing, not even its name, so a deleted value and an empty one look
    // different.
    const T* const value = entity->getValue<T>(name);
    if (value && (withReferences || !isReference)) text += " " + name + ": " + show(*value);
  });
  return text;
}

// Gives one line for each root name and one for each reachable entity, keyed like "A#12". It also
// checks that the segment holds no more entities than can be reached, which would reveal one that
// was left behind.
Lines linesOf(const Asset* asset) {
  const Segment* const segment = asset->segment(SegmentType::eDesign);
  Lines lines;
  std::vector<std::string> names;
  segment->rootEntityIds(names);
  for (const std::string& name : names) lines["root " + name] = show(segment->rootEntity(name));
  const std::vector<const Entity*> all = entitiesOf(segment);
  for (const Entity* const entity : all) {
    // The line is created even for an entity that is no Thing, so its presence is compared too. A
    // change detector then gets its tracked pairs, with "!" where the last part of the entry is
    // false.
    std::string& line = lines[show(entity)];
    if (thing(entity)) line = thing(entity)->text() + " " + describe(entity, /*withReferences*/ true);
    const auto* const detector = dynamic_cast<const EntityChangeDetector*>(entity);
    for (const Entity* const source : all)
      if (const auto entry = detector ? detector->isTrackingSourceEntity(source) : EntityChangeDetector::Tracking();
          entry.first)
        line += show(source) + (std::get<2>(entry.second) ? " " : "! ") + show(std::get<0>(entry.second)) + ", ";
  }
  // An asset with unknown data keeps all that was stored.
  EXPECT_TRUE(segment->entities() == all.size() || asset->isAddInMissing());
  return lines;
}

// What the clone of an entity and of all that it owns has to show.
std::string describeCopied(const Entity* top, const Entity* cutOff, const Entity* asLabel) {
  std::vector<const Entity*> all{top};
  std::string text;
  for (std::size_t i = 0; i < all.size(); ++i) {
    // The qualified call skips the override of Part. A part that is cloned as a Label has to show
    // "label 12", not "part 12".
    const std::string own =
        all[i] == asLabel ? static_cast<const Label*>(asLabel)->Label::text() : thing(all[i])->text();
    text += "\n" + own.substr(0, own.find(' '));
    if (all[i] == cutOff) {
      // A cut-off entity is cloned as an empty one of its class: number 0, no sizes, no values and
      // nothing owned. The trailing space matches the one that the line below puts before an empty
      // description.
      text += " 0 ";
      continue;
    }
    text += own.substr(own.find(' ')) + " " + describe(all[i], /*withReferences*/ false);
    for (const Entity* const one : ownedBy(all[i])) {
      const auto place = std::ranges::find(all, one) - all.begin();
      text += " owns " + std::to_string(place);
      if (place == std::ssize(all)) all.push_back(one);
    }
  }
  return text;
}

class SavesMigratedFiles : public IDocMgmtHandler {
  EDocMgmtOpCode onSavingMigratedFiles(const Documents&) override { return eProceed; }
};

using State = std::array<Lines, 2>;  // one for each asset; the first asset references the second

struct Open {
  Document* document = nullptr;
  std::wstring path;
  // What the document must show now, and what its file holds. They differ after unsaved edits, and
  // also where an asset keeps data of a class that is unknown here.
  State state, stored;
  // The model's own undo and redo stacks, which replay() moves in step with those of the
  // transaction manager.
  std::vector<State> done, undone;
};

class ReleasesTest : public BackupsTest {
protected:
  ReleasesTest() {
    SegmentMigrator::registerClass<Adding<SegmentMigrator, ofSegment, 1000>>();
    AssetMigrator::registerClass<Adding<AssetMigrator, ofAsset, 100>>();
    AssetMigrator::registerClass<Adding<AssetMigrator, delayed, 10>>();
    DocumentMigrator::registerClass<Adding<DocumentMigrator, ofDocument, 1>>();
  }
  void TearDown() override {
    // Documents go first, because they use the document, asset and segment types that the Release
    // owns.
    closeAll();
    m_release.reset();
    BackupsTest::TearDown();
  }
  void run(unsigned seed);
  std::string m_log;  // the steps of the running history

private:
  // The bound must not be zero. All choices come from this one generator, so a seed repeats its
  // whole history.
  std::size_t next(std::size_t below) { return m_random() % below; }
  template <class Container>
  auto& any(Container& all) {
    return *std::next(all.begin(), next(all.size()));
  }
  void log(const std::string& step, const Open& open) {
    m_log += "\n" + step + " " + std::filesystem::path(open.path).stem().string();
  }
  std::wstring newPath() { return (m_project / (std::to_string(++m_nPaths) + ".releases")).wstring(); }
  static Segment* design(const Open& open, std::size_t asset) {
    return open.document->asset(static_cast<unsigned>(asset))->segment(SegmentType::eDesign);
  }

  // Tells whether saving leaves the stored content of this asset as it was. It asks the stored
  // lines, since open() has already removed "root gone" from the state.
  static bool isKept(const Open& open, unsigned asset) {
    return g_release != 0 && !g_retires && open.stored[asset].contains("root gone");
  }

  void make();
  Open& open(const std::wstring& path, const State& state);
  void load(Open& open);
  void close(Open& open);
  void closeAll() {
    while (!m_open.empty()) close(m_open.front());
  }
  void change(Open& open, std::size_t asset);
  void paste(Open& open, std::size_t asset);
  void transaction(Open& open);
  void replay(Open& open, bool undoing);
  void save(Open& open, bool underNewName);
  void recover(Open& open);
  void compare();
  void step();

  SavesMigratedFiles m_handler;
  std::unique_ptr<Release> m_release;
  std::mt19937 m_random;
  std::filesystem::path m_project;
  int m_nPaths = 0;
  std::map<std::wstring, State> m_files;
  // A list, because steps hold a reference to one entry while others are added.
  std::list<Open> m_open;
};

void ReleasesTest::make() {
  Status status;
  Open& made = m_open.emplace_back();
  made.document = DocumentMgr::get()->create(&m_release->asset, status, L"");
  made.document->asset(0u)->rename(status, L"A");
  Asset::create(made.document, L"B", &m_release->asset);
  made.document->asset(0u)->addAssetRef(made.document->asset(1u), LinkMgmtType::ELinkType::eRequired,
                                        LinkMgmtType::EPathType::eAbsolute);
  made.document->path(made.path = newPath());
  for (const unsigned asset : {0, 1}) {
    // This root is not removed by any step, so change() and paste() find at least one entity to
    // choose from.
    design(made, asset)->addRoot(Label::make(design(made, asset)), "label");
    if (g_release == 0 && next(2) == 0) design(made, asset)->addRoot(Gone::make(design(made, asset)), "gone");
    made.state[asset] = linesOf(made.document->asset(asset));
  }
  log("make", made);
}

Open& ReleasesTest::open(const std::wstring& path, const State& state) {
  Status status;
  Document* const document = DocumentMgr::get()->open(path, status);
  if (!document || status.isError()) throw std::runtime_error(ToHString(status.toString()));
  Open& open = m_open.emplace_back(document, path, state, state);
  for (Lines& lines : open.state)
    if (const auto gone = lines.find("root gone"); gone != lines.end() && g_release != 0) {
      // The root's line holds the key of the entity's line, so that one is erased first. With
      // "root gone" showing "A#2", both "A#2" and "root gone" disappear. This is enough because
      // change() and paste() leave Gone out, so nothing refers to it and it owns nothing.
      lines.erase(gone->second);
      lines.erase(gone);
    }
  log("open", open);
  return open;
}

// Loads the document. An add-in may fail at first, and then the load is tried again. Only a document's migration has no
// second try.
void ReleasesTest::load(Open& open) {
  // Documents are loaded only when a step needs their content, so a save can also meet one that
  // was opened but not loaded.
  if (open.document->asset(0u)->fullyInitialized()) return;
  Status failure, status;
  Late::s_failsAfter = g_release == 0 ? static_cast<unsigned>(next(4)) : 0;
  open.document->asset(0u)->fullyInitializeIfNeeded(failure);
  // The countdown may not have run out if few Late entities were loaded. It must be cleared, or
  // the second try, which has to succeed, could fail as well.
  Late::s_failsAfter = 0;
  open.document->asset(0u)->fullyInitializeIfNeeded(status);
  if (status.isError()) throw std::runtime_error(ToHString(status.toString()));
  compare();
}

void ReleasesTest::close(Open& open) {
  log("close", open);
  EXPECT_TRUE(open.document->close());
  // Entries are compared by address. The caller's reference is dead after this line.
  m_open.remove_if([&](const Open& one) { return &one == &open; });
}

void ReleasesTest::change(Open& open, std::size_t asset) {
  Segment* const segment = design(open, asset);
  Maker maker{m_random, {nullptr}, {nullptr}};
  std::vector<Entity*> own;
  // A save leaves some entities out. A reference to one of them would later lead to another entity.
  for (const std::size_t from : {asset, g_retires ? std::size_t(1) : asset})
    for (const Entity* const entity : entitiesOf(design(open, from)))
      if (thing(entity) && !dynamic_cast<const Gone*>(entity)) {
        maker.all.push_back(const_cast<Entity*>(entity));
        if (from == asset) own.push_back(const_cast<Entity*>(entity));
      }
  Entity* const entity = any(own);
  // Entities own only those with higher ids, so there is no circle.
  for (Entity* const other : own)
    if (other->id() > entity->id()) maker.toOwn.push_back(other);
  const auto makeThing = [&]() -> StrongRef<Entity> {
    if (next(3) == 0) return Late::make(segment);
    if (next(2) == 0) return Label::make(segment);
    return g_release == 0 ? StrongRef<Entity>(OldPart::make(segment)) : StrongRef<Entity>(Part::make(segment));
  };
  // 0 adds or removes a root, 1 works on the change detector, 2 to 4 edit members of Thing, and 5
  // to 8 set or delete a named value.
  const std::size_t choice = next(9);
  m_log += " " + show(entity) + "/" + std::to_string(choice);
  const std::string name(1, static_cast<char>('a' + next(4)));
  StrongRef<EntityChangeDetector> detector = segment->rootEntity("detector");
  // The names run from "a" to "d", so they soon repeat, and the same choice then removes what an
  // earlier one added.
  if (choice == 0) return segment->rootEntity(name) ? segment->removeRoot(name) : segment->addRoot(makeThing(), name);
  if (choice == 1 && !detector)
    return segment->addRoot(EntityChangeDetector::make(segment, UuidGenerator::generateRandomUuid()), "detector");
  if (choice == 1 && detector->isTrackingSourceEntity(entity).first) return detector->entityUpdated(entity, any(own));
  if (choice == 1) return detector->addEntity(entity, any(own), DataChange::eProperties, /*upToDate*/ true);
  if (choice < 5) {
    const StrongRef<Entity> child = choice == 2 ? makeThing() : StrongRef<Entity>();
    // The members are written directly, so the change is announced before the first of them is
    // touched, and the object lives until the return. The new child is made before that.
    const EntityChange change(entity, DataChange::eProperties);
    if (choice == 2) thing(entity)->child = child;
    if (choice == 3) maker.make(thing(entity)->peer);
    if (choice == 4) thing(entity)->sizes.emplace_back(static_cast<int>(next(1000)));
    thing(entity)->number = static_cast<int>(next(1000));
    return;
  }
  std::size_t left = next(types);
  forEachType([&]<class T>(const std::string& valueName) {
    // Counts down to the chosen type. With 2, "v0" and "v1" are passed over and "v2" is used. The
    // unsigned counter then wraps to its maximum, so no later type matches.
    if (left-- != 0) return;
    if (next(4) == 0) return (void)entity->deleteValue(valueName);
    auto* const value = new T{};
    maker.make(*value);
    entity->setValue(valueName, value);
  });
}

void ReleasesTest::paste(Open& open, std::size_t asset) {
  std::vector<const Entity*> all = entitiesOf(design(open, asset));
  std::erase_if(all, [](const Entity* entity) { return !thing(entity) || dynamic_cast<const Gone*>(entity); });
  auto* const original = const_cast<Entity*>(any(all));
  auto* const other = const_cast<Entity*>(any(all));
  // The two special treatments exclude each other. In release 0 parts are of class OldPart, so
  // cloning as a Label can't happen there.
  const bool isCutOff = next(2) == 0, isAsLabel = !isCutOff && dynamic_cast<Part*>(other);
  const std::size_t into = next(2);
  m_log += " pastes " + show(original) + " into " + std::to_string(into);
  CloneManager* const manager = CloneManager::get();
  // The manager is shared, so a cut-off entity from an earlier paste has to be forgotten first.
  manager->clear();
  if (isCutOff) manager->setCutOff(other);
  if (isAsLabel) other->cloneAsMetaType(Label::s_metaType());
  // Taken before copying, while the original is untouched. If the other entity isn't owned by the
  // original, directly or through others, its treatment has no effect here.
  const std::string expected = describeCopied(original, isCutOff ? other : nullptr, isAsLabel ? other : nullptr);
  CloningContext context;
  CloneManager::EntityMap clones;
  EXPECT_TRUE(manager->copy({original}, context));
  EXPECT_TRUE(manager->paste({{design(open, asset), design(open, into)}}, clones, context));
  // The setting belongs to the entity and would otherwise apply to later pastes too.
  if (isAsLabel) other->cloneAsMetaType(nullptr);
  const StrongRef<Entity> clone = clones.at(original);
  EXPECT_EQ(describeCopied(clone.target(), nullptr, nullptr), expected);
  // The clone is held by a strong reference while the previous "pasted" root makes room for it.
  if (design(open, into)->rootEntity("pasted")) design(open, into)->removeRoot("pasted");
  design(open, into)->addRoot(clone, "pasted");
}

void ReleasesTest::transaction(Open& open) {
  load(open);
  log("edit", open);
  const State before = open.state;
  open.document->transactionMgr()->start(L"Edit");
  for (std::size_t n = 1 + next(4); n > 0; --n) next(8) == 0 ? paste(open, next(2)) : change(open, next(2));
  for (const unsigned asset : {0, 1}) open.document->asset(asset)->markDirty(/*newRevision*/ true);
  if (next(5) == 0) {
    // An abort returns before the model changes. The document must therefore show its old lines
    // again, which run() checks after the step, and both stacks stay as they are.
    m_log += " aborted";
    return open.document->transactionMgr()->abort();
  }
  open.document->transactionMgr()->commit();
  for (const unsigned asset : {0, 1}) open.state[asset] = linesOf(open.document->asset(asset));
  // Only a commit adds an undo step, and it makes the undone steps unavailable.
  open.done.push_back(before);
  open.undone.clear();
}

void ReleasesTest::replay(Open& open, bool undoing) {
  // Shifts one state between the stacks. With done = [S0, S1] and the state S2, an undo makes S1
  // the state and leaves done = [S0] and undone = [S2]. The exchange copies the last entry, so it
  // is popped afterwards.
  std::vector<State>& from = undoing ? open.done : open.undone;
  if (from.empty()) return;
  log(undoing ? "undo" : "redo", open);
  undoing ? open.document->transactionMgr()->undo() : open.document->transactionMgr()->redo();
  (undoing ? open.undone : open.done).push_back(std::exchange(open.state, from.back()));
  from.pop_back();
}

// XML files can't be converted, so they are used within one release only.
void ReleasesTest::save(Open& open, bool underNewName) {
  log("save", open);
  // Release 2 is the last one, so a file written there as XML is never read by a later release.
  // The switch also covers the copy that is written below.
  const BinaryPersistenceSwitch binary(g_release < 2 || next(2) == 0);
  Status status;
  if (underNewName) {
    open.document->saveAs(open.path = newPath(), status);
    log("  as", open);
  } else {
    EXPECT_TRUE(open.document->save(status));
  }
  EXPECT_FALSE(status.isError()) << ToHString(status.toString());
  // The model of the file under its current path. After a save under a new name, the old file
  // keeps its own entry and can be opened again later. The reference stays valid when the copy is
  // added, since a map doesn't move its entries.
  State& stored = m_files[open.path] = open.state;
  for (const unsigned asset : {0, 1})  // no save changes an asset that holds a class which is unknown here
    if (isKept(open, asset)) stored[asset] = open.stored[asset];
  open.stored = stored;
  if (next(3) != 0) return;
  const std::wstring copy = newPath();
  open.document->saveCopyAs(copy, status, /*omitLinks*/ false, /*dropXAssetRefsOutsideSave*/ false);
  EXPECT_FALSE(status.isError()) << ToHString(status.toString());
  m_files[copy] = stored;
}

// Closes all documents as a crash does, and brings this one back from its backup.
void ReleasesTest::recover(Open& crashed) {
  log("crash with", crashed);
  bringBackupUpToDate(crashed.document);
  // The path and the state are copied now, because closeAll() destroys the entry that the
  // parameter refers to.
  const std::wstring backup = controller().getAutoSavedFile(crashed.document), path = crashed.path;
  State state = crashed.state;
  for (const unsigned asset : {0, 1})
    if (isKept(crashed, asset)) state[asset] = crashed.stored[asset];
  controller().remoteTermination(true);
  closeAll();
  controller().remoteTermination(false);
  // Without a backup nothing is brought back. The files saved so far remain in the model and can
  // still be opened.
  if (backup.empty()) return;
  Open& recovered = open(backup, state);
  load(recovered);
  EXPECT_TRUE(controller().autoSavedFileOpened(recovered.document, backup));
  // The document was opened from the backup and gets its former path back, so its next save goes
  // there. The model of the file at that path stays as it was, since recovery doesn't write it.
  EXPECT_TRUE(recovered.document->path(recovered.path = path));
}

void ReleasesTest::compare() {
  for (const Open& open : m_open)
    for (const unsigned asset : {0, 1}) {
      // A document that isn't loaded yet is skipped, so that the comparison itself doesn't load
      // it. load() compares it as soon as it is.
      if (!open.document->asset(asset)->fullyInitialized()) continue;
      EXPECT_EQ(linesOf(open.document->asset(asset)), open.state[asset]) << open.path;
    }
}

void ReleasesTest::step() {
  if (m_open.empty() || next(8) == 0) {
    if (m_files.empty() || next(6) == 0) return make();
    const auto& [path, state] = any(m_files);
    if (std::ranges::find(m_open, path, &Open::path) == m_open.end()) open(path, state);
    return;
  }
  Open& open = any(m_open);
  // Out of 20, 0 to 8 edit, 9 to 11 undo, 12 and 13 redo, 14 and 15 save, 16 saves under a new
  // name, 17 crashes, and 18 and 19 close.
  const std::size_t choice = next(20);
  if (choice < 9) return transaction(open);
  if (choice < 14) return replay(open, /*undoing*/ choice < 12);
  if (choice < 17) return save(open, /*underNewName*/ choice == 16);
  choice == 17 ? recover(open) : close(open);
}

void ReleasesTest::run(unsigned seed) {
  m_random.seed(seed);
  m_log = "seed " + std::to_string(seed);
  m_project = m_folder.path() / std::to_string(seed);
  create_directories(m_project);
  m_files.clear();
  // Even seeds retire the class and run the migrators; odd seeds leave it unknown, so that its
  // data must be kept.
  g_retires = seed % 2 == 0;
  static int number = 0;  // a new number each time, since a class stays retired
  const std::string goneId = "ReleasesTest.Gone" + std::to_string(++number);
  // The known files carry over from release to release. One that is written in release 0 may be
  // opened first in release 2 and then skips a version.
  for (const int release : {0, 1, 2}) {
    // Without this, the new Release would be built while the old one still exists, since an
    // assignment destroys the old object last.
    m_release.reset();
    m_release = std::make_unique<Release>(release, goneId);
    m_log += "\nrelease " + std::to_string(release);
    for (int i = 0; i < 30 && !HasFailure(); ++i) {
      step();
      compare();
    }
    if (HasFailure()) return;
    // Documents must be gone before the next Release rebuilds the meta types that they use.
    closeAll();
    if (g_retires) RetiredClasses::add(goneId);
  }
  // A failed history returns earlier and so doesn't remove its files here.
  std::filesystem::remove_all(m_project);
}

TEST_F(ReleasesTest, DocumentsKeepWhatTheyHold) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(10); ++seed) {
    EXPECT_NO_THROW(run(seed));
    // Stops at the first seed that fails and prints its steps, which begin with the seed itself.
    ASSERT_FALSE(HasFailure()) << m_log;
  }
}
}
}
