#pragma once
// Marks the time in which a script's function hears of a change of an entity. The function can run any command, in the
// middle of that change.

namespace Qv {
class Document;
class Entity;
class Segment;

// Make it on the stack of the thread that calls the function. Until its end, operations are refused that would delete
// the entity in the middle of its change.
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
