#include "Platform/Objects/Object.h"

#include "Platform/Base/BugAlert.h"

#include <mutex>
#include <unordered_map>

namespace Qv {
QV_IMPLEMENT_INTERFACE(Object, "Qv::Object")
Object::~Object() = default;

namespace {
struct Interfaces {
  std::mutex mutex;
  std::unordered_map<const UniqueString*, QueryFunction> functions;
};
// Never freed, since static objects of other files register before this file's are made, and leave after those are
// gone.
Interfaces& interfaces() {
  static auto& all = *new Interfaces;
  return all;
}
}

InterfaceRegister::InterfaceRegister(const std::string& id, QueryFunction function)
    : m_id(UniqueString::find(id, true)) {
  std::unique_lock lock(interfaces().mutex);
  if (interfaces().functions.emplace(m_id, function).second) return;
  lock.unlock();
  m_id = nullptr;
  QV_ALERT("Two interfaces have the id " + id);
}

InterfaceRegister::~InterfaceRegister() {
  if (!m_id) return;
  std::lock_guard lock(interfaces().mutex);
  interfaces().functions.erase(m_id);
}

QueryFunction InterfaceRegister::find(const UniqueString* id) {
  std::lock_guard lock(interfaces().mutex);
  const auto found = interfaces().functions.find(id);
  return found == interfaces().functions.end() ? nullptr : found->second;
}
}
