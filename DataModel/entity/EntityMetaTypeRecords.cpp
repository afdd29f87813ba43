// The headers of an entity's record in binary files:
//   header = [files: metaText str, entityId u64, rootName str]      ; the text is the index of the stored meta type
//            hasSubjects bool, [subjects], hasMap bool
//   common = indexText str, entityId u64, rootName str     ; files, non-core class: before the first core member set
// States that are recorded for an undo have another header, which EntityTxnStream.h describes. In XML streams, the
// header is the element "Entity" with its attributes and the list of subjects (see XmlBulkStream.h).
#include "DataModel/Migration/RetiredClasses.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "DataModel/entity/NameValueMap.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"

#include <charconv>

namespace Qv {
namespace {
struct Header {
  std::string metaText;
  uint64 entityId = 0;
  std::string rootId;

  explicit Header(const IBinaryReadStream* stream) {
    if (!Qv::read(stream, metaText) || !stream->read(entityId) || !Qv::read(stream, rootId))
      throwCorrupt("entity header");
  }
  unsigned int index(const SegmentImpl& segment) const {
    unsigned int index = 0;
    const char* const end = metaText.data() + metaText.size();
    const auto [stop, error] = std::from_chars(metaText.data(), end, index);
    if (error != std::errc() || stop != end || !segment.isValidPersistedMetaTypeIndex(index))
      throwCorrupt("entity's class");
    return index;
  }
};

// The stored class, or null when it is unknown here. Throws when the identifier belongs to a type that isn't an entity
// class, since then the file is damaged.
EntityMetaType* storedType(const SegmentImpl& segment, unsigned int index) {
  const MetaTypeRecord& record = segment.persistedMetaType(index);
  if (!record.entityMetaType && MetaTypeMgr::get()->metaType(record.identifier)) throwCorrupt("entity's class");
  return record.entityMetaType;
}

bool canBeMade(const EntityMetaType* type) { return type && !type->isAbstract(); }

// Notes the unknown class, so that no save changes the asset. False when the application has retired the class. Then
// its entities are dropped.
bool keepsUnknown(SegmentImpl& segment, unsigned int index) {
  const UniqueString* const identifier = segment.persistedMetaType(index).identifier;
  if (RetiredClasses::contains(identifier)) return false;
  segment.unknownTypes().add(identifier);
  return true;
}

// The core base class of an entity whose class is unknown. Null when there is none.
EntityMetaType* storedCoreType(const SegmentImpl& segment, const Header& header, uint64 start,
                               const IBinaryReadStream* stream) {
  const uint64 common = segment.commonDataPosition(header.entityId);
  if (!common) return nullptr;
  const uint64 offset = common - segment.entityOffset(header.entityId);
  if (stream->seek(start + offset) != start + offset) throwCorrupt("common header's position");
  const Header inner(stream);
  if (inner.entityId != header.entityId || inner.rootId != header.rootId) throwCorrupt("common header");
  return storedType(segment, inner.index(segment));
}
}

StrongRef<Entity> EntityMetaType::make(Segment* ownSegment, const IBinaryReadStream* stream,
                                       const VisitorContext& context, uint64 expectedId) {
  SegmentImpl& segment = *ownSegment->impl();
  const uint64 start = stream->position();
  const Header header(stream);
  if (expectedId != anyId && header.entityId != expectedId) throwCorrupt("entity id");

  const unsigned int index = header.index(segment);
  EntityMetaType* entityMetaType = storedType(segment, index);
  const bool isAddInMissing = !canBeMade(entityMetaType);
  if (isAddInMissing && keepsUnknown(segment, index)) entityMetaType = storedCoreType(segment, header, start, stream);
  if (!canBeMade(entityMetaType)) return {};

  StrongRef<Entity> entity = entityMetaType->create(ownSegment, header.entityId);
  if (entity.isNull()) throwCorrupt("entity of a class that has none");
  if (isAddInMissing) entity->addinMissing(true);
  if (!header.rootId.empty()) ownSegment->addRoot(entity, header.rootId);
  entityMetaType->onPreLoad(entity.target(), stream, context);
  return entity;
}

void EntityMetaType::load(Entity* entity, const IReadStreamBase* stream, const VisitorContext& context) {
  onPreLoad(entity, stream, context);
  if (context.isUndoRedoOrAbort()) return EntityTxnStream::loadHeader(entity, stream, context);
  if (const XmlBulkStream* const xmlStream = xml(stream)) return loadXml(entity, xmlStream, context);
  if (!context.isCloning()) {
    std::string text;  // make() has read these values already
    uint64 entityId = 0;
    Qv::read(binary(stream), text);
    stream->read(entityId);
    QV_CHECK(entityId == entity->id(), "entityId == pEntity->id()");
    Qv::read(binary(stream), text);
  }

  bool hasSubjects = false, hasMap = false;
  stream->read(hasSubjects);
  if (hasSubjects) {
    if (!entity->m_pSubjects) entity->m_pSubjects = new EntitySubjects(entity);
    entity->m_pSubjects->load(stream, context);
  }
  stream->read(hasMap);
  if (hasMap) entity->makeNameValuePair();
}

void EntityMetaType::save(Entity* entity, const std::string& metaText, IWriteStreamBase* stream,
                          const VisitorContext& context) {
  onPreSave(entity, stream, context);
  if (context.isUndoRedoOrAbort()) return EntityTxnStream::saveHeader(entity, stream, context);
  if (XmlBulkStream* const xmlStream = xml(stream)) return saveXml(entity, metaText, xmlStream, context);
  if (!context.isCloning()) {  // in an undo or a paste, the caller knows the entity and its root names already
    IBinaryWriteStream* const binaryStream = binary(stream);
    Qv::write(binaryStream, metaText);
    stream->write(entity->id());
    Qv::write(binaryStream, entity->segment()->impl()->firstRootName(entity));
  }
  stream->write(entity->m_pSubjects != nullptr);
  if (entity->m_pSubjects) entity->m_pSubjects->save(stream, context);
  stream->write(entity->nameValuePair() != nullptr);
}

void EntityMetaType::loadCommonDataInfo(Entity* entity, const IReadStreamBase* stream, const VisitorContext&) {
  std::string text;
  uint64 entityId = 0;
  Qv::read(binary(stream), text);
  stream->read(entityId);
  QV_CHECK(entityId == entity->id(), "entityId == pEntity->id()");
  Qv::read(binary(stream), text);
}

void EntityMetaType::saveCommonDataInfo(Entity* entity, const std::string& metaText, IWriteStreamBase* stream,
                                        const VisitorContext&) {
  Qv::write(binary(stream), metaText);
  stream->write(entity->id());
  Qv::write(binary(stream), entity->segment()->impl()->firstRootName(entity));
}
// ---- XML ----

StrongRef<Entity> EntityMetaType::make(Segment* ownSegment, const XMLNode& node) {
  SegmentImpl& segment = *ownSegment->impl();
  const unsigned int index = node[XmlBulkStream::metaTypeAttr()].asUint32();
  const XMLAttributeProxy id = node[XmlBulkStream::entityIdAttr()];
  if (!node.isNamed(XmlBulkStream::entityKey().narrow()) || !segment.isValidPersistedMetaTypeIndex(index))
    throwCorrupt("entity's class");
  if (!id.exists() || !SegmentImpl::isStorableId(id.asUint64()) || segment._entity(id.asUint64()))
    throwCorrupt("entity id");

  EntityMetaType* const entityMetaType = storedType(segment, index);
  if (!canBeMade(entityMetaType)) {
    keepsUnknown(segment, index);
    return {};
  }
  StrongRef<Entity> entity = entityMetaType->create(ownSegment, id.asUint64());
  const std::string rootId = node[XmlBulkStream::rootIdAttr()].asHStr();
  if (entity.isNull()) throwCorrupt("entity of a class that has none");
  if (!rootId.empty()) ownSegment->addRoot(entity, rootId);
  return entity;
}

void EntityMetaType::loadXml(Entity* entity, const XmlBulkStream* stream, const VisitorContext& context) {
  const XMLNode node = stream->nodeFromVisitorContext(context);
  QV_CHECK(entity->id() == node[XmlBulkStream::entityIdAttr()].asUint64(),
           "pEntity->id() == node[XmlBulkStream::entityIdAttr()].asUint64()");
  if (node[XmlBulkStream::hasEntitySubjectsAttr()].asBool()) {
    if (!entity->m_pSubjects) entity->m_pSubjects = new EntitySubjects(entity);
    entity->m_pSubjects->load(stream, context);
  }
  if (node[XmlBulkStream::hasNameValuePairAttr()].asBool()) entity->makeNameValuePair();
}

void EntityMetaType::saveXml(Entity* entity, const std::string& metaText, XmlBulkStream* stream,
                             const VisitorContext& context) {
  XMLNode node = stream->append(context, XmlBulkStream::entityKey().narrow());
  const auto add = [&](const XMLString& name, const std::string& text) { node.appendAttribute(name.narrow(), text); };
  const std::string rootId = entity->segment()->impl()->firstRootName(entity);
  add(XmlBulkStream::metaTypeAttr(), metaText);
  add(XmlBulkStream::entityIdAttr(), std::to_string(entity->id()));
  if (!rootId.empty()) add(XmlBulkStream::rootIdAttr(), rootId);
  add(XmlBulkStream::hasEntitySubjectsAttr(), entity->m_pSubjects ? "1" : "0");
  if (entity->m_pSubjects) {
    node.appendChild(XmlBulkStream::entitySubjectsKey().narrow());
    entity->m_pSubjects->save(stream, context);
  }
  add(XmlBulkStream::hasNameValuePairAttr(), entity->nameValuePair() ? "1" : "0");
}
}
