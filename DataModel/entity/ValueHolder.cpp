#include "DataModel/entity/ValueHolder.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/PersistenceTrace.h"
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

template <class T> constexpr VectorParts partsOf() {
  return {&MemberType<T>::meta, []() -> void* { return new std::vector<T>; },
          [](void* p) { delete static_cast<std::vector<T>*>(p); }, &MemberType<std::vector<T>>::functions};
}

constexpr VectorParts vectorParts[] = {
    partsOf<char>(),           partsOf<short>(),        partsOf<int>(),
    partsOf<long long>(),      partsOf<unsigned char>(), partsOf<unsigned short>(),
    partsOf<unsigned int>(),   partsOf<unsigned long long>(), partsOf<float>(),
    partsOf<double>(),         partsOf<std::string>(),  partsOf<std::wstring>(),
    partsOf<boost::uuids::uuid>(), partsOf<StrongRef<Entity>>(), partsOf<PassiveRef<Entity>>(),
};

const VectorParts* findVectorParts(const MemberMetaType* pCollection, const MemberMetaType* pElement) {
  if (pCollection == MemberType<std::vector<int>>::meta())
    for (const VectorParts& parts : vectorParts)
      if (parts.element() == pElement) return &parts;
  return nullptr;
}

// Without the type nothing tells where the value ends.
MemberMetaType* readMeta(const IBinaryReadStream* pStream) {
  std::string id;
  read(pStream, id);
  auto* const pMeta = dynamic_cast<MemberMetaType*>(MetaTypeMgr::get()->metaType(UniqueString::find(id, /*create*/ false)));
  if (!pMeta) throwCorrupt("Read a named value of an unknown type");
  return pMeta;
}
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
  const IBinaryReadStream* const pBinary = binary(pStream);
  destroyValue();
  read(pBinary, m_name);
  m_pMeta = readMeta(pBinary);
  m_pElementMeta = nullptr;
  if (m_pMeta->isCollection()) {
    m_pElementMeta = readMeta(pBinary);
    const VectorParts* const pParts = findVectorParts(m_pMeta, m_pElementMeta);
    if (!pParts) throwCorrupt("Read a named value of an unknown collection");
    m_pValue = pParts->create();
    m_pTemplatizedFunctions = pParts->functions();
  } else {
    m_pValue = m_pMeta->construct();
  }
  m_pMeta->load(m_pValue, pStream, context);
}

void ValueHolder::save(IWriteStreamBase* pStream, const VisitorContext& context) {
  IBinaryWriteStream* const pBinary = binary(pStream);
  write(pBinary, m_name);
  write(pBinary, m_pMeta->identifier()->name());
  if (m_pElementMeta) write(pBinary, m_pElementMeta->identifier()->name());
  m_pMeta->save(m_pValue, pStream, context);
}

std::wstring ValueHolder::toString() const { return formatText(std::wstring(L"ValueHolder name: %1%"), m_name); }

VisitorResult ValueHolder::accept(Visitor* pVisitor, bool returnPass) {
  if (!returnPass) tracePersistence(pVisitor->visitorContext(), *this, L"\t");
  return pVisitor->visit(this, returnPass);
}

void ValueHolder::visitChildren(Visitor* pVisitor, const VisitorContext& context) {
  if (QV_CHECK(m_pMeta)) m_pMeta->visitChildren(m_pValue, pVisitor, context);
}
}
