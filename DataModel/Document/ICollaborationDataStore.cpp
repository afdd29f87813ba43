/*
 * Hands out the application's store once it is initialized, and until then a default object with
 * the base class's answers.
 */
#include "DataModel/Document/ICollaborationDataStore.h"

#include "Platform/Objects/Operations.h"

namespace Qv {
ICollaborationDataStore::~ICollaborationDataStore() = default;

bool ICollaborationDataStore::init(const std::function<ICollaborationDataStore*()>& factory) {
  return LazySingleton<ICollaborationDataStore>::init(factory);
}

ICollaborationDataStore* ICollaborationDataStore::get() {
  // Checked at each call, so a pointer fetched before init() still leads to the default object
  // afterwards.
  if (LazySingleton<ICollaborationDataStore>::isInitialized()) return LazySingleton<ICollaborationDataStore>::get();
  struct Default : ICollaborationDataStore {};
  // Never deleted, so it stays usable while static objects are destroyed.
  static Default& byDefault = *new Default;
  return &byDefault;
}
}
