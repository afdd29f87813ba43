/*
 * Implements commands that take entity references as text and answer with text or JSON. Some read
 * or change members and custom properties, others tell an entity's id, segment and interfaces.
 * Wrong input ends either in a result with code 1 and a message or in an Exception from a parsing
 * helper. Commands that change an entity count their changes in a Changes object, which marks the
 * asset when the command ends, however it ends.
 */
#include "DataModel/entity/TextCommands/TextCmdPEntity.h"

#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/Visitor/JSONGetMembersVisitor.h"
#include "DataModel/Visitor/JSONSetMembersVisitor.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/PropertyGenerator.h"
#include "DataModel/entity/TextCommands/EntityRefConvertor.h"
#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
namespace {
using Utility::entityOf;
using Utility::entityToChange;

// Text that isn't an array ends in an exception with the caller's message, so callers can loop
// over the result without a check. An empty array is accepted.
JSONNode arrayOf(const std::wstring& text, const wchar_t* invalid) {
  JSONNode json(ToHString(text));
  if (!json.ref().isArray()) throw Exception(invalid);
  return json;
}

// Entries that aren't strings are skipped without an error, so ["a", 1, "b"] gives "a" and "b".
std::vector<std::string> textsOf(const JSONNode& array) {
  std::vector<std::string> texts;
  for (unsigned int i = 0; i < array.arraySize(); ++i)
    if (std::string text; array[i].get(text)) texts.push_back(std::move(text));
  return texts;
}

std::vector<std::string> interfacesOf(const std::wstring& text) {
  return textsOf(arrayOf(text, L"The given InterfaceIds is not a valid JSON"));
}

// Only the outer array is checked here. entitiesSupporting() checks each reference when it
// converts it.
JSONNode refsOf(const std::wstring& text) { return arrayOf(text, L"The given EntityRefs is not a valid JSON"); }

// Stops at the first interface that the entity supports. An empty list gives false.
bool supportsAny(const Entity& entity, const std::vector<std::string>& interfaces) {
  return std::ranges::any_of(interfaces, [&](const std::string& name) {
    return entity.queryInterface(UniqueString::find(name, /*create*/ true)) != nullptr;
  });
}

// One bad reference fails the whole command, even if earlier entities matched. If the second of
// three references is bad, the message names index 1. Otherwise the matching entities keep the
// order of the input, and duplicates stay.
TextCommandResult entitiesSupporting(const JSONNode& refs, const std::vector<std::string>& interfaces) {
  std::vector<StrongRef<Entity>> entities;
  for (unsigned int i = 0; i < refs.arraySize(); ++i) {
    StrongRef<Entity> entity = EntityRefConvertor::JSONToEntityRef(refs[i].pinned());
    if (!entity) return {1, formatText(L"Bad entity ref at index %1%", i)};
    if (supportsAny(*entity, interfaces)) entities.push_back(std::move(entity));
  }
  return {0, ToIString(EntityRefConvertor::EntityRefsToJSON(entities))};
}

// Counts the changes that a command makes to an entity. If there were any, the destructor marks the asset as changed,
// even after an exception.
class Changes {
public:
  explicit Changes(const Entity& entity) : m_entity(entity) {}
  // Copies are forbidden, since each copy would mark the asset in its own destructor.
  Changes(const Changes&) = delete;
  Changes& operator=(const Changes&) = delete;
  ~Changes() {
    // Without a counted change, the asset isn't marked, so a command that had no effect doesn't
    // make it look changed.
    if (m_count != 0) Utility::markChanged(m_entity.asset());
  }
  void add(unsigned int count) { m_count += count; }
  TextCommandResult result() const { return {0, std::to_wstring(m_count)}; }

private:
  // Only a reference, so the entity must outlive this object. The commands ensure this by
  // declaring their StrongRef first, as locals are destroyed in reverse order.
  const Entity& m_entity;
  unsigned int m_count = 0;
};
}

TextCommandSubjectAreaPEntity::TextCommandSubjectAreaPEntity()
    : TextCommandSubjectArea(L"PEntity", L"Commands that manipulate entities and their data", true) {}

// ---- members and custom properties ----

TextCmdPEntityProperties::TextCmdPEntityProperties()
    : TextCommand(L"PEntity", L"Properties",
                  L"[/limited {/limitedPropertyId}] [/followRefs] [/skipNulls] [/customOnly] [/noCustom] <EntityRef> "
                  L"Returns all or selected properties of the entity as JSON") {}

