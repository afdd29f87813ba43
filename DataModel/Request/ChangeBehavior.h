#pragma once
// Sets how the requests that are made within a scope mark their assets. Only the thread that edits the documents uses
// this.
#include "DataModel/Request/ChangeType.h"

#include <optional>

namespace Qv {
// While several of these exist, only the first has an effect. While there is none, requests make their assets dirty.
class CurrentChangeBehavior {
public:
  explicit CurrentChangeBehavior(EChangeType type = EChangeType::eDirty);
  ~CurrentChangeBehavior();
  CurrentChangeBehavior(const CurrentChangeBehavior&) = delete;
  CurrentChangeBehavior& operator=(const CurrentChangeBehavior&) = delete;

  static CurrentChangeBehavior* get() { return s_pCurrent; }  // null when there is none
  EChangeType type() const { return m_type; }
  void type(EChangeType type) { m_type = type; }

private:
  static CurrentChangeBehavior* s_pCurrent;
  EChangeType m_type;
};

// Changes the type of the current behaviour, if there is one. A behaviour can't go from another type back to eDirty: it
// becomes eSmudge instead. The type eClean is refused.
class ScopedChangeBehavior {
public:
  explicit ScopedChangeBehavior(EChangeType type);
  ~ScopedChangeBehavior();
  ScopedChangeBehavior(const ScopedChangeBehavior&) = delete;
  ScopedChangeBehavior& operator=(const ScopedChangeBehavior&) = default;

private:
  std::optional<EChangeType> m_savedType;
};
}
