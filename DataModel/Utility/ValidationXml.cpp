#include "DataModel/Utility/ValidationXml.h"

#include "DataModel/Stream/XmlBulkSaveVisitor.h"
#include "DataModel/entity/Entity.h"

namespace Qv {
namespace {
// Writes no records of meta types: a running migration may still read the stored ones, and the file needs none, since
// it names no indexes of meta types.
class ValidationXMLVisitor : public XmlBulkSaveVisitor {
public:
  explicit ValidationXMLVisitor(const std::vector<Entity*>& entities) {
    for (Entity* const entity : entities)
      if (entity && entity->segment()) visitable(Entity::extractIVisitable(entity));
    followPassiveRefs(false);
  }

  XMLDocument& write(Status& status) {
    XMLDocument& document = xmlStream().document();
    document.setRoot(document.createNode(L"Entities"));
    if (!getVisitables().empty()) visit();
    status += visitorStatus();
    return document;
  }

private:
  using XmlBulkSaveVisitor::onVisit;
  VisitorResult onVisit(Entity* entity, bool returnPass) override {
    segment(entity->segment());
    xmlStream().segment(entity->segment());
    return XmlBulkSaveVisitor::onVisit(entity, returnPass);
  }
};

// Whether the node's "Value" is the id of an entity.
bool isNamedReference(const XMLNode& node) {
  return node.key() == XmlBulkStream::subjectKey() ||
         (node.key() == XmlBulkStream::nameValueMemKey() && node[XmlBulkStream::entityMetaTypeAttr()].exists());
}

void stripNumbers(XMLNode node) {
  node.removeAttribute(XmlBulkStream::entityIdAttr());
  node.removeAttribute(XmlBulkStream::metaTypeAttr());
  unsigned int numbered = node[XmlBulkStream::elementsAttr()].asUint32();
  if (node.key() == XmlBulkStream::nestedMemberKey()) numbered = std::max(numbered, 2u);
  for (unsigned int i = 0; i < numbered; ++i)  // "EntityId" stands for an entity of another segment
    for (const wchar_t* const name : {L"M", L"EntityId"}) node.removeAttribute(name + std::to_wstring(i));
  if (isNamedReference(node)) node.removeAttribute(XmlBulkStream::valueAttr());
  for (const XMLNode& child : node.getChildren()) stripNumbers(child);
}
}

void writeValidationXml(const std::vector<Entity*>& entities, const std::wstring& path, Status& status) {
  ValidationXMLVisitor visitor(entities);
  XMLDocument& document = visitor.write(status);
  if (visitor.visitorStatus().isError()) return;
  stripNumbers(document.root());
  document.save(path, status);
}
}
