#pragma once
// Tells a history test of each document that is saved, even when it is saved as the part of another.
#include "DataModel/Document/Events/DocumentEventSource.h"

#include <functional>

namespace Qv::WholeTests {
class SaveListener : public DocumentEventSite {
public:
  explicit SaveListener(std::function<void(const Document*)> onSaved) : m_onSaved(std::move(onSaved)) {
    DocumentEventSource::get()->subscribe(this);
  }
  ~SaveListener() override { DocumentEventSource::get()->unsubscribe(this); }

private:
  void documentSaved(DocumentEvent* event) override { m_onSaved(event->document()); }
  const std::function<void(const Document*)> m_onSaved;
};
}
