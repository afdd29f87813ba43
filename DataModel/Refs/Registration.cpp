/*
 * Sets up the interface entry, text commands and unit tests of the references as function-local
 * statics. They are constructed in the order written, on the first call of registerRefs(), and
 * live until the program ends; a later call constructs nothing again.
 */
#include "DataModel/Registration.h"

#include "DataModel/Refs/LockingPassiveRef.h"
#include "DataModel/Refs/TextCommands/TextCmdStrongRef.h"
#include "DataModel/Refs/UnitTests/DeferredRefsUnitTest.h"
#include "DataModel/Refs/UnitTests/LockingPassiveRefTests.h"
#include "DataModel/Refs/UnitTests/RefsUnitTests.h"

namespace Qv {
void registerRefs() {
  // The string is the name of the interface, so it must stay in step with the class and its
  // namespace.
  static InterfaceRegister locking("Qv::LockingPassiveRefBase", &LockingPassiveRefBase::queryInterfaceOrGetInterfaces);
  static TextCommandSubjectAreaStrongRef strongRef;
  static TextCmdStrongRefStartTracking startTracking;
  static TextCmdStrongRefStopTracking stopTracking;
  static TestlockingPassiveRefs lockingPassiveRefs;
  static TestrefsCrossDocNested crossDocNested;
  static TestrefsCrossSegmentEntity crossSegmentEntity;
  static TestrefsUnitTest0Binary unitTest0Binary;
  static TestrefsUnitTest0XML unitTest0XML;
  static TestdeferredRefsInterDocBinary deferredInterDoc;
  static TestdeferredRefsInterDocUndoRedo deferredInterDocUndoRedo;
  static TestdeferredRefsInterThreeDocsBinary deferredInterThreeDocs;
  static TestdeferredRefsIntraDocCrossAssetBinary deferredIntraDoc;
  static TestdeferredRefsIntraDocUndoRedo deferredIntraDocUndoRedo;
}
}
