#pragma once
// Turns a named JSON value into a named value of an entity, for PEntity.AddEntityCustomProperties.
#include "DataModel/Refs/StrongRef.h"

#include <string>
#include <vector>

namespace Qv {
class JSONRef;

// A generator is asked for as long as it lives, after those that were made before it. A copy is not asked.
class PropertyGenerator {
public:
  PropertyGenerator();
  PropertyGenerator(const PropertyGenerator&) = default;
  PropertyGenerator& operator=(const PropertyGenerator&) = default;
  virtual ~PropertyGenerator();

  // The value's name is member.name(). False without an error: the next generator is asked.
  bool addProperty(const StrongRef<Entity>& entity, const JSONRef& member, std::wstring& error);

protected:
  virtual bool onAddProperty(StrongRef<Entity> entity, const JSONRef& member, std::wstring& error) = 0;
};

// Belongs to the UI thread.
class PropertyGeneratorMgr {
public:
  static PropertyGeneratorMgr* get();
  // Asks the generators until one adds the value or gives an error. After false the error is never empty.
  bool addProperty(const StrongRef<Entity>& entity, const JSONRef& member, std::wstring& error);

private:
  friend class PropertyGenerator;
  std::vector<PropertyGenerator*> m_generators;  // not owned
};
}
