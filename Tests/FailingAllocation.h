#pragma once
// Makes one of the allocations fail that this thread makes with `new`. It can't be used with the sanitizers, which need
// that operator themselves.
class FailingAllocation {
public:
  explicit FailingAllocation(int number);  // the number counts from now on
  ~FailingAllocation();
  FailingAllocation(const FailingAllocation&) = delete;
  FailingAllocation& operator=(const FailingAllocation&) = delete;
  bool hasFailed() const;
};
