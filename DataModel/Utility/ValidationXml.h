#pragma once
#include <string>
#include <vector>

namespace Qv {
class Entity;
class Status;

// Writes the entities below the element "Entities" as a segment's XML stream has them, but without the attributes that
// name objects by number, so that equal contents give equal files. References are not followed, and entities without a
// segment are left out. After a failure, which the status tells, an older file is still there.
void writeValidationXml(const std::vector<Entity*>& entities, const std::wstring& path, Status& status);
}
