/*
 * Keeps two tables behind one spin lock: a registry from handle to typed object, and the current
 * object of each type per workspace. A handle is issued on registration, looked up when needed and
 * dropped on unregistration. Setting a current object doesn't consult the registry; the tables
 * meet only in unregisterPointer, which also clears the object wherever it is current.
 */
#include "DataModel/Segment/TextCommandsContext.h"

#include "Platform/Objects/Locks.h"

#include <tuple>

namespace Qv {
// Never freed, since documents, assets and segments register on any thread, and some still do so while the process
// ends.
TextCommandsContext* TextCommandsContext::get() {
  static auto* const context = new TextCommandsContext;
  return context;
}

unsigned int TextCommandsContext::registerPointer(const UniqueString* type, void* object) {
  const ScopedSpinLock guard(m_mutex);
  // Handles grow from 1, so the new key belongs at the end of the map and the hint spares the
  // search.
  m_handles.emplace_hint(m_handles.end(), ++m_lastHandle, std::pair(type, object));
  return m_lastHandle;
}

bool TextCommandsContext::getQualifiedPointer(unsigned int handle, const UniqueString*& type, void*& object) const {
  const ScopedSpinLock guard(m_mutex);
  const auto found = m_handles.find(handle);
  const bool isKnown = found != m_handles.end();
  // An unknown handle sets both outputs to null, so no stale value stays with the caller.
  std::tie(type, object) = isKnown ? found->second : std::pair<const UniqueString*, void*>();
  return isKnown;
}

void TextCommandsContext::unregisterPointer(unsigned int handle) {
  const ScopedSpinLock guard(m_mutex);
  const auto found = m_handles.find(handle);
  if (found == m_handles.end()) return;
  // Copied out, because the erase below destroys the pair that found refers to.
  const auto [type, object] = found->second;
  m_handles.erase(found);
  for (auto& [workspace, objects] : m_workspaces)
    if (const auto current = objects.find(type); current != objects.end() && current->second == object)
      current->second = nullptr;
}

void TextCommandsContext::setCurrentObject(const UniqueString* type, void* object, int workspace) {
  const ScopedSpinLock guard(m_mutex);
  m_workspaces[resolved(workspace)][type] = object;
}

void* TextCommandsContext::getCurrentObject(const UniqueString* type, int workspace) const {
  const ScopedSpinLock guard(m_mutex);
  const auto objects = m_workspaces.find(resolved(workspace));
  if (objects == m_workspaces.end()) return nullptr;
  const auto current = objects->second.find(type);
  return current == objects->second.end() ? nullptr : current->second;
}

bool TextCommandsContext::clearCurrentObject(const UniqueString* type, void* object, int workspace) {
  const ScopedSpinLock guard(m_mutex);
  const auto objects = m_workspaces.find(resolved(workspace));
  if (objects == m_workspaces.end()) return false;
  const auto current = objects->second.find(type);
  // An object that has been replaced can't clear its successor: after setting A and then B,
  // clearing A returns false and B stays.
  if (current == objects->second.end() || current->second != object) return false;
  current->second = nullptr;
  return true;
}

void TextCommandsContext::cleanupWorkspace(int workspace) {
  const ScopedSpinLock guard(m_mutex);
  m_workspaces.erase(workspace);
}
}
