#pragma once
// The random choices of a history and the log of its steps. The same seed gives the same choices.
#include "Tests/CrashReport.h"

#include <iterator>
#include <random>
#include <string>

namespace Qv::WholeTests {
class Choices {
protected:
  unsigned next(std::size_t below) { return static_cast<unsigned>(m_random() % below); }
  template <class Container>
  auto& any(Container& all) {
    return *std::next(all.begin(), next(all.size()));
  }

  std::mt19937 m_random;
  std::string m_log;

private:
  const CrashReport m_crashReport{m_log};
};
}
