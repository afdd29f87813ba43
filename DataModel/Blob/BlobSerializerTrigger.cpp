/*
 * Ties an entity to the part that holds its blob, by the path in m_partName. makeBlobPart decides
 * between the entity's present part and a new one, and partName() steers that choice: it is empty
 * for a new or pasted entity and while a save context exists. The metatype describes the class and
 * its one member to the data model. Its member set is filled from the first trigger that is
 * constructed.
 */
#include "DataModel/Blob/BlobSerializerTrigger.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/Impl/BlobHistory.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
namespace {
// A pasted entity forgets the path it was copied with. Otherwise its next makeBlobPart would look
// for the part of the original, and two entities would write to one part.
class BlobSerializerTriggerDataModelCallback : public DataModelCallback {
  void onPostClonePaste(Entity* entity, CloningStream*, CloningContext*) override {
    static_cast<BlobSerializerTrigger*>(entity)->partName({});
  }
};

// Null also for an entity without an asset, which then counts as not being copied.
SaveContext* saveContextOf(const Entity* entity) {
  return entity->asset() ? entity->asset()->impl()->saveContext() : nullptr;
}
}

class BlobSerializerTriggerMetaType : public EntityMetaType {
public:
  static BlobSerializerTriggerMetaType& get() {
    static BlobSerializerTriggerMetaType metaType;
    return metaType;
  }

  // Needs a live object, since the addresses of the trigger and its member go into the set. That
  // is why the constructors call it, and not the constructor of the metatype.
  void initializeMemberSetIfNeeded(BlobSerializerTrigger* trigger) {
    MemberSet* const set = memberSet();
    set->fillOnce([&] {
      markCoreAddIn();
      set->initialize(static_cast<Entity*>(trigger), "BlobSerializerTrigger");
      set->addNewMember("partName", &trigger->m_partName, "partName")->clear(Member::eDataTraversal);
      m_callback.performPostClonePaste();
      dataModelCallback(&m_callback);
      set->base(baseMemberSet());
    });
  }

private:
  BlobSerializerTriggerMetaType()
      : EntityMetaType({}, UniqueString::find("130A0711-4E92-4FCD-AADE-B9C82238BB27", true),
                       "BlobSerializerTriggerMetaType", 0, Entity::s_metaType()->identifier(), eAbstract) {}
  // The class is abstract, so there is nothing to create; derived classes bring their own
  // metatypes.
  StrongRefCreator<Entity> onCreate(Segment*, uint64) override { return {}; }
  std::uint64_t onSizeInBytes() const override { return sizeof(BlobSerializerTrigger); }

  BlobSerializerTriggerDataModelCallback m_callback;
};

QV_IMPLEMENT_INTERFACE(BlobSerializerTrigger, "Qv::BlobSerializerTrigger", Entity)

EntityMetaType* BlobSerializerTrigger::s_metaType() { return &BlobSerializerTriggerMetaType::get(); }
const UniqueString* BlobSerializerTrigger::s_metaTypeId() { return s_metaType()->identifier(); }
MemberSet* BlobSerializerTrigger::memberSet() { return s_metaType()->memberSet(); }
EntityMetaType* BlobSerializerTrigger::onMetaType() const { return s_metaType(); }
std::uint32_t BlobSerializerTrigger::version() const { return migratingVersion(s_metaType()); }

void* BlobSerializerTrigger::queryMTInterface(const MetaType* metaType) {
  // A request for another metatype goes up to the base class.
  return metaType == s_metaType() ? this : Entity::queryMTInterface(metaType);
}

BlobSerializerTrigger::BlobSerializerTrigger(Segment* segment) : Entity(segment) {
  BlobSerializerTriggerMetaType::get().initializeMemberSetIfNeeded(this);
}

BlobSerializerTrigger::BlobSerializerTrigger(Segment* segment, uint64 id) : Entity(segment, id) {
  BlobSerializerTriggerMetaType::get().initializeMemberSetIfNeeded(this);
}

// The destructor is pure virtual but still needs this body, because the destructors of derived
// classes call it.
BlobSerializerTrigger::~BlobSerializerTrigger() = default;

// Hides the path without clearing it, so m_partName is still there for makeBlobPart to hand to the
// context.
std::wstring BlobSerializerTrigger::partName() const { return saveContextOf(this) ? std::wstring() : m_partName; }

BlobPart* BlobSerializerTrigger::makeBlobPart(IBlobFolder* folder, const std::wstring& baseName,
                                              const std::wstring& extension, bool external, bool owner,
                                              bool exactName) {
  BlobPartFolder* const parts = BlobPartFolder::from(folder);
  if (!parts) return nullptr;
  BlobPart* part = nullptr;
  // Asks partName() and not m_partName, so that an entity that has a part still gets a new one in
  // a copy.
  if (partName().empty()) {
    part = parts->makeBlobPart(baseName, extension, external, owner, exactName);
    // The context has to get the old path before the next statement overwrites it. If no part was
    // made, neither happens, and the entity keeps its path.
    if (SaveContext* const context = saveContextOf(this); context && part)
      context->cacheBlobSerializerTrigger(this, m_partName);
    if (part) m_partName = part->partPath();
  } else {
    // Tries three sources in turn: the folder, then the history of swept parts, then a new part at
    // the same path. m_partName stays the same in each case.
    part = parts->blobPart(m_partName);
    if (!part && folder->asset()) part = folder->asset()->impl()->blobHistory().takeBack(folder->name(), m_partName);
    if (part) part->isOwner(owner);  // the package doesn't store this flag
    // _addNL tells an external part by its suffix, so the suffix is added here. Null if another
    // part has taken the name.
    if (!part) part = parts->makeBlobPart(external ? m_partName + BlobPart::externalSuffix() : m_partName, owner);
  }
  if (!QV_CHECK(part, "pBlobPart")) return nullptr;
  // Both marks are needed: deleteFromDisk drops all parts of an unused folder, whatever their own
  // marks say.
  part->markUsed();
  folder->markUsed();
  return part;
}
}
