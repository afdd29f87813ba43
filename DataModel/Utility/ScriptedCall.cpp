#include "DataModel/Utility/ScriptedCall.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Status.h"

#include <utility>

namespace Qv {
namespace {
constinit thread_local const ScriptedCall* innermost = nullptr;

[[noreturn]] void refuse() { throw Exception(L"This cannot be done while a script's function hears of an entity"); }
}

ScriptedCall::ScriptedCall(const Entity& entity)
    : m_pSegment(entity.segment()), m_pDocument(m_pSegment->document()), m_pOuter(std::exchange(innermost, this)) {}

ScriptedCall::~ScriptedCall() { innermost = m_pOuter; }

void ScriptedCall::refuseIn(const Document* document) {
  for (const ScriptedCall* call = innermost; call; call = call->m_pOuter)
    if (call->m_pDocument == document) refuse();
}

void ScriptedCall::refuseIn(const Segment* segment) {
  for (const ScriptedCall* call = innermost; call; call = call->m_pOuter)
    if (call->m_pSegment == segment) refuse();
}

void ScriptedCall::refuseInAny() {
  if (innermost) refuse();
}
}
