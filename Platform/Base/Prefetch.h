#pragma once
// For loops over many pointers, which would mostly wait for the memory that they point to.
#include <cstddef>

namespace Qv {
// Calls function(item) for each item, in order. address(item) tells what that is going to read, so that it can be
// fetched in time.
template <class Items, class Address, class Function>
void forEachPrefetched(Items& items, Address address, Function function) {
  constexpr std::size_t stepsAhead = 8;
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (i + stepsAhead < items.size()) __builtin_prefetch(address(items[i + stepsAhead]));
    function(items[i]);
  }
}
}
