/*
 * Provides the one loader of the process, which each ending enabler checks for fragments dirtied
 * during the load and then resets.
 */
#include "DataModel/Utility/CleanDocumentLoader.h"

#include "Platform/Base/BugAlert.h"

namespace Qv {
CleanDocumentLoader& CleanDocumentLoader::get() {
  static CleanDocumentLoader loader;
  return loader;
}

CleanDocumentLoaderEnabler::~CleanDocumentLoaderEnabler() {
  CleanDocumentLoader& loader = CleanDocumentLoader::get();
  QV_CHECK(!loader.isFragmentDirtiedDuringDocumentLoad(), "Fragment is dirtied during document loading.");
  loader.resetInstance();
}
}
