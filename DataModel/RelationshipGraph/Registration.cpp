/*
 * Sets up the relationship graph part of the program: the two event subscribers, the reading of
 * the compute cache database and the text commands. The function's static objects are made at its
 * first call and live until the program ends, so a further call makes no second set.
 */
#include "DataModel/Registration.h"

#include "DataModel/Document/Events/DAEventDispatcher.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"
#include "DataModel/RelationshipGraph/TextCommands/TextCmdComputeCacheMgr.h"
#include "DataModel/RelationshipGraph/TextCommands/TextCmdRelationshipGraph.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
void registerRelationshipGraph() {
  RelationshipGraphMgr::get();  // both subscribe to the events of documents
  DAEventDispatcher::get();
  static Initializer computeCache([] { ComputeCacheDBHandler::get()->readDatabase(); }, "ComputeCacheDBInitializer",
                                  false);

  // Each subject area is made before its commands and so is destroyed after them, since statics go
  // in reverse order.
  static TextCommandSubjectAreaComputeCacheMgr computeCacheMgr;
  static TextCmdComputeCacheMgrdump dump;
  static TextCmdComputeCacheMgrreset reset;
  static TextCmdComputeCacheMgrsaveInBackground saveInBackground;

  static TextCommandSubjectAreaRelationshipGraph relationshipGraph;
  static TextCmdRelationshipGraphAddToOfflineCacheThroughRG addToOfflineCacheThroughRG;
  static TextCmdRelationshipGraphBuildGraphForActiveDocument buildGraphForActiveDocument;
  static TextCmdRelationshipGraphList list;
  static TextCmdRelationshipGraphLog log;
  static TextCmdRelationshipGraphQuery query;
  static TextCmdRelationshipGraphValidate validate;
}
}
