/*
 * Compares the validation XML of entities, and checks the text form of a matrix. The helper fileOf
 * writes a list of entities to a file and reads it back, so that files can be compared as strings.
 * Shapes that family builds alike get different ids on each call, and their files must still be
 * equal, while a different name must show.
 */
#include "DataModel/Utility/DumpUtil.h"
#include "DataModel/Utility/UnitTestUtils.h"
#include "DataModel/Utility/ValidationXml.h"
#include "DataModel/entity/NamedValues.h"
#include "Tests/DataModel/Selection/ShapesTest.h"

#include <fstream>

namespace Qv::Shapes {
namespace {
using ValidationXmlTest = ShapesTest;

TEST_F(ValidationXmlTest, EqualShapesWithDifferentIdsGiveEqualFiles) {
  const auto fileOf = [&](const std::vector<Entity*>& entities) {
    const auto path = folder.path() / "entities.xml";
    Status status;
    UnitTestUtils::saveEntitiesValidationXml(entities, path.wstring(), status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    std::ifstream file(path);
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  Shape* const root = add(nullptr, L"root");
  const auto family = [&](const wchar_t* name) {
    Shape* const parent = add(root, L"parent");
    add(parent, L"unlisted");
    Shape* const child = add(parent, name);
    edit([&](Status&) { Shape::add(asset->segment(SegmentType::eZOR), parent, L"far", Shape::ePoint, {}); });
    // This reference has to be written in a way that doesn't depend on the id of the child, or the
    // two files would differ.
    parent->addValue("friend", new StrongRef<Entity>(child));
    return std::vector<Entity*>{parent, child};
  };
  const std::string first = fileOf(family(L"child"));
  EXPECT_EQ(first, fileOf(family(L"child")));
  EXPECT_NE(first, fileOf(family(L"other")));
  EXPECT_EQ(first.find("unlisted"), std::string::npos) << first;
  EXPECT_NE(fileOf({}).find("<Entities"), std::string::npos);

  Shape* elsewhere = nullptr;
  edit([&](Status&) {
    elsewhere = Shape::add(asset->segment(SegmentType::eZOR), nullptr, L"elsewhere", Shape::ePoint, {});
  });
  EXPECT_NE(fileOf({root, elsewhere, root}).find("elsewhere"), std::string::npos);
  Status status;
  // The folder named no doesn't exist, so the file can't be created and the status must tell.
  writeValidationXml({root}, (folder.path() / "no" / "folder.xml").wstring(), status);
  EXPECT_TRUE(status.isError());
}

TEST(DumpUtil, AMatrixIsPrintedByRows) {
  TqGeMatrix3d matrix;
  // Row 0, column 3, so the value ends the first printed line.
  matrix.entry[0][3] = -2.5;
  const std::string text = DumpUtil::formatMatrix(matrix);
  EXPECT_TRUE(
      text.starts_with("\t(1.00000000000000000 0.00000000000000000 0.00000000000000000 -2.50000000000000000)\n\t(0."));
  EXPECT_EQ(std::ranges::count(text, '\n'), 4);
}
}
}
