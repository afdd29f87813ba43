/*
 * Holds one value whose type is known only at run time, and moves it between memory, binary
 * streams and XML. The value hangs on a void pointer, so m_pMeta, and for vectors also
 * m_pElementMeta, must describe it as long as it exists: they decide how it is made, saved,
 * visited and deleted. Vectors go through a fixed table of element types, other values through
 * their member type. A load first deletes the old value, then reads the name and the types, makes
 * a new value of them, and lets the member type fill it.
 */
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
// The functions that a vector with one type of elements needs besides its member type.
struct VectorParts {
  // A function instead of the type itself, so that the table below can be constexpr. The type is
  // asked for only during a search.
  MemberMetaType* (*element)();
  void* (*create)();
  // The cast back from void* is unchecked, so the pointer must be a vector with the element type
  // of the same row.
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

// Vectors are expected to come with the collection type of std::vector<int>, whatever they
// contain; the element type alone picks the row. That collection type with the element type of
// double, for example, finds the row of std::vector<double>. Other collections, and elements
// without a row, give null.
const VectorParts* findVectorParts(const MemberMetaType* collection, const MemberMetaType* element) {
  if (collection == MemberType<std::vector<int>>::meta())
    for (const VectorParts& parts : vectorParts)
      if (parts.element() == element) return &parts;
  return nullptr;
}

// Null when the type is unknown.
MemberMetaType* findMeta(const std::string& id) {
  MetaType* const meta = MetaTypeMgr::get()->metaType(UniqueString::find(id, /*create*/ false));
  auto* const memberMeta = dynamic_cast<MemberMetaType*>(meta);
  // A type that exists but describes no value is an error at once, while an unknown one is left to
  // the caller, who gets null.
  if (meta && !memberMeta) throwCorrupt("Read a named value of a type that is none of values");
  return memberMeta;
}

// Null for a struct of a missing add-in, if the segment lists it among its types. Then it is noted as unknown.
MemberMetaType* readMeta(const IBinaryReadStream* stream, const VisitorContext& context) {
  std::string id;
  read(stream, id);
  MemberMetaType* const meta = findMeta(id);
  if (meta) return meta;
  SegmentImpl& segment = *context.segment()->impl();
  if (!segment.storesMetaType(id)) throwCorrupt("Read a named value of an unknown type");
  segment.unknownTypes().add(UniqueString::find(id, /*create*/ true));
  return nullptr;
}

// While such an object exists, XML streams keep the value in the current element, not in an element of its own.
class VisitingValue {
public:
  explicit VisitingValue(const VisitorContext& context) : m_context(context) { context.visitingNameValuePair(true); }
  // Runs also when a load or save throws, so the flag doesn't stay set for later elements.
  ~VisitingValue() { m_context.visitingNameValuePair(false); }
  VisitingValue(const VisitingValue&) = delete;
  VisitingValue& operator=(const VisitingValue&) = delete;

private:
  const VisitorContext& m_context;
};
}

// For a value that is no vector. The holder takes it over and later gives it to destruct of this
// type. The element type stays null, by which destroyValue and save recognize a single value.
ValueHolder::ValueHolder(const std::string& name, MemberMetaType* meta, void* value)
    : m_name(name), m_pValue(value), m_pMeta(meta) {}

ValueHolder::ValueHolder(const std::string& name, MemberMetaType* collection, MemberMetaType* element, void* vector)
    : m_name(name), m_pValue(vector), m_pMeta(collection), m_pElementMeta(element) {
  QV_CHECK(m_pMeta);
  QV_CHECK(m_pMeta && m_pMeta->isCollection());
  QV_CHECK(m_pElementMeta);
  const VectorParts* const parts = findVectorParts(collection, element);
  if (QV_CHECK(parts)) m_pTemplatizedFunctions = parts->functions();
}

// For a collection the table decides: a std::vector<double> passes, a std::vector<bool> has no row
// and doesn't. Another type passes unless it is a pair, and elementType is then ignored.
bool ValueHolder::canHold(const MemberMetaType* type, const MemberMetaType* elementType) {
  if (!type) return false;
  return type->isCollection() ? findVectorParts(type, elementType) != nullptr : !type->isPair();
}

ValueHolder::~ValueHolder() { destroyValue(); }

