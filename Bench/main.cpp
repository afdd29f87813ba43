/*
 * Runs the benches and prints their figures. Each Road enters itself into a linked list when it is
 * constructed; main() points the user data to a temporary folder and has runAll() pick roads from
 * that list. report() takes its prefix from `running`, so it may only be called while a road runs.
 */
#include "Bench/Bench.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "Platform/Base/PathInfo.h"
#include "Tests/TemporaryFolder.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <fstream>
#include <map>

namespace Qv::Bench {
namespace {
// Null before any constructor runs, so roads in other files can register in any order.
const Road* first = nullptr;
const Road* running = nullptr;
}

Road::Road(const char* name, unsigned int size, void (*run)(unsigned int))
    : name(name), size(size), run(run), next(first) {
  first = this;
}

void report(const std::string& step, double figure, const char* unit) {
  std::printf("%s.%s %.4g %s\n", running->name, step.c_str(), figure, unit);
  std::fflush(stdout);
}

double peakMegabytes() {
  std::ifstream status("/proc/self/status");
  // The value is in kB: 250000 gives 250000 * 1024 / 1e6 = 256.
  for (std::string word; status >> word;)
    if (word == "VmHWM:") return status >> word, std::stod(word) * 1024 / 1e6;
  return 0;
}

// A null name selects every road, and size 0 keeps each road's own. The map sorts them by name.
int runAll(const char* name, unsigned int size) {
  std::map<std::string, const Road*> roads;
  for (const Road* road = first; road; road = road->next) {
    if (!name || std::strcmp(name, road->name) == 0) roads[road->name] = road;
  }
  for (const auto& [_, road] : roads) {
    running = road;
    road->run(size ? size : road->size);
  }
  if (roads.empty()) std::fprintf(stderr, "There is no benchmark of that name.\n");
  return roads.empty();
}
}

int main(int argc, char** argv) try {
  const TemporaryFolder userData;
  Qv::PathInfo::root(userData.path().string());
  Qv::AutoSaveController::get();  // its threads run, as in an application
  // strtoul() gives 0 for text that isn't a number, which means the default size.
  const int result = Qv::Bench::runAll(argc > 1 ? argv[1] : nullptr, argc > 2 ? std::strtoul(argv[2], nullptr, 10) : 0);
  Qv::AutoSaveController::get()->shutdown();
  return result;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
