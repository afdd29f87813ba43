#include "DataModel/entity/Impl/BuiltinPropertyGenerator.h"

#include "DataModel/Visitor/JSONGetMembersVisitor.h"
#include "DataModel/entity/EntityRefConvertor.h"
#include "DataModel/entity/NamedValues.h"

#include <memory>

namespace Qv {
namespace {
template <class T>
bool add(Entity& entity, const JSONRef& member, T value) {
  auto owned = std::make_unique<T>(std::move(value));
  if (!entity.addValue(member.name(), owned.get())) return false;
  owned.release();
  return true;
}

// A number that is written as 2.0 isn't read as an integer. Otherwise the property could never be set to 2.5.
bool read(const JSONRef& json, int& integer) { return json.isInteger() && json.get(integer); }

template <class T>
bool read(const JSONRef& json, T& value) {
  return json.get(value);
}

// The items of the array that have type T.
template <class T>
std::vector<T> itemsOf(const JSONRef& array) {
  std::vector<T> items;
  for (unsigned int i = 0; i < array.size(); ++i)
    if (T item{}; read(array[i], item)) items.push_back(std::move(item));
  return items;
}

// The entities that the items refer to. Empty unless all items have the form of a reference.
std::vector<StrongRef<Entity>> targetsOf(const Entity& owner, const JSONRef& array) {
  std::vector<StrongRef<Entity>> targets;
  for (unsigned int i = 0; i < array.size(); ++i) {
    const JSONRef item = array[i];
    if (!item.exists("segId") || !item.exists("entityId") || !item.exists("rootId")) return {};
    if (StrongRef<Entity> target = EntityRefConvertor::JSONToTargetFor(&owner, item))
      targets.push_back(std::move(target));
  }
  return targets;
}

bool addArray(Entity& entity, const JSONRef& array) {
  if (array.size() == 0) return false;
  if (auto integers = itemsOf<int>(array); integers.size() == array.size())
    return add(entity, array, std::move(integers));
  if (auto numbers = itemsOf<double>(array); !numbers.empty()) return add(entity, array, std::move(numbers));
  if (auto texts = itemsOf<std::wstring>(array); texts.size() == array.size())
    return add(entity, array, std::move(texts));
  auto targets = targetsOf(entity, array);
  return !targets.empty() && add(entity, array, std::move(targets));
}
}

bool BuiltinPropertyGenerator::onAddProperty(StrongRef<Entity> entity, const JSONRef& member, std::wstring&) {
  // In the JSON of an entity, such a key stands for a member of its class.
  if (JSONGetMembersVisitor::isKeyOfClass(member.name(), entity.target())) return false;
  if (bool flag = false; member.get(flag)) return add(*entity, member, flag);
  if (int integer = 0; read(member, integer)) return add(*entity, member, integer);
  if (double number = 0; member.get(number)) return add(*entity, member, number);
  if (std::wstring text; member.get(text)) return add(*entity, member, std::move(text));
  if (member.isArray()) return addArray(*entity, member);
  const StrongRef<Entity> target = EntityRefConvertor::JSONToTargetFor(entity.target(), member);
  return target && add(*entity, member, target);
}
}
