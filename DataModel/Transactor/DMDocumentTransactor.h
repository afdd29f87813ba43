#pragma once
// Undoes and redoes, with each transaction, what a document holds beside its entities: its assets and the active one,
// its two JSON trees, its change state and composition, its indirect links and its transactor entity.
#include "DataModel/Transactions/ITransactor.h"

#include <memory>
#include <vector>

namespace Qv {
class DMDocumentPacket;
class Document;
class DocumentMigration;
class Transaction;
struct DocumentState;

// Every document registers one after its DataModelTransactor. That one marks the assets that a replay changes, and this
// one then restores the recorded marks.
class DMDocumentTransactor : public ITransactor {
public:
  using Migrations = std::vector<DocumentMigration>;
  // The scope in which migrators run. The assets that they make and their changes to the two JSON trees are carried
  // over into the states of all transactions, so no undo or abort takes them back.
  class Migrating {
  public:
    explicit Migrating(const Document* document);
    ~Migrating();
    Migrating(const Migrating&) = delete;
    Migrating& operator=(const Migrating&) = delete;

  private:
    const Document* const m_pDocument;
    std::shared_ptr<const DocumentState> m_pBefore;  // null when there is no transaction, and in an inner scope
  };

  explicit DMDocumentTransactor(TransactionMgr* mgr);
  ~DMDocumentTransactor() override;
  static const std::string& staticIdentifier();  // "Document Transactor"
  const std::string& identifier() const override { return staticIdentifier(); }
  // Empty while the packets of the document's history hold the assets.
  const std::vector<Asset*>& assets() const { return m_assets; }

  void preStart() override {}
  void postStart() override;
  void preCommit() override;
  void postCommit() override {}
  void preAbort() override {}
  void abort() override;
  void postAbort() override;
  void preAbortUnidentifiedChanges() override {}
  void postAbortUnidentifiedChanges() override {}
  void preUndo() override;
  void undo() override;
  void postUndo() override;
  void preRedo() override;
  void redo() override;
  void postRedo() override;

private:
  static DMDocumentTransactor* of(const Document* document);  // null when the document has none
  DMDocumentPacket* packetToUndo() const;                     // null when there is nothing to undo
  DMDocumentPacket* packetToRedo() const;
  std::shared_ptr<const DocumentState> presentState();
  void startReplay(const DMDocumentPacket& packet, const DocumentState& from, const DocumentState& to);

  const std::vector<Asset*> m_assets;
  std::shared_ptr<const DocumentState> m_pLastState;  // shared by the packets between two changes
  bool m_bChangedSince = false;                     // the document was saved or marked after the step that is replayed
  const std::shared_ptr<Migrations> m_pMigrations;  // shared with the packets, which apply them when they are next used
  bool m_bMigrating = false;
};
}
