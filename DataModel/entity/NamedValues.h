#pragma once
// The typed operations on the named values of an entity.
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/Entity.h"

namespace Qv {
template <class T>
bool Entity::addValue(const std::string& name, T* pValue) {
  if constexpr (requires { typename T::allocator_type; } && !std::same_as<T, std::string> &&
                !std::same_as<T, std::wstring>)
    return _addValue(name, MemberType<T>::meta(), MemberType<typename T::value_type>::meta(), pValue);
  else
    return _addValue(name, MemberType<T>::meta(), pValue);
}

template <class T>
void Entity::setValue(const std::string& name, T* pValue) {
  _setValue(name, MemberType<T>::meta(), pValue);
}

template <class T>
T* Entity::getValue(const std::string& name) const {
  return static_cast<T*>(_getValue(name, MemberType<T>::meta()));
}

template <class T>
bool Entity::getValue(const std::string& name, T& value) const {
  const T* const pValue = getValue<T>(name);
  if (pValue) value = *pValue;
  return pValue;
}
}
