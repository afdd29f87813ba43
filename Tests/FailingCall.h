#pragma once
#include <cerrno>
#include <functional>
#include <string>

// Makes one of the calls fail by which the library changes files: creating, writing, flushing, renaming. With `kills`,
// the process is killed at that call instead, or at a call that gives or takes a name or an attribute.
class FailingCall {
public:
  explicit FailingCall(int number, bool kills = false);  // the number counts from now on, over all threads
  ~FailingCall();
  FailingCall(const FailingCall&) = delete;
  FailingCall& operator=(const FailingCall&) = delete;
  bool hasFailed() const;
};

// Lets somebody else do something once, just before a call that changes a file, or that gives or takes a name or an
// attribute.
class CallOfOthers {
public:
  CallOfOthers(int number, std::function<void()> action);  // the number counts from now on, over all threads
  ~CallOfOthers();
  CallOfOthers(const CallOfOthers&) = delete;
  CallOfOthers& operator=(const CallOfOthers&) = delete;
  bool hasCome() const;

private:
  const std::function<void()> m_action;
};

// While an object lives, files can neither be linked nor be renamed to a free name in one step, as on some network
// drives.
class PlainRenames {
public:
  PlainRenames();
  ~PlainRenames();
  PlainRenames(const PlainRenames&) = delete;
  PlainRenames& operator=(const PlainRenames&) = delete;
};

// While an object lives, all files seem to be on a share of a Windows server that this and other machines use.
class WindowsShare {
public:
  WindowsShare();
  ~WindowsShare();
  WindowsShare(const WindowsShare&) = delete;
  WindowsShare& operator=(const WindowsShare&) = delete;
  // How often this process has asked for the kind of a drive, which is a request to the server each time.
  static int questionsForKind();
  static void tellOwnTimes(const std::string& folder);  // for the files whose times nobody has set
  // Renames the file as another machine does. This machine learns of that when it reads the folder. If the old name is
  // free now, it learns that a moment later, but not while it has the file open. If it has just looked for the new
  // name, it goes on finding what it found there.
  static void renameElsewhere(const std::string& from, const std::string& to, bool hasJustLooked = false);
};

// While an object lives, all files seem to be on a drive of that type, and this machine is wrong about the file at the
// path.
class OutdatedDrive {
public:
  enum EType {
    eNfs,   // the file looks missing to the first who wants to write there, as it may while another machine replaces it
    eNfs3,  // the file's name leads to the present file until it has been opened for writing twice
    eSshfs  // the file looks as it does now until it is opened again and somebody then insists on its present state
  };
  OutdatedDrive(EType type, const std::string& file);
  ~OutdatedDrive();
  OutdatedDrive(const OutdatedDrive&) = delete;
  OutdatedDrive& operator=(const OutdatedDrive&) = delete;
};

// While an object lives, each read of a file fails: as below /proc when the process has ended, or for another reason.
// With a path, only reads of the file fail that has this path at the beginning.
class FailingReads {
public:
  explicit FailingReads(int error = ESRCH, const std::string& file = {});
  ~FailingReads();
  FailingReads(const FailingReads&) = delete;
  FailingReads& operator=(const FailingReads&) = delete;
};

// While an object lives, nobody can delete the file, as if it were locked.
class UndeletableFile {
public:
  explicit UndeletableFile(std::string file);
  ~UndeletableFile();
  UndeletableFile(const UndeletableFile&) = delete;
  UndeletableFile& operator=(const UndeletableFile&) = delete;

private:
  const std::string m_file;
};
