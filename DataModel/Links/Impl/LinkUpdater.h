#pragma once
// Updates links when their targets are saved or change their path. Only the affected links are touched. The documents
// that hold them are never saved, closed or marked as changed.
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Graph/DataReadyEvent.h"

#include <string>

namespace Qv {
class LinkUpdater final : public DocumentEventSite, public DataReadyEventSite {
public:
  static LinkUpdater& get();
  // Called when the first link is made. As long as nobody listens, document events cost hardly any time.
  static void listenToDocuments();
  ~LinkUpdater() override;

  // Call this when a document has got another path. Its own links still lead to the same files, and the links to it
  // follow it.
  static void pathChanged(const Document*);
  // Marks links of `document` as out of date, because a design has a new version. `versionUrn` may be empty and `saved`
  // null when they are unknown.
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
