#pragma once
// How many random runs a test makes; QV_SEEDS=20000 before the command asks for more than an everyday run.
#include <cstdlib>

namespace Qv {
inline unsigned seeds(unsigned usual) {
  const char* const wanted = std::getenv("QV_SEEDS");
  return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 10)) : usual;
}

// For a test that goes on as long as it is told: QV_MINUTES=20.
inline double minutes(double usual) {
  const char* const wanted = std::getenv("QV_MINUTES");
  return wanted ? std::strtod(wanted, nullptr) : usual;
}

// QV_FIRST_SEED=27445 starts at a run that has failed, or gives a process its share.
inline unsigned firstSeed() {
  const char* const wanted = std::getenv("QV_FIRST_SEED");
  return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 10)) : 0;
}
}
