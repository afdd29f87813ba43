#pragma once
// Events for a renamed link, and for the application's question where a link is used.
#include "Platform/Events/Event.h"

#include <cstdint>
#include <memory>
#include <string>

namespace Qv {
class LinkInfo;

class LinkMgrEvent : public Event {
public:
  LinkMgrEvent(std::shared_ptr<LinkInfo> link, const std::wstring& newLinkName, ETiming timing)
      : Event(timing, false), m_linkInfo(std::move(link)), m_newLinkName(newLinkName) {}
  std::shared_ptr<LinkInfo> linkInfo() const { return m_linkInfo; }
  const std::wstring& newLinkName() const { return m_newLinkName; }

  // The answers of the receivers to the question where the link is used.
  const std::wstring& whereUsed() const { return m_whereUsed; }
  void whereUsed(const std::wstring& text) { m_whereUsed += text; }
  std::uint64_t calculatedRefCount() const { return m_calculatedRefCount; }
  void incrementRefCount() { ++m_calculatedRefCount; }

private:
  std::shared_ptr<LinkInfo> m_linkInfo;
  std::wstring m_newLinkName;
  std::wstring m_whereUsed;
  std::uint64_t m_calculatedRefCount = 0;
};

// A receiver derives from this class. It must subscribe and unsubscribe itself.
class LinkMgrEventSite : public EventSite {
protected:
  friend class LinkMgrEventSource;
  virtual void linkNameChanged(LinkMgrEvent*) {}  // called on the thread that has renamed the link
  virtual void linkWhereUsed(LinkMgrEvent*) {}
};

class LinkMgrEventSource : public EventSource {
public:
  static LinkMgrEventSource* get();
  void subscribe(LinkMgrEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(LinkMgrEventSite* site) { EventSource::unsubscribe(site, nullptr); }
  void fireLinkNameChanged(LinkMgrEvent*);
  void fireLinkWhereUsed(LinkMgrEvent*);

private:
  LinkMgrEventSource() : EventSource("LinkMgrEventSource", false) {}
};
}
