/*
 * Turns the lifetime of an object into a pair of calls to AutoSaveController: disable when it is
 * made, and enable when it ends.
 */
#include "DataModel/AutoSave/AutoSaveDisabler.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/DocumentMgr.h"

namespace Qv {
AutoSaveDisabler::AutoSaveDisabler(Document* document, bool globalCommand) : m_pDocument(document) {
  AutoSaveController::get()->disable(document, globalCommand);
}

AutoSaveDisabler::~AutoSaveDisabler() { AutoSaveController::get()->enable(m_pDocument); }

AutoSaveDisablerExcept::AutoSaveDisablerExcept(const Document* document, bool globalCommand)
    : m_disabled(DocumentMgr::get()->dirtyDocuments()) {
  // The list is a snapshot, so the destructor enables just the documents disabled here, even if
  // others have become dirty since.
  std::erase(m_disabled, document);
  for (Document* const other : m_disabled) AutoSaveController::get()->disable(other, globalCommand);
}

AutoSaveDisablerExcept::~AutoSaveDisablerExcept() {
  for (Document* const other : m_disabled) AutoSaveController::get()->enable(other);
}
}
