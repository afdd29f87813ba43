#pragma once
// Files on the drives of other machines, where not all is as on a local disk.
//
// On a share of a Windows server no file can take the place of one that anybody has open: the rename fails, and the old
// file is gone when it is closed. So the old file gets another name first. A process that is killed between the two
// renames leaves it there, and whoever then looks for the file puts it back (Zip::AsideFile).
#include <string>

namespace Qv::NetworkDrive {
// Whether the open file or folder is on a network drive. There the lock of a folder counts for this machine only.
bool holds(int descriptor);
bool holds(const std::string& path);
bool isOnNfs(int descriptor);

// Does what rename() does on a local disk. After a failure errno tells the reason, and the old file is in its place.
bool replace(const std::string& from, const std::string& to);
// The path of the old file when a process was killed between the two renames or after both. Empty when there is no such
// file.
std::string findReplaced(const std::string& path);
bool isNameOfReplaced(const std::string& path);

// Like link(), but always false on a share of a Windows server, where an open file can't be opened by a second name.
bool link(const std::string& from, const std::string& to);

// Call this when a file could not be created, while errno still tells why. Returns whether another file has the name.
// On a share of a Windows server, a deleted file keeps its name until all have closed it, though it looks missing.
bool isNameTaken(const std::string& path);

// Sets the time of a file that has just been written. Otherwise a share of a Windows server first tells this machine's
// time, and a moment later the server's.
void keepTime(int descriptor);
// Makes this machine look for the file anew, and returns the path by which the file can be opened. Without this call,
// the machine may go on finding a file that others have replaced: on NFS for half a minute, on a share of a Windows
// server for as long as it has that file open. On such a share the call may take a second.
// The answer is mostly the given path. It is the file's name between the two renames when this machine can't put the
// file back, because it believes that a former file is still there.
std::string refreshName(const std::string& path);
int open(const std::string& path, int flags);  // opens the file that is there now, also on a share of a Windows server
// Makes this machine ask anew for the size, the time and the links of an open file or folder. Otherwise it may take
// some seconds to see that others have written or deleted it.
void refreshState(int descriptor);
bool isDeleted(int descriptor);  // true also when another machine has just deleted the file

// Call this when the drive has refused a call for an open file, while errno still tells why. The reason may be that
// another machine is just replacing the file: on NFS it then looks missing, and on a share of a Windows server the new
// one can't be read yet. In that case the function pauses and returns true: try again. It does so for half a second at
// most, counted in `tries`.
bool mayWorkSoon(int descriptor, int& tries);

// Whether drives give such a name to a file that is deleted while somebody has it open.
bool isOfDeletedFile(const std::string& name);
}
