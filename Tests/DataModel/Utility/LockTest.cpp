/*
 * Counts the locks that handles put on two objects, to check that a handle holds one lock on its
 * target through copying, self-assignment, retargeting, clearing and the end of its scope.
 */
#include "DataModel/Utility/Lock.h"

#include <gtest/gtest.h>

namespace Qv {
namespace {
struct Lockable {
  void addLock(const std::wstring&) { ++locks; }
  void releaseLock(const std::wstring&) { --locks; }
  int locks = 0;
};

TEST(Lock, EachHandleHoldsOne) {
  Lockable a, b;
  {
    Lock<Lockable> lock(&a), copy(lock);
    EXPECT_EQ(a.locks, 2);
    lock = *&lock;
    EXPECT_EQ(a.locks, 2);
    lock = &b;
    EXPECT_EQ(a.locks, 1);
    EXPECT_EQ(b.locks, 1);
    copy = lock;
    EXPECT_EQ(a.locks, 0);
    copy = nullptr;
    EXPECT_EQ(b.locks, 1);
  }
  EXPECT_EQ(b.locks, 0);
}
}
}
