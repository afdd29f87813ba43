#pragma once
// What a document's transactions record about documents that are edited in its context: the chains of references that
// lead to them, and two flags about references. It lives in a transient segment and is never written to a file.
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <set>
#include <vector>

namespace Qv {
class Document;

class DocTransactorEntity : public Entity {
  QV_ENTITY_CLASS(DocTransactorEntity)

public:
  // Each begins with this document; each next document was opened for editing through the one before it.
  using Chains = std::set<std::vector<Document*>>;

  static StrongRef<DocTransactorEntity> create(Segment*);

  const Chains& refdRWDocChains() const { return m_refdRWDocChains; }
  void refdRWDocChains(const Chains&);
  void addToRefdRWDocChain(Document*, Document* parent);
  void removeFromRefdRWDocChain(Document*, Document* parent);

  bool xrefMissing() const { return m_bXRefMissing; }
  void xrefMissing(bool missing);  // false has no effect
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
void validateChains(const DocTransactorEntity::Chains&);  // alerts when one is a part of another
}
}
