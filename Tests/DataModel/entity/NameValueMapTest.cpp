/*
 * Stores values by name and type, and checks who owns them afterwards. An accepted pointer belongs
 * to the map, and a refused one stays with the caller.
 */
#include "DataModel/MemberSet/IntrinsicMetaTypes.h"
#include "DataModel/entity/NameValueMap.h"
#include "Tests/Alerts.h"

#include <gtest/gtest.h>

namespace Qv {
TEST(NameValueMapTest, AValueIsTakenOverUnlessItIsRefused) {
  MemberMetaType* const whole = IntrinsicMetaType<int>::get();
  MemberMetaType* const real = IntrinsicMetaType<double>::get();
  MemberMetaType* const vector = MemberMetaType::find(UniqueString::find("Vector", true));
  NameValueMap map;
  // Lies on the stack, so it may be passed only where the map must refuse it.
  int refused = 2;
  EXPECT_TRUE(map.addValue("size", whole, new int(1)));
  EXPECT_FALSE(map.addValue("size", whole, &refused));
  EXPECT_EQ(*static_cast<int*>(map.getValue("size", whole)), 1);

  // Unlike addValue(), this replaces a value under the same name, even by one of another type.
  // Asking with the former type then yields null.
  map.setValue("size", real, new double(0.5));
  EXPECT_EQ(map.getValue("size", whole), nullptr);
  EXPECT_EQ(*static_cast<double*>(map.getValue("size", real)), 0.5);

  auto* const sizes = new std::vector<int>{1, 2};
  EXPECT_TRUE(map.addValue("sizes", vector, whole, sizes));
  EXPECT_EQ(map.getValue("sizes", vector), sizes);

  Alerts alerts;
  EXPECT_FALSE(map.addValue("unknown", MemberMetaType::find(UniqueString::find("no type", true)), &refused));
  EXPECT_EQ(alerts.take().size(), 1u);
}
}
