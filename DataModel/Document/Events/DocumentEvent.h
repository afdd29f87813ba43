/*
 * Carries what the code firing an event knows to the receivers, and carries their answers back in
 * the same object. DocumentEvent holds the document, its path and the flags and statuses of
 * opening and saving, and the classes derived from it add the data of one kind of event. The
 * document is held by plain pointer, so a receiver that runs later has to ask isValid() before it
 * uses document(). The last three classes derive from Event directly and identify their document
 * by strings alone.
 */
#pragma once
// The data of document events. An event that is delivered later is copied.
#include "DataModel/Request/ChangeType.h"
#include "Platform/Base/Status.h"
#include "Platform/Events/Event.h"

#include <boost/uuid/uuid.hpp>
#include <memory>
#include <string>
#include <vector>

namespace Qv {
// Declarations are enough here, since the events hold these types only through pointers and
// std::shared_ptr, which also works with an incomplete type.
class Document;
class LinkInfo;
class NWReqInfo;
class RelationshipGraph;

class DocumentEvent : public Event {
public:
  // The document pointer stays null, so isValid() is false, document() returns null and
  // refreshPath() does nothing. Only uuId() tells what the event is about.
  DocumentEvent(const boost::uuids::uuid&, ETiming);  // for an event without a document
  // The path is kept exactly as passed, even if it is empty or differs from the document's own. A
  // null document is allowed: it gets the id 0, and the event is never valid.
  DocumentEvent(Document*, const std::wstring& path, ETiming);
  // The event's path is that of the document. Without a path, it is the display name.
  DocumentEvent(Document*, ETiming, std::shared_ptr<NWReqInfo> = {});
  // Here the display name doesn't stand in for a missing path, so path() can be empty.
  DocumentEvent(Document*, bool isSaveAs, bool isSaveAsSample, ETiming, std::shared_ptr<NWReqInfo>);
  // A copy has its own strings, flags and statuses, but shares the request info and the
  // relationship graph with the original. A setter called on the copy therefore doesn't reach the
  // original.
  DocumentEvent(const DocumentEvent&) = default;
  DocumentEvent& operator=(const DocumentEvent&) = default;
  ~DocumentEvent() override;

  bool isValid() const override;  // true while the document is open
  // The derived classes below don't override these functions, so getInterfaceId() gives the id of
  // DocumentEvent for them too.
  QV_INTERFACE_STATICS
  const UniqueString* getInterfaceId() const override;
  void* queryInterface(const UniqueString*) const override;
  void* isSameOrDerivedFrom(const UniqueString*) const override;
  void getInterfaces(InterfaceIds*, bool all) const override;

  // Compares addresses only, so it can also be asked about a document that is already closed.
  bool concerns(const void* object) const override { return object == m_pDocument; }
  // Returns the pointer without a check. After a delay it may point to a closed document, so call
  // isValid() first.
  Document* document() const { return m_pDocument; }
  const std::wstring& path() const { return m_path; }
  // Once the document is closed, the event keeps the last path it had.
  void refreshPath();  // sets the event's path to the document's present one
  const boost::uuids::uuid& uuId() const { return m_uuid; }
  std::shared_ptr<NWReqInfo> reqInfo() const { return m_reqInfo; }

  // The answer of the receivers. The code that fires the event gets it only if the event is delivered at once.
  Status status() const { return m_status; }
  // Adds to what earlier receivers have reported instead of replacing it. If the sum isn't ok,
  // cancelSave(Status&) treats the save as cancelled, just as after cancelSave(message).
  void addStatus(const Status& status) { m_status += status; }
  void cancelSave(const std::wstring& message) { m_status.addError(message); }
  bool cancelSave(Status&) const;  // Whether a receiver has cancelled the save. The status gets the reason.