// Sets the pointers to null but leaves the types as they are, so a second call, such as that of
// the destructor after a load that failed early, does nothing.
void ValueHolder::destroyValue() {
  if (m_pValue && m_pElementMeta) {
    if (const VectorParts* const parts = findVectorParts(m_pMeta, m_pElementMeta)) parts->destroy(m_pValue);
  } else if (m_pValue && QV_CHECK(m_pMeta)) {
    m_pMeta->destruct(m_pValue);
  }
  m_pValue = nullptr;
  delete std::exchange(m_pTemplatizedFunctions, nullptr);
}

void ValueHolder::load(const IReadStreamBase* stream, const VisitorContext& context) {
  if (const XmlBulkStream* const xmlStream = xml(stream)) return loadXml(xmlStream, context);
  const IBinaryReadStream* const binaryStream = binary(stream);
  // Must come before the types are read, because the old ones are needed to delete the old value.
  destroyValue();
  read(binaryStream, m_name);
  m_pMeta = readMeta(binaryStream, context);
  if (!m_pMeta) return;
  // Follows the order of save: a std::vector<int> is stored as its name, the collection type, the
  // element type and then the value.
  m_pElementMeta = m_pMeta->isCollection() ? readMeta(binaryStream, context) : nullptr;
  createValue();
  m_pMeta->load(m_pValue, stream, context);
}

void ValueHolder::loadXml(const XmlBulkStream* stream, const VisitorContext& context) {
  const XMLNode node = stream->nodeFromVisitorContext(context);
  if (!node.isNamed(XmlBulkStream::nameValueMemKey().narrow())) throwCorrupt("named value");
  destroyValue();
  m_name = node[XmlBulkStream::nameAttr()].asHStr();
  const std::string id = node[XmlBulkStream::metaTypeAttr()].asHStr();
  m_pMeta = findMeta(id);
  if (!m_pMeta) return context.segment()->impl()->unknownTypes().add(UniqueString::find(id, /*create*/ true));
  m_pElementMeta = m_pMeta->isCollection() ? findMeta(node[XmlBulkStream::elementMetaTypeAttr()].asHStr()) : nullptr;
  createValue();
  const VisitingValue visiting(context);
  m_pMeta->load(m_pValue, stream, context);
}

// Needs m_pMeta, and expects that destroyValue has run: it overwrites the pointers without
// deleting what they point to.
void ValueHolder::createValue() {
  if (!m_pMeta->isCollection()) {
    m_pValue = m_pMeta->construct();
    if (!m_pValue) throwCorrupt("Read a named value of a type that exists only in containers");
    return;
  }
  const VectorParts* const parts = findVectorParts(m_pMeta, m_pElementMeta);
  // A null element type ends here as well, because no row matches it.
  if (!parts) throwCorrupt("Read a named value of an unknown collection");
  m_pValue = parts->create();
  m_pTemplatizedFunctions = parts->functions();
}

void ValueHolder::save(IWriteStreamBase* stream, const VisitorContext& context) {
  if (XmlBulkStream* const xmlStream = xml(stream)) return saveXml(xmlStream, context);
  IBinaryWriteStream* const binaryStream = binary(stream);
  write(binaryStream, m_name);
  write(binaryStream, m_pMeta->identifier()->name());
  // A load reads an element type exactly when the type is a collection. Both conditions must
  // agree, or the load would take the start of the value for a type, or the reverse.
  if (m_pElementMeta) write(binaryStream, m_pElementMeta->identifier()->name());
  m_pMeta->save(m_pValue, stream, context);
}

void ValueHolder::saveXml(XmlBulkStream* stream, const VisitorContext& context) {
  XMLNode node = stream->append(context, XmlBulkStream::nameValueMemKey().narrow());
  node.appendAttribute(XmlBulkStream::nameAttr().narrow(), m_name);
  node.appendAttribute(XmlBulkStream::metaTypeAttr().narrow(), m_pMeta->identifier()->name());
  if (m_pElementMeta)
    node.appendAttribute(XmlBulkStream::elementMetaTypeAttr().narrow(), m_pElementMeta->identifier()->name());
  const VisitingValue visiting(context);
  m_pMeta->save(m_pValue, stream, context);
}

std::wstring ValueHolder::toString() const { return formatText(std::wstring(L"ValueHolder name: %1%"), m_name); }

VisitorResult ValueHolder::accept(Visitor* visitor, bool returnPass) {
  if (!returnPass) tracePersistence(visitor->visitorContext(), *this, L"\t");
  return visitor->visit(this, returnPass);
}

void ValueHolder::visitChildren(Visitor* visitor, const VisitorContext& context) {
  // The type is null when it was unknown. Such a value is left out.
  if (m_pMeta) m_pMeta->visitChildren(m_pValue, visitor, context);
}
}
