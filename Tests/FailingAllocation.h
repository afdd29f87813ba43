#pragma once
// Makes one allocation of this thread fail that takes memory with `new`. It can't be used with the sanitizers, which
// need that operator themselves.
class FailingAllocation {
public:
  explicit FailingAllocation(int number);  // the number counts from now on
  ~FailingAllocation();
  FailingAllocation(const FailingAllocation&) = delete;
  FailingAllocation& operator=(const FailingAllocation&) = delete;
  bool hasFailed() const;
};
