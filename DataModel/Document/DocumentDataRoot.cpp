#include "DataModel/Document/DocumentDataRoot.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(DocumentDataRoot, "DocumentDataRoot", Entity)
QV_IMPLEMENT_ENTITY_CLASS(DocumentDataRoot, Entity, "", "D5C7CC79-EEE8-4389-B64F-00978B5A6FAA", 0)

DocumentDataRoot::DocumentDataRoot(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
DocumentDataRoot::DocumentDataRoot(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void DocumentDataRoot::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("m_dataEntities", &m_dataEntities, "dataEntities");
}

const std::string& DocumentDataRoot::segmentRootId() {
  static const std::string id = "DocData";
  return id;
}

StrongRef<DocumentDataRoot> DocumentDataRoot::find(const Document* document) {
  const Segment* const segment = document->impl()->docDataSegment();
  return segment ? dynamic_cast<DocumentDataRoot*>(segment->rootEntity(segmentRootId()).target()) : nullptr;
}

StrongRef<DocumentDataRoot> DocumentDataRoot::findOrCreate(const Document* document) {
  Segment* const segment = document->impl()->docDataSegment();
  if (!QV_CHECK(segment, "Document does not have a data segment.")) return nullptr;
  if (!segment->isBulkLoaded()) {
    Status status;
    segment->asset()->fullyInitializeIfNeeded(status);
    if (!segment->isBulkLoaded()) return nullptr;
  }
  if (StrongRef<DocumentDataRoot> root = find(document)) return root;
  const StrongRef<DocumentDataRoot> root = created(new DocumentDataRoot(segment));
  segment->addRoot(root, segmentRootId());
  return root;
}

void DocumentDataRoot::addDataEntity(const std::string& name, const StrongRef<Entity>& entity) {
  if (name.empty() || !entity || m_dataEntities.contains(name)) return;
  const EntityChange change(this, DataChange::eNone);
  m_dataEntities.emplace(name, entity);
}

StrongRef<Entity> DocumentDataRoot::getDataEntity(const std::string& name) const {
  const auto found = m_dataEntities.find(name);
  return found == m_dataEntities.end() ? nullptr : found->second;
}

std::wstring DocumentDataRoot::onToString() { return formatText(L"DocumentDataRoot (base %1%)", Entity::onToString()); }
}
