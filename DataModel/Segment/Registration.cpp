/*
 * Makes segments known to the program: the adapter interface, three segment types, the text
 * commands and the unit tests. registerSegment is the entry point and leaves the commands to
 * registerSegmentCommands. The registered objects are function-local statics, so each is
 * constructed when control first passes it, in the order of the lines, and lives until the program
 * ends. A second call constructs none of them again, but repeats the calls of bindServerFunction
 * and registerTestMetaTypes.
 */
#include "DataModel/Registration.h"

#include "DataModel/Segment/SegmentAdapter.h"
#include "DataModel/Segment/SegmentType.h"
#include "DataModel/Segment/TextCommands/TextCmdSegment.h"
#include "DataModel/Segment/UnitTests/SegmentUnitTests.h"
#include "Platform/Commands/Scripting.h"

namespace Qv {
namespace {
// bindServerFunction takes the finished command object, so each object is declared before its
// binding. Commands without a binding, such as listTypes and save, are merely constructed.
void registerSegmentCommands() {
  static TextCommandSubjectAreaSegmentTypes types;
  static TextCmdSegmentTypesList listTypes;
  static TextCommandSubjectAreaSegment area;
  static TextCmdSegmentList list;
  static TextCmdSegmentRemoveRoot removeRoot;
  bindServerFunction(removeRoot, {"remove_root", "d", "O", "%e", nullptr, {"rootName"}});
  static TextCmdSegmentTraverseData traverseData;
  static TextCmdSegmentAnalyzeEntities analyzeEntities;
  static TextCmdSegmentSave save;
  static TextCmdSegmentLoad load;
  static TextCmdSegmentCreateTransientStandalone createTransientStandalone;
  bindServerFunction(createTransientStandalone, {"create_transient_segment", "d", "s", "%s", nullptr, {"ID"}});
  static TextCmdSegmentDeleteTransientStandalone deleteTransientStandalone;
  bindServerFunction(deleteTransientStandalone, {"delete_transient_segment", "d", "s", "%s", nullptr, {"ID"}});
  static TextCmdSegmentListTransientStandalone listTransientStandalone;
  static TextCmdDocumentMgtSaveToSimpleFile saveToSimpleFile;
  static TextCmdSegmentClearCurrent clearCurrent;
  bindServerFunction(clearCurrent, {"clear_current_segment", "d"});
  static TextCmdSegmentSetCurrent setCurrent;
  bindServerFunction(setCurrent, {"set_current_segment", "d", "i", "%d", nullptr, {"segmentid"}});
  static TextCmdSegmentGetCurrent getCurrent;
  bindServerFunction(getCurrent, {"get_current_segment", "d"});
  static TextCmdSegmentAddRoot addRoot;
  // Letters, formats and names go by position: "O", "%e" and entityRef belong to the first
  // argument, "s", "%s" and rootname to the second.
  bindServerFunction(addRoot, {"add_root", "d", "Os", "%e%s", nullptr, {"entityRef", "rootname"}});
  static TextCmdSegmentGetProperties getProperties;
  bindServerFunction(getProperties, {"get_segment_properties",
                                     "j",
                                     "|iO",
                                     "",
                                     "%d",
                                     {"sessionWideId", "properties"},
                                     {"limited", "assetSessionWideID", "userName", "segmentType", "isTransient",
                                      "isStandalone", "sessionWideID", "transacting", "uniqueName", "isBulkLoaded"}});
}
}

void registerSegment() {
  // QV_IMPLEMENT_INTERFACE in SegmentAdapter.cpp uses the same name string, so change both
  // together.
  static const InterfaceRegister segmentAdapter("Qv::SegmentAdapter", SegmentAdapter::queryInterfaceOrGetInterfaces);

  static SegmentType unknown("Unknown", SegmentType::eUnknown, /*transacting*/ true);
  static SegmentType transient("Transient", SegmentType::eTransient, /*transacting*/ false);
  static SegmentType transientTransacted("TransientTransacted", SegmentType::eTransientTransacted,
                                         /*transacting*/ true);
  registerSegmentCommands();
  static TestSegmentationUnitTest segmentation;
  static TestXSegRefTableUnitTest xSegRefTable;
  registerTestMetaTypes();
}
}
