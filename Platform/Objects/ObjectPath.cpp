#include "Platform/Objects/ObjectPath.h"

#include <algorithm>
#include <functional>
#include <tuple>

namespace Qv {
void ObjectPath::push(Object* object) {
  m_stack.push_back(object);
  clearLeafValues();
}

void ObjectPath::pop() {
  if (!empty()) m_stack.pop_back();
  clearLeafValues();
}

void ObjectPath::pop_front() {
  if (!empty()) m_stack.erase(m_stack.begin());
  if (empty()) clearLeafValues();
}

void ObjectPath::clear() {
  m_stack.clear();
  clearLeafValues();
}

bool ObjectPath::contains(const Object* object) const {
  return std::find(m_stack.begin(), m_stack.end(), object) != m_stack.end();
}

bool ObjectPath::operator<(const ObjectPath& other) const {
  if (m_stack != other.m_stack)
    return std::lexicographical_compare(m_stack.begin(), m_stack.end(), other.m_stack.begin(), other.m_stack.end(),
                                        std::less<>());
  return std::tie(m_leafClientType, m_leafQualifier) < std::tie(other.m_leafClientType, other.m_leafQualifier);
}
}
