/*
 * Checks how names are made unique, shown, changed and pasted: by direct calls, through the
 * PInterfaces text commands and from a Python script. The commands get an entity as a text
 * reference and look up the capability on it, so a node without the interface is answered with an
 * error and not with a name. The tests compare the answers and then the tree of shapes, once also
 * after the document was saved and opened again.
 */
#include "DataModel/Interfaces/IRenameTarget.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "Platform/Base/Strings.h"
#include "Platform/Commands/Scripting.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Objects/InterfaceOf.h"
#include "Tests/DataModel/Selection/ShapesTest.h"
#include "Tests/DataModel/entity/Node.h"

#include <fstream>

namespace Qv::Shapes {
namespace {
TEST(IRenameTarget, UniqueNamesHaveLimits) {
  struct Target : DataModel::IRenameTarget {
    std::wstring onRenameText() const override { return {}; }
    void onRename(const std::wstring&) override {}
    bool isUniqueName(const std::wstring&) const override { return false; }
    std::optional<std::unordered_set<std::wstring>> getAllUsedUniqueNames() const override { return used; }
    std::unordered_set<std::wstring> used;
  };
  // The longest name with a number has 1023 characters. 1019 letters and " (9)" make 1023 and
  // pass, while " (10)" would make 1024, so a uuid is taken instead and an alert is shown. 1020
  // letters have no room even for " (1)". Apart from the length, numbers end at 8192.
  const struct {
    std::size_t length;
    int taken;
    const wchar_t* suffix;  // null stands for a uuid
    std::size_t alerts;
  } cases[] = {{1, 0, L" (1)", 0},    {1, 8191, L" (8192)", 0}, {1, 8192, nullptr, 1},
               {1019, 8, L" (9)", 0}, {1019, 9, nullptr, 1},    {1020, 0, nullptr, 2}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const std::wstring name(c.length, L'A');
    Target target;
    for (int i = 1; i <= c.taken; ++i) target.used.insert(name + L" (" + std::to_wstring(i) + L")");
    Alerts alerts;
    const std::wstring suffix = target.getUniqueName(name).substr(c.length);
    // A uuid has 36 characters. With the space and the two brackets the suffix has 39.
    EXPECT_TRUE(c.suffix ? suffix == c.suffix : suffix.size() == 39) << ToHString(suffix);
    EXPECT_EQ(alerts.take().size(), c.alerts);
  }
}

using PInterfacesTest = ShapesTest;

TEST_F(PInterfacesTest, TheCommandsReadAndChangeNamesThatAreSaved) {
  Shape* const root = add(nullptr, L"root");
  add(root, L"Bracket");
  const std::wstring fixed = EntityRefConvertor::EntityRefToString(add(root, L"Fixed"));
  edit([&](Status&) { segment->addRoot(EntityTests::Node::make(segment), "node"); });
  const std::wstring node = EntityRefConvertor::EntityRefToString(segment->rootEntity("node"));
  save();
  // An answer is the result code, a space and the message, with code 0 for success. The lines run
  // in this order on the same shape: SupportsRenameTarget answers 0 before the Rename and 1 after
  // it. The new name becomes "Bracket (1)" since a sibling is already called Bracket.
  const std::pair<std::wstring, const wchar_t*> cases[] = {
      {L"GetUserName", L"1 No entity ref parameter"},
      {L"GetUserName nonsense", L"1 Parameter 1 is not a valid entity ref"},
      {L"GetUserName " + node, L"1 Parameter 1 does not support User Name"},
      {L"GetUserName " + fixed, L"0 Fixed"},
      {L"SupportsUserName " + node, L"0 0"},
      {L"SupportsUserName " + fixed, L"0 1"},
      {L"SupportsRenameTarget " + fixed, L"0 0"},
      {L"Rename " + fixed, L"1 No new name parameter"},
      {L"Rename " + node + L" x", L"1 Parameter 1 does not support rename"},
      {L"Rename " + fixed + L" Bracket", L"0 Bracket (1)"},
      {L"SupportsRenameTarget " + fixed, L"0 1"},
  };
  for (const auto& [line, answer] : cases) {
    const TextCommandResult result = TextCommandMgr::get()->executeCommandWithoutOutput(L"PInterfaces." + line);
    EXPECT_EQ(formatText(L"%1% %2%", result.code, result.message), answer) << ToHString(line);
  }
  saveAndReopen();
  EXPECT_EQ(tree(), "root(Bracket Bracket (1))");
}

// A shape that shows another name than the one that is edited, and takes copies of whatever can be copied.
class Tray : public Shape, public DataModel::IUserName, public DataModel::IPasteSink, public DataModel::IPasteSource {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  using Shape::Shape;

private:
  // Differs from renameText on purpose, so that a caller that confuses the shown name with the
  // edited one gets a wrong text: "one" is edited, "Tray one" is shown.
  std::wstring onGetUserName() const override { return L"Tray " + renameText(); }
  bool onCanPaste(const Paths& sources, const ObjectPath&, bool, bool) const override {
    const auto* const source = interfaceOf<IPasteSource>(sources.at(0).leaf());
    return source && source->canCopy(sources[0]);
  }
  Request* onProvidePasteRequest(const Paths& sources, const ObjectPath& sink, bool, bool, bool) const override {
    // Sources and sink are captured by value, because the request runs after this call has
    // returned and the arguments may be gone by then. The copy gets the shown name of the source.
    return new GenericRequest(asset(), [=, this](Status&) {
      Shape::add(segment(), interfaceOf<Shape>(sink.leaf()), interfaceOf<IUserName>(sources[0].leaf())->getUserName(),
                 eGroup, {});
    });
  }
};
QV_IMPLEMENT_INTERFACE(Tray, "Shapes::Tray", Shape, DataModel::IUserName, DataModel::IPasteSink,
                       DataModel::IPasteSource)

TEST_F(PInterfacesTest, CapabilitiesAreFoundOnAnEntityByTheirIds) {
  Shape* const plain = add(nullptr, L"plain");
  const StrongRef<Tray> tray = StrongRefCreator<Tray>(new Tray(segment, 1000));
  segment->addRoot(tray, "tray");
  tray->rename(L"one");
  const std::wstring line = L"PInterfaces.GetUserName " + EntityRefConvertor::EntityRefToString(tray.target());
  EXPECT_EQ(TextCommandMgr::get()->executeCommandWithoutOutput(line).message, L"Tray one");

  const ObjectPath path = tray->path();
  const auto* const sink = interfaceOf<DataModel::IPasteSink>(path.leaf());
  ASSERT_TRUE(sink);
  EXPECT_FALSE(sink->canPaste({plain->path()}, path, false, false));
  ASSERT_TRUE(sink->canPaste({path}, path, false, false));
  EXPECT_TRUE(run(RequestPtr(sink->providePasteRequest({path}, path, false, false, false))));
  EXPECT_EQ(tree(), "plain one(Tray one)");
}

TEST_F(PInterfacesTest, AScriptRenames) {
  const std::string shape = EntityRefConvertor::EntityRefToJSON(add(nullptr, L"old"));
  const auto script = folder.path() / "rename.py";
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before Python reads it. The JSON form of the reference is put into the script as a Python
  // literal.
  std::ofstream(script) << "import vkn_server as server\nshape = " << shape
                        << "\nassert server.supports_rename(shape) == 1 and server.supports_user_name(shape) == 1"
                           "\nserver.rename(shape, server.get_user_name(shape) + ' and new')\n";
  Status status;
  ASSERT_TRUE(PythonManager::get()->start(status));
  EXPECT_TRUE(PythonManager::get()->runFile(script.wstring(), status)) << ToHString(status.toString());
  PythonManager::get()->stop();
  EXPECT_EQ(tree(), "old and new");
}
}
}
