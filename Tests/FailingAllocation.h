#pragma once
// Makes one of the allocations fail by which this thread takes memory with `new`. Not with the sanitizers, which need
// that operator for themselves.
class FailingAllocation {
public:
  explicit FailingAllocation(int number);  // counted from now on
  ~FailingAllocation();
  FailingAllocation(const FailingAllocation&) = delete;
  FailingAllocation& operator=(const FailingAllocation&) = delete;
  bool hasFailed() const;
};
