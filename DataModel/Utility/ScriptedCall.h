#pragma once
// Marks the time in which a script's function is told of an entity. That function can run any command, in the middle of
// a change.

namespace Qv {
class Document;
class Entity;
class Segment;

// Lives on the stack of the thread that calls the function. Meanwhile whatever would take the entity away in the middle
// of its change is refused.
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
