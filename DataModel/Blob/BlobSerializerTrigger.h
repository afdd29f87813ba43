#pragma once
// The base class for entities of the application that own one blob in a blob part. It remembers the path of the part. A
// derived class calls makeBlobPart from its pre-segment-save and pre-clone-copy hooks, gives the part a blob, and marks
// the blob as used. Store new bytes in the same part: after a change to a new part, the external file of the former
// part might stay for ever.
#include "DataModel/entity/Entity.h"

namespace Qv {
class BlobPart;
class IBlobFolder;

class BlobSerializerTrigger : public Entity {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static EntityMetaType* s_metaType();
  static const UniqueString* s_metaTypeId();
  static MemberSet* memberSet();
  void* queryMTInterface(const MetaType*) override;
  std::uint32_t version() const override;

  // Empty in a new or pasted entity, and while the asset is written to another place than its own package.
  std::wstring partName() const;
  void partName(const std::wstring& name) { m_partName = name; }

protected:
  explicit BlobSerializerTrigger(Segment*);
  BlobSerializerTrigger(Segment*, uint64 id);
  ~BlobSerializerTrigger() override = 0;
  EntityMetaType* onMetaType() const override;
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }

  // Returns the entity's part, and marks the part and its folder as used. An entity keeps its part, even when a save
  // has swept the part and an undo has brought back the entity. An entity without a part gets a new one. In a copy or a
  // backup it always gets a new one. Null for a BlobFolder.
  BlobPart* makeBlobPart(IBlobFolder*, const std::wstring& baseName, const std::wstring& extension, bool external,
                         bool owner, bool exactName);

private:
  friend class BlobSerializerTriggerMetaType;
  std::wstring m_partName;
};
}
