#include "DataModel/entity/ValueHolder.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/PersistenceTrace.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
namespace {
// What a vector of one element type needs beside its member type.
struct VectorParts {
  MemberMetaType* (*element)();
  void* (*create)();
  void (*destroy)(void*);
  TemplatizedFunctions* (*functions)();
};

template <class T>
constexpr VectorParts partsOf() {
  return {&MemberType<T>::meta, []() -> void* { return new std::vector<T>; },
          [](void* p) { delete static_cast<std::vector<T>*>(p); }, &MemberType<std::vector<T>>::functions};
}

constexpr VectorParts vectorParts[] = {
    partsOf<char>(),
    partsOf<short>(),
    partsOf<int>(),
    partsOf<long long>(),
    partsOf<unsigned char>(),
    partsOf<unsigned short>(),
    partsOf<unsigned int>(),
    partsOf<unsigned long long>(),
    partsOf<float>(),
    partsOf<double>(),
    partsOf<std::string>(),
    partsOf<std::wstring>(),
    partsOf<boost::uuids::uuid>(),
    partsOf<StrongRef<Entity>>(),
    partsOf<PassiveRef<Entity>>(),
};

const VectorParts* findVectorParts(const MemberMetaType* pCollection, const MemberMetaType* pElement) {
  if (pCollection == MemberType<std::vector<int>>::meta())
    for (const VectorParts& parts : vectorParts)
      if (parts.element() == pElement) return &parts;
  return nullptr;
}

// Null when it isn't known.
MemberMetaType* findMeta(const std::string& id) {
  MetaType* const pMeta = MetaTypeMgr::get()->metaType(UniqueString::find(id, /*create*/ false));
  auto* const pMemberMeta = dynamic_cast<MemberMetaType*>(pMeta);
  if (pMeta && !pMemberMeta) throwCorrupt("Read a named value of a type that is none of values");
  return pMemberMeta;
}

// Without the type nothing tells where the value ends.
MemberMetaType* readMeta(const IBinaryReadStream* pStream) {
  std::string id;
  read(pStream, id);
  MemberMetaType* const pMeta = findMeta(id);
  if (!pMeta) throwCorrupt("Read a named value of an unknown type");
  return pMeta;
}

// While one exists, the value itself is read or written, not what it holds.
class VisitingValue {
public:
  explicit VisitingValue(const VisitorContext& context) : m_context(context) { context.visitingNameValuePair(true); }
  ~VisitingValue() { m_context.visitingNameValuePair(false); }
  VisitingValue(const VisitingValue&) = delete;
  VisitingValue& operator=(const VisitingValue&) = delete;

private:
  const VisitorContext& m_context;
};
}

ValueHolder::ValueHolder(const std::string& name, MemberMetaType* pMeta, void* pValue)
    : m_name(name), m_pValue(pValue), m_pMeta(pMeta) {}

ValueHolder::ValueHolder(const std::string& name, MemberMetaType* pCollection, MemberMetaType* pElement, void* pVector)
    : m_name(name), m_pValue(pVector), m_pMeta(pCollection), m_pElementMeta(pElement) {
  QV_CHECK(m_pMeta);
  QV_CHECK(m_pMeta && m_pMeta->isCollection());
  QV_CHECK(m_pElementMeta);
  const VectorParts* const pParts = findVectorParts(pCollection, pElement);
  if (QV_CHECK(pParts)) m_pTemplatizedFunctions = pParts->functions();
}

bool ValueHolder::canHold(const MemberMetaType* type, const MemberMetaType* elementType) {
  return type->isCollection() ? findVectorParts(type, elementType) != nullptr : !type->isPair();
}

ValueHolder::~ValueHolder() { destroyValue(); }

