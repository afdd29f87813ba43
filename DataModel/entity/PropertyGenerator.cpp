/*
 * Keeps the list of generators and asks them in turn to convert a JSON value into a named value of
 * an entity. A generator enters the list when it is constructed and leaves it when it is
 * destroyed.
 */
#include "DataModel/entity/PropertyGenerator.h"

#include "DataModel/entity/Entity.h"

namespace Qv {
PropertyGenerator::PropertyGenerator() { PropertyGeneratorMgr::get()->m_generators.push_back(this); }
PropertyGenerator::~PropertyGenerator() { std::erase(PropertyGeneratorMgr::get()->m_generators, this); }

bool PropertyGenerator::addProperty(const StrongRef<Entity>& entity, const JSONRef& member, std::wstring& error) {
  return onAddProperty(entity, member, error);
}

PropertyGeneratorMgr* PropertyGeneratorMgr::get() {
  // The manager is made on first use and never deleted, so static generators can still leave its
  // list while the program exits.
  static auto* const manager = new PropertyGeneratorMgr;
  return manager;
}

bool PropertyGeneratorMgr::addProperty(const StrongRef<Entity>& entity, const JSONRef& member, std::wstring& error) {
  error.clear();
  // This loop uses an index, since a generator may load an add-in that adds another generator.
  for (std::size_t i = 0; i < m_generators.size() && error.empty(); ++i)
    if (m_generators[i]->addProperty(entity, member, error)) return true;
  if (error.empty()) error = L"Failed to add property";
  return false;
}
}
