/*
 * Implements the entity that the benches fill their segments with, and a segment to put it in.
 * makeMany() links new entities through their next reference into chains and adds the last of each
 * as a root, which keeps the rest of the chain alive. SampleSegment sets up an add-in for its
 * document type before its base gets a new document.
 */
#include "Bench/SampleEntity.h"

#include "Platform/Objects/AddIn.h"

namespace Qv::Bench {
QV_IMPLEMENT_ENTITY_CLASS(SampleEntity, Entity, "", "Bench.SampleEntity", 0)

SampleEntity::SampleEntity(Segment* segment, const StrongRef<SampleEntity>& next)
    : Entity(segment),
      m_name(L"employee " + std::to_wstring(id())),
      m_number(static_cast<int>(id() * 7919 % 100003)),
      m_size(m_number / 3.0),
      m_next(next) {
  // The values derive from the id, so they vary but can be repeated: id 100 gives the number
  // 791900 % 100003 = 91879 and the size 30626.33.
  initializeMemberSetIfNeeded();
}

void SampleEntity::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("name", &m_name);
  set->addNewMember("number", &m_number);
  set->addNewMember("size", &m_size);
  set->addNewMember("next", &m_next);
}

StrongRefCreator<SampleEntity> SampleEntity::make(Segment* segment, const StrongRef<SampleEntity>& next) {
  return created(new SampleEntity(segment, next));
}

void SampleEntity::makeMany(Segment* segment, unsigned int count, unsigned int chain) {
  StrongRef<SampleEntity> next;
  for (unsigned int i = 1; i <= count; ++i) {
    next = make(segment, next);
    // A chain ends at a multiple of its length or at the last entity: 600 entities in chains of
    // 256 give the roots "256", "512" and "600". The length must not be 0.
    if (i % chain != 0 && i != count) continue;
    segment->addRoot(next, std::to_string(i));
    next.reset();
  }
}

namespace {
SegmentFinder::SegmentFinderData newSegment() {
  // Static, since the manager is given its address and may use it after this function returns.
  static AddIn server{{.identifier = "VeBase",
                       .docTypeId = "VelkornDocument",
                       .assetTypeId = "VelkornAsset",
                       .assetTypeAddinId = "VeBase",
                       .defaultDocType = "VelkornDocument",
                       .docTypeExt = L".vkn",
                       .assetTypeName = L"VelkornAsset"}};
  AddInMgr::get()->setDefaultServerAddIns(&server, nullptr);
  return SegmentFinder::makeNewThenDelete();
}
}

SampleSegment::SampleSegment() : SegmentFinder(newSegment()) {}
}
