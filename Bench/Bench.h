#pragma once
// Times whole tasks of the library. A file in this folder adds a bench like this:
//
//   QV_BENCH(packages, 400) { ... n ... report("save", seconds([&] { ... })); }
//
// qvbench runs them all, qvbench NAME [SIZE] one. Each prints lines "BENCH.STEP FIGURE UNIT".
#include <algorithm>
#include <chrono>
#include <string>
#include <vector>

namespace Qv::Bench {
struct Road {
  Road(const char* name, unsigned int size, void (*run)(unsigned int));
  const char* name;
  unsigned int size;  // unless the command line gives one
  void (*run)(unsigned int size);
  const Road* next;
};

void report(const std::string& step, double figure, const char* unit = "s");
double peakMegabytes();  // the largest memory that the process has used so far

template <class Work>
double seconds(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The median of the figures that `measure` returns in `runs` runs.
template <class Measure>
double median(int runs, Measure measure) {
  std::vector<double> figures;
  while (runs-- > 0) figures.push_back(measure());
  std::sort(figures.begin(), figures.end());
  return figures[figures.size() / 2];
}

template <class Work>
double medianSeconds(int runs, Work work) {
  return median(runs, [&] { return seconds(work); });
}
}

#define QV_BENCH(name, size)                                                \
  static void name##Road(unsigned int);                                     \
  static const Qv::Bench::Road name##Registration(#name, size, name##Road); \
  static void name##Road([[maybe_unused]] unsigned int n)
