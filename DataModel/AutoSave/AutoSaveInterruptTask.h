#pragma once
// A task that has one document backed up soon, while the other changed documents are held back.
#include "Platform/Events/Tasks.h"

namespace Qv {
class Document;

// Executing the task returns at once, and returns false when there is no document. The backup begins five seconds
// later.
class AutoSaveInterruptTask : public Task {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  explicit AutoSaveInterruptTask(Document* document) : m_pDocument(document) {}

protected:
  bool onExecute() override;

private:
  Document* const m_pDocument;
};
}