TextCommandResult TextCmdPEntityProperties::onExecute(const TextCommandParameters& parameters) {
  const StrongRef<Entity> entity = entityOf(parameters);
  JSONGetMembersVisitor visitor(entity.target());
  // Without flags, the visitor keeps its defaults. As soon as there is one flag, all four options
  // below are set, including those whose flag is absent.
  if (!parameters.flags().empty()) {
    // With /limited, the other flags serve as property ids, so "/limited /name" limits the output
    // to "name".
    for (const std::wstring& flag : parameters.flags())
      if (flag != L"limited" && parameters.hasFlag(L"limited")) visitor.limitTo(ToHString(flag));
    visitor.returnNulls(!parameters.hasFlag(L"skipNulls"));
    visitor.followStrongRefs(parameters.hasFlag(L"followRefs"));
    visitor.customOnly(parameters.hasFlag(L"customOnly"));
    visitor.noCustom(parameters.hasFlag(L"noCustom"));
  }
  const std::string& json = visitor.getMembers();
  // The status is meaningful only after getMembers(), which does the visit.
  if (visitor.visitorStatus().isError()) return {1, visitor.visitorStatus().toString()};
  return {0, ToIString(json)};
}

TextCmdPEntitySetProperties::TextCmdPEntitySetProperties()
    : TextCommand(L"PEntity", L"SetProperties", L"<EntityRef> <JSON> Updates the properties of the entity using JSON") {
}

TextCommandResult TextCmdPEntitySetProperties::onExecute(const TextCommandParameters& parameters) {
  const StrongRef<Entity> entity = entityToChange(parameters);
  if (parameters.parameters() < 2) return {1, L"No json provided for update"};
  Changes changes(*entity);
  JSONSetMembersVisitor visitor(entity.target(), ToHString(parameters[1]));
  // The order matters, as the current node is read only if makeReady() succeeded. Valid JSON that
  // isn't an object, such as an array, is rejected too.
  if (!visitor.makeReady() || !visitor.jsonStream().currentJSONNode().isObject())
    return {1, L"Bad json provided for update"};
  // The count is added before the status is checked. So if some members were set before an error,
  // the asset is still marked, although the result shows only the error.
  changes.add(visitor.setMembers());
  if (visitor.visitorStatus().isError()) return {1, visitor.visitorStatus().toString()};
  return changes.result();
}

TextCmdPEntityAddEntityCustomProperties::TextCmdPEntityAddEntityCustomProperties()
    : TextCommand(L"PEntity", L"AddEntityCustomProperties",
                  L"<EntityRef> <Custom_Properties_JSON> Adds custom properties to given entity") {}

TextCommandResult TextCmdPEntityAddEntityCustomProperties::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 2) return {1, L"Please input both the entity ref and the custom properties"};
  const StrongRef<Entity> entity = entityToChange(parameters);
  JSONNode json(ToHString(parameters[1]));
  const JSONRef properties = json.ref().pinned();
  if (!properties.isObject()) return {1, L"The given customProperties is not a valid JSON"};
  Changes changes(*entity);
  for (unsigned int i = 0; i < properties.size(); ++i) {
    std::wstring error;
    // The first property that fails ends the command, and those added before it stay. If the
    // second of three fails, one has been added and counted, so the asset is marked while the
    // caller gets the error text.
    if (!PropertyGeneratorMgr::get()->addProperty(entity, properties[i], error)) return {1, error};
    changes.add(1);
  }
  return changes.result();
}

TextCmdPEntityRemoveEntityCustomProperties::TextCmdPEntityRemoveEntityCustomProperties()
    : TextCommand(
          L"PEntity", L"RemoveEntityCustomProperties",
          L"<EntityRef> <Custom_Property_Names_JSON> Removes the specified custom properties from given entity") {}

TextCommandResult TextCmdPEntityRemoveEntityCustomProperties::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 2) return {1, L"Please input both the entity ref and the custom property names"};
  const StrongRef<Entity> entity = entityToChange(parameters);
  // This may throw, but no Changes object exists yet and nothing has been removed, so the asset
  // stays unmarked.
  const JSONNode names = arrayOf(parameters[1], L"The given customPropertyNames is not a valid JSON");
  Changes changes(*entity);
  // Only names for which deleteValue() returns true are counted, so the result can be smaller than
  // the number of names given. Other names are no error.
  for (const std::string& name : textsOf(names)) changes.add(entity->deleteValue(name) ? 1 : 0);
  return changes.result();
}

// ---- identity and interfaces ----

TextCmdPEntityID::TextCmdPEntityID() : TextCommand(L"PEntity", L"ID", L"<EntityRef> Returns the entity ID") {}

