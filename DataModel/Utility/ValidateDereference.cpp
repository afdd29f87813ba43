/*
 * Keeps one state per thread that says which loads are running and which objects they concern. A
 * guard saves that state, its derived constructor changes only the fields of its own kind, and the
 * destructor puts the saved copy back. Guards must therefore end in the reverse order of their
 * creation. validateDereferenceImpl only reads the state.
 */
#include "DataModel/Utility/ValidateDereference.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv::Utility {
constinit thread_local DereferenceGuard::State DereferenceGuard::s_state;

// The option is read only here, so a guard that began without a state also restores nothing if the
// option changes during its life.
DereferenceGuard::DereferenceGuard() : m_pState(MultiThreadOptionGroup::get()->multiThreadLoad() ? nullptr : &s_state) {
  if (m_pState) m_former = *m_pState;
}

DereferenceGuard::~DereferenceGuard() {
  if (m_pState) *m_pState = m_former;
}

void DereferenceGuard::validateDereferenceImpl(const Entity* target, bool checkMigration) {
  const State& state = s_state;
  if (!state.duringAssetLoad && !state.duringSegmentLoad && !state.duringEntityLoad) return;
  if (!target || target == state.entity || target->id() >= state.idThreshold) return;
  const Segment* const segment = target->segment();
  // A target that fails the first check goes no further, as its segment may be null.
  if (!QV_CHECK(segment && segment->isBulkLoaded(), "false") || !checkMigration) return;
  const Asset* const asset = segment->asset();
  const bool isOtherSegmentMigrating = segment != state.segment && segment->isMigrating();
  const bool isOtherAssetMigrating = asset && asset != state.asset && asset->isMigrating();
  QV_CHECK(!isOtherSegmentMigrating && !isOtherAssetMigrating, "false");
}

ValidateDereferenceDuringAssetLoad::ValidateDereferenceDuringAssetLoad(bool enable, Asset* asset) {
  if (!state()) return;
  state()->duringAssetLoad = enable;
  // A null asset keeps the one of the enclosing guard, whose migration stays exempt.
  if (asset) state()->asset = asset;
}

ValidateDereferenceDuringSegmentLoad::ValidateDereferenceDuringSegmentLoad(bool enable, Segment* segment) {
  if (!state()) return;
  state()->duringSegmentLoad = enable;
  if (segment) state()->segment = segment;
}

ValidateDereferenceDuringEntityLoad::ValidateDereferenceDuringEntityLoad(bool enable, Entity* entity) {
  if (!state()) return;
  state()->duringEntityLoad = enable;
  if (!entity) return;
  state()->entity = entity;
  // With a highest id of 50, a target with id 49 is checked and one with id 50 passes.
  state()->idThreshold = entity->segment() ? entity->segment()->getHighestId() : 0;
}
}
