#pragma once
// For the source file of a service, which then says: template class ReplaceableService<VersionPluginsService>;
#include "Platform/Base/ReplaceableService.h"

#include <atomic>

namespace Qv {
namespace Detail {
template <class T>
std::atomic<T*> replacement{nullptr};
}

template <class T>
T* ReplaceableService<T>::get() {
  if (T* service = Detail::replacement<T>.load(std::memory_order_acquire)) return service;
  static T* const builtIn = new T;  // never destroyed, since callers still need it while the process ends
  return builtIn;
}

template <class T>
T* ReplaceableService<T>::replace(T* service) {
  return Detail::replacement<T>.exchange(service);
}
}
