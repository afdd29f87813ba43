#pragma once
#include "Platform/Streams/Zip/Reader.h"
#include "Platform/Streams/ZipContent.h"

#include <string>

namespace Qv::Zip {
void extractToNewFile(const ZipContent&, const std::string& path);  // throws on failure, and leaves no file then

// Unpacks all parts below the folder, which it makes. Writes new regular files only and throws at the first failure;
// what has been written by then stays.
void extractAll(const Reader&, const std::string& folder);
}
