#pragma once
// Holds the packed bytes of large parts that are in no package file yet, so that they cost no memory. They lie in one
// nameless file in the temporary folder; a part's stretch of it is given back when the last copy of its content goes.
#include "Platform/Streams/Zip/File.h"
#include "Platform/Streams/ZipContent.h"

#include <functional>

namespace Qv::Zip {
// All are free for all threads and throw on failure. `stop` may be empty; it is asked between two pieces.
ZipContent spoolFile(const File& source, const std::function<bool()>& stop);
ZipContent spoolBytes(const void* bytes, std::size_t count);  // unpacked
ZipContent spoolEntry(const Reader& from, const Entry&);      // packed as it is there
}
