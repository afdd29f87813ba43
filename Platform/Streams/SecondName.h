#pragma once
// A second name that the library gives a file beside it, and takes back, while users may give, take or replace the same
// name at any moment.
//
// MadeFiles.h notes the name, but a file has one note for all of its names: a user who gives it this one would find it
// deleted. Therefore the name comes from a third one, the passage, and goes by it, each in one step that the file
// system does whole or not at all. While there is a passage, the note says nothing, and whoever has the name is a user.
// A process that was killed may leave the passage; the next call for that name ends it.
//
// The caller holds the lock of AsideFile::lockToReplace for the file.
#include <boost/filesystem/path.hpp>
#include <boost/system/error_code.hpp>

namespace Qv::SecondName {
using Path = boost::filesystem::path;

// The error is file_exists when somebody has the name.
void make(const Path& file, const Path& name, boost::system::error_code&);
// Also a copy that is noted for the name. Whatever else has the name stays, which is no error. So does the file when
// somebody has written into it: this may be the only name that such work has left.
void remove(const Path& file, const Path& name, boost::system::error_code&);
}
