/*
 * Takes and gives back many objects of one size in random order, and checks that no two of them
 * share memory.
 */
#include "Platform/Objects/ObjectPages.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace Qv {
TEST(ObjectPagesTest, NoObjectTouchesAnother) {
  using Object = std::array<std::size_t, 9>;
  ObjectPages pages(sizeof(Object));
  std::vector<std::pair<Object*, std::size_t>> objects;  // all bytes of an object hold its number
  std::mt19937 random(1);
  std::size_t made = 0;
  // The counts rise and fall, twice to zero, so memory that was given back is used again.
  for (const std::size_t count : {70000, 10, 90000, 0, 50, 0}) {
    std::shuffle(objects.begin(), objects.end(), random);
    for (; objects.size() > count; objects.pop_back()) {
      const auto [object, number] = objects.back();
      // A write through another object would have changed one of the nine words by now.
      ASSERT_EQ(std::ranges::count(*object, number), 9);
      pages.give(object);
    }
    while (objects.size() < count) {
      objects.emplace_back(static_cast<Object*>(pages.take()), ++made);
      objects.back().first->fill(made);
    }
  }
}
}
