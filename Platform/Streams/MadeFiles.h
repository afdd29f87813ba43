#pragma once
// Which files and folders this library has made where users work, and may therefore delete again.
//
// Whoever makes such a file notes it as soon as it is whole, and deletes it only with remove(). That function checks
// whether the file is still as it was made, and leaves everything else alone: what somebody has written, replaced,
// renamed, linked or copied since, what users have put into a folder, and what nobody has noted. The caller then leaves
// it where a user finds it, or gives it a name that tells what it is.
//
// A note is an extended attribute of the file. So other processes know it too, also when the one that made the file was
// killed, and a copy or a restored file has none that fits. It belongs to one name in one folder: a second name that a
// user gives the file is the user's, and the folder may be moved. Where a file can't have attributes, the notes are
// kept in memory, and what is left at the end of the process stays.
//
// Any thread may call these functions.
#include <boost/filesystem/path.hpp>
#include <string_view>

namespace Qv::MadeFiles {
using Path = boost::filesystem::path;

void note(const Path&);                      // notes a regular file, or a folder without the files in it
void note(const Path& file, const Path&);    // notes a file that is about to be renamed to the second path
void noteAll(const Path& folder);            // notes the folder and all that it holds, at any depth
void forget(const Path& file, const Path&);  // takes back the note that the file has for the second path

bool isNoted(const Path&);                    // A folder stays noted, whatever happens to the files in it.
bool isNoted(const Path& file, const Path&);  // whether the file has been noted for the second path
// Whether the file has been noted, and nobody has written into it since. For a folder, this must be true of all that it
// holds.
bool areAsMade(const Path&);
// Whether the file is known to belong to somebody else, or to have been written by somebody else since it was noted.
// Where files can't have attributes, nothing is known of the files that an earlier process has left.
bool isOfOthers(const Path&);
// Deletes the file, or the folder with all that it holds, if areAsMade() is true of it. Otherwise everything stays, and
// the answer is false. The answer is also true when there is nothing at the path any more.
bool remove(const Path&);

// Whether the attribute is a note. Whoever copies attributes to another file leaves notes out, since they don't fit
// there.
bool isNote(std::string_view attribute);
}
