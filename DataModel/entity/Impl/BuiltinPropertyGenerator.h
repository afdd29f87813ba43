#pragma once
// Makes named values of JSON booleans, numbers, texts and entity references, and of arrays of the last three.
#include "DataModel/entity/PropertyGenerator.h"

namespace Qv {
class BuiltinPropertyGenerator : public PropertyGenerator {
protected:
  bool onAddProperty(StrongRef<Entity> entity, const JSONRef& member, std::wstring& error) override;
};
}
