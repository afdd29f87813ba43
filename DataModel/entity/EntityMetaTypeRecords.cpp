// The headers of an entity's record:
//   header = [files: metaText str, entityId u64, rootName str]      ; the text is the index of the stored meta type
//            flag bool, [flag: undo observers | else subjects], hasMap bool
//   common = indexText str, entityId u64, rootName str     ; files, non-core class: before the first core member set
// In XML streams it is the element "Entity" with its attributes, and the list of subjects; see XmlBulkStream.h.
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/EntityMetaType.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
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

  explicit Header(const IBinaryReadStream* pStream) {
    if (!Qv::read(pStream, metaText) || !pStream->read(entityId) || !Qv::read(pStream, rootId))
      throwCorrupt("entity header");
  }
  unsigned int index(const SegmentImpl& segment) const {
    unsigned int index = 0;
    const char* const pEnd = metaText.data() + metaText.size();
    const auto [pStop, error] = std::from_chars(metaText.data(), pEnd, index);
    if (error != std::errc() || pStop != pEnd || !segment.isValidPersistedMetaTypeIndex(index))
      throwCorrupt("entity's class");
    return index;
  }
};

// The stored class, or null when it is not known here. Another kind of type under its identifier means damage.
EntityMetaType* storedType(const SegmentImpl& segment, unsigned int index) {
  const MetaTypeRecord& record = segment.persistedMetaType(index);
  if (!record.pEntityMetaType && MetaTypeMgr::get()->metaType(record.identifier)) throwCorrupt("entity's class");
  return record.pEntityMetaType;
}

// The core class that an entity of an unknown class derives from; null: none.
EntityMetaType* storedCoreType(const SegmentImpl& segment, const Header& header, uint64 start,
                               const IBinaryReadStream* pStream) {
  const uint64 common = segment.commonDataPosition(header.entityId);
  if (!common) return nullptr;
  const uint64 offset = common - segment.entityOffset(header.entityId);
  if (pStream->seek(start + offset) != start + offset) throwCorrupt("common header's position");
  const Header inner(pStream);
  if (inner.entityId != header.entityId || inner.rootId != header.rootId) throwCorrupt("common header");
  return storedType(segment, inner.index(segment));
}
}

StrongRef<Entity> EntityMetaType::make(Segment* pSegment, const IBinaryReadStream* pStream,
                                       const VisitorContext& context, uint64 expectedId) {
  SegmentImpl& segment = *pSegment->impl();
  const uint64 start = pStream->position();
  const Header header(pStream);
  if (expectedId != anyId && header.entityId != expectedId) throwCorrupt("entity id");

  const unsigned int index = header.index(segment);
  EntityMetaType* pEntityMetaType = storedType(segment, index);
  const bool isAddInMissing = !pEntityMetaType;
  if (isAddInMissing) {
    pEntityMetaType = storedCoreType(segment, header, start, pStream);
    segment.noteUnknownMetaType(segment.persistedMetaType(index));
  }
  if (!pEntityMetaType || pEntityMetaType->isAbstract()) return {};

  StrongRef<Entity> rEntity = pEntityMetaType->create(pSegment, header.entityId);
  if (rEntity.isNull()) throwCorrupt("entity of a class that has none");
  if (isAddInMissing) rEntity->addinMissing(true);
  if (!header.rootId.empty()) pSegment->addRoot(rEntity, header.rootId);
  pEntityMetaType->onPreLoad(rEntity.target(), pStream, context);
  return rEntity;
}

void EntityMetaType::load(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext& context) {
  onPreLoad(pEntity, pStream, context);
  if (const XmlBulkStream* const pXml = xml(pStream)) return loadXml(pEntity, pXml, context);
  if (!context.isUndoRedoOrAbort() && !context.isCloning()) {
    std::string text;  // what make has read already
    uint64 entityId = 0;
    Qv::read(binary(pStream), text);
    pStream->read(entityId);
    QV_CHECK(entityId == pEntity->id());
    Qv::read(binary(pStream), text);
  }

  bool hasList = false, hasMap = false;
  pStream->read(hasList);
  if (!context.isUndoRedoOrAbort()) {
    if (hasList) {
      if (!pEntity->m_pSubjects) pEntity->m_pSubjects = new EntitySubjects(pEntity);
      pEntity->m_pSubjects->load(pStream, context);
    }
  } else if (hasList) {
    pEntity->subscribedObservers()->load(pStream, pEntity, context);
  } else if (EntityObservers* const pObservers = pEntity->m_pSubscribedObservers) {
    pObservers->removeEntities(pEntity);
    if (pObservers->isEmpty() && !pObservers->isNotifying())
      delete std::exchange(pEntity->m_pSubscribedObservers, nullptr);
  }

  pStream->read(hasMap);
  if (hasMap) {
    NameValueMap& map = pEntity->makeNameValuePair();
    if (context.isUndoRedoOrAbort()) map.clear();
  } else if (context.isUndoRedoOrAbort()) {
    pEntity->destroyNameValuePair();
  }
}

