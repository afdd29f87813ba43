#pragma once
// Small populations of sample entities for a segment.
#include "DataModel/Refs/StrongRef.h"

#include <string>

namespace Qv {
namespace PeopleSamples {
inline constexpr const char* topManagerRoot = "George";

// The manager of that root manages another manager, who has two workers, and a third worker.
void makeEmployees(Segment* segment);
void makeSimplePersons(Segment* segment);  // three roots, the last one with something in every container
void makeOneOfEach(Segment* segment);      // a simple person, two workers, a manager and a student, all of them roots
// Makes the entity a root of that name. When a former sample has the name, its root gets another one.
void addRoot(const StrongRef<Entity>& entity, const std::string& name);
}
}