TextCommandResult TextCmdPEntityID::onExecute(const TextCommandParameters& parameters) {
  // The id is printed as a signed number, so 18446744073709551615 becomes "-1". The commands of
  // the group "Entity" read it back the same way.
  return {0, std::to_wstring(static_cast<int64>(entityOf(parameters)->id()))};
}

TextCmdPEntitySegment::TextCmdPEntitySegment()
    : TextCommand(L"PEntity", L"Segment", L"<EntityRef> Returns entity's segment segmentSessionWideID") {}

TextCommandResult TextCmdPEntitySegment::onExecute(const TextCommandParameters& parameters) {
  return {0, std::to_wstring(entityOf(parameters)->segment()->sessionWideID())};
}

TextCmdPEntityIsEntityOfInterface::TextCmdPEntityIsEntityOfInterface()
    : TextCommand(L"PEntity", L"IsEntityOfInterface",
                  L"<EntityRef> <InterfaceId> Is the entity type equal to or derived from the given interface") {}

TextCommandResult TextCmdPEntityIsEntityOfInterface::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 2) return {1, L"Please input both the entity ref and the interface id"};
  // The single name is wrapped in a list to share supportsAny(). The temporary reference from
  // entityOf() lives until the end of the whole statement, so the entity stays referenced during
  // the test.
  return {0, supportsAny(*entityOf(parameters), {ToHString(parameters[1])}) ? L"1" : L"0"};
}

TextCmdPEntityIsEntityOfAnyInterfaces::TextCmdPEntityIsEntityOfAnyInterfaces()
    : TextCommand(L"PEntity", L"IsEntityOfAnyInterfaces",
                  L"<EntityRef> <List of InterfaceIds> Is the entity type equal to or derived from any of given "
                  L"interfaces.") {}

TextCommandResult TextCmdPEntityIsEntityOfAnyInterfaces::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 2) return {1, L"Please input both the entity ref and the interface ids"};
  const StrongRef<Entity> entity = entityOf(parameters);
  // An empty array of interfaces is valid input and gives "0".
  return {0, supportsAny(*entity, interfacesOf(parameters[1])) ? L"1" : L"0"};
}

TextCmdPEntityEntitiesOfInterface::TextCmdPEntityEntitiesOfInterface()
    : TextCommand(L"PEntity", L"EntitiesOfInterface",
                  L"<List of Entity Refs> <InterfaceId> Returns a list of entities which support the given interface") {
}

TextCommandResult TextCmdPEntityEntitiesOfInterface::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 2) return {1, L"Please input both the entity refs and the interface id"};
  return entitiesSupporting(refsOf(parameters[0]), {ToHString(parameters[1])});
}

TextCmdPEntityEntitiesOfAnyInterfaces::TextCmdPEntityEntitiesOfAnyInterfaces()
    : TextCommand(L"PEntity", L"EntitiesOfAnyInterfaces",
                  L"<List of Entity Refs> <List of InterfaceIds> Returns a list of entities which support any of the "
                  L"given interfaces.") {}

TextCommandResult TextCmdPEntityEntitiesOfAnyInterfaces::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 2) return {1, L"Please input both the entity refs and the interface ids"};
  // The references are parsed in a statement of their own, because C++ doesn't fix the order in
  // which arguments are evaluated. So if both lists are invalid, the message is about the
  // references.
  const JSONNode refs = refsOf(parameters[0]);
  return entitiesSupporting(refs, interfacesOf(parameters[1]));
}

TextCmdPEntityGetEntityInterfaces::TextCmdPEntityGetEntityInterfaces()
    : TextCommand(L"PEntity", L"GetEntityInterfaces",
                  L"<EntityRef> Returns a list of interfaces the entity directly supports; the order is the entity's "
                  L"interface, then the base class's interface and then the other interfaces the entity supports.") {}

TextCommandResult TextCmdPEntityGetEntityInterfaces::onExecute(const TextCommandParameters& parameters) {
  const StrongRef<Entity> entity = entityOf(parameters);
  // The entity's own interface is put in first, and getInterfaces() then works on the same list,
  // so the own interface leads the answer.
  InterfaceIds ids{entity->getInterfaceId()};
  entity->getInterfaces(&ids, /*all*/ false);
  // Starting from "[]" makes the node an array before the first name is added.
  JSONNode names("[]");
  for (const UniqueString* const id : ids) names.push_back(id->name());
  return {0, ToIString(names.stringify(/*indented*/ false))};
}
}