void EntityMetaType::save(Entity* pEntity, const std::string& metaText, IWriteStreamBase* pStream,
                          const VisitorContext& context) {
  onPreSave(pEntity, pStream, context);
  if (XmlBulkStream* const pXml = xml(pStream)) return saveXml(pEntity, metaText, pXml, context);
  const bool isUndo = context.isUndoRedoOrAbort();
  if (!isUndo && !context.isCloning()) {  // whoever undoes or pastes knows the entity, and its names as a root
    IBinaryWriteStream* const pBinary = binary(pStream);
    Qv::write(pBinary, metaText);
    pStream->write(pEntity->id());
    Qv::write(pBinary, pEntity->segment()->impl()->firstRootName(pEntity));
  }
  const bool hasList = isUndo ? pEntity->m_pSubscribedObservers != nullptr : pEntity->m_pSubjects != nullptr;
  pStream->write(hasList);
  if (hasList && isUndo) pEntity->m_pSubscribedObservers->save(pStream, context);
  if (hasList && !isUndo) pEntity->m_pSubjects->save(pStream, context);
  pStream->write(pEntity->nameValuePair() != nullptr);
}

void EntityMetaType::loadCommonDataInfo(Entity* pEntity, const IReadStreamBase* pStream, const VisitorContext&) {
  std::string text;
  uint64 entityId = 0;
  Qv::read(binary(pStream), text);
  pStream->read(entityId);
  QV_CHECK(entityId == pEntity->id());
  Qv::read(binary(pStream), text);
}

void EntityMetaType::saveCommonDataInfo(Entity* pEntity, const std::string& metaText, IWriteStreamBase* pStream,
                                        const VisitorContext&) {
  Qv::write(binary(pStream), metaText);
  pStream->write(pEntity->id());
  Qv::write(binary(pStream), pEntity->segment()->impl()->firstRootName(pEntity));
}
// ---- XML ----

StrongRef<Entity> EntityMetaType::make(Segment* pSegment, const XMLNode& node) {
  SegmentImpl& segment = *pSegment->impl();
  const unsigned int index = node[XmlBulkStream::metaTypeAttr()].asUint32();
  const XMLAttributeProxy id = node[XmlBulkStream::entityIdAttr()];
  if (!node.isNamed(XmlBulkStream::entityKey().narrow()) || !segment.isValidPersistedMetaTypeIndex(index))
    throwCorrupt("entity's class");
  if (!id.exists() || !SegmentImpl::isStorableId(id.asUint64()) || segment._entity(id.asUint64()))
    throwCorrupt("entity id");

  EntityMetaType* const pEntityMetaType = storedType(segment, index);
  if (!pEntityMetaType) segment.noteUnknownMetaType(segment.persistedMetaType(index));
  if (!pEntityMetaType || pEntityMetaType->isAbstract()) return {};
  StrongRef<Entity> rEntity = pEntityMetaType->create(pSegment, id.asUint64());
  const std::string rootId = node[XmlBulkStream::rootIdAttr()].asHStr();
  if (rEntity.isNull()) throwCorrupt("entity of a class that has none");
  if (!rootId.empty()) pSegment->addRoot(rEntity, rootId);
  return rEntity;
}

void EntityMetaType::loadXml(Entity* pEntity, const XmlBulkStream* pStream, const VisitorContext& context) {
  const XMLNode node = pStream->nodeFromVisitorContext(context);
  QV_CHECK(pEntity->id() == node[XmlBulkStream::entityIdAttr()].asUint64());
  if (node[XmlBulkStream::hasEntitySubjectsAttr()].asBool()) {
    if (!pEntity->m_pSubjects) pEntity->m_pSubjects = new EntitySubjects(pEntity);
    pEntity->m_pSubjects->load(pStream, context);
  }
  if (node[XmlBulkStream::hasNameValuePairAttr()].asBool()) pEntity->makeNameValuePair();
}

void EntityMetaType::saveXml(Entity* pEntity, const std::string& metaText, XmlBulkStream* pStream,
                             const VisitorContext& context) {
  XMLNode node = pStream->append(context, XmlBulkStream::entityKey().narrow());
  const auto add = [&](const XMLString& name, const std::string& text) { node.appendAttribute(name.narrow(), text); };
  const std::string rootId = pEntity->segment()->impl()->firstRootName(pEntity);
  add(XmlBulkStream::metaTypeAttr(), metaText);
  add(XmlBulkStream::entityIdAttr(), std::to_string(pEntity->id()));
  if (!rootId.empty()) add(XmlBulkStream::rootIdAttr(), rootId);
  add(XmlBulkStream::hasEntitySubjectsAttr(), pEntity->m_pSubjects ? "1" : "0");
  if (pEntity->m_pSubjects) {
    node.appendChild(XmlBulkStream::entitySubjectsKey().narrow());
    pEntity->m_pSubjects->save(pStream, context);
  }
  add(XmlBulkStream::hasNameValuePairAttr(), pEntity->nameValuePair() ? "1" : "0");
}
}
