#pragma once
// The root of the entities that belong to a document as a whole, each under a name of the application's choice. It lies
// in the segment that the provider of the document's type answers.
#include "DataModel/entity/ConcreteEntityMetaType.h"

#include <map>

namespace Qv {
class Document;

class DocumentDataRoot : public Entity {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  static const std::string& segmentRootId();
  static StrongRef<DocumentDataRoot> find(const Document*);  // null too while its segment is not loaded
  // Loads the segment's asset first. Null when the document has no such segment, or it can't be loaded.
  static StrongRef<DocumentDataRoot> findOrCreate(const Document*);

  // Does nothing for an empty name, a null entity or a name that is taken.
  void addDataEntity(const std::string& name, const StrongRef<Entity>&);
  StrongRef<Entity> getDataEntity(const std::string& name) const;

protected:
  DocumentDataRoot(Segment*, uint64 id);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(DocumentDataRoot)

private:
  explicit DocumentDataRoot(Segment*);
  std::map<std::string, StrongRef<Entity>> m_dataEntities;
};
using DocumentDataRootMetaType = ConcreteEntityMetaType<DocumentDataRoot>;
}
