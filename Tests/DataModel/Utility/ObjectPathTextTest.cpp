/*
 * Turns object paths into text and back, and checks which texts are accepted, refused with false
 * or refused with an exception. Ids are joined by colons, and a pair of numbers may follow after
 * plus signs. The external ids go through two registered functors, which are shared state, so the
 * test takes them out again at its end.
 */
#include "DataModel/Utility/ObjectPathText.h"
#include "Tests/DataModel/Selection/ShapesTest.h"

#include <boost/lexical_cast/bad_lexical_cast.hpp>

namespace Qv::Shapes {
namespace {
using ObjectPathTextTest = ShapesTest;

TEST_F(ObjectPathTextTest, TextsReadBack) {
  Shape* const leaf = add(add(nullptr, L"root"), L"leaf");
  const std::string ids = textOf(leaf), root = ids.substr(0, ids.find(':'));
  for (const std::string& text :
       {std::string(), ids, ids + "+18446744073709551615+300", ids + "+0+1", "+" + root + "+2"}) {
    ObjectPath path;
    EXPECT_TRUE(Utility::getObjectPathFromPathText(segment, text, path));
    EXPECT_EQ(Utility::getPathTextFromObjectPath(path), text);
  }
  // An unknown id, a negative number, and one or three numbers after the ids instead of two give
  // false.
  for (const std::string& text : {ids + ":999", std::string("-1"), ids + "+1", ids + "+1+2+3"}) {
    ObjectPath path;
    EXPECT_FALSE(Utility::getObjectPathFromPathText(segment, text, path)) << text;
  }
  ObjectPath path;
  EXPECT_THROW(Utility::getObjectPathFromPathText(segment, "12a", path), boost::bad_lexical_cast);

  Object plain;
  for (Object* const object : std::initializer_list<Object*>{nullptr, leaf, &plain, leaf}) path.push(object);
  // Null and the plain object leave an empty place between colons, so null, leaf, plain, leaf with
  // a leaf id of 5 gives :5::5.
  EXPECT_EQ(Utility::getPathTextFromObjectPath(path), formatText(":%1%::%1%", leaf->id()));
}

TEST(ObjectPathText, IdsInBytesAndExternalIds) {
  const std::string text = "123--789";
  const std::vector<unsigned char> bytes(text.begin(), text.end());
  auto position = bytes.begin();
  // Each call goes on where the last one left the iterator; the empty place between the two dashes
  // reads as 0.
  for (const std::uint64_t id : {123, 0, 789}) EXPECT_EQ(Utility::str2id(position, bytes.end()), id);
  EXPECT_EQ(position, bytes.end());

  ObjectPath path;
  Utility::registerJXTExternIdFromObjectPathFunctor([](const ObjectPath& of) { return std::to_string(of.size()); });
  Utility::registerObjectPathFromJXTExternIdFunctor([](const Document*, const std::string&, ObjectPath& into) {
    into.push(nullptr);
    return true;
  });
  EXPECT_TRUE(Utility::getObjectPathFromJXTExternId(nullptr, "x", path));
  EXPECT_EQ(Utility::getJXTExternIdFromObjectPath(path), "1");
  Utility::registerJXTExternIdFromObjectPathFunctor(nullptr);
  Utility::registerObjectPathFromJXTExternIdFunctor(nullptr);
  EXPECT_THROW(Utility::getJXTExternIdFromObjectPath(path), std::bad_function_call);
}
}
}
