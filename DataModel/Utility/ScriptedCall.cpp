/*
 * Keeps the calls in progress on each thread as a chain of stack objects, each pointing to the one
 * it interrupts, which concerns() walks from the innermost outwards.
 */
#include "DataModel/Utility/ScriptedCall.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"

#include <utility>

namespace Qv {
namespace {
constinit thread_local const ScriptedCall* innermost = nullptr;
}

ScriptedCall::ScriptedCall(const Entity& entity)
    : m_pSegment(entity.segment()), m_pDocument(m_pSegment->document()), m_pOuter(std::exchange(innermost, this)) {}

// The outer call becomes the innermost again, so these objects must end in the reverse order of
// their making.
ScriptedCall::~ScriptedCall() { innermost = m_pOuter; }

bool ScriptedCall::concerns(const void* object) {
  for (const ScriptedCall* call = innermost; call; call = call->m_pOuter)
    if (call->m_pDocument == object || call->m_pSegment == object) return true;
  return false;
}
}
