#pragma once
// The root for entities that belong to the document as a whole. The application gives each of them a name. The document
// type's provider chooses the segment of this root.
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
  static StrongRef<DocumentDataRoot> find(const Document*);  // also null while the segment is not loaded
  // Loads the segment's asset first. Null when the document has no such segment, or the segment can't be loaded.
  static StrongRef<DocumentDataRoot> findOrCreate(const Document*);

  // Does nothing when the name is empty or taken, or the entity is null.
  void addDataEntity(const std::string& name, const StrongRef<Entity>&);
  StrongRef<Entity> getDataEntity(const std::string& name) const;

protected:
  DocumentDataRoot(Segment*, uint64 id);
  std::wstring onToString() override;
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }
  QV_ENTITY_CLASS(DocumentDataRoot)

private:
  explicit DocumentDataRoot(Segment*);
  std::map<std::string, StrongRef<Entity>> m_dataEntities;
};
using DocumentDataRootMetaType = ConcreteEntityMetaType<DocumentDataRoot>;
}