  bool openSuccessful() const { return m_bOpenSuccessful; }
  // Independent of openStatus(): setting one doesn't change the other, so code that reports a
  // failure has to set both.
  void openSuccessful(bool successful) { m_bOpenSuccessful = successful; }
  Status openStatus() const { return m_openStatus; }
  // Replaces the former status, whereas addStatus() accumulates.
  void openStatus(Status status) { m_openStatus = std::move(status); }
  bool isSaveAs() const { return m_bSaveAs; }
  bool isSaveAsSample() const { return m_bSaveAsSample; }
  bool renamedDueToPathChange() const { return m_bRenamedDueToPathChange; }
  void renamedDueToPathChange(bool renamed) { m_bRenamedDueToPathChange = renamed; }
  bool isSaveWithReference() const { return m_bSaveWithReference; }
  void setSaveWithReference(bool with) { m_bSaveWithReference = with; }
  const std::wstring& timeStamp() const { return m_timeStamp; }
  void timeStamp(const std::wstring& timeStamp) { m_timeStamp = timeStamp; }
  std::shared_ptr<RelationshipGraph> relationshipGraph() const { return m_relationshipGraph; }
  void relationshipGraph(const std::shared_ptr<RelationshipGraph>& graph) { m_relationshipGraph = graph; }

private:
  // Not owned. The event doesn't keep the document open.
  Document* m_pDocument = nullptr;
  unsigned m_documentId = 0;  // the session-wide id, since a later document may have the address of a closed one
  std::wstring m_path;
  // All zeros unless the constructor with a uuid was used.
  boost::uuids::uuid m_uuid{};
  // Starts as true, so an event reports success until somebody sets it to false.
  bool m_bOpenSuccessful = true;
  Status m_status;
  std::shared_ptr<NWReqInfo> m_reqInfo;
  // This flag and the next one have no setter. Only the constructor that takes both can make them
  // true.
  bool m_bSaveAs = false;
  bool m_bSaveAsSample = false;
  bool m_bRenamedDueToPathChange = false;
  bool m_bSaveWithReference = false;
  Status m_openStatus;
  std::wstring m_timeStamp;
  std::shared_ptr<RelationshipGraph> m_relationshipGraph;
};

// Describes a change by two types, one for the state before it and one for the state after it.
// They are separate from timing(), which tells when the event is fired.
class DocumentChangeEvent : public DocumentEvent {
public:
  DocumentChangeEvent(Document* document, EChangeType before, EChangeType after, ETiming timing)
      : DocumentEvent(document, timing), m_before(before), m_after(after) {}
  // For a change with a single type, which then counts as both the type before and the type after.
  DocumentChangeEvent(Document* document, EChangeType type, ETiming timing)
      : DocumentChangeEvent(document, type, type, timing) {}
  EChangeType beforeChange() const { return m_before; }
  EChangeType afterChange() const { return m_after; }
  EChangeType changeType() const { return m_after; }
  // True only once the change is done, and if either side is eDirty. With m_before as eDirty and
  // any m_after, it is true for the timing eAfter, but false for the same pair fired ahead of the
  // change.
  bool postDirtyFlagChanged() const {
    return timing() == eAfter && (m_before == EChangeType::eDirty || m_after == EChangeType::eDirty);
  }

private:
  EChangeType m_before;
  EChangeType m_after;
};

class DocumentClosingEvent : public DocumentEvent {
public:
  DocumentClosingEvent(Document* document, ETiming timing) : DocumentEvent(document, timing) {}
  bool assetSessionsRemoved() const { return m_bAssetSessionsRemoved; }
  void assetSessionsRemoved(bool removed) { m_bAssetSessionsRemoved = removed; }

private:
  bool m_bAssetSessionsRemoved = false;
};

// Holds a share of the link info, so that object lives at least as long as the event and its
// copies.
class DocumentLinkEvent : public DocumentEvent {
public:
  DocumentLinkEvent(Document* document, std::shared_ptr<LinkInfo> link, ETiming timing)
      : DocumentEvent(document, timing), m_link(std::move(link)) {}
  std::shared_ptr<LinkInfo> linkInfo() const { return m_link; }

private:
  std::shared_ptr<LinkInfo> m_link;
};

class DocumentSaveMsgEvent : public DocumentEvent {
public:
  DocumentSaveMsgEvent(Document* document, ETiming timing) : DocumentEvent(document, timing) {}
  // Empty messages are dropped. The others keep their order, and duplicates stay.
  void addAdditionalMsg(const std::wstring& message) {
    if (!message.empty()) m_messages.push_back(message);
  }
  // Returns a copy, so changing the result doesn't change the event. Use addAdditionalMsg() for
  // that.
  std::vector<std::wstring> getAdditionalMsgs() const { return m_messages; }

private:
  std::vector<std::wstring> m_messages;
};

class DocumentSaveAsEvent : public DocumentEvent {
public:
  // The application defines these values. It has more of them.
  enum ESaveAsEventType : std::uint32_t { eUpdateLinks = 1 };
  // The timing is fixed to eNone, so this event doesn't come as a pair of before and after. The
  // filters and the extension start empty and are filled through their setters.
  DocumentSaveAsEvent(Document* document, ESaveAsEventType type) : DocumentEvent(document, eNone), m_type(type) {}
  const std::wstring& saveAsFileFilters() const { return m_fileFilters; }
  void saveAsFileFilters(const std::wstring& filters) { m_fileFilters = filters; }
  const std::wstring& saveAsFileExt() const { return m_fileExt; }
  void saveAsFileExt(const std::wstring& extension) { m_fileExt = extension; }
  // Can differ from eUpdateLinks. The enumeration has a fixed underlying type, so each 32-bit
  // unsigned value can be cast to it, and a switch over it needs a default case.
  ESaveAsEventType saveAsEventType() const { return m_type; }

private:
  std::wstring m_fileFilters;
  std::wstring m_fileExt;
  ESaveAsEventType m_type;
};

class DocumentAutoSaveFailingEvent : public DocumentEvent {
public:
  DocumentAutoSaveFailingEvent(Document* document, const std::wstring& lastAutoSaveTime, ETiming timing)
      : DocumentEvent(document, timing), m_lastAutoSaveTime(lastAutoSaveTime) {}
  const std::wstring& lastAutoSaveTime() const { return m_lastAutoSaveTime; }

private:
  std::wstring m_lastAutoSaveTime;
};

class DocumentRefreshEvent : public DocumentEvent {
public:
  // The previous document isn't stored. Thus isValid(), concerns() and path() all refer to the new
  // one.
  DocumentRefreshEvent(Document* /*previous*/, Document* newDocument, ETiming timing)
      : DocumentEvent(newDocument, timing) {}
  Document* newDoc() const { return document(); }
};

// Adds no data to its base. Its own type gives the handler a distinct signature, and the
// constructor makes the caller state the request info, which may be null.
class InPlaceCreatedXRefDocSaveEvent : public DocumentEvent {
public:
  InPlaceCreatedXRefDocSaveEvent(Document* document, ETiming timing, std::shared_ptr<NWReqInfo> reqInfo)
      : DocumentEvent(document, timing, std::move(reqInfo)) {}
};

class DirtyDocAddedToRWChainEvent : public DocumentEvent {
public:
  DirtyDocAddedToRWChainEvent(Document* document, const std::vector<Document*>& editedParentChain, ETiming timing)
      : DocumentEvent(document, timing), m_editedParentChain(editedParentChain) {}
  std::vector<Document*> editedParentChain() const { return m_editedParentChain; }

private:
  // Plain pointers, copied from the caller's vector. isValid() covers only the event's own
  // document, not the ones listed here.
  std::vector<Document*> m_editedParentChain;
};

class DocTransactorEntityTxnChangeEvent : public DocumentEvent {
public:
  DocTransactorEntityTxnChangeEvent(Document* document, ETiming timing) : DocumentEvent(document, timing) {}
  Document* contextDocument() const { return document(); }
};

class DocLineageIdChangeEvent : public DocumentEvent {
public:
  // The new id comes before the old one. Both have the same type, so the compiler doesn't notice
  // if they are swapped.
  DocLineageIdChangeEvent(Document* document, const std::wstring& newId, const std::wstring& oldId, ETiming timing)
      : DocumentEvent(document, timing), m_newId(newId), m_oldId(oldId) {}
  std::wstring newLineageId() const { return m_newId; }
  std::wstring oldLineageId() const { return m_oldId; }

private:
  std::wstring m_newId;
  std::wstring m_oldId;
};

class DocVersionUrnChangeEvent : public DocumentEvent {
public:
  // Takes the new URN first, in the same order as DocLineageIdChangeEvent.
  DocVersionUrnChangeEvent(Document* document, const std::wstring& newUrn, const std::wstring& oldUrn, ETiming timing)
      : DocumentEvent(document, timing), m_newUrn(newUrn), m_oldUrn(oldUrn) {}
  std::wstring newVersionUrn() const { return m_newUrn; }
  std::wstring oldVersionUrn() const { return m_oldUrn; }

private:
  std::wstring m_newUrn;
  std::wstring m_oldUrn;
};

// Events without a document object, since the document isn't open, or was closed.

class DocumentOpenFailedEvent : public Event {
public:
  // The first three arguments are all narrow strings, so their order matters: folder, lineage,
  // version. The status is taken by value and moved into the event.
  DocumentOpenFailedEvent(const std::string& parentFolderUrn, const std::string& lineageId,
                          const std::string& versionUrn, bool recovery, Status openStatus,
                          const std::wstring& timeStamp)
      : Event(eNone, false),
        m_parentFolderUrn(parentFolderUrn),
        m_lineageId(lineageId),
        m_versionUrn(versionUrn),
        m_bRecovery(recovery),
        m_openStatus(std::move(openStatus)),
        m_timeStamp(timeStamp) {}
  const std::string& parentFolderUrn() const { return m_parentFolderUrn; }
  const std::string& lineageId() const { return m_lineageId; }
  const std::string& versionUrn() const { return m_versionUrn; }
  bool bRecovery() const { return m_bRecovery; }
  // The reference is valid only as long as the event. Copy the status to keep it longer.
  const Status& openStatus() const { return m_openStatus; }
  const std::wstring& timeStamp() const { return m_timeStamp; }
  void timeStamp(const std::wstring& timeStamp) { m_timeStamp = timeStamp; }

private:
  std::string m_parentFolderUrn;
  std::string m_lineageId;
  std::string m_versionUrn;
  bool m_bRecovery;
  Status m_openStatus;
  std::wstring m_timeStamp;
};

class DocumentOpenAtTimeEvent : public Event {
public:
  DocumentOpenAtTimeEvent(const std::wstring& lineageUrn, const std::wstring& versionUrn, const std::wstring& timeStamp,
                          const std::wstring& historyChangeId, ETiming timing)
      : Event(timing, false),
        m_lineageUrn(lineageUrn),
        m_versionUrn(versionUrn),
        m_timeStamp(timeStamp),
        m_historyChangeId(historyChangeId) {}
  // The getters of this class return copies, so a string fetched earlier doesn't follow a later
  // call of a setter.
  std::wstring lineageUrn() const { return m_lineageUrn; }
  void lineageUrn(const std::wstring& urn) { m_lineageUrn = urn; }
  std::wstring versionUrn() const { return m_versionUrn; }
  void versionUrn(const std::wstring& urn) { m_versionUrn = urn; }
  std::wstring timeStamp() const { return m_timeStamp; }
  void timeStamp(const std::wstring& timeStamp) { m_timeStamp = timeStamp; }
  std::wstring historyChangeId() const { return m_historyChangeId; }
  void historyChangeId(const std::wstring& id) { m_historyChangeId = id; }

private:
  std::wstring m_lineageUrn;
  std::wstring m_versionUrn;
  std::wstring m_timeStamp;
  std::wstring m_historyChangeId;
};

// Names its document by a folder URN and a lineage URL only, both as narrow strings, and both can
// be replaced after construction.
class NonOrvidaCADDocumentEvent : public Event {
public:
  NonOrvidaCADDocumentEvent(const std::string& parentFolderUrn, const std::string& lineageUrl)
      : Event(eNone, false), m_parentFolderUrn(parentFolderUrn), m_lineageUrl(lineageUrl) {}
  std::string parentFolderUrn() const { return m_parentFolderUrn; }
  void parentFolderUrn(const std::string& urn) { m_parentFolderUrn = urn; }
  std::string lineageUrl() const { return m_lineageUrl; }
  void lineageUrl(const std::string& url) { m_lineageUrl = url; }

private:
  std::string m_parentFolderUrn;
  std::string m_lineageUrl;
};
}