void ValueHolder::destroyValue() {
  if (m_pValue && m_pElementMeta) {
    if (const VectorParts* const pParts = findVectorParts(m_pMeta, m_pElementMeta)) pParts->destroy(m_pValue);
  } else if (m_pValue && QV_CHECK(m_pMeta)) {
    m_pMeta->destruct(m_pValue);
  }
  m_pValue = nullptr;
  delete std::exchange(m_pTemplatizedFunctions, nullptr);
}

void ValueHolder::load(const IReadStreamBase* pStream, const VisitorContext& context) {
  if (const XmlBulkStream* const pXml = xml(pStream)) return loadXml(pXml, context);
  const IBinaryReadStream* const pBinary = binary(pStream);
  destroyValue();
  read(pBinary, m_name);
  m_pMeta = readMeta(pBinary);
  m_pElementMeta = m_pMeta->isCollection() ? readMeta(pBinary) : nullptr;
  createValue();
  m_pMeta->load(m_pValue, pStream, context);
}

void ValueHolder::loadXml(const XmlBulkStream* pStream, const VisitorContext& context) {
  const XMLNode node = pStream->nodeFromVisitorContext(context);
  if (!node.isNamed(XmlBulkStream::nameValueMemKey().narrow())) throwCorrupt("named value");
  destroyValue();
  m_name = node[XmlBulkStream::nameAttr()].asHStr();
  const std::string id = node[XmlBulkStream::metaTypeAttr()].asHStr();
  m_pMeta = findMeta(id);
  if (!m_pMeta) return context.segment()->impl()->noteUnknownMetaType(id);
  m_pElementMeta = m_pMeta->isCollection() ? findMeta(node[XmlBulkStream::elementMetaTypeAttr()].asHStr()) : nullptr;
  createValue();
  const VisitingValue visiting(context);
  m_pMeta->load(m_pValue, pStream, context);
}

void ValueHolder::createValue() {
  if (!m_pMeta->isCollection()) {
    m_pValue = m_pMeta->construct();
    if (!m_pValue) throwCorrupt("Read a named value of a type that exists only in containers");
    return;
  }
  const VectorParts* const pParts = findVectorParts(m_pMeta, m_pElementMeta);
  if (!pParts) throwCorrupt("Read a named value of an unknown collection");
  m_pValue = pParts->create();
  m_pTemplatizedFunctions = pParts->functions();
}

void ValueHolder::save(IWriteStreamBase* pStream, const VisitorContext& context) {
  if (XmlBulkStream* const pXml = xml(pStream)) return saveXml(pXml, context);
  IBinaryWriteStream* const pBinary = binary(pStream);
  write(pBinary, m_name);
  write(pBinary, m_pMeta->identifier()->name());
  if (m_pElementMeta) write(pBinary, m_pElementMeta->identifier()->name());
  m_pMeta->save(m_pValue, pStream, context);
}

void ValueHolder::saveXml(XmlBulkStream* pStream, const VisitorContext& context) {
  XMLNode node = pStream->append(context, XmlBulkStream::nameValueMemKey().narrow());
  node.appendAttribute(XmlBulkStream::nameAttr().narrow(), m_name);
  node.appendAttribute(XmlBulkStream::metaTypeAttr().narrow(), m_pMeta->identifier()->name());
  if (m_pElementMeta)
    node.appendAttribute(XmlBulkStream::elementMetaTypeAttr().narrow(), m_pElementMeta->identifier()->name());
  const VisitingValue visiting(context);
  m_pMeta->save(m_pValue, pStream, context);
}

std::wstring ValueHolder::toString() const { return formatText(std::wstring(L"ValueHolder name: %1%"), m_name); }

VisitorResult ValueHolder::accept(Visitor* pVisitor, bool returnPass) {
  if (!returnPass) tracePersistence(pVisitor->visitorContext(), *this, L"\t");
  return pVisitor->visit(this, returnPass);
}

void ValueHolder::visitChildren(Visitor* pVisitor, const VisitorContext& context) {
  if (m_pMeta) m_pMeta->visitChildren(m_pValue, pVisitor, context);  // null: of an unknown type, left out
}
}
