/*
 * A receiver derives from the site class, overrides its handler and subscribes to the one source.
 * The event carries the graph and the workflow id, by which a receiver can tell whether the graph
 * is meant for it.
 */
#pragma once
// Announces each graph that the graph manager has got from the application's service.
#include "Platform/Events/Event.h"

#include <memory>
#include <string>

namespace Qv {
class RelationshipGraph;

class RelationshipGraphEvent : public Event {
public:
  RelationshipGraphEvent(std::shared_ptr<RelationshipGraph> graph, const std::string& workflowId)
      : Event(eNone, false), m_graph(std::move(graph)), m_workflowId(workflowId) {}
  // The caller shares ownership, so it may keep the graph after the event is gone.
  std::shared_ptr<RelationshipGraph> getRelationshipGraph() const { return m_graph; }
  const std::string& getWorkflowID() const { return m_workflowId; }  // names who asked for the graph

private:
  std::shared_ptr<RelationshipGraph> m_graph;
  std::string m_workflowId;
};

class RelationshipGraphEventSite : public EventSite {
protected:
  // The handler is protected, so the source needs this friendship to name it when it fires.
  friend class RelationshipGraphEventSource;
  RelationshipGraphEventSite() = default;
  virtual void onRelationshipGraphReady(RelationshipGraphEvent*) {}
};

class RelationshipGraphEventSource : public EventSource {
public:
  static RelationshipGraphEventSource* get();
  void subscribe(RelationshipGraphEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(RelationshipGraphEventSite* site) { EventSource::unsubscribe(site, nullptr); }
  void fireRelationshipGraphReadyEvent(RelationshipGraphEvent*);

private:
  RelationshipGraphEventSource() : EventSource("RelationshipGraphEventSource", false) {}
};
}
