/*
 * Carries the change from whoever fires it to the subscribed sites. A site derives from
 * EIPSessionEventSite, overrides the handler and subscribes to the single source. The event names
 * the context document but not the new state, so a site has to ask for that, for instance through
 * EIPMgr::associativeEIPEdit.
 */
#pragma once
// Announces that a document's edit in place has become associative, or has stopped being so.
#include "Platform/Events/Event.h"

namespace Qv {
class Document;

class EIPSessionEvent : public Event {
public:
  explicit EIPSessionEvent(const Document* context) : Event(eNone, false), m_pContextDocument(context) {}
  const Document* contextDocument() const { return m_pContextDocument; }

private:
  const Document* m_pContextDocument;
};

class EIPSessionEventSite : public EventSite {
protected:
  friend class EIPSessionEventSource;
  EIPSessionEventSite() = default;
  // Empty rather than pure, so a site need not override it.
  virtual void onEIPSessionAssociativityChange(EIPSessionEvent*) {}
};

class EIPSessionEventSource : public EventSource {
public:
  static EIPSessionEventSource* get();
  void subscribe(EIPSessionEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(EIPSessionEventSite* site) { EventSource::unsubscribe(site, nullptr); }
  void fireEIPSessionAssociativityChange(EIPSessionEvent*);

protected:
  EIPSessionEventSource() : EventSource("EIPSessionEventSource", false) {}
};
}
