#pragma once
// The events that tell the application of the steps of each request.
#include "Platform/Events/Event.h"

#include <memory>
#include <optional>

namespace Qv {
class DocumentEvent;
class Request;

// Another thread may queue such an event. It is dropped if its request is gone before the delivery.
class RequestEvent : public Event {
public:
  explicit RequestEvent(Request* request) : Event(eNone, false), m_pRequest(request) {}
  RequestEvent(const RequestEvent& other);
  RequestEvent& operator=(const RequestEvent& other);
  bool isValid() const override { return !m_lifeOfRequest || !m_lifeOfRequest->expired(); }
  bool concerns(const void* object) const override;  // true for the assets of the request, and for their documents
  Request* request() const { return m_pRequest; }

private:
  std::optional<std::weak_ptr<bool>> lifeOfRequest() const;

  Request* m_pRequest;
  std::optional<std::weak_ptr<bool>> m_lifeOfRequest;  // only in copies; the original does not outlive the request
};

class RequestEventSite : public EventSite {
protected:
  RequestEventSite() = default;
  virtual void newDocumentAdded(DocumentEvent*) {}  // only the application fires this
  // These are called on the UI thread, after the request's own hook of the same name. If a receiver of the first two
  // throws, the request fails, as after an exception of that step. A receiver must not destroy the request.
  virtual void onPreExecute(RequestEvent*) {}
  virtual void onPostExecute(RequestEvent*) {}
  virtual void onCancel(RequestEvent*) {}

private:
  friend class RequestEventSource;
};

class RequestEventSource : public EventSource {
public:
  static RequestEventSource* get();
  // The source does not own the site.
  void subscribe(RequestEventSite* site) { EventSource::subscribe(site, nullptr); }
  void unsubscribe(RequestEventSite* site) { EventSource::unsubscribe(site, nullptr); }
  void firePreExecute(RequestEvent* event);
  void firePostExecute(RequestEvent* event);
  void fireCancel(RequestEvent* event);
  void fireNewDocumentAdded(DocumentEvent* event);

protected:
  RequestEventSource() : EventSource("RequestEventSource", false) {}
};
}
