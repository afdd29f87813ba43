#pragma once
// The choices of a random history, which its seed repeats.
#include <iterator>
#include <random>

namespace Qv::WholeTests {
class Choices {
protected:
  unsigned next(std::size_t below) { return static_cast<unsigned>(m_random() % below); }
  template <class Container>
  auto& any(Container& all) {
    return *std::next(all.begin(), next(all.size()));
  }

  std::mt19937 m_random;
};
}
