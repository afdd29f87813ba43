#pragma once
// Loops on all cores. A thread that waits for the end of its loop starts no other work meanwhile, since that might need
// locks that the thread holds. The workers may do whatever the waiting thread may do.
#include "Platform/Base/OS.h"
#include "Platform/Base/WorksFor.h"

#include <cstddef>
#include <memory>
#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#include <tbb/parallel_reduce.h>
#include <tbb/task_arena.h>

#ifdef __SANITIZE_THREAD__
#include <algorithm>
#include <exception>
#include <functional>
#include <list>
#include <pthread.h>
#include <sanitizer/tsan_interface.h>
#include <thread>
#endif

namespace Qv {
using IndexRange = tbb::blocked_range<std::size_t>;

#ifdef __SANITIZE_THREAD__
// The installed oneTBB is built without the thread sanitizer, which would report false races in each of its loops. So
// these builds use plain threads.
namespace detail {
inline void runOnThreads(const IndexRange& all, const std::function<void(std::size_t part, const IndexRange&)>& run) {
  const std::size_t parts = std::clamp<std::size_t>(all.size() / all.grainsize(), 1, 4);
  std::vector<std::exception_ptr> failures(parts);
  const auto runPart = [&](std::size_t part) {
    const auto place = [&](std::size_t i) { return all.begin() + all.size() * i / parts; };
    try {
      run(part, {place(part), place(part + 1), all.grainsize()});
    } catch (...) {
      failures[part] = std::current_exception();
    }
  };
  std::vector<std::thread> threads;
  for (std::size_t part = 1; part < parts; ++part)
    threads.emplace_back([&, part] {
      // The sanitizer doesn't know that a new thread may get the id of an ended one, and with the id its values in
      // tbb::enumerable_thread_specific.
      void* const id = reinterpret_cast<void*>(::pthread_self());
      __tsan_acquire(id);
      runPart(part);
      __tsan_release(id);
    });
  runPart(0);
  for (std::thread& thread : threads) thread.join();
  for (const std::exception_ptr& failure : failures)
    if (failure) std::rethrow_exception(failure);
}
}
#else
namespace detail {
template <class Body>
class ForCaller {
public:
  explicit ForCaller(Body& body) : m_pBody(&body), m_caller(WorksFor::current()) {}
  ForCaller(ForCaller& other, tbb::split split)
      : m_pSplit(std::make_unique<Body>(*other.m_pBody, split)), m_pBody(m_pSplit.get()), m_caller(other.m_caller) {}
  void operator()(const IndexRange& range) {
    const WorksFor worksFor(m_caller);
    (*m_pBody)(range);
  }
  void join(const ForCaller& other) { m_pBody->join(*other.m_pBody); }

private:
  const std::unique_ptr<Body> m_pSplit;
  Body* const m_pBody;
  const std::uint32_t m_caller;
};
}
#endif

// Calls body(range) for ranges that together make up `all`. The workers have the given name meanwhile; when it is null,
// they keep their own names.
template <class Body>
void parallelFor(const IndexRange& all, const char* workerName, const Body& body) {
  const auto run = [&, caller = WorksFor::current()](const IndexRange& range) {
    const WorksFor worksFor(caller);
    const bool isWorker = workerName && !OS::platformIsUIThread();
    if (isWorker) OS::platformThreadSetName(workerName);
    body(range);
    if (isWorker) OS::platformThreadSetName("");
  };
#ifdef __SANITIZE_THREAD__
  detail::runOnThreads(all, [&](std::size_t, const IndexRange& range) { run(range); });
#else
  tbb::this_task_arena::isolate([&] { tbb::parallel_for(all, run); });
#endif
}

// Like parallelFor, for a body with a result: Body(Body&, tbb::split) makes further bodies, and join() puts them
// together again in the order of the ranges.
template <class Body>
void parallelReduce(const IndexRange& all, Body& body) {
#ifdef __SANITIZE_THREAD__
  std::list<Body> others;
  std::vector<Body*> bodies{&body};
  while (bodies.size() < 4) bodies.push_back(&others.emplace_back(body, tbb::split()));
  detail::runOnThreads(all, [&, caller = WorksFor::current()](std::size_t part, const IndexRange& range) {
    const WorksFor worksFor(caller);
    (*bodies[part])(range);
  });
  for (const Body& other : others) body.join(other);
#else
  detail::ForCaller<Body> whole(body);
  tbb::this_task_arena::isolate([&] { tbb::parallel_reduce(all, whole); });
#endif
}
}
