#pragma once
#include <string>
#include <vector>

namespace Qv {
class Entity;
class Status;

// Writes the entities below the element "Entities", as a segment's XML stream does. Attributes that name objects by
// number are left out, so that equal contents give equal files. References are not followed, and entities without a
// segment are left out. After a failure, the status has the reason, and an older file stays.
void writeValidationXml(const std::vector<Entity*>& entities, const std::wstring& path, Status& status);
}
