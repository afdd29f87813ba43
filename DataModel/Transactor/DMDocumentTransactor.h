#pragma once
// Takes back and forth, with each transaction, what a document holds beside its entities: its assets and the active
// one, its two JSON trees, its change state and composition, its indirect links and its transactor entity.
#include "DataModel/Transactions/ITransactor.h"

#include <memory>
#include <vector>

namespace Qv {
class DMDocumentPacket;
class Document;
class Transaction;
struct DocumentState;

// A manager has at most one, after the data-model transactor: what that one marks as changed is restored here.
class DMDocumentTransactor : public ITransactor {
public:
  explicit DMDocumentTransactor(TransactionMgr* mgr) : ITransactor(mgr, nullptr) {}
  ~DMDocumentTransactor() override;
  static const std::string& staticIdentifier();  // "Document Transactor"
  const std::string& identifier() const override { return staticIdentifier(); }
  const std::vector<Asset*>& assets() const { return m_assets; }  // empty: the document's packets hold its assets

  void preStart() override {}
  void postStart() override;
  void preCommit() override;
  void postCommit() override {}
  void preAbort() override {}
  void abort() override;
  void postAbort() override {}
  void preAbortUnidentifiedChanges() override {}
  void postAbortUnidentifiedChanges() override {}
  void preUndo() override;
  void undo() override;
  void postUndo() override;
  void preRedo() override;
  void redo() override;
  void postRedo() override;

private:
  DMDocumentPacket* packetToUndo() const;  // null: nothing to do
  DMDocumentPacket* packetToRedo() const;
  std::shared_ptr<const DocumentState> presentState();
  void startReplay(const DMDocumentPacket& packet, const DocumentState& from, const DocumentState& to);

  const std::vector<Asset*> m_assets;
  std::shared_ptr<const DocumentState> m_pLastState;  // shared by the packets between two changes
  bool m_bChangedSince = false;  // The document was saved or marked since the step that is replayed.
};
}
