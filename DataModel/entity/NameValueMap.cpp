/*
 * Keeps values with their types under unique names and passes them to visitors for saving and
 * loading. Adding and replacing both go through store(), which does the checks before the map
 * takes a value. Loading has a fixed order: load() makes empty holders, visitChildren() shows them
 * to the visitor, and rekeyByName() then moves them into the map.
 */
#include "DataModel/entity/NameValueMap.h"

#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/PersistenceTrace.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"
#include "Platform/Streams/Streams.h"

#include <algorithm>
#include <utility>

namespace Qv {
namespace {
constexpr unsigned int maxValues = 100000;
}

// Refuses a value that could not be read back from a file.
bool NameValueMap::store(const std::string& name, MemberMetaType* type, MemberMetaType* elementType, void* value,
                         bool replace) {
  if (!QV_CHECK(ValueHolder::canHold(type, elementType), "A named value cannot be of this type")) return false;
  if (!QV_CHECK(value, "A named value cannot be null")) return false;
  // Storing the same pointer again must change nothing. A second holder would get the same value,
  // and the former holder would destroy it on its way out.
  if (replace && value == getValue(name, type, elementType)) return true;
  if (m_values.contains(name) ? !replace : !QV_CHECK(size() < maxValues, "An entity has too many named values"))
    return false;
  auto holder = elementType ? std::make_unique<ValueHolder>(name, type, elementType, value)
                            : std::make_unique<ValueHolder>(name, type, value);
  m_values[name].swap(holder);  // swaps the former value out, so that it is destroyed when the map is complete again
  return true;
}

// Returns false when the name is taken or the value is refused. The map has not taken the value
// then, and it is not destroyed here, unlike in setValue().
bool NameValueMap::addValue(const std::string& name, MemberMetaType* type, void* value) {
  return store(name, type, nullptr, value, /*replace*/ false);
}

bool NameValueMap::addValue(const std::string& name, MemberMetaType* vectorType, MemberMetaType* elementType,
                            void* vector) {
  return store(name, vectorType, elementType, vector, /*replace*/ false);
}

void NameValueMap::setValue(const std::string& name, MemberMetaType* type, void* value) {
  // A refused value is destroyed here, so the caller must not use it after a failure. Without a
  // type or a value there is nothing to destroy.
  if (!store(name, type, nullptr, value, /*replace*/ true) && type && value) type->destruct(value);
}

void* NameValueMap::getValue(const std::string& name, const MemberMetaType* type,
                             const MemberMetaType* elementType) const {
  const ValueHolder* const found = holder(name);
  return found && found->meta() == type && found->elementMeta() == elementType ? found->value() : nullptr;
}

// Doesn't compare the element type, so this also finds a vector by its vector type alone.
void* NameValueMap::getValue(const std::string& name, const MemberMetaType* type) const {
  const ValueHolder* const found = holder(name);
  return found && found->meta() == type ? found->value() : nullptr;
}

ValueHolder* NameValueMap::holder(const std::string& name) const {
  const auto found = m_values.find(name);
  return found == m_values.end() ? nullptr : found->second.get();
}

// The value is removed from the map before it is destroyed. It may own entities, and their hooks may use this map.
bool NameValueMap::deleteValue(const std::string& name) { return !m_values.extract(name).empty(); }

void NameValueMap::clear() {
  // Both containers are empty before the first value is destroyed at the end of the function, so
  // hooks that run then find a usable map.
  const auto ending = std::exchange(m_values, {});
  const auto shadowed = std::exchange(m_shadowed, {});
}

void NameValueMap::load(const IReadStreamBase* stream, const VisitorContext& context) {
  unsigned int count = 0;
  if (const XmlBulkStream* const xmlStream = xml(stream)) {
    const XMLNode node = xmlStream->nodeFromVisitorContext(context);
    if (!node.isNamed(XmlBulkStream::nameValueKey().narrow())) throwCorrupt("named values");
    // The limit is applied before the count is narrowed to 32 bits. Otherwise 4294967296 would
    // turn into 0 and pass the check below, whereas 100001 is refused.
    count = static_cast<unsigned int>(std::min<std::uint64_t>(xmlStream->readCount(node), maxValues + 1));
  } else {
    stream->read(count);
  }
  if (!QV_CHECK(count <= maxValues)) throwCorrupt("Read some ridiculous large elements name value map");
  // Drops holders left from a load that didn't reach rekeyByName(). Values already in the map
  // stay, and win over loaded ones of the same name.
  m_loading.clear();
  for (unsigned int i = 0; i < count; ++i)
    m_loading.push_back(std::make_unique<ValueHolder>(std::string(), nullptr, nullptr));
}

// Puts the loaded values under their names. If two have the same name, the first one stays. Values of unknown types are
// left out.
void NameValueMap::rekeyByName() {
  for (auto& holder : m_loading) {
    if (!holder->meta()) continue;
    // The reference stays valid when the holder is moved, since only the pointer moves. If the
    // name exists, try_emplace leaves the pointer untouched, so it can still go to m_shadowed.
    const std::string& name = holder->name();
    if (!m_values.try_emplace(name, std::move(holder)).second) m_shadowed.push_back(std::move(holder));
  }
  m_loading.clear();
}

void NameValueMap::save(IWriteStreamBase* stream, const VisitorContext& context) {
  // Writes only the number of values, in the form that load() expects for the same kind of stream.
  // The values themselves are reached through visitChildren().
  if (XmlBulkStream* const xmlStream = xml(stream))
    xmlStream->append(context, XmlBulkStream::nameValueKey().narrow())
        .appendAttribute(XmlBulkStream::elementsAttr().narrow(), std::to_string(size()));
  else
    stream->write(size());
}

std::wstring NameValueMap::toString() const { return formatText(std::wstring(L"NameValueMap size: %1%"), size()); }

VisitorResult NameValueMap::accept(Visitor* visitor, bool returnPass) {
  if (!returnPass) tracePersistence(visitor->visitorContext(), *this);
  return visitor->visit(this, returnPass);
}

void NameValueMap::visitChildren(Visitor* visitor, const VisitorContext&) {
  // Holders that are being loaded have no place in the map yet, so they are visited instead of its
  // values. Shadowed values are not visited.
  for (const auto& holder : m_loading) visitor->visit(holder.get());
  if (m_loading.empty())
    for (const auto& [name, holder] : m_values) visitor->visit(holder.get());
}
}
