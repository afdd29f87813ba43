#pragma once
// Checks that loading a document changes none of its data.
#include <atomic>

namespace Qv {
// Code that changes data during a load reports it here, on any thread.
class CleanDocumentLoader {
public:
  static CleanDocumentLoader& get();
  void markFragmentDirtiedDuringDocumentLoad() { m_bDirtied = true; }
  bool isFragmentDirtiedDuringDocumentLoad() const { return m_bDirtied; }
  void resetInstance() { m_bDirtied = false; }

private:
  CleanDocumentLoader() = default;
  std::atomic<bool> m_bDirtied = false;
};

// A scope around a load. If anything was changed, its end raises one alert and clears the mark.
class CleanDocumentLoaderEnabler {
public:
  CleanDocumentLoaderEnabler() = default;
  CleanDocumentLoaderEnabler(const CleanDocumentLoaderEnabler&) = delete;
  CleanDocumentLoaderEnabler& operator=(const CleanDocumentLoaderEnabler&) = delete;
  ~CleanDocumentLoaderEnabler();
};
}
