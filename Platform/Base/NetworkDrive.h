#pragma once
// Files on the drives of other machines, where not all is as on a local disk.
//
// On a share of a Windows server no file can take the place of one that anybody has open: the rename fails, and the old
// file is gone when it is closed. So that one gets another name first. A process that is killed between the two renames
// leaves it there, and whoever then looks for the file puts it back (Zip::AsideFile).
#include <string>

namespace Qv::NetworkDrive {
bool holds(int descriptor);  // the open file or folder; locks on folders there count for this machine only
bool holds(const std::string& path);
bool isOnNfs(int descriptor);

// As rename() on a local disk. After a failure, with errno, the old file is in its place.
bool replace(const std::string& from, const std::string& to);
// The old file, where a process was killed between the two renames or after both; empty: there is none.
std::string findReplaced(const std::string& path);
bool isNameOfReplaced(const std::string& path);

// As link(). On such a share a file that is open can't be opened by another name: there it gives none.
bool link(const std::string& from, const std::string& to);

// After a file could not be created there, with errno. On such a share a deleted file keeps its name until all have
// closed it, and looks missing.
bool isNameTaken(const std::string& path);

// Sets the time of a file that has just been written. Such a share would else tell the time of this machine at first,
// and its own a moment later.
void keepTime(int descriptor);
// Makes this machine look for the file anew. It may else go on finding one that others have replaced: on NFS for half a
// minute, on a share of a Windows server for as long as it has the former one open. There it may wait a second until
// this machine sees that a file has gone. Answers the path, or the other name that the file has between the two renames
// when this machine can't give it back: it has the former file open, and so believes that to be there.
std::string refreshName(const std::string& path);
int open(const std::string& path, int flags);  // the file that is there now, also on such a share
// Makes this machine look anew at an open file or folder. It may else go on for some seconds as if nobody had written
// or deleted it.
void refreshState(int descriptor);
bool isDeleted(int descriptor);  // also when another machine has just done that

// For a call that the drive of the open file has just refused, with errno. Another machine may be replacing a file at
// this moment: on NFS it then looks missing, and on a share of a Windows server the new one can't be read yet. Answers
// whether to try again, after a pause, for up to half a second.
bool mayWorkSoon(int descriptor, int& tries);

// Whether that is the name of a file that was deleted while somebody had it open.
bool isOfDeletedFile(const std::string& name);
}
