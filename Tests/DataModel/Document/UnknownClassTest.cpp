// Files with entities whose class is not registered: a class of a newer version, of an add-in, or one that is gone.
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Migration/RetiredClasses.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/EntityChange.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/AddIn.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

#include <utility>

namespace Qv {
namespace {
// Makes classes that are stored alike, except that some have more members.
#define QV_NUMBERED_CLASS(Class, identifier, more)                                                \
  class Class : public Entity {                                                                   \
    QV_ENTITY_CLASS(Class)                                                                        \
  public:                                                                                         \
    static StrongRefCreator<Class> make(Segment* segment) { return created(new Class(segment)); } \
    int number = 7, second = 0;                                                                   \
                                                                                                  \
  private:                                                                                        \
    explicit Class(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }         \
    Class(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }   \
    std::wstring onToString() override { return {}; }                                             \
  };                                                                                              \
  QV_IMPLEMENT_ENTITY_CLASS(Class, Entity, "UnknownClassTest", identifier, 0)                     \
  void Class::initializeMemberSet(std::uint32_t, MemberSet* set) {                                \
    set->addNewMember("number", &number);                                                         \
    more;                                                                                         \
  }

// The part after the dot has five characters in each of these identifiers, so renameClass() can
// put one in place of another without moving the bytes behind it. That is why Late is stored as
// "Later".
QV_NUMBERED_CLASS(Known, "UnknownClassTest.Known", )
QV_NUMBERED_CLASS(Late, "UnknownClassTest.Later", )  // registered when its add-in is loaded
QV_NUMBERED_CLASS(Wider, "UnknownClassTest.Wider", set->addNewMember("second", &second))

class UnknownClassTest : public DocumentsTest, public testing::WithParamInterface<bool> {
protected:
  // Without a name this is the file that makeFile() writes and open() loads. Other names are for
  // the copies made from it.
  std::wstring path(const char* name = "a.design") const { return (m_folder.path() / name).wstring(); }

  // Saves two assets with an entity each. The first entity refers to the second, whose class has the identifier.
  void makeFile(const std::string& identifier) const {
    // A new document already has one asset, so B becomes the asset with index 1.
    Document* const document = createDocument();
    createAsset(document, L"B");
    // Both entities are written as Known. Only the one in B is renamed afterwards, so asset 0 can
    // still be read in full.
    for (unsigned i = 0; i < 2; ++i) {
      Segment* const segment = document->asset(i)->segment(SegmentType::eDesign);
      segment->addRoot(Known::make(segment), "root");
    }
    document->asset(0u)->addAssetRef(document->asset(1u), LinkMgmtType::ELinkType::eRequired,
                                     LinkMgmtType::EPathType::eAbsolute);
    // This reference crosses from asset 0 into B, so asset 0 holds a link to an entity whose class
    // may be unknown when the file is loaded.
    rootOf(document->asset(0u))->addValue("other", new StrongRef<Entity>(rootOf(document->asset(1u))));
    document->path(path());
    Status status;
    ASSERT_TRUE(document->save(status)) << ToHString(status.toString());
    document->close();
    // Patching the finished file gives data that is valid in all but the class name, with no need
    // to register a class under that identifier.
    renameClass("UnknownClassTest.Known", identifier);
  }

  // Equal lengths keep the size of the part and the position of everything after the name, for
  // instance "Known" and "10000" with five characters each.
  void renameClass(const std::string& from, const std::string& to) const {  // both names have the same length
    Status status;
    const auto package = ZipPackage::open(path(), status);
    const ZipFolder* const asset = package->getRoot()->getFolder(L"B");
    for (unsigned i = 0; i < asset->folders(); ++i) {
      std::string text = bytes(asset->folder(i)->getPart(metaPart()));
      // Just the first occurrence in a part is replaced. A part without the name is written back
      // with the same bytes.
      if (const std::size_t at = text.find(from); at != text.npos) text.replace(at, from.size(), to);
      asset->folder(i)->createPart(metaPart(), 0, 0)->write(text.data(), static_cast<unsigned>(text.size()));
    }
    ASSERT_TRUE(package->save(status));
  }

