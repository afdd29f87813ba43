#pragma once
// The functions of Entity for named values, with their types. Include this header to use named values.
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/Entity.h"

#include <memory>

namespace Qv {
// The member type of a vector's elements. Null for a value that isn't a container.
template <class T>
MemberMetaType* elementMetaType() {
  if constexpr (requires { typename T::allocator_type; } && !std::same_as<T, std::string> &&
                !std::same_as<T, std::wstring>)
    return MemberType<typename T::value_type>::meta();
  else
    return nullptr;
}

template <class T>
bool Entity::addValue(const std::string& name, T* value) {
  return _storeValue(name, MemberType<T>::meta(), elementMetaType<T>(), value, /*replace*/ false);
}

template <class T>
void Entity::setValue(const std::string& name, T* value) {
  std::unique_ptr<T> owned(value == getValue<T>(name) ? nullptr : value);
  if (_storeValue(name, MemberType<T>::meta(), elementMetaType<T>(), value, /*replace*/ true)) (void)owned.release();
}

template <class T>
T* Entity::getValue(const std::string& name) const {
  return static_cast<T*>(_getValue(name, MemberType<T>::meta(), elementMetaType<T>()));
}

template <class T>
bool Entity::getValue(const std::string& name, T& value) const {
  const T* const stored = getValue<T>(name);
  if (stored) value = *stored;
  return stored;
}
}
