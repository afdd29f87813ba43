#pragma once
// The choices of a random history, which its seed repeats, and its steps.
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
