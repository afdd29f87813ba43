#pragma once
// Guards that find references which are used too early in a load. The loaders put them around the application's hooks.
// While one is active, a validating dereference (StrongRefBase::get(true),
// PassiveRefBase::getTargetAndValidateDereference) alerts when its target is not loaded yet, or is in the middle of a
// migration other than the guard's own.
//
// The guards nest, concern only their thread, and do nothing while the option multiThreadLoad is on.
#include <cstdint>

namespace Qv {
class Asset;
class Entity;
class Segment;
}

namespace Qv::Utility {
class DereferenceGuard {
public:
  DereferenceGuard(const DereferenceGuard&) = delete;
  DereferenceGuard& operator=(const DereferenceGuard&) = delete;
  // The references call this. It looks at migrations only when the reference has just been resolved.
  static void validateDereferenceImpl(const Entity* target, bool checkMigration);

protected:
  struct State {
    bool duringAssetLoad = false, duringSegmentLoad = false, duringEntityLoad = false;
    const Asset* asset = nullptr;
    const Segment* segment = nullptr;
    const Entity* entity = nullptr;
    std::uint64_t idThreshold = 0;  // entities from this id on were made during the load, and always pass
  };
  DereferenceGuard();
  ~DereferenceGuard();
  State* state() const { return m_pState; }  // null when the guard does nothing

private:
  static constinit thread_local State s_state;
  State* const m_pState;
  State m_former;
};

// The asset is the one that is being loaded. It may be null.
struct ValidateDereferenceDuringAssetLoad : DereferenceGuard {
  ValidateDereferenceDuringAssetLoad(bool enable, Asset* asset);
};
struct ValidateDereferenceDuringSegmentLoad : DereferenceGuard {
  ValidateDereferenceDuringSegmentLoad(bool enable, Segment* segment);
};
// All targets pass until a guard of this kind has been given an entity.
struct ValidateDereferenceDuringEntityLoad : DereferenceGuard {
  ValidateDereferenceDuringEntityLoad(bool enable, Entity* entity);
};
}