  // Must agree with m_form, which takes the same parameter: true stands for the binary form, false
  // for XML.
  std::wstring metaPart() const { return GetParam() ? L"MetaStream.dat" : L"MetaStream.xml"; }

  static std::string bytes(const ZipPart* part) {
    std::string bytes(part ? part->size() : 0, '\0');
    part->seek(0);
    part->read(bytes.data(), static_cast<unsigned>(bytes.size()));
    return bytes;
  }

  // Joins the parts of B's direct subfolders in package order, so two results can be compared byte
  // for byte. Parts that lie directly in B's own folder are not included.
  static std::string storedB(const std::wstring& path) {  // the entities of asset B as they are stored
    Status status;
    const auto package = ZipPackage::open(path, status);
    const ZipFolder* const asset = package->getRoot()->getFolder(L"B");
    std::string text;
    for (unsigned i = 0; i < asset->folders(); ++i)
      for (unsigned j = 0; j < asset->folder(i)->parts(); ++j) text += bytes(asset->folder(i)->part(j));
    return text;
  }

  // Loads both assets.
  Document* open(Status& status) const {
    // Warnings about unknown classes may come from either step, so both report into the same
    // status.
    Document* const document = DocumentMgr::get()->open(path(), status);
    for (unsigned i = 0; i < 2; ++i) document->asset(i)->fullyInitializeIfNeeded(status);
    return document;
  }
  static StrongRef<Entity> rootOf(const Asset* asset) {
    return asset->segment(SegmentType::eDesign)->rootEntity("root");
  }

