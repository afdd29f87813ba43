#pragma once
#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/ZipContent.h"

#include <string>

namespace Qv::Zip {
void extractToNewFile(const ZipContent&, const std::string& path);  // throws on a failure, and then leaves no file

// Unpacks all parts into the folder, which it makes. It only writes new regular files, and throws at the first failure.
// The files that are written by then stay.
void extractAll(const Reader&, const std::string& folder);
}
