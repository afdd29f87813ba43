#pragma once
// Makes one of the calls fail by which the library changes files: creating, writing, flushing, renaming. Or the process
// is killed there, or where it deletes a file.
class FailingCall {
public:
  explicit FailingCall(int number, bool kills = false);  // counted from now on, over all threads
  ~FailingCall();
  FailingCall(const FailingCall&) = delete;
  FailingCall& operator=(const FailingCall&) = delete;
  bool hasFailed() const;
};

// Meanwhile each read of a file fails as it does below /proc when the process has ended.
class FailingReads {
public:
  FailingReads();
  ~FailingReads();
  FailingReads(const FailingReads&) = delete;
  FailingReads& operator=(const FailingReads&) = delete;
};
