#pragma once
// For loops over many pointers, which would mostly wait for the memory that they point to.
#include <cstddef>

namespace Qv {
constexpr std::size_t prefetchDistance = 8;  // how many steps ahead a loop asks for what it will need

// function(item) for each item, in order; address(item) tells what it is going to read.
template <class Items, class Address, class Function>
void forEachPrefetched(Items& items, Address address, Function function) {
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (i + prefetchDistance < items.size()) __builtin_prefetch(address(items[i + prefetchDistance]));
    function(items[i]);
  }
}
}
