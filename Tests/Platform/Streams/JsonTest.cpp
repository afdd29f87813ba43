/*
 * Checks JSON nodes by building or parsing them, changing them and comparing their text. Many
 * tests go through the text and back, so the parser and the writer check each other. The rules
 * that recur are that members keep their order while comparison ignores it, that broken characters
 * are mended, and that a failed lookup gives an invalid node instead of an error. Large objects
 * are compared with a simple list over many random steps, and nesting is tested on both sides of
 * its limit of 200 levels.
 */
#include "Platform/Streams/Json.h"
#include "Tests/Alerts.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <limits>
#include <random>

namespace Qv {
TEST(Json, BuildsInTheOrderWritten) {
  JSONNode node;
  node["z"] = true;
  node["a"] = -3;
  node["text"] = L"\u00F6 \"q\"\n";
  // The largest 64-bit number must stay exact, which a double could not do.
  node["big"] = std::numeric_limits<unsigned long long>::max();
  node["number"] = 0.1;
  // JSON has no infinity, so null is written.
  node["none"] = std::numeric_limits<double>::infinity();
  node["bad"] = "x\xFF";
  node["deep"]["er"] = "member";
  JSONNode list("[]");
  list.push_back(1);
  list.push_back(std::string("two"));
  // The duplicate is taken while "a" is -3. The later change to 4 must not reach it.
  list.push_back(node.duplicate());
  node["list"] = list;
  // Setting a member again keeps its place, so "a" leads the text once "z" is gone.
  node["a"] = 4;
  EXPECT_TRUE(node.remove("z"));
  const std::string head =
      "{\"a\":4,\"text\":\"\xC3\xB6 \\\"q\\\"\\n\",\"big\":18446744073709551615,\"number\":0.1,"
      "\"none\":null,\"bad\":\"x\xEF\xBF\xBD\",\"deep\":{\"er\":\"member\"}";
  EXPECT_EQ(node.stringify(false).substr(0, head.size()), head);
  EXPECT_EQ(node["list"][2]["a"].stringify(false), "-3");

  const JSONNode read(node.stringify(true));
  EXPECT_EQ(read.stringify(false), node.stringify(false));
  // Removing and adding "a" moves it to the end, unlike setting it.
  node.remove("a");
  EXPECT_FALSE(read == node);
  node["a"] = 4;
  EXPECT_TRUE(read == node);  // the members have another order
}

TEST(Json, NumbersAtTheirLimits) {
  // Zeros keep their sign, and 1e-400 is too small for a double and becomes 0.0. Numbers beyond
  // about 1.797e308 are refused instead of becoming infinite.
  const char* const numbers = "[0e99,-0.0000000000000000000000000000000000000000,1e-400,18446744073709551615,1.7e308]";
  EXPECT_EQ(JSONNode(numbers).stringify(false), "[0.0,-0.0,0.0,18446744073709551615,1.7e308]");
  for (const char* tooLarge : {"1e400", "1.8e308", "-18e307"}) EXPECT_FALSE(JSONNode(tooLarge).isValid()) << tooLarge;
}

TEST(Json, TypedReads) {
  const JSONNode node(
      R"({"t":true,"i":-7,"whole":1e3,"half":0.5,"large":3000000000,"larger":1e19,"huge":1e30,"s":"1","n":null})");
  // A read succeeds if the type can hold the value: 1e3 is a whole number and fits an int,
  // 3000000000 exceeds 2147483647, and 1e19 lies between the limits of signed and unsigned 64-bit
  // numbers. Texts and truth values are not converted, so "1" is no number.
  const struct {
    const char* key;
    bool asBool, asInt, asLong, asUnsigned, asDouble, asText;
  } cases[] = {
      {"t", true, false, false, false, false, false},    {"i", false, true, true, false, true, false},
      {"whole", false, true, true, true, true, false},   {"half", false, false, false, false, true, false},
      {"large", false, false, true, true, true, false},  {"larger", false, false, false, true, true, false},
      {"huge", false, false, false, false, true, false}, {"s", false, false, false, false, false, true},
      {"n", false, false, false, false, false, false},   {"missing", false, false, false, false, false, false}};
  for (const auto& [key, asBool, asInt, asLong, asUnsigned, asDouble, asText] : cases) {
    bool b = false;
    int i = 42;
    long long l = 0;
    unsigned long long u = 0;
    double d = 0;
    std::wstring w;
    EXPECT_EQ(node[key].get(b), asBool) << key;
    EXPECT_EQ(node[key].get(i), asInt) << key;
    // A refused read leaves the variable as it was. This works as a check because no value in the
    // table is 42.
    EXPECT_EQ(i == 42, !asInt) << key;
    EXPECT_EQ(node[key].get(l), asLong) << key;
    EXPECT_EQ(node[key].get(u), asUnsigned) << key;
    EXPECT_EQ(u == 0, !asUnsigned) << key;
    EXPECT_EQ(node[key].get(d), asDouble) << key;
    EXPECT_EQ(node[key].get(w), asText) << key;
  }
  EXPECT_EQ(node["i"].asHString("otherwise"), "otherwise");
  // A null is a value, a missing member is not.
  EXPECT_TRUE(node["n"].isValid() && !node["missing"].isValid());
}

TEST(Json, ReferencesFollowTheirValue) {
  JSONNode node(R"({"a":{"x":1}})");
  const JSONRef x = node["a"]["x"];
  for (int i = 0; i < 100; ++i) node[std::to_string(i)] = i;  // moves the members
  node["a"]["x"] = 2;
  EXPECT_EQ(x.stringify(false), "2");
  EXPECT_EQ(node.objectSize(), 101);
  // "a" stands at 0 and the number i at i + 1, so item 5 is "4".
  EXPECT_EQ(node.objectItem(5).name(), "4");
  node.remove("a");
  // The reference has to notice that the object around its value is gone.
  EXPECT_FALSE(x.isValid());
}

TEST(Json, ArraysMergesAndLetterCase) {
  JSONNode list;  // "{}"
  // An empty object turns into an array when something is pushed.
  list.push_back("a");
  EXPECT_EQ(list.stringify(false), "[\"a\"]");
  JSONNode node(R"({"a":1,"b":2})");
  // A member that exists is replaced in its place, a new one goes to the end.
  node.merge(JSONNode(R"({"b":3,"C":{"d":4}})"));
  EXPECT_EQ(node.stringify(false), R"({"a":1,"b":3,"C":{"d":4}})");
  EXPECT_EQ(node.memberNoCase("c")["d"].stringify(false), "4");
  EXPECT_FALSE(node.memberNoCase("e").isValid());
}

TEST(Json, ComparesMembersInAnyOrder) {
  const std::string node = R"({"a":1,"b":[{"c":2,"d":{}}],"e":"x"})";
  // 2 and 2.0 are equal, but an empty object and an empty array are not. Order counts in arrays.
  const std::pair<const char*, bool> others[] = {
      {R"({"e":"x","b":[{"d":{},"c":2.0}],"a":1})", true},  {R"({"a":1,"e":"x","b":[{"c":2,"d":{}}]})", true},
      {R"({"e":"x","b":[{"d":{},"c":3}],"a":1})", false},   {R"({"a":1,"b":[{"c":2,"d":[]}],"e":"x"})", false},
      {R"({"a":1,"b":[{"c":2,"d":{}}]})", false},           {R"({"a":1,"b":[{"c":2,"d":{}}],"f":"x"})", false},
      {R"({"a":1,"b":[{"c":2,"d":{}},0],"e":"x"})", false},
  };
  for (const auto& [text, isEqual] : others) EXPECT_EQ(JSONNode(node) == JSONNode(text), isEqual) << text;
  // Members of the same name keep their order among themselves here; only "b" has moved.
  EXPECT_TRUE(JSONNode(R"({"a":1,"a":2,"b":3})") == JSONNode(R"({"b":3,"a":1,"a":2})"));
}

TEST(Json, OddNamesAndTexts) {
  JSONNode node(R"({"a":1,"b":2,"a":3})");
  // Removes both members named "a", not just the first.
  EXPECT_TRUE(node.remove("a"));
  node["x\xFF"] = 4;
  node["x\xFF"] = 5;  // sets the same member again
  EXPECT_EQ(node.stringify(false), "{\"b\":2,\"x\xEF\xBF\xBD\":5}");
  EXPECT_EQ(node.ref().pinned()["x\xFF"].stringify(false), "5");
  // The length 6 is given because the text contains a zero byte, where a plain literal would end.
  for (const std::string& text :
       {std::string(), std::string("plain"), std::string("\"\\"), std::string("a\0\x1F\n \"", 6)}) {
    std::string json;
    appendQuotedJSON(text, json);
    EXPECT_EQ(JSONNode('[' + json + ']')[0].asHString("unreadable"), text) << json;
  }
  std::string mended;
  appendQuotedJSON("caf\xE9", mended);
  EXPECT_EQ(mended, "\"caf\xEF\xBF\xBD\"");
}

// Large objects have an index, which follows each change.
TEST(Json, LargeObjectsAreSearchedLikeSmallOnes) {
  std::string text = R"({"twice":1)";
  for (int i = 0; i < 100; ++i) text += ",\"" + std::to_string(i) + "\":[{}]";
  JSONNode node(text + R"(,"twice":2,"last":3})");
  // Of two members with the same name, the first is found.
  EXPECT_EQ(node["twice"].stringify(false), "1");
  EXPECT_TRUE(node.remove("twice"));
  EXPECT_FALSE(node.exists("twice"));
  // The removal shifts the members behind it, and the index must follow.
  EXPECT_EQ(node["last"].stringify(false), "3");

  std::minstd_rand random(1);
  JSONNode tree;
  std::vector<std::pair<std::string, int>> model;  // the object's members, in their order
  for (int step = 0; step < 20000; ++step) {
    const std::string key = std::to_string(random() % 300);
    const auto found = std::ranges::find(model, key, &std::pair<std::string, int>::first);
    // Asking for a missing key must not add it, or the tree would drift from the model.
    ASSERT_EQ(tree[key].stringify(false), found == model.end() ? "" : std::to_string(found->second)) << step;
    // Of 100 steps, about 1 parses the tree anew, 34 remove and 65 set. With 300 keys this keeps
    // about 197 members, enough for a large object.
    if (const auto event = random() % 100; event == 0) {
      tree = JSONNode(tree.stringify(false));
    } else if (event < 35) {
      ASSERT_EQ(tree.remove(key), found != model.end()) << step;
      if (found != model.end()) model.erase(found);
    } else {
      tree[key] = step;
      if (found == model.end())
        model.emplace_back(key, step);
      else
        found->second = step;
    }
  }
  std::string expected;
  for (const auto& [key, value] : model) expected += ",\"" + key + "\":" + std::to_string(value);
  // Drops the comma in front of the first member.
  EXPECT_EQ(tree.stringify(false), '{' + expected.substr(1) + '}');
  EXPECT_GT(model.size(), 100u);
}

TEST(Json, HalfCharactersAreMendedWhenTheyAreRead) {
  JSONNode node;
  node["read"] = JSONNode(R"({"caf\udce9":["\udce9", "\ud83d\ude00"]})");
  const std::string text = node.stringify(false);
  EXPECT_TRUE(JSONNode(text) == node) << text;
  // The first index takes the object's member by its position, the second the element of its
  // array.
  EXPECT_EQ(node["read"][0u][1].asHString(), "\U0001F600");
}

TEST(Json, RefusesWhatIsNoJson) {
  // One level more than the 200 that are allowed.
  const std::string deep(201, '['), end(201, ']'), text(1000, '[');
  for (const std::string& wrong : {std::string(), std::string("{"), std::string("{} x"), std::string("{'a':1}"),
                                   std::string("\"\xFF\""), deep + end, std::string(1000000, '[')}) {
    const JSONNode node(wrong);
    EXPECT_FALSE(node.isValid()) << wrong.substr(0, 20);
    EXPECT_EQ(node.stringify(false), "");
    // Lookups in an invalid node must give invalid nodes again, so that they can be chained.
    EXPECT_FALSE(node["a"]["b"].isValid() || node[0].isValid());
  }
  // Brackets inside a text don't count as nesting, also behind an escaped quote.
  EXPECT_TRUE(JSONNode("[\"" + text + "\\\"[\"]").isValid());
  JSONNode nested("{}");
  // The innermost object and 199 around it make exactly 200 levels.
  for (int i = 0; i < 199; ++i) {
    JSONNode outer("{}");
    outer["a"] = nested;
    nested = outer;
  }
  JSONNode outer(nested.stringify(false));
  EXPECT_TRUE(outer.isValid());
  Alerts alerts;
  // This would make 201 levels. The assignment is refused with one alert, and outer stays as it
  // was.
  outer["b"] = nested;
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_TRUE(outer == nested);
  // Neighbours don't add up: 300 of them are still only three levels deep.
  std::string wide = "[{}";
  for (int i = 0; i < 300; ++i) wide += ",{\"a\":[]}";
  EXPECT_TRUE(JSONNode(wide + ']').isValid());
}
}
