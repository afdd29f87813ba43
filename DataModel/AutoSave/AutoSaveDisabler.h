#pragma once
// Objects that hold backups off while they live. Each first stops a backup that is reading the documents concerned.
#include <vector>

namespace Qv {
class Document;

// Holds off the backups of one document. Null means all documents. A single document gets no backup in the five seconds
// after the scope either. With `globalCommand`, the documents that it references are not backed up on its behalf.
class AutoSaveDisabler {
public:
  explicit AutoSaveDisabler(Document* document, bool globalCommand = false);
  ~AutoSaveDisabler();
  AutoSaveDisabler(const AutoSaveDisabler&) = delete;
  AutoSaveDisabler& operator=(const AutoSaveDisabler&) = delete;

private:
  Document* const m_pDocument;
};

// Holds off the backups of all documents that are dirty now, except for the given one. It is made on the UI thread, and
// may be destroyed on any thread.
class AutoSaveDisablerExcept {
public:
  explicit AutoSaveDisablerExcept(const Document* document, bool globalCommand = false);
  ~AutoSaveDisablerExcept();
  AutoSaveDisablerExcept(const AutoSaveDisablerExcept&) = delete;
  AutoSaveDisablerExcept& operator=(const AutoSaveDisablerExcept&) = delete;

private:
  std::vector<Document*> m_disabled;
};
}