  // Each test gets a fixture of its own and thus a new folder, so a.design of one test never meets
  // that of another.
  const TemporaryFolder m_folder;
  const BinaryPersistenceSwitch m_form{GetParam()};
};
// Each test runs twice, first with XML and then with the binary form. Function-level statics live
// on from the first run to the second.
INSTANTIATE_TEST_SUITE_P(Forms, UnknownClassTest, testing::Bool());

TEST_P(UnknownClassTest, NoSaveChangesTheirAsset) {
  // Starting at 10000 gives five digits, the length that renameClass() needs to replace "Known".
  static int number = 10000;  // a new number each time, since a class stays retired
  const std::string identifier = "UnknownClassTest." + std::to_string(number++);
  makeFile(identifier);
  const std::string before = storedB(path());
  // The second pass marks B as changed before its entities are loaded, which is why the steps of
  // open() are written out here. Both passes start from the same stored B, since the first must
  // leave it as it was.
  for (const bool isDirtyBefore : {false, true}) {
    Status loading;
    Document* const document = DocumentMgr::get()->open(path(), loading);
    if (isDirtyBefore) document->asset(L"B")->markDirty(/*newRevision*/ true);
    for (unsigned i = 0; i < 2; ++i) document->asset(i)->fullyInitializeIfNeeded(loading);
    EXPECT_TRUE(loading.isWarning() &&
                loading.toString().find(
                    ToIString("In a.design, the asset B has 1 entities with data of an unknown type (" + identifier)) !=
                    std::wstring::npos)
        << ToHString(loading.toString());
    // Now both assets have something to save: asset 0 has to be written while B must keep its
    // stored bytes.
    for (unsigned i = 0; i < 2; ++i) document->asset(i)->markDirty(/*newRevision*/ true);
    Status status;
    // Saving succeeds as a whole, and the status tells that the changes of B were left out.
    EXPECT_TRUE(document->save(status));
    EXPECT_NE(status.toString().find(L"The changes of asset B were not saved in a.design"), std::wstring::npos);
    document->saveCopyAs(path("copy.design"), status, false, false);
    document->saveAs(path("other.design"), status);
    EXPECT_FALSE(status.isError()) << ToHString(status.toString());
    for (const char* const name : {"a.design", "copy.design", "other.design"})
      EXPECT_TRUE(storedB(path(name)) == before) << name;
    Document* const other = createDocument();
    // Copying B alone has to fail, and the target must keep just the one asset it began with.
    DocumentMgr::get()->copyAssetsToDocument({document->asset(L"B")}, other, status, false, false, false, nullptr);
    EXPECT_TRUE(status.isError());
    EXPECT_EQ(other->assets(), 1u);
    other->close();
    document->close();
    for (const char* const name : {"copy.design", "other.design"}) std::filesystem::remove(path(name));
  }

  // With the known name back, the entity of B must load again, and the reference from asset 0,
  // which was saved while its target was unknown, must still lead to it.
  renameClass(identifier, "UnknownClassTest.Known");
  Status status;
  Document* document = open(status);
  const auto* const other = rootOf(document->asset(0u))->getValue<StrongRef<Entity>>("other");
  EXPECT_TRUE(other && *other && *other == rootOf(document->asset(L"B")));
  document->close();

  renameClass("UnknownClassTest.Known", identifier);
  // From here on the class counts as gone for good: loading gives no warning, B can be saved
  // again, and its entity is dropped from the file.
  RetiredClasses::add(identifier);
  document = open(status);
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  document->asset(L"B")->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(document->save(status) && status.isOk()) << ToHString(status.toString());
  EXPECT_EQ(storedB(path()).find(identifier), std::string::npos);
}

TEST_P(UnknownClassTest, AnUndoOfWhatWasSavedBesideThemIsSaved) {
  makeFile("UnknownClassTest.Alien");
  Status status;
  Document* document = open(status);
  document->transactionMgr()->start(L"Edit");
  {
    const StrongRef<Known> known(rootOf(document->asset(0u)));
    // Created before the number is set, so that undo can bring back 7. The block ends it ahead of
    // the commit.
    const EntityChange change(known.target());
    known->number = 8;
  }
  for (unsigned i = 0; i < 2; ++i) document->asset(i)->markDirty(/*newRevision*/ true);
  document->transactionMgr()->commit();
  EXPECT_TRUE(document->save(status));
  // The file now holds 8 and the memory 7. If the undo did not count as a change of asset 0, the
  // next save would skip it and the reloaded number would be 8.
  document->transactionMgr()->undo();
  EXPECT_TRUE(document->save(status));
  document->close();
  document = open(status);
  EXPECT_EQ(StrongRef<Known>(rootOf(document->asset(0u)))->number, 7);
}

// The author of the class has forgotten to raise its version.
TEST_P(UnknownClassTest, AClassThatDoesNotFitItsDataIsNamed) {
  // Makes the class known before the file is loaded. Its data was written by Known and has only
  // "number", while Wider also expects "second".
  Wider::s_metaType();
  makeFile("UnknownClassTest.Wider");
  const Alerts alerts;
  Status status;
  open(status);
  // The message has to name both the class and the place of the data, asset and file.
  for (const std::wstring& text : {std::wstring(L"WiderMetaType does not fit"), L"The asset B of " + path()})
    EXPECT_NE(status.toString().find(text), std::wstring::npos) << ToHString(status.toString());
}

TEST_P(UnknownClassTest, TheirAddInIsLoadedFirst) {
  // Static, because the manager is given a pointer to the add-in and the test runs twice in one
  // process.
  static Object object;
  // The identifier equals the add-in name that the class macro passes on, which leads from the
  // stored class to this add-in. Late is registered only when this function runs.
  static AddIn addIn({.identifier = "UnknownClassTest"}, [](Status&) -> Object* {
    Late::s_metaType();
    return &object;
  });
  // The second run finds the add-in of the first and must not register it again.
  if (!AddInMgr::get()->addIn(addIn.identifier())) AddInMgr::get()->registerAddIn(&addIn);
  makeFile("UnknownClassTest.Later");
  Status status;
  const Document* const document = open(status);
  // No warning may remain, so the add-in has to be loaded before the class is judged unknown.
  EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
  const StrongRef<Late> late(rootOf(document->asset(L"B")));
  EXPECT_TRUE(late && late->number == 7);
}
}
}
