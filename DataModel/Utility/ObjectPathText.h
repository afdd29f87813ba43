#pragma once
// Object paths as text, which applications keep in their own files. A text means something only together with the
// segment whose entities it names.
//   text = [id] (":" [id])* ["+" qualifier "+" clientType]     ; decimal; no id for an object that is no entity
#include "Platform/Objects/ObjectPath.h"

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace Qv {
class Document;
class Segment;
}

namespace Qv::Utility {
std::string getPathTextFromObjectPath(const ObjectPath& path);
// Reads the text and appends to the path. False when an id names no entity of the segment, or when a "+" is not
// followed by exactly two numbers. What was appended until then stays. A malformed number throws
// boost::bad_lexical_cast.
bool getObjectPathFromPathText(Segment* segment, const std::string& text, ObjectPath& path);

// Reads one decimal id from bytes in which each id ends with idEnd(), and steps behind that. Without a digit the id is
// 0.
std::uint64_t str2id(std::vector<unsigned char>::const_iterator& position,
                     std::vector<unsigned char>::const_iterator end);
unsigned char idEnd();

// The ids of the application's translation framework. The application registers the two functors at start-up; without
// them the last two functions throw std::bad_function_call.
void registerJXTExternIdFromObjectPathFunctor(std::function<std::string(const ObjectPath&)> functor);
void registerObjectPathFromJXTExternIdFunctor(
    std::function<bool(const Document*, const std::string&, ObjectPath&)> functor);
std::string getJXTExternIdFromObjectPath(const ObjectPath& path);
bool getObjectPathFromJXTExternId(const Document* document, const std::string& externId, ObjectPath& path);
}
