#pragma once
// Makes named values from JSON: from booleans, numbers, texts and references to entities, and from arrays of all these
// except booleans.
#include "DataModel/entity/PropertyGenerator.h"

namespace Qv {
class BuiltinPropertyGenerator : public PropertyGenerator {
protected:
  bool onAddProperty(StrongRef<Entity> entity, const JSONRef& member, std::wstring& error) override;
};
}
