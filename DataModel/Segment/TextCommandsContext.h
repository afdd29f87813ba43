#pragma once
// The small numbers by which text commands name documents, assets and segments, and the current object of each kind.
#include "Platform/Base/UniqueString.h"

#include <map>
#include <tbb/spin_mutex.h>
#include <utility>

namespace Qv {
// The context never looks into the objects. Their types are interned names: "document", "asset" and "segment".
class TextCommandsContext {
public:
  static TextCommandsContext* get();

  unsigned int registerPointer(const UniqueString* type, void* object);  // a new handle, never 0
  bool getQualifiedPointer(unsigned int handle, const UniqueString*& type, void*& object) const;
  void unregisterPointer(unsigned int handle);  // afterwards the object isn't current in any workspace

  // A negative workspace means the current one.
  void setCurrentObject(const UniqueString* type, void* object, int workspace);
  void* getCurrentObject(const UniqueString* type, int workspace) const;
  bool clearCurrentObject(const UniqueString* type, void* object, int workspace);  // false: it wasn't current
  void setCurrentWorkspace(int workspace) { m_currentWorkspace = workspace; }
  void cleanupWorkspace(int workspace);

private:
  TextCommandsContext() = default;
  int resolved(int workspace) const { return workspace < 0 ? m_currentWorkspace : workspace; }

  std::map<int, std::map<const UniqueString*, void*>> m_workspaces;
  int m_currentWorkspace = 0;
  std::map<unsigned int, std::pair<const UniqueString*, void*>> m_handles;
  unsigned int m_lastHandle = 0;
  mutable tbb::spin_mutex m_mutex;
};
}
