#pragma once
#include "Platform/Streams/Zip/Reader.h"

#include <string>

namespace Qv::Zip {
// Unpacks all parts below the folder, which it makes. Writes new regular files only and throws at the first failure;
// what has been written by then stays.
void extractAll(const Reader&, const std::string& folder);
}
