#pragma once
#include <cerrno>
#include <functional>
#include <string>

// Makes one of the calls fail by which the library changes files: creating, writing, flushing, renaming. Or the process
// is killed there, or where it gives or takes a name or an attribute.
class FailingCall {
public:
  explicit FailingCall(int number, bool kills = false);  // counted from now on, over all threads
  ~FailingCall();
  FailingCall(const FailingCall&) = delete;
  FailingCall& operator=(const FailingCall&) = delete;
  bool hasFailed() const;
};

// Before such a call, or one that gives or takes a name or an attribute, somebody else does something, once.
class CallOfOthers {
public:
  CallOfOthers(int number, std::function<void()> action);  // counted from now on, over all threads
  ~CallOfOthers();
  CallOfOthers(const CallOfOthers&) = delete;
  CallOfOthers& operator=(const CallOfOthers&) = delete;
  bool hasCome() const;

private:
  const std::function<void()> m_action;
};

// Meanwhile files can neither be linked nor renamed to a free name at once, as on some network drives.
class PlainRenames {
public:
  PlainRenames();
  ~PlainRenames();
  PlainRenames(const PlainRenames&) = delete;
  PlainRenames& operator=(const PlainRenames&) = delete;
};

// Meanwhile all files are as on a share of a Windows server that this and other machines use.
class WindowsShare {
public:
  WindowsShare();
  ~WindowsShare();
  WindowsShare(const WindowsShare&) = delete;
  WindowsShare& operator=(const WindowsShare&) = delete;
  static int questionsForKind();                        // of a drive, so far: each is a request to the server
  static void tellOwnTimes(const std::string& folder);  // of the files whose times nobody has set
  // Another machine renames the file. This one learns that when it reads the folder. Where the old name is free now, it
  // learns that a moment later, but not while it has the file open. If it has just looked whether the new name is
  // known, it goes on finding that so.
  static void renameElsewhere(const std::string& from, const std::string& to, bool hasJustLooked = false);
};

// Meanwhile all files are on such a drive, and this machine is wrong about the one at the path.
class OutdatedDrive {
public:
  enum EType {
    eNfs,   // it looks missing to the first who wants to write there, as it may while another machine replaces it
    eNfs3,  // its name leads to the present file until it has been opened for writing twice
    eSshfs  // it looks as it does now, until it is opened again and somebody then insists on its present state
  };
  OutdatedDrive(EType type, const std::string& file);
  ~OutdatedDrive();
  OutdatedDrive(const OutdatedDrive&) = delete;
  OutdatedDrive& operator=(const OutdatedDrive&) = delete;
};

// Meanwhile each read of a file fails, as it does below /proc when the process has ended, or for another reason. Or
// only each of the file that has the given path at the beginning.
class FailingReads {
public:
  explicit FailingReads(int error = ESRCH, const std::string& file = {});
  ~FailingReads();
  FailingReads(const FailingReads&) = delete;
  FailingReads& operator=(const FailingReads&) = delete;
};

// Meanwhile nobody can delete the file, as when it is locked.
class UndeletableFile {
public:
  explicit UndeletableFile(std::string file);
  ~UndeletableFile();
  UndeletableFile(const UndeletableFile&) = delete;
  UndeletableFile& operator=(const UndeletableFile&) = delete;

private:
  const std::string m_file;
};
