#pragma once
// Documents, assets and segments by their session-wide ids, and the current one of each kind.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
// Exists for Document, Asset and Segment.
template <class T>
class CommandHandles {
public:
  static T* find(unsigned int handle);         // null when the handle is stale or belongs to another kind
  static T* find(const std::wstring& handle);  // null also for a text that is no number
  static T* current();                         // of the current workspace; may be null
  static void makeCurrent(T* object);

  // The commands GetCurrent, SetCurrent and ClearCurrent of the three groups.
  static TextCommandResult getCurrent();
  static TextCommandResult setCurrent(const TextCommandParameters& parameters);
  static TextCommandResult clearCurrent();
};
}
