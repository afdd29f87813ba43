#pragma once
// Keeps links in step with what happens to their targets. It reaches only the links that an event concerns, and never
// saves, closes or marks the documents that hold them.
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Graph/DataReadyEvent.h"

#include <string>

namespace Qv {
class LinkUpdater final : public DocumentEventSite, public DataReadyEventSite {
public:
  static LinkUpdater& get();
  static void listenToDocuments();  // Once a link exists: without a receiver, document events cost next to nothing.
  ~LinkUpdater() override;

  // The document's links go on leading to their files, and the links to it follow it.
  static void pathChanged(const Document*);
  // A design has a new version, of which the URN and the open document may be unknown. Marks the links of `document`.
  static void updateOnDocumentSaveByUri(const Document* document, const std::wstring& lineageUrn,
                                        const std::wstring& versionUrn, const Document* saved);
  static void updateOnDocumentSaveByUuid(const Document* saved, bool onlyInCloudDocuments = false);

private:
  LinkUpdater();
  void documentSaved(DocumentEvent*) override;
  void documentSavedInBackground(DocumentEvent* event) override { documentSaved(event); }
  void documentSaveAs(DocumentSaveAsEvent*) override;
  void documentPromotedForReadWrite(DocumentEvent*) override;
  void dataReadyNotificationReceived(DataReadyEvent*) override;
};
}
