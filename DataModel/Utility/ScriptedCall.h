#pragma once
// The time in which a script's function hears of an entity. It can run any command, in the middle of a change.

namespace Qv {
class Document;
class Entity;
class Segment;

// On the stack of the thread that calls the function. What would take the entity from under the change is refused
// meanwhile.
class ScriptedCall {
public:
  explicit ScriptedCall(const Entity& entity);
  ~ScriptedCall();
  ScriptedCall(const ScriptedCall&) = delete;
  ScriptedCall& operator=(const ScriptedCall&) = delete;

  // Whether a function runs on this thread for an entity of the document or segment.
  static bool concerns(const void* object);

private:
  const Segment* const m_pSegment;
  const Document* const m_pDocument;  // null for a standalone segment
  const ScriptedCall* const m_pOuter;
};
}
