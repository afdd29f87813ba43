#pragma once
// Events about operations on files. The application and its add-ins fire and receive these events. The library only
// delivers them.
#include "Platform/Events/Event.h"

#include <string>
#include <utility>
#include <vector>

// X(handler, fire operation), in the order of the handlers.
#define QV_ADD_IN_FILE_EVENTS(X)            \
  X(onDocumentOpen, fireFileOpen)           \
  X(preRename, fireFilePreRename)           \
  X(postReName, fireFilePostReName)         \
  X(preDelete, fireFilePreDelete)           \
  X(postDelete, fireFilePostDelete)         \
  X(deleteCanceled, fireFileDeleteCanceled) \
  X(preMove, fireFilePreMove)               \
  X(postMove, fireFilePostMove)             \
  X(moveCanceled, fireFileMoveCanceled)     \
  X(preCopy, fireFilePreCopy)               \
  X(postCopy, fireFilePostCopy)

namespace Qv {
// Data that a constructor doesn't take is empty.
class AddInFileEvent : public Event {
public:
  AddInFileEvent() : Event(eNone, false) {}
  AddInFileEvent(const std::string& source, const std::string& target)
      : Event(eNone, false), m_sourceFilePath(source), m_targetFilePath(target) {}
  explicit AddInFileEvent(const std::string& target) : Event(eNone, false), m_targetFilePath(target) {}
  AddInFileEvent(const std::wstring& filePath, bool flag) : Event(eNone, false), m_filePath(filePath), m_bFlag(flag) {}
  explicit AddInFileEvent(const std::vector<std::string>& fileNames) : Event(eNone, false), m_fileNames(fileNames) {}

  const std::wstring& filePath() const { return m_filePath; }
  std::string sourceFilePath() const { return m_sourceFilePath; }
  std::string targetFilePath() const { return m_targetFilePath; }
  std::vector<std::string> fileNames() const { return m_fileNames; }
  void fileNames(const std::vector<std::string>& names) { m_fileNames = names; }
  std::string sourceFolderURN() const { return m_sourceFolderUrn; }
  void sourceFolderURN(std::string urn) { m_sourceFolderUrn = std::move(urn); }

  // The answer of the receivers; 0 at first. The code that fires the event gets it only if the event is delivered at
  // once.
  int getEventError() const { return m_nEventError; }
  void setEventError(int error) { m_nEventError = error; }

private:
  std::wstring m_filePath;
  std::string m_sourceFilePath;
  std::string m_targetFilePath;
  std::vector<std::string> m_fileNames;
  bool m_bFlag = false;
  std::string m_sourceFolderUrn;
  int m_nEventError = 0;
};

class AddInFileEventSite : public EventSite {
protected:
  friend class AddInFileEventSource;
  AddInFileEventSite() = default;

#define QV_HANDLER(handler, fire) \
  virtual void handler(AddInFileEvent*) {}
  QV_ADD_IN_FILE_EVENTS(QV_HANDLER)
#undef QV_HANDLER
};

class AddInFileEventSource : public EventSource {
public:
  static AddInFileEventSource* get();
  void subscribe(AddInFileEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(AddInFileEventSite* site) { EventSource::unsubscribe(site, nullptr); }

#define QV_FIRE(handler, fire) void fire(AddInFileEvent*);
  QV_ADD_IN_FILE_EVENTS(QV_FIRE)
#undef QV_FIRE

private:
  AddInFileEventSource() : EventSource("AddInFileEventSource", false) {}
};
}
