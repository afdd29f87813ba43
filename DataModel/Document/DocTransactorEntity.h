#pragma once
// Keeps data about documents that are edited in the context of this document, so that transactions record it: the
// chains of references that lead to these documents, and two flags about references. The entity lies in a transient
// segment and is never saved.
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <set>
#include <vector>

namespace Qv {
class Document;

class DocTransactorEntity : public Entity {
  QV_ENTITY_CLASS(DocTransactorEntity)

public:
  // Each chain begins with this document. Each later document in a chain was opened for editing through the document
  // before it.
  using Chains = std::set<std::vector<Document*>>;

  static StrongRef<DocTransactorEntity> create(Segment*);

  const Chains& refdRWDocChains() const { return m_refdRWDocChains; }
  void refdRWDocChains(const Chains&);
  void addToRefdRWDocChain(Document*, Document* parent);
  void removeFromRefdRWDocChain(Document*, Document* parent);

  bool xrefMissing() const { return m_bXRefMissing; }
  void xrefMissing(bool missing);  // With false, nothing changes. Call resetXRefMissing() instead.
  void resetXRefMissing();
  bool buComputeNeeded() const { return m_bBUComputeNeeded; }
  void buComputeNeeded(bool needed);
  void resetBUComputeNeeded();

protected:
  std::wstring onToString() override;
  void onPostChange(DataChange::ETransact, const DataChange::EChangeType&, DataChange*) override;

private:
  explicit DocTransactorEntity(Segment*);
  DocTransactorEntity(Segment*, uint64 id);
  void dropClosedDocuments();
  void addRefdRWDocChain(const std::vector<Document*>&);

  Chains m_refdRWDocChains;
  bool m_bXRefMissing = false;
  bool m_bBUComputeNeeded = false;
};
using DocTransactorEntityMetaType = ConcreteEntityMetaType<DocTransactorEntity>;

namespace DocChainUtil {
void validateChains(const DocTransactorEntity::Chains&);  // raises an alert when one chain is a part of another
}
}
