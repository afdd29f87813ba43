#include "DataModel/Document/Events/DAEventDispatcher.h"

#include "DataModel/Document/Document.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Graph/GraphServices.h"

namespace Qv {
DAEventDispatcher* DAEventDispatcher::get() {
  static DAEventDispatcher eventDispatcher;
  return &eventDispatcher;
}

DAEventDispatcher::DAEventDispatcher() {
  DocumentEventSource::get()->subscribe(this);
  RelationshipGraphEventSource::get()->subscribe(this);
}

DAEventDispatcher::~DAEventDispatcher() {
  DocumentEventSource::get()->unsubscribe(this);
  RelationshipGraphEventSource::get()->unsubscribe(this);
}

void DAEventDispatcher::documentFullyOpened(DocumentEvent* event) {
  if (QV_CHECK(event->document(), "pDoc")) DocEventListener::get()->documentFullyOpened(event->document()->path());
}

void DAEventDispatcher::documentPreSave(DocumentEvent* event) {
  if (event->document()) DocEventListener::get()->documentPreSave(event->document()->path());
}

void DAEventDispatcher::documentSaved(DocumentEvent* event) {
  if (event->document()) DocEventListener::get()->documentSaved(event->document()->path());
}

void DAEventDispatcher::onRelationshipGraphReady(RelationshipGraphEvent* event) {
  const std::shared_ptr<RelationshipGraph> graph = event->getRelationshipGraph();
  if (QV_CHECK(graph, "pRelGraph")) DocEventListener::get()->relationshipGraphReady(graph);
}
}
