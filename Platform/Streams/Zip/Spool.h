#pragma once
// Keeps the packed bytes of large parts that aren't in a package file yet, so that they take no memory. The bytes lie
// in one nameless file in the temporary folder. When the last copy of a part's content ends, its place in that file
// becomes free.
#include "Platform/Streams/Zip/File.h"
#include "Platform/Streams/ZipContent.h"

#include <functional>

namespace Qv::Zip {
// Any thread may call these functions. They throw on a failure. `stop` is asked between two pieces whether to give up;
// it may be empty.
ZipContent spoolFile(const File& source, const std::function<bool()>& stop);
ZipContent spoolBytes(const void* bytes, std::size_t count);  // keeps them unpacked
ZipContent spoolEntry(const Reader& from, const Entry&);      // keeps the bytes packed as they are
}
