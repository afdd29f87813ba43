#pragma once
// Files on the drives of other machines, where not all is as on a local disk.
//
// On a share of a Windows server no file can take the place of one that anybody has open: the rename fails, and the old
// file is gone when it is closed. So the old file gets another name first. A process that is killed between the two
// renames leaves it there, and whoever then looks for the file puts it back (Zip::AsideFile).
#include <string>

namespace Qv::NetworkDrive {
bool holds(int descriptor);  // for an open file or folder; there the lock of a folder counts for this machine only
bool holds(const std::string& path);
bool isOnNfs(int descriptor);

// Like rename() on a local disk. After a failure errno tells the reason, and the old file is in its place.
bool replace(const std::string& from, const std::string& to);
// The path of the old file that a process has left when it was killed between the two renames or after both. Empty when
// there is none.
std::string findReplaced(const std::string& path);
bool isNameOfReplaced(const std::string& path);

// Like link(), but always false on a share of a Windows server, where an open file can't be opened by another name.
bool link(const std::string& from, const std::string& to);

// For a file that could not be created, while errno tells why: whether another one has the name. On such a share a
// deleted file keeps its name until all have closed it, though it looks missing.
bool isNameTaken(const std::string& path);

// Sets the time of a file that has just been written. Otherwise such a share tells this machine's time at first, and
// its own a moment later.
void keepTime(int descriptor);
// Makes this machine look for the file anew. Otherwise it may go on finding a file that others have replaced: on NFS
// for half a minute, on a share of a Windows server for as long as it has that file open. On such a share the call may
// take a second, until this machine sees that a file has gone. The answer is the path by which the file can be opened.
// That is mostly the given one. It is the name that the file has between the two renames when this machine can't put it
// back, since it has a former file open and believes that to be still there.
std::string refreshName(const std::string& path);
int open(const std::string& path, int flags);  // the file that is there now, also on such a share
// Makes this machine look anew at an open file or folder. Otherwise it may take some seconds to see that others have
// written or deleted it.
void refreshState(int descriptor);
bool isDeleted(int descriptor);  // also when another machine has just deleted it

// For a call that the drive of the open file has just refused, with errno. Another machine may be replacing a file at
// this moment: on NFS it then looks missing, and on a share of a Windows server the new one can't be read yet. Answers
// whether to try again, after a pause, for up to half a second.
bool mayWorkSoon(int descriptor, int& tries);

// Whether that is a name such as drives give to a file that is deleted while somebody has it open.
bool isOfDeletedFile(const std::string& name);
}
