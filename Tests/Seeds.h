#pragma once
// How many random runs a test makes. An everyday run makes few; QV_SEEDS=20000 before the command asks for more.
#include <cstdlib>

namespace Qv {
inline unsigned seeds(unsigned usual) {
  const char* const wanted = std::getenv("QV_SEEDS");
  return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 10)) : usual;
}

// How long a test goes on that can run for any time. QV_MINUTES=20 sets it.
inline double minutes(double usual) {
  const char* const wanted = std::getenv("QV_MINUTES");
  return wanted ? std::strtod(wanted, nullptr) : usual;
}

// Where the random runs begin. QV_FIRST_SEED=27445 repeats a run that has failed, or gives a process its share.
inline unsigned firstSeed() {
  const char* const wanted = std::getenv("QV_FIRST_SEED");
  return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 10)) : 0;
}
}
