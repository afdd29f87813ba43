#include "DataModel/entity/NameValueMap.h"

#include "DataModel/MemberSet/PersistenceTrace.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Streams.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr unsigned int maxValues = 100000;
}

// What could not be read again is refused.
bool NameValueMap::store(const std::string& name, MemberMetaType* type, MemberMetaType* elementType, void* value,
                         bool replace) {
  if (!QV_CHECK(ValueHolder::canHold(type, elementType), "A named value cannot be of this type")) return false;
  if (m_values.contains(name) ? !replace : !QV_CHECK(size() < maxValues, "An entity has too many named values"))
    return false;
  auto holder = elementType ? std::make_unique<ValueHolder>(name, type, elementType, value)
                            : std::make_unique<ValueHolder>(name, type, value);
  m_values[name].swap(holder);  // the former value ends after the map is whole
  return true;
}

void* NameValueMap::getValue(const std::string& name, const MemberMetaType* type,
                             const MemberMetaType* elementType) const {
  const ValueHolder* const found = holder(name);
  return found && found->meta() == type && found->elementMeta() == elementType ? found->value() : nullptr;
}

ValueHolder* NameValueMap::holder(const std::string& name) const {
  const auto found = m_values.find(name);
  return found == m_values.end() ? nullptr : found->second.get();
}

bool NameValueMap::deleteValue(const std::string& name) { return m_values.erase(name) != 0; }

void NameValueMap::load(const IReadStreamBase* pStream, const VisitorContext& context) {
  unsigned int count = 0;
  if (const XmlBulkStream* const pXml = xml(pStream)) {
    const XMLNode node = pXml->nodeFromVisitorContext(context);
    if (!node.isNamed(XmlBulkStream::nameValueKey().narrow())) throwCorrupt("named values");
    count = static_cast<unsigned int>(std::min<std::uint64_t>(pXml->readCount(node), maxValues + 1));
  } else {
    pStream->read(count);
  }
  if (!QV_CHECK(count <= maxValues)) throwCorrupt("Read some ridiculous large elements name value map");
  m_loading.clear();
  for (unsigned int i = 0; i < count; ++i)
    m_loading.push_back(std::make_unique<ValueHolder>(std::string(), nullptr, nullptr));
}

// Of two values with one name the first stays. Those of unknown types are left out.
void NameValueMap::rekeyByName() {
  for (auto& pHolder : m_loading) {
    if (!pHolder->meta()) continue;
    const std::string& name = pHolder->name();
    m_values.emplace(name, std::move(pHolder));
  }
  m_loading.clear();
}

void NameValueMap::save(IWriteStreamBase* pStream, const VisitorContext& context) {
  if (XmlBulkStream* const pXml = xml(pStream))
    pXml->append(context, XmlBulkStream::nameValueKey().narrow())
        .appendAttribute(XmlBulkStream::elementsAttr().narrow(), std::to_string(size()));
  else
    pStream->write(size());
}

std::wstring NameValueMap::toString() const { return formatText(std::wstring(L"NameValueMap size: %1%"), size()); }

VisitorResult NameValueMap::accept(Visitor* pVisitor, bool returnPass) {
  if (!returnPass) tracePersistence(pVisitor->visitorContext(), *this);
  return pVisitor->visit(this, returnPass);
}

void NameValueMap::visitChildren(Visitor* pVisitor, const VisitorContext&) {
  for (const auto& pHolder : m_loading) pVisitor->visit(pHolder.get());
  if (m_loading.empty())
    for (const auto& [name, pHolder] : m_values) pVisitor->visit(pHolder.get());
}
}
