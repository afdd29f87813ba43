#pragma once
// Converts a JSON value into a named value of an entity. The command PEntity.AddEntityCustomProperties uses it.
#include "DataModel/Refs/StrongRef.h"

#include <string>
#include <vector>

namespace Qv {
class JSONRef;

// Generators are asked in the order in which they were made. A copy of a generator is never asked.
class PropertyGenerator {
public:
  PropertyGenerator();
  PropertyGenerator(const PropertyGenerator&) = default;
  PropertyGenerator& operator=(const PropertyGenerator&) = default;
  virtual ~PropertyGenerator();

  // The name of the value is member.name(). False without an error means that the next generator should be asked.
  bool addProperty(const StrongRef<Entity>& entity, const JSONRef& member, std::wstring& error);

protected:
  virtual bool onAddProperty(StrongRef<Entity> entity, const JSONRef& member, std::wstring& error) = 0;
};

// Only the UI thread may use it.
class PropertyGeneratorMgr {
public:
  static PropertyGeneratorMgr* get();
  // Asks one generator after the other until one adds the value or gives an error. When the result is false, `error` is
  // never empty.
  bool addProperty(const StrongRef<Entity>& entity, const JSONRef& member, std::wstring& error);

private:
  friend class PropertyGenerator;
  std::vector<PropertyGenerator*> m_generators;  // not owned
};
}
