#pragma once
// Fill a segment with a few sample entities.
#include "DataModel/Refs/StrongRef.h"

#include <string>

namespace Qv {
namespace PeopleSamples {
inline constexpr const char* topManagerRoot = "George";

// Makes the manager "George" as a root. He manages a worker and another manager, who has two workers.
void makeEmployees(Segment* segment);
void makeSimplePersons(Segment* segment);  // Makes three roots. The last one has something in every container.
// Makes a simple person, two workers, a manager and a student, all of them roots.
void makeOneOfEach(Segment* segment);
// Makes the entity a root of that name. If a sample made before has the name, its root gets another name.
void addRoot(const StrongRef<Entity>& entity, const std::string& name);
}
}
