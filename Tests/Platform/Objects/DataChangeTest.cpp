/*
 * Checks that sets of change types survive being stored as ids, and that a change can be cloned,
 * printed and written as JSON together with the changes added to it. Adding builds a tree;
 * toString joins its texts into one line, while asJSON keeps the nesting.
 */
#include "Platform/Objects/DataChange.h"
#include "Platform/Streams/Json.h"

#include <gtest/gtest.h>

using namespace Qv;
using Type = DataChange::EChangeType;
namespace {
TEST(DataChange, StoredIdsGiveTheSameSet) {
  Type set = DataChange::eProperties;
  // set adds to what is there and doesn't replace it.
  DataChange::set(set, Type("TestKind", true));
  EXPECT_EQ(set.id(), "Properties, TestKind");
  EXPECT_TRUE(set.flag);

  for (const Type& type : {set, DataChange::eAll, DataChange::eNone, DataChange::eDoNotChangeRevisionGUID}) {
    Type read;
    // The set is rebuilt from its ids one by one, as a reader of stored data would do it.
    for (const std::string& id : type.ids()) DataChange::set(read, Type::fromId(id));
    EXPECT_EQ(read, type) << type.id();
    EXPECT_TRUE(DataChange::test(type, DataChange::eNone));
    EXPECT_TRUE(DataChange::test(DataChange::eAll, type));
  }
  // test asks for all types of the second set, testAny for at least one; TestKind is missing here.
  EXPECT_FALSE(DataChange::test(DataChange::eProperties, set));
  EXPECT_TRUE(DataChange::testAny(DataChange::eProperties, set));
  // 9 is 8 + 1, two flags at once, and is read as two words.
  EXPECT_EQ(DataChange::transactText(DataChange::ETransact(9)), "transacted, preview");
}

struct Resize : DataChange {
  explicit Resize(int s) : size(s) {}
  std::string onToString() const override { return "size " + std::to_string(size); }
  DataChange* onClone() const override { return new Resize(*this); }
  int size;
};

TEST(DataChange, CloneOutlivesWhatWasAdded) {
  std::unique_ptr<DataChange> copy;
  {
    Resize outer(1), borrowed(2);
    // This change lives on the stack and is not owned. The clone needs copies of its own, since
    // everything added is gone after the block.
    outer.addDataChange(&borrowed, /*own*/ false);
    outer.addDataChange(new Resize(3), /*own*/ true);
    copy.reset(outer.clone());
  }
  EXPECT_EQ(copy->toString(), "size 1, size 2, size 3");

  JSONNode details, transact, kinds;
  copy->asJSON(details);
  DataChange::transactAsJSON(DataChange::ETransact(9), transact);
  DataChange::changeTypeAsJSON(DataChange::eProperties, kinds);
  EXPECT_EQ(details, JSONNode(R"({"text":"size 1","added":[{"text":"size 2"},{"text":"size 3"}]})"));
  EXPECT_EQ(transact, JSONNode(R"({"transacted":true,"replay":false,"preview":true,"abortForRestart":false})"));
  EXPECT_EQ(kinds, JSONNode(R"({"ids":["Properties"]})"));
}
}
