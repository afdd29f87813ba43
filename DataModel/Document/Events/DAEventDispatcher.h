#pragma once
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/RelationshipGraph/RelationshipGraphEventSource.h"

namespace Qv {
// Informs the DocEventListener of the graph library about opened and saved documents and new graphs, as long as the
// library is loaded.
class DAEventDispatcher : public DocumentEventSite, public RelationshipGraphEventSite {
public:
  static DAEventDispatcher* get();
  ~DAEventDispatcher() override;

private:
  DAEventDispatcher();
  void documentFullyOpened(DocumentEvent*) override;
  void documentPreSave(DocumentEvent*) override;
  void documentSaved(DocumentEvent*) override;
  void onRelationshipGraphReady(RelationshipGraphEvent*) override;
};
}
