#pragma once
// Which files and folders this library has made where users work, and may therefore delete again.
//
// Whoever makes one notes it at once, when it is whole, and deletes it only with remove(). That asks whether it is
// still as it was made, and leaves everything else alone: what somebody has written, replaced, renamed, linked or
// copied since, what users have put into a folder, and what nobody has noted. The caller then leaves it where a user
// finds it, or gives it a name that tells what it is.
//
// A note is an extended attribute of the file. So other processes know it too, also when the one that made the file was
// killed, and a copy or a restored file has none that fits. It belongs to one name in one folder: a second name that a
// user gives the file is the user's, and the folder may be moved. Where a file can't have attributes, the notes are
// kept in memory, and what is left at the end of the process stays.
//
// Free for all threads.
#include <boost/filesystem/path.hpp>
#include <string_view>

namespace Qv::MadeFiles {
using Path = boost::filesystem::path;

void note(const Path&);                      // a regular file or a folder, without what that holds
void note(const Path& file, const Path&);    // For a file that is about to be renamed to the second path.
void noteAll(const Path& folder);            // with all it holds, at any depth
void forget(const Path& file, const Path&);  // takes back the note for the second path

bool isNoted(const Path&);                    // A folder stays noted whatever happens to what it holds.
bool isNoted(const Path& file, const Path&);  // For a file that has been noted for the second path.
// Whether a file has been noted and nobody has written there since; for a folder, whether that is so for all it holds.
bool areAsMade(const Path&);
// Whether a file is known to be somebody else's, or written by somebody else since. Where files can't have attributes,
// that is not known of what an earlier process has left.
bool isOfOthers(const Path&);
// Deletes the file, or the folder with all it holds, if it is as it was made. Otherwise everything stays, and the
// answer is false. It is true when nothing is there any more.
bool remove(const Path&);

bool isNote(std::string_view attribute);  // Such an attribute is of no use to the file that replaces this one.
}
