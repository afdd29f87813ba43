#pragma once
// How many random runs a test makes; QV_SEEDS=20000 before the command asks for more than an everyday run.
#include <cstdlib>

namespace Qv {
inline unsigned seeds(unsigned usual) {
  const char* const wanted = std::getenv("QV_SEEDS");
  return wanted ? static_cast<unsigned>(std::strtoul(wanted, nullptr, 10)) : usual;
}
}
