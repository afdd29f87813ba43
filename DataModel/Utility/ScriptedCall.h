#pragma once
// The time in which a script's function hears of an entity. It can run any command, in the middle of a change.

namespace Qv {
class Document;
class Entity;
class Segment;

// On the stack of the thread that calls the function. A command that would take the entity from under the change asks
// here first; the exception is its answer.
class ScriptedCall {
public:
  explicit ScriptedCall(const Entity& entity);
  ~ScriptedCall();
  ScriptedCall(const ScriptedCall&) = delete;
  ScriptedCall& operator=(const ScriptedCall&) = delete;

  // These throw while a function runs on this thread for an entity of the document, of the segment, or for any.
  static void refuseIn(const Document* document);
  static void refuseIn(const Segment* segment);
  static void refuseInAny();

private:
  const Segment* const m_pSegment;
  const Document* const m_pDocument;  // null for a standalone segment
  const ScriptedCall* const m_pOuter;
};
}
