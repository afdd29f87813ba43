/*
 * Builds the request events and fires them to the sites. An original event has just a plain
 * pointer to its request. A copy also gets a weak reference to a token that the request owns, and
 * isValid() tells by it whether the request still exists.
 */
#include "DataModel/Request/RequestEvent.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Events/DocumentEvent.h"
#include "DataModel/Request/Request.h"

namespace Qv {
RequestEvent::RequestEvent(const RequestEvent& other)
    : Event(other), m_pRequest(other.m_pRequest), m_lifeOfRequest(other.lifeOfRequest()) {}

RequestEvent& RequestEvent::operator=(const RequestEvent& other) {
  Event::operator=(other);
  m_lifeOfRequest = other.lifeOfRequest();
  m_pRequest = other.m_pRequest;
  return *this;
}

bool RequestEvent::concerns(const void* object) const {
  // Validity is checked before the request is used, since a copy may have outlived it.
  for (unsigned int i = 0; m_pRequest && isValid() && i < m_pRequest->assets(); ++i)
    if (const Asset* const asset = m_pRequest->openAssetAt(i);
        asset && (object == asset || object == asset->document()))
      return true;
  return false;
}

std::optional<std::weak_ptr<bool>> RequestEvent::lifeOfRequest() const {
  // A copy of a copy takes over the weak reference without touching the request, which may be gone
  // by then.
  if (m_lifeOfRequest || !m_pRequest) return m_lifeOfRequest;
  if (!m_pRequest->m_pLifeToken) m_pRequest->m_pLifeToken = std::make_shared<bool>();
  return m_pRequest->m_pLifeToken;
}

RequestEventSource* RequestEventSource::get() {
  // Never deleted, so it stays usable while other static objects are destroyed at exit.
  static auto* const source = new RequestEventSource;
  return source;
}

void RequestEventSource::firePreExecute(RequestEvent* event) {
  fireToSites(*this, &RequestEventSite::onPreExecute, event);
}

void RequestEventSource::firePostExecute(RequestEvent* event) {
  fireToSites(*this, &RequestEventSite::onPostExecute, event);
}

void RequestEventSource::fireCancel(RequestEvent* event) { fireToSites(*this, &RequestEventSite::onCancel, event); }

void RequestEventSource::fireNewDocumentAdded(DocumentEvent* event) {
  fireToSites(*this, &RequestEventSite::newDocumentAdded, event);
}
}
