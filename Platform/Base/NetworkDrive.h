#pragma once
// Files on the drives of other machines, where not all is as on a local disk.
//
// On a share of a Windows server no file can take the place of one that anybody has open: the rename fails, and the old
// file is gone when it is closed. So that one gets another name first. A process that is killed between the two renames
// leaves it there, and whoever then looks for the file puts it back (Zip::AsideFile).
#include <string>

namespace Qv::NetworkDrive {
bool holds(int descriptor);  // the open file or folder; locks on folders there count for this machine only

// As rename() on a local disk. After a failure, with errno, the old file is in its place.
bool replace(const std::string& from, const std::string& to);
std::string placeOfReplaced(const std::string& path);  // between the two renames
bool isPlaceOfReplaced(const std::string& path);

// As link(). On such a share a file that is open can't be opened by another name: there it gives none.
bool link(const std::string& from, const std::string& to);

// After a file could not be created there, with errno. On such a share a deleted file keeps its name until all have
// closed it, and looks missing.
bool isNameTaken(const std::string& path);

// For a file that has just been written. Else such a share first tells the time of this machine, and soon its own.
void keepTime(int descriptor);
// For a file that was opened at the path. Else this machine goes on finding it there, whatever others have put there.
void refreshNames(int descriptor, const std::string& path);
// For an open file. Else this machine goes on for some seconds as if nobody had written or deleted it meanwhile.
void refreshState(int descriptor);

// Whether that is the name of a file that was deleted while somebody had it open.
bool isOfDeletedFile(const std::string& name);
}
