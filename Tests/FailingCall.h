#pragma once
// Makes one of the calls fail by which the library changes files: creating, writing, flushing, renaming.
class FailingCall {
public:
  explicit FailingCall(int number);  // counted from now on, over all threads
  ~FailingCall();
  FailingCall(const FailingCall&) = delete;
  FailingCall& operator=(const FailingCall&) = delete;
  bool hasFailed() const;
};
